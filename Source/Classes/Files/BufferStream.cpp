#include "Classes/Files/BufferStream.h"

#include "Classes/Core/Report.h"

#include <algorithm>

namespace BrelkEngine {

BufferStream::BufferStream(std::shared_ptr<Buffer> buffer) : buffer(std::move(buffer)) {}

uint64_t BufferStream::GetSize() {
    return buffer ? buffer->GetSize() : 0;
}

void BufferStream::Seek(uint64_t target) {
    if (target > GetSize()) RuntimeError("BufferStream overrun error.");
    position = target;
}

uint64_t BufferStream::Read(void* data, uint64_t size) {
    RequireRead();
    const uint64_t count = std::min(size, GetRemaining());
    if (count == 0) return 0;
    buffer->PeekMemory(position, data, count);
    position += count;
    return count;
}

uint64_t BufferStream::Write(const void* data, uint64_t size) {
    RequireWrite();
    if (!buffer) return 0;
    std::vector<uint8_t> ownBytes;
    if (position + size > buffer->GetSize()) {
        // Growing moves the buffer, and with it a source that lies inside.
        if (reinterpret_cast<uintptr_t>(data) - reinterpret_cast<uintptr_t>(buffer->Data()) < buffer->GetSize()) {
            ownBytes.assign(static_cast<const uint8_t*>(data), static_cast<const uint8_t*>(data) + size);
            data = ownBytes.data();
        }
        buffer->Resize(position + size, true);
    }
    buffer->PokeMemory(position, data, size);
    position += size;
    return size;
}

std::shared_ptr<Buffer> BufferStream::ReadRemaining() {
    if (!buffer || position > 0) return Stream::ReadRemaining();
    RequireRead();
    position = GetSize();
    return buffer;
}

void BufferStream::Close() {
    buffer.reset();
    position = 0;
}

std::shared_ptr<BufferStream> CreateBufferStream(std::shared_ptr<Buffer> buffer, const WString& path) {
    auto stream = std::make_shared<BufferStream>(buffer ? std::move(buffer) : CreateBuffer());
    stream->SetPath(path);
    return stream;
}

} // namespace BrelkEngine
