#pragma once

#include "Classes/Core/Json.h"

#include <memory>

namespace BrelkEngine {

class Widget;

namespace Editor {

/// Builds the menu bar of a file of the form {"menu": {"name": "", "enabled": true, "kids": [...]}}. A relative path is
/// looked for as FindProgramData() does. Null when the file has no such object.
std::shared_ptr<Widget> LoadMenu(const WString& path, const std::shared_ptr<Widget>& parent, int style = 0);

/// One item with its sub-items; null when `item` is not an object.
std::shared_ptr<Widget> BuildMenu(const Json& item, const std::shared_ptr<Widget>& parent, int style = 0);

/// The menu bar of a document that has been read. A template, so that a path is never taken for a JSON string.
template <std::same_as<Json> Document>
std::shared_ptr<Widget> LoadMenu(const Document& document, const std::shared_ptr<Widget>& parent, int style = 0) {
    return BuildMenu(Member(document, "menu"), parent, style);
}

} // namespace Editor
} // namespace BrelkEngine
