#pragma once

#include "Classes/Core/Object.h"
#include "Classes/Math/Vector.h"
#include "Platform/Desktop/WindowSystem.h"

#include <memory>
#include <vector>

namespace BrelkEngine {

/// One monitor. Positions and sizes are in screen pixels.
class Display : public Object {
public:
    explicit Display(Desktop::Monitor monitor);

    iVec2 GetPosition() const;
    iVec2 GetSize() const;

    /// Dots per inch divided by 96.
    float GetScale() const { return monitor.scale; }

    /// x, y, width and height of the part that the desktop's panels leave free.
    iVec4 GetWorkArea() const;

    /// Width, height and bits per pixel of each size that a full-screen window may have.
    std::vector<iVec3> GetGraphicsModes() const;

private:
    friend class Window;
    friend std::vector<std::shared_ptr<Display>> GetDisplays();

    Desktop::Monitor monitor;
};

/// The monitors as they are now, the primary one first; empty without a desktop. A monitor keeps its object.
std::vector<std::shared_ptr<Display>> GetDisplays();

/// The display that holds a screen point, or null.
std::shared_ptr<Display> GetDisplayAt(int x, int y);

} // namespace BrelkEngine
