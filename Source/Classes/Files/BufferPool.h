#pragma once

#include "Classes/Files/Buffer.h"

namespace BrelkEngine::Core {

/// The source of the short-lived buffers that carry data between threads. Any thread may use it.
/// Released buffers are not kept, since a queued command may still read them; the allocator does the recycling.
class BufferPool {
public:
    static std::shared_ptr<Buffer> Get(uint64_t size) { return CreateBuffer(size); }
    static void Release(std::shared_ptr<Buffer>& buffer) { buffer.reset(); }
};

} // namespace BrelkEngine::Core
