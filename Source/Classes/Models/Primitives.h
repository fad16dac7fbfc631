#pragma once

#include "Classes/Models/Model.h"

// Models of generated geometry, centred on the origin with +Y up and without a material. `world` may be null.
// Each factory returns null, and creates nothing, when it is given too few sides or segments, or so many that the
// shape would have more than four million cells.

namespace BrelkEngine {

/// Made of triangles or quads.
std::shared_ptr<Model> CreateBox(std::shared_ptr<World> world, float width, float height, float depth, int xsegs = 1,
                                 int ysegs = 1, int zsegs = 1, MeshPrimitives polygonPoints = MESH_TRIANGLES);
std::shared_ptr<Model> CreateBox(std::shared_ptr<World> world, float size = 1);

/// Faces +Y; `height` runs along Z.
std::shared_ptr<Model> CreatePlane(std::shared_ptr<World> world, float width, float height, int xsegs = 1,
                                   int ysegs = 1, MeshPrimitives polygonPoints = MESH_TRIANGLES);

/// With no cap segments the base is left open.
std::shared_ptr<Model> CreateCone(std::shared_ptr<World> world, float radius = 0.5f, float height = 1, int sides = 16,
                                  int heightSegments = 1, int capSegments = 1);

/// A triangle mesh for the caps, unless there are no cap segments, and a quad mesh for the side.
std::shared_ptr<Model> CreateCylinder(std::shared_ptr<World> world, float radius = 0.5f, float height = 1,
                                      int sides = 16, int heightSegments = 1, int capSegments = 1);

/// `segments` rows of latitude and twice as many columns of longitude.
std::shared_ptr<Model> CreateSphere(std::shared_ptr<World> world, float radius = 0.5f, int segments = 16);

/// A subdivided cube pushed out onto a sphere.
std::shared_ptr<Model> CreateCubeSphere(std::shared_ptr<World> world, float radius = 0.5f, int segments = 8,
                                        MeshPrimitives polygonPoints = MESH_TRIANGLES);

} // namespace BrelkEngine
