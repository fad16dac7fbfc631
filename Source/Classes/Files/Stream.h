#pragma once

#include "Classes/Core/Object.h"
#include "Classes/Core/String.h"

#include <cstdint>
#include <memory>

namespace BrelkEngine {

class Buffer;
class Package;

/// A positioned sequence of bytes, little-endian. Use one from one thread at a time.
/// Files are opened in FileSystem.h, memory in BufferStream.h; parse untrusted formats with a BinaryReader.
class Stream : public Object {
public:
    virtual uint64_t GetPosition() = 0;
    virtual uint64_t GetSize() = 0;

    /// Raises RuntimeError past the end.
    virtual void Seek(uint64_t position) = 0;

    /// Gives the number of bytes read. Past the end, a memory stream reads less and a file raises RuntimeError.
    virtual uint64_t Read(void* data, uint64_t size) = 0;

    /// Gives the number of bytes written.
    virtual uint64_t Write(const void* data, uint64_t size) = 0;

    virtual void Flush() {}

    /// A file raises RuntimeError when anything written did not reach it. Destruction closes without raising.
    virtual void Close() = 0;

    bool Eof() { return GetRemaining() == 0; }
    uint64_t GetRemaining();

    /// Appends zeros until the size is a multiple of `alignment`. False for a negative one or above 16 MiB.
    bool Align(int alignment);

    /// Reads to the end. A BufferStream at its start gives its own buffer instead of a copy.
    virtual std::shared_ptr<Buffer> ReadRemaining();

    /// Transfer part of a buffer.
    uint64_t Read(const std::shared_ptr<Buffer>& buffer, uint64_t offset, uint64_t size);
    uint64_t Write(const std::shared_ptr<Buffer>& buffer, uint64_t offset, uint64_t size);

    /// These give 0 when too few bytes remain.
    uint8_t ReadByte();
    int16_t ReadShort();
    int32_t ReadInt();
    float ReadFloat();
    double ReadDouble();

    /// Read up to a zero, which is consumed, the end, or `length` units (0: no limit).
    String ReadString(uint64_t length = 0);
    WString ReadWString(uint64_t length = 0);

    /// A line ends at LF, CR, CR LF, a zero or the end.
    String ReadLine();
    WString ReadWLine();

    void WriteByte(uint8_t value) { Write(&value, sizeof value); }
    void WriteShort(int16_t value) { Write(&value, sizeof value); }
    void WriteInt(int32_t value) { Write(&value, sizeof value); }
    void WriteFloat(float value) { Write(&value, sizeof value); }
    void WriteDouble(double value) { Write(&value, sizeof value); }
    void WriteString(const String& text, bool terminate = true);
    void WriteWString(const WString& text, bool terminate = true);

    /// Ends the line with CR LF.
    void WriteLine(const String& text);

    /// Writes UTF-16 and ends the line with LF.
    void WriteWLine(const WString& text);

    /// The path that it was opened with. Loaders and encoders choose by its extension, so a memory stream may get one.
    const WString& GetPath() const { return path; }
    void SetPath(const WString& value) { path = value; }

    /// The package that it reads from, if any and while that lives.
    std::shared_ptr<Package> GetPackage() const { return package.lock(); }
    void SetPackage(const std::shared_ptr<Package>& value) { package = value; }

    bool CanRead() const { return readable; }
    bool CanWrite() const { return writable; }
    void SetPermissions(bool read, bool write);

protected:
    void RequireRead() const;
    void RequireWrite() const;

private:
    WString path;
    std::weak_ptr<Package> package;
    bool readable = true;
    bool writable = true;
};

/// From now on the stream receives every printed line, as UTF-16.
void AddPrintStream(std::shared_ptr<Stream> stream);

} // namespace BrelkEngine
