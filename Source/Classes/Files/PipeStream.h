#pragma once

#include "Classes/Files/BufferStream.h"

namespace BrelkEngine {

namespace Platform {
class Pipe;
}

/// One end of a pipe to a child process. Reading never blocks: the stream holds all that has arrived so far, and
/// Eof() is true whenever that has been consumed, even while the child still runs.
class PipeStream : public BufferStream {
public:
    explicit PipeStream(std::shared_ptr<Platform::Pipe> pipe);

    using BufferStream::Write;

    /// Takes in what is waiting in the pipe.
    uint64_t GetSize() override;

    /// Blocks until the child has taken everything; 0 once either end is closed.
    uint64_t Write(const void* data, uint64_t size) override;

    /// Closing the child's input tells it that no more follows. What has arrived stays readable.
    void Close() override;

private:
    std::shared_ptr<Platform::Pipe> pipe;
};

} // namespace BrelkEngine
