#pragma once

#include "Classes/Models/Mesh.h"

namespace BrelkEngine {

/// Cells along each side of a terrain patch.
inline constexpr int PATCH_SIZE = 64;
inline constexpr int PATCH_LEVELS = 5;

/// Adds the built-in files "Source/patch1.indicearray" to "Source/patch5.vertexarray". May be called before main().
void AddPatchFiles();

/// The flat triangles from (0, 0, 0) to (PATCH_SIZE, 0, PATCH_SIZE) of a level from 0, read from those files. Each
/// level halves the detail inside but keeps every sample of the border, so that any two meet without cracks.
std::shared_ptr<Mesh> LoadPatchMesh(int level);

/// The same square as an even grid of quads, for cameras that tessellate.
std::shared_ptr<Mesh> CreateQuadPatchMesh(int level);

} // namespace BrelkEngine
