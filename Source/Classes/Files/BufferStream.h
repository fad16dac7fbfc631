#pragma once

#include "Classes/Files/Buffer.h"
#include "Classes/Files/Stream.h"

namespace BrelkEngine {

/// A stream over a shared buffer, which grows when written past its end.
class BufferStream : public Stream {
public:
    explicit BufferStream(std::shared_ptr<Buffer> buffer);

    /// Null once closed.
    const std::shared_ptr<Buffer>& GetBuffer() const { return buffer; }

    using Stream::Read;
    using Stream::Write;
    uint64_t GetPosition() override { return position; }
    uint64_t GetSize() override;
    void Seek(uint64_t position) override;
    uint64_t Read(void* data, uint64_t size) override;
    uint64_t Write(const void* data, uint64_t size) override;
    std::shared_ptr<Buffer> ReadRemaining() override;
    void Close() override;

private:
    std::shared_ptr<Buffer> buffer;
    uint64_t position = 0;
};

/// Starts at position 0, over a new empty buffer when none is given. `path` is only a name.
std::shared_ptr<BufferStream> CreateBufferStream(std::shared_ptr<Buffer> buffer = nullptr, const WString& path = {});

} // namespace BrelkEngine
