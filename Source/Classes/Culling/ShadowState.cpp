#include "Classes/Culling/ShadowState.h"

namespace BrelkEngine::Culling {

bool ShadowState::Look(uint64_t newDigest, uint64_t serial) {
    seenChanges = CountChanges();
    if (digest != newDigest) {
        digest = newDigest;
        requiredSerial = serial;
    }
    return IsStale();
}

} // namespace BrelkEngine::Culling
