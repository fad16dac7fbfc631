#pragma once

class btDispatcher;

namespace BrelkEngine::Physics {

class WorkerGroup;

/// Bullet collides with each triangle and with each piece of scenery by itself, so that bodies stumble over the edges
/// inside a surface and over the ends of pieces that lie side by side. Where a face goes on beyond an edge, this has
/// the contact push as that face does.
void MendSurfaceContacts(btDispatcher& dispatcher, WorkerGroup& workers);

} // namespace BrelkEngine::Physics
