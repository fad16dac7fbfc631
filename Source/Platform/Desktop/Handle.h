#pragma once

#include <memory>

namespace BrelkEngine::Desktop {

template <auto RELEASE>
struct Releaser {
    template <typename T>
    void operator()(T* object) const {
        RELEASE(object);
    }
};

/// Owns an object of a C library, which the function RELEASE frees.
template <typename T, auto RELEASE>
using Handle = std::unique_ptr<T, Releaser<RELEASE>>;

} // namespace BrelkEngine::Desktop
