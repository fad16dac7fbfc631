#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <span>
#include <stdexcept>
#include <string>
#include <type_traits>
#include <vector>

namespace BrelkEngine {

/// A file or packet is damaged.
class FormatError : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

/// Reads little-endian values from memory that it does not own and does not trust.
/// Anything past the end throws FormatError, before any memory is allocated for it.
class MemReader {
public:
    static constexpr int MAX_NESTING = 256;

    MemReader(const void* data, uint64_t size) : bytes(static_cast<const uint8_t*>(data), size) {}
    explicit MemReader(std::span<const uint8_t> bytes) : bytes(bytes) {}

    uint64_t GetSize() const { return bytes.size(); }
    uint64_t GetPosition() const { return position; }
    uint64_t GetRemaining() const { return bytes.size() - position; }
    bool Eof() const { return GetRemaining() == 0; }

    void Seek(uint64_t target) {
        if (target > bytes.size()) throw FormatError("offset past the end of the data");
        position = target;
    }

    void Skip(uint64_t count) { Bytes(count); }

    /// A view of the next bytes, without a copy.
    std::span<const uint8_t> Bytes(uint64_t count) {
        CheckCount(count, 1);
        position += count;
        return bytes.subspan(position - count, count);
    }

    void Read(void* destination, uint64_t count) {
        const auto source = Bytes(count);
        if (count > 0) std::memcpy(destination, source.data(), count);
    }

    template <typename T>
    T Read() {
        static_assert(std::is_trivially_copyable_v<T>);
        T value;
        Read(&value, sizeof(T));
        return value;
    }

    template <typename T>
    std::vector<T> Array(uint64_t count) {
        static_assert(std::is_trivially_copyable_v<T>);
        std::vector<T> values(CheckCount(count, sizeof(T)));
        Read(values.data(), count * sizeof(T));
        return values;
    }

    /// Gives `count` back when that many records of at least `recordSize` bytes can follow. A negative count cannot.
    uint64_t CheckCount(uint64_t count, uint64_t recordSize) const {
        if (count > GetRemaining() / std::max<uint64_t>(recordSize, 1)) throw FormatError("unexpected end of the data");
        return count;
    }

    /// Text up to a zero byte, which is consumed.
    std::string ReadString() {
        const auto rest = bytes.subspan(position);
        const std::string text(rest.begin(), std::ranges::find(rest, 0));
        Skip(text.size() + 1);
        return text;
    }

    /// Consumes exactly `length` bytes and gives the text before the first zero among them.
    std::string ReadString(uint64_t length) {
        const auto field = Bytes(length);
        return std::string(field.begin(), std::ranges::find(field, 0));
    }

    /// UTF-16 up to a zero unit, which is consumed.
    std::u16string ReadWString() {
        std::u16string text;
        while (const auto unit = Read<char16_t>()) text += unit;
        return text;
    }

    /// A reader of the next `size` bytes alone, one level deeper. Throws beyond MAX_NESTING levels.
    MemReader Chunk(uint64_t size) {
        CheckNesting(depth + 1);
        MemReader chunk(Bytes(size));
        chunk.depth = depth + 1;
        return chunk;
    }

    /// For parsers that recurse without chunks.
    static void CheckNesting(int depth) {
        if (depth > MAX_NESTING) throw FormatError("nested too deeply");
    }

private:
    std::span<const uint8_t> bytes;
    uint64_t position = 0;
    int depth = 0;
};

} // namespace BrelkEngine
