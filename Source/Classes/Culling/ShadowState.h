#pragma once

#include "Classes/Culling/Mirror.h"

#include <optional>

namespace BrelkEngine::Culling {

/// Names the look that a caster has for lights. Whatever may alter a shadow renews a stamp, and a light whose casters
/// all kept theirs has nothing to redraw. Culling thread only.
class CasterStamp {
public:
    void Renew() { value = ++latest; }
    uint64_t Get() const { return value; }

    /// Has the lights look whether they still find the same casters.
    static void ReportChange() { ++latest; }

    /// Grows with every change.
    static uint64_t GetLatest() { return latest; }

private:
    static inline uint64_t latest = 0;
    uint64_t value = 0;
};

/// Decides when the shadow map of one light is out of date. That ends only when the rendering thread has drawn a list
/// that was culled late enough, so lists that are dropped need no care.
class ShadowState {
public:
    /// Has the map drawn again although its casters are the same.
    void Invalidate() { digest.reset(); }

    /// False while nothing can have changed.
    bool NeedsLook() const { return !digest || IsStale() || seenChanges != CasterStamp::GetLatest(); }

    /// Takes a digest of the casters that the pass `serial` has found, and returns whether they must be drawn.
    bool Look(uint64_t newDigest, uint64_t serial);

    /// The list of that pass has been drawn.
    void SetDrawn(uint64_t serial) { drawnSerial = serial; }

private:
    bool IsStale() const { return drawnSerial < requiredSerial; }

    std::optional<uint64_t> digest;
    uint64_t seenChanges = 0;
    uint64_t requiredSerial = 0;
    uint64_t drawnSerial = 0;
};

} // namespace BrelkEngine::Culling
