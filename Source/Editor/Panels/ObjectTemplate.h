#pragma once

#include "Classes/Core/Json.h"
#include "Classes/Core/Object.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine {

class Icon;
class Widget;

namespace Editor {

/// A kind of object that the user can create. Program::SetActiveTool() chooses one.
class ObjectTemplate : public Object {
public:
    /// From one element of a group's "objects" in the configuration.
    explicit ObjectTemplate(const Json& description);

    /// Builds `propertyBar`, hidden, at the right end of `parent`: a control for each property, the first one
    /// rightmost.
    std::shared_ptr<Widget> CreatePropertyBar(const std::shared_ptr<Widget>& parent);

    /// Ticks its menu entry, presses its button and shows its property bar, or the opposite.
    void SetActive(bool active);

    WString name;
    std::shared_ptr<Icon> icon;

    /// As configured, except that building the bar fills in the open ends of ranges.
    Json properties;

    /// Each is null when the "Create" menu, the object bar or the toolbar that would hold it does not exist.
    std::shared_ptr<Widget> menuItem, button, propertyBar;
};

/// Adds the configuration's "objectTemplates" to the program and its "Create" menu. False when that is not an array.
bool LoadObjectTemplates();

} // namespace Editor
} // namespace BrelkEngine
