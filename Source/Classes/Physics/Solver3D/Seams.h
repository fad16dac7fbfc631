#pragma once

class btPersistentManifold;

namespace BrelkEngine::Physics {

/// Bullet collides each triangle by itself, so a body on a flat floor stumbles over the edges between them. This drops
/// a contact with an edge when the body already rests on the plane of that triangle.
void RemoveSeamContacts(btPersistentManifold& manifold);

} // namespace BrelkEngine::Physics
