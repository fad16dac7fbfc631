#pragma once

class btDispatcher;
class btPersistentManifold;

namespace BrelkEngine::Physics {

/// Bullet collides each triangle of a mesh or a height field by itself. This mends what that gets wrong:
///
/// - A body that has sunk deep into a surface is pushed out on the near side of its shape, which may be the far side of
///   the surface. It must get back to where its centre of mass still is.
/// - On a flat floor a body stumbles over the edges between triangles. A contact with an edge goes when the body
///   already rests on the plane of that triangle.
void MendSurfaceContacts(btPersistentManifold& manifold);

/// For all manifolds of a substep at once: a body also stumbles over the pieces of a floor or a wall that lie side by
/// side, whatever their shapes. A contact with the side of one is turned upright when the body rests on the flush face
/// of its neighbour.
void MendSeams(btDispatcher& dispatcher);

} // namespace BrelkEngine::Physics
