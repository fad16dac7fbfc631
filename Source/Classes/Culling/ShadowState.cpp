#include "Classes/Culling/ShadowState.h"

#include "Classes/Core/ThreadManager.h"

namespace BrelkEngine::Culling {

bool ShadowState::Look(uint64_t newDigest, uint64_t serial) {
    seenChanges = CountChanges();
    if (digest != newDigest) {
        digest = newDigest;
        // With a rendering thread, casters still glide towards their places while the first list is drawn.
        requiredSerial = Mirror::GetThreadManager()->IsSynchronous() ? serial : serial + 1;
    }
    return IsStale();
}

} // namespace BrelkEngine::Culling
