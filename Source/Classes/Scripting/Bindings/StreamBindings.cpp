#include "Classes/Files/BufferStream.h"
#include "Classes/Scripting/Binding.h"
#include "Classes/Scripting/VirtualMachine.h"

namespace BrelkEngine::Lua {
namespace {

void ResizeBuffer(Buffer& buffer, uint64_t size, bool headroom) {
    buffer.Resize(size, headroom);
    Detail::WeighAgain(buffer);
}

void BindBuffer() {
    Class<Buffer>("BufferClass")
        .Method("GetSize", &Buffer::GetSize)
        .Method("Resize", &ResizeBuffer, false)
        .Method("Clear", &Buffer::Clear)
        .Method("CopyFrom", [](Buffer& source, uint64_t from, Buffer& destination, uint64_t to,
                               uint64_t count) { source.CopyFrom(from, destination.Self<Buffer>(), to, count); })
        .Method("Save", &Buffer::Save)
        .Method("PeekByte", &Buffer::PeekByte)
        .Method("PeekShort", &Buffer::PeekShort)
        .Method("PeekInt", &Buffer::PeekInt)
        .Method("PeekFloat", &Buffer::PeekFloat)
        .Method("PeekString", &Buffer::PeekString)
        .Method("PeekWString", &Buffer::PeekWString)
        .Method("PokeByte", &Buffer::PokeByte)
        .Method("PokeShort", &Buffer::PokeShort)
        .Method("PokeInt", &Buffer::PokeInt)
        .Method("PokeFloat", &Buffer::PokeFloat)
        .Method("PokeString", &Buffer::PokeString)
        .Method("PokeWString", &Buffer::PokeWString)
        .Debug([](Buffer& buffer, const Table& table) { table.Set("size", buffer.GetSize()); });
    Function("CreateBuffer", Overload<uint64_t>(&CreateBuffer), 0);
    Function("LoadBuffer", &LoadBuffer, LOAD_DEFAULT);
}

uint64_t ReadInto(Stream& stream, Buffer& buffer, uint64_t offset, uint64_t size) {
    return stream.Read(buffer.Self<Buffer>(), offset, size);
}

uint64_t WriteFrom(Stream& stream, Buffer& buffer, uint64_t offset, uint64_t size) {
    return stream.Write(buffer.Self<Buffer>(), offset, size);
}

} // namespace

void BindStreams() {
    BindBuffer();
    Class<Stream>("StreamClass")
        .Property("path", &Stream::GetPath)
        .Method("GetPosition", &Stream::GetPosition)
        .Method("GetSize", &Stream::GetSize)
        .Method("Seek", &Stream::Seek)
        .Method("Eof", &Stream::Eof)
        .Method("Align", &Stream::Align)
        .Method("Flush", &Stream::Flush)
        .Method("Close", &Stream::Close)
        .Method("Read", &ReadInto)
        .Method("ReadByte", &Stream::ReadByte)
        .Method("ReadShort", &Stream::ReadShort)
        .Method("ReadInt", &Stream::ReadInt)
        .Method("ReadFloat", &Stream::ReadFloat)
        .Method("ReadDouble", &Stream::ReadDouble)
        .Method("ReadString", &Stream::ReadString, 0)
        .Method("ReadWString", &Stream::ReadWString, 0)
        .Method("ReadLine", &Stream::ReadLine)
        .Method("ReadWLine", &Stream::ReadWLine)
        .Method("Write", &WriteFrom)
        .Method("WriteByte", &Stream::WriteByte)
        .Method("WriteShort", &Stream::WriteShort)
        .Method("WriteInt", &Stream::WriteInt)
        .Method("WriteFloat", &Stream::WriteFloat)
        .Method("WriteDouble", &Stream::WriteDouble)
        .Method("WriteString", &Stream::WriteString, true)
        .Method("WriteWString", &Stream::WriteWString, true)
        .Method("WriteLine", &Stream::WriteLine)
        .Method("WriteWLine", &Stream::WriteWLine)
        .Debug([](Stream& stream, const Table& table) { table.Set("path", stream.GetPath()); });

    Class<BufferStream, Stream>("BufferStreamClass");
    Function("CreateBufferStream", &CreateBufferStream, nullptr, "");
}

} // namespace BrelkEngine::Lua
