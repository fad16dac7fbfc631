#include "Classes/Core/Object.h"

#include "Classes/Core/GameEngine.h"

#include <unordered_set>

namespace BrelkEngine {

namespace {

struct RetainedObjects {
    RetainedObjects() { GetEngine()->AtShutdown(ReleaseRetained); }

    std::mutex mutex;
    std::unordered_set<std::shared_ptr<Object>> objects;
};

} // namespace

Object::~Object() = default;

String Object::ToString() const {
    return "0x" + Hex(reinterpret_cast<uintptr_t>(this));
}

void Object::Retain() {
    auto& retained = Core::Global<RetainedObjects>();
    std::scoped_lock lock(retained.mutex);
    retained.objects.insert(Self());
}

void ReleaseRetained() {
    auto& retained = Core::Global<RetainedObjects>();
    // Declared before the lock: destructors may retain other objects.
    decltype(retained.objects) released;
    std::scoped_lock lock(retained.mutex);
    released.swap(retained.objects);
}

} // namespace BrelkEngine
