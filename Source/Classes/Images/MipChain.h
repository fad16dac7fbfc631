#pragma once

#include <memory>
#include <vector>

namespace BrelkEngine {

class Pixmap;

using MipChain = std::vector<std::shared_ptr<Pixmap>>;

/// `top` followed by its halves, until a side is one pixel long. Empty on failure, which is printed.
MipChain BuildMipChain(const std::shared_ptr<Pixmap>& top);

/// The slices followed by those of each smaller level, down to one slice of one pixel. Every side and the number of
/// slices must be a power of two. Empty on failure, which is printed.
MipChain BuildVolumeMipChain(MipChain slices);

} // namespace BrelkEngine
