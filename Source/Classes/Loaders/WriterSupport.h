#pragma once

#include "Classes/Core/String.h"

#include <cstdint>
#include <set>
#include <vector>

// What the writers of exchange formats share.

namespace BrelkEngine {
class Mesh;
}

namespace BrelkEngine::Core {

/// Hands out names, adding a number to those that were handed out before.
class UniqueNames {
public:
    WString Take(const WString& stem, const WString& suffix = {});

private:
    std::set<WString> taken;
};

/// The corners of a mesh's triangles or quads, in the order that keeps their fronts once X is mirrored.
std::vector<uint32_t> GetMirroredCorners(const Mesh& mesh);

} // namespace BrelkEngine::Core
