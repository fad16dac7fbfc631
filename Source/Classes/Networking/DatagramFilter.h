#pragma once

struct _ENetEvent;
struct _ENetHost;

namespace BrelkEngine::Core {

/// See each datagram before enet does, which lets strangers take every place and joined peers all memory and time.
/// Return 1 to drop it. What is dropped and matters, an honest peer sends again.
int FilterForServer(_ENetHost* host, _ENetEvent*);
int FilterForClient(_ENetHost* host, _ENetEvent*);

} // namespace BrelkEngine::Core
