#pragma once

#include <utility>

namespace BrelkEngine::Platform {

/// Owns a file descriptor.
class Descriptor {
public:
    explicit Descriptor(int value = -1) : value(value) {}
    Descriptor(Descriptor&& other) noexcept : value(std::exchange(other.value, -1)) {}
    Descriptor& operator=(Descriptor other) noexcept {
        std::swap(value, other.value);
        return *this;
    }
    ~Descriptor();

    int Get() const { return value; }
    explicit operator bool() const { return value >= 0; }

private:
    int value;
};

} // namespace BrelkEngine::Platform
