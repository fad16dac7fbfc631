#pragma once

#include "Classes/Files/Buffer.h"
#include "Classes/Files/Stream.h"
#include "PluginSDK/MemReader.h"

namespace BrelkEngine {

/// A MemReader that keeps its bytes alive. Loaders parse with it and catch FormatError once, at the top.
class BinaryReader : public MemReader {
public:
    using MemReader::MemReader;

    explicit BinaryReader(std::shared_ptr<Buffer> bytes)
        : MemReader(bytes->Data(), bytes->GetSize()), buffer(std::move(bytes)) {}

    /// Takes the rest of the stream; position 0 of the reader is where the stream stood.
    explicit BinaryReader(Stream& stream) : BinaryReader(stream.ReadRemaining()) {}

private:
    std::shared_ptr<Buffer> buffer;
};

} // namespace BrelkEngine
