#pragma once

#include "Classes/Culling/Mirror.h"
#include "Classes/Math/Vector.h"

namespace BrelkEngine::Culling {

/// The culling thread's mirror of a render target. Its owner posts SetSize() whenever the size changes.
class CullingBuffer : public Mirror {
public:
    void SetSize(int width, int height) { size = {width, height}; }
    iVec2 GetSize() const { return size; }

private:
    iVec2 size;
};

/// The mirror of a window, which is the target of every camera that has none of its own.
using CullingContext = CullingBuffer;

} // namespace BrelkEngine::Culling
