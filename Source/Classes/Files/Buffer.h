#pragma once

#include "Classes/Core/Object.h"
#include "Classes/Core/String.h"
#include "Classes/Files/Flags.h"

#include <cstdint>
#include <cstdlib>
#include <memory>
#include <span>

namespace BrelkEngine {

/// A block of bytes. Values are little-endian; any access past the end raises RuntimeError.
class Buffer : public Object {
public:
    static constexpr uint64_t MAX_SIZE = uint64_t(1) << 32;

    enum class Contents { Zeros, Undefined };

    explicit Buffer(uint64_t size, Contents contents = Contents::Zeros);
    Buffer(void* data, uint64_t size, std::shared_ptr<const void> owner);
    Buffer(const Buffer&) = delete;
    Buffer& operator=(const Buffer&) = delete;

    /// Valid until the next Resize().
    uint8_t* Data() { return bytes.data(); }
    const uint8_t* Data() const { return bytes.data(); }
    std::span<uint8_t> Bytes() { return bytes; }
    std::span<const uint8_t> Bytes() const { return bytes; }
    uint64_t GetSize() const { return bytes.size(); }

    /// Keeps the contents and zeroes new bytes. `headroom` reserves 30 % more, for a buffer that keeps growing.
    void Resize(uint64_t size, bool headroom = false);

    /// Sets every byte to zero.
    void Clear();

    /// Copies from this buffer into `destination`.
    void CopyFrom(uint64_t sourceOffset, const std::shared_ptr<Buffer>& destination, uint64_t destinationOffset,
                  uint64_t count) const;

    /// Saves atomically.
    bool Save(const WString& path) const;

    void PeekMemory(uint64_t offset, void* destination, uint64_t count) const;
    void PokeMemory(uint64_t offset, const void* source, uint64_t count);

    template <typename T>
    T Peek(uint64_t offset) const {
        T value;
        PeekMemory(offset, &value, sizeof(T));
        return value;
    }
    template <typename T>
    void Poke(uint64_t offset, const T& value) {
        PokeMemory(offset, &value, sizeof(T));
    }

    uint8_t PeekByte(uint64_t offset) const { return Peek<uint8_t>(offset); }
    uint16_t PeekShort(uint64_t offset) const { return Peek<uint16_t>(offset); }
    int32_t PeekInt(uint64_t offset) const { return Peek<int32_t>(offset); }
    float PeekFloat(uint64_t offset) const { return Peek<float>(offset); }
    void PokeByte(uint64_t offset, uint8_t value) { Poke(offset, value); }
    void PokeShort(uint64_t offset, uint16_t value) { Poke(offset, value); }
    void PokeInt(uint64_t offset, int32_t value) { Poke(offset, value); }
    void PokeFloat(uint64_t offset, float value) { Poke(offset, value); }

    /// Up to a zero or the end of the buffer.
    String PeekString(uint64_t offset) const;
    WString PeekWString(uint64_t offset) const;

    /// The text and a terminating zero.
    void PokeString(uint64_t offset, const String& text);
    void PokeWString(uint64_t offset, const WString& text);

private:
    struct FreeBlock {
        void operator()(uint8_t* block) const { std::free(block); }
    };

    void CheckRange(uint64_t offset, uint64_t count) const;

    std::unique_ptr<uint8_t[], FreeBlock> storage;
    uint64_t capacity = 0;
    std::span<uint8_t> bytes; // views `storage`, or the foreign memory of a static buffer
    std::shared_ptr<const void> owner;
    bool isStatic = false;
};

/// Filled with zeros. More than Buffer::MAX_SIZE is a runtime error.
std::shared_ptr<Buffer> CreateBuffer(uint64_t size = 0);

/// For a caller that writes every byte, and so need not wait for zeros.
std::shared_ptr<Buffer> CreateUnfilledBuffer(uint64_t size);

/// Holds a copy of the bytes.
std::shared_ptr<Buffer> CreateBuffer(const void* data, uint64_t size);

/// Views memory that stays valid for as long as `owner` lives. Cannot be resized.
std::shared_ptr<Buffer> CreateStaticBuffer(const void* data, uint64_t size,
                                           std::shared_ptr<const void> owner = nullptr);

/// A whole file, or null.
std::shared_ptr<Buffer> LoadBuffer(const WString& path, int flags = LOAD_DEFAULT);

} // namespace BrelkEngine
