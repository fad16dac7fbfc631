#pragma once

class btDispatcher;

namespace BrelkEngine::Physics {

/// Bullet collides with each triangle and with each piece of scenery by itself. This mends what that gets wrong, for
/// all contacts of a substep at once:
///
/// - A body that has sunk deep into a surface is pushed out on the near side of its shape, which may be the far side of
///   the surface. It must get back to where its centre of mass still is.
/// - A body stumbles over the edges between the triangles of a surface, and over the ends of pieces that lie side by
///   side. Where a face goes on beyond an edge, the contact pushes as that face does.
void MendSurfaceContacts(btDispatcher& dispatcher);

} // namespace BrelkEngine::Physics
