#pragma once

#include "Classes/Core/Object.h"

#include <mutex>

namespace BrelkEngine {

/// A lock that the holding thread may take again. Hold it with std::scoped_lock where the scope allows.
class Mutex : public Object, public std::recursive_mutex {
public:
    void Lock() { lock(); }
    void Unlock() { unlock(); }
};

inline std::shared_ptr<Mutex> CreateMutex() {
    return std::make_shared<Mutex>();
}

} // namespace BrelkEngine
