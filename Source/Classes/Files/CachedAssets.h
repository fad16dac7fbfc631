#pragma once

#include <memory>
#include <vector>

namespace BrelkEngine {

class Asset;

/// All that is in the asset cache. FindCachedAsset() gives the one of a path.
std::vector<std::shared_ptr<Asset>> GetCachedAssets();

} // namespace BrelkEngine
