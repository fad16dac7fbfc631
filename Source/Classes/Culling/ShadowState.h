#pragma once

#include "Classes/Culling/Mirror.h"

#include <optional>

namespace BrelkEngine::Culling {

/// Names the look that something has for lights. Whatever may alter their pictures renews a stamp, and a light that
/// finds only known stamps has nothing to redraw. Culling thread only.
template <class Aspect>
class LookStamp {
public:
    void Renew() { value = ++latest; }
    uint64_t Get() const { return value; }

    /// Has the lights look whether they still find the same stamps.
    static void ReportChange() { ++latest; }

    /// Grows with every change.
    static uint64_t GetLatest() { return latest; }

private:
    static inline uint64_t latest = 0;
    uint64_t value = 0;
};

/// For what shapes a shadow.
using CasterStamp = LookStamp<struct ShapeAspect>;

/// For what only probes see besides: colours, textures and the light of the surroundings.
using ColorStamp = LookStamp<struct ColorAspect>;

/// Decides when the picture of one light, its shadow map or what a probe has captured, is out of date. That ends only
/// when the rendering thread has drawn the casters in their places, so lists that are dropped need no care, nor do
/// casters that glide.
class ShadowState {
public:
    explicit ShadowState(bool seesColors = false) : seesColors(seesColors) {}

    /// Has the map drawn again although its casters are the same.
    void Invalidate() { digest.reset(); }

    /// False while nothing can have changed.
    bool NeedsLook() const { return !digest || IsStale() || seenChanges != CountChanges(); }

    /// Takes a digest of the casters that the pass `serial` has found, and returns whether they must be drawn.
    bool Look(uint64_t newDigest, uint64_t serial);

    /// The casters have been drawn as that pass has seen them.
    void SetDrawn(uint64_t serial) { drawnSerial = serial; }

private:
    bool IsStale() const { return drawnSerial < requiredSerial; }
    uint64_t CountChanges() const { return CasterStamp::GetLatest() + (seesColors ? ColorStamp::GetLatest() : 0); }

    const bool seesColors;
    std::optional<uint64_t> digest;
    uint64_t seenChanges = 0;
    uint64_t requiredSerial = 0;
    uint64_t drawnSerial = 0;
};

} // namespace BrelkEngine::Culling
