#pragma once

#include <cstdint>
#include <type_traits>
#include <vector>

namespace BrelkEngine {

/// Appends little-endian values to a block of memory that it owns.
class MemWriter {
public:
    const uint8_t* Data() const { return bytes.data(); }
    uint64_t GetSize() const { return bytes.size(); }

    void Write(const void* data, uint64_t size) {
        const auto* first = static_cast<const uint8_t*>(data);
        bytes.insert(bytes.end(), first, first + size);
    }

    template <typename T>
    void Write(const T& value) {
        static_assert(std::is_trivially_copyable_v<T>);
        Write(&value, sizeof(T));
    }

    /// The elements of a vector, string or span, without their count.
    template <typename Container>
    void Array(const Container& values) {
        Write(values.data(), values.size() * sizeof(*values.data()));
    }

private:
    std::vector<uint8_t> bytes;
};

} // namespace BrelkEngine
