#include "Classes/Files/PipeStream.h"

#include "Platform/System/Pipe.h"

namespace BrelkEngine {

PipeStream::PipeStream(std::shared_ptr<Platform::Pipe> pipe) : BufferStream(CreateBuffer()), pipe(std::move(pipe)) {}

uint64_t PipeStream::GetSize() {
    Buffer& held = *GetBuffer();
    if (pipe && CanRead()) {
        const std::string arrived = pipe->Take();
        const uint64_t end = held.GetSize();
        held.Resize(end + arrived.size(), true);
        held.PokeMemory(end, arrived.data(), arrived.size());
    }
    return held.GetSize();
}

uint64_t PipeStream::Write(const void* data, uint64_t size) {
    if (!pipe) return 0;
    RequireWrite();
    return pipe->Write(data, size);
}

void PipeStream::Close() {
    GetSize();
    // An output stays open, and drained by Process::Wait(), lest the child die of a broken pipe.
    if (pipe && CanWrite()) pipe->Close();
    pipe.reset();
}

} // namespace BrelkEngine
