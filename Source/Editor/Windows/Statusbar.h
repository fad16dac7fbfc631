#pragma once

#include "Classes/Core/Object.h"

#include <vector>

namespace BrelkEngine {

class Widget;

namespace Editor {

/// The strip of status labels along the bottom of a window. Its owner writes the texts.
class Statusbar : public Object {
public:
    /// Builds the strip and its first label.
    bool Initialize(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent);

    std::shared_ptr<Widget> panel;
    std::vector<std::shared_ptr<Widget>> labels;
};

} // namespace Editor
} // namespace BrelkEngine
