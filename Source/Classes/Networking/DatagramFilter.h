#pragma once

#include <memory>

struct _ENetHost;

namespace BrelkEngine::Core {

struct SearchCosts;

/// Sees each datagram before enet does, which lets strangers take every place and joined peers all memory and time.
/// What is dropped and matters, an honest peer sends again. The host needs the result for as long as it lives.
std::shared_ptr<SearchCosts> FilterDatagrams(_ENetHost& host, bool isServer);

/// Sorting what has arrived can take enet seconds. Once it has searched enough for one frame, it reads nothing more
/// until it is allowed to go on.
bool HasSearchedEnough(const SearchCosts& costs);
void AllowSearches(SearchCosts& costs);

} // namespace BrelkEngine::Core
