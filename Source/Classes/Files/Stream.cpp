#include "Classes/Files/Stream.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/Buffer.h"

#include <optional>

namespace BrelkEngine {

namespace {

template <typename T>
std::optional<T> ReadValue(Stream& stream) {
    T value;
    if (stream.GetRemaining() < sizeof value || stream.Read(&value, sizeof value) != sizeof value) return std::nullopt;
    return value;
}

template <typename Char>
std::basic_string<Char> ReadText(Stream& stream, uint64_t length) {
    std::basic_string<Char> text;
    while (length == 0 || text.size() < length) {
        const Char unit = ReadValue<Char>(stream).value_or(0);
        if (unit == 0) break;
        text += unit;
    }
    return text;
}

template <typename Char>
std::basic_string<Char> ReadTextLine(Stream& stream) {
    std::basic_string<Char> line;
    Char unit;
    while ((unit = ReadValue<Char>(stream).value_or(0)) != 0 && unit != '\n' && unit != '\r') line += unit;
    if (unit == '\r') {
        const uint64_t afterReturn = stream.GetPosition();
        if (ReadValue<Char>(stream) != '\n') stream.Seek(afterReturn);
    }
    return line;
}

uint8_t* CheckedRange(const std::shared_ptr<Buffer>& buffer, uint64_t offset, uint64_t size) {
    if (!buffer || offset > buffer->GetSize() || size > buffer->GetSize() - offset)
        RuntimeError("Illegal buffer offset.");
    return buffer->Data() + offset;
}

} // namespace

uint64_t Stream::GetRemaining() {
    const uint64_t size = GetSize(), position = GetPosition();
    return position < size ? size - position : 0;
}

bool Stream::Align(int alignment) {
    constexpr int MAX_ALIGNMENT = 1 << 24;
    if (alignment <= 0 || alignment > MAX_ALIGNMENT) return alignment == 0;
    const std::vector<uint8_t> zeros((alignment - GetSize() % alignment) % alignment);
    if (zeros.empty()) return true;
    Seek(GetSize());
    return Write(zeros.data(), zeros.size()) == zeros.size();
}

std::shared_ptr<Buffer> Stream::ReadRemaining() {
    auto buffer = CreateUnfilledBuffer(GetRemaining());
    buffer->Resize(Read(buffer->Data(), buffer->GetSize()));
    return buffer;
}

uint64_t Stream::Read(const std::shared_ptr<Buffer>& buffer, uint64_t offset, uint64_t size) {
    return Read(CheckedRange(buffer, offset, size), size);
}

uint64_t Stream::Write(const std::shared_ptr<Buffer>& buffer, uint64_t offset, uint64_t size) {
    return Write(CheckedRange(buffer, offset, size), size);
}

uint8_t Stream::ReadByte() {
    return ReadValue<uint8_t>(*this).value_or(0);
}

int16_t Stream::ReadShort() {
    return ReadValue<int16_t>(*this).value_or(0);
}

int32_t Stream::ReadInt() {
    return ReadValue<int32_t>(*this).value_or(0);
}

float Stream::ReadFloat() {
    return ReadValue<float>(*this).value_or(0);
}

double Stream::ReadDouble() {
    return ReadValue<double>(*this).value_or(0);
}

String Stream::ReadString(uint64_t length) {
    return ReadText<char>(*this, length);
}

WString Stream::ReadWString(uint64_t length) {
    return ReadText<char16_t>(*this, length);
}

String Stream::ReadLine() {
    return ReadTextLine<char>(*this);
}

WString Stream::ReadWLine() {
    return ReadTextLine<char16_t>(*this);
}

void Stream::WriteString(const String& text, bool terminate) {
    Write(text.c_str(), text.size() + terminate);
}

void Stream::WriteWString(const WString& text, bool terminate) {
    Write(text.c_str(), (text.size() + terminate) * sizeof(char16_t));
}

void Stream::WriteLine(const String& text) {
    WriteString(text + "\r\n", false);
}

void Stream::WriteWLine(const WString& text) {
    WriteWString(text + "\n", false);
}

void Stream::SetPermissions(bool read, bool write) {
    readable = read;
    writable = write;
}

void Stream::RequireRead() const {
    if (!readable) RuntimeError("Stream does not have read permission.");
}

void Stream::RequireWrite() const {
    if (!writable) RuntimeError("Stream does not have write permission.");
}

void AddPrintStream(std::shared_ptr<Stream> stream) {
    if (!stream) return;
    Core::AddLineWriter([stream = std::move(stream)](const WString& line) {
        stream->WriteWLine(line);
        stream->Flush();
    });
}

} // namespace BrelkEngine
