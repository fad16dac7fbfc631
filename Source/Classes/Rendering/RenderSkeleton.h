#pragma once

#include "Classes/Rendering/Mirror.h"

namespace BrelkEngine::Render {

/// The rendering thread's handle of a skeleton: its row in the skeleton texture.
class RenderSkeleton : public Mirror {
public:
    /// Must arrive before the skeleton is given to a node.
    void SetID(int value);
    int GetID() const { return id; }

private:
    int id = -1;
};

} // namespace BrelkEngine::Render
