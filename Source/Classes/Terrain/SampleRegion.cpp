#include "Classes/Terrain/SampleRegion.h"

#include <algorithm>

namespace BrelkEngine {
namespace {

constexpr size_t MAX_REGIONS = 8;

/// A region of its own costs about as much as this many samples.
constexpr int64_t REGION_COST = 4096;

SampleRegion Join(SampleRegion a, const SampleRegion& b) {
    a.Add(b);
    return a;
}

} // namespace

void SampleRegions::Add(SampleRegion region) {
    if (std::ranges::any_of(regions, [&](const SampleRegion& other) { return other.Contains(region); })) return;
    const auto getWaste = [&](const SampleRegion& other) {
        return Join(region, other).CountSamples() - region.CountSamples() - other.CountSamples();
    };
    while (!regions.empty()) {
        const auto nearest = std::ranges::min_element(regions, {}, getWaste);
        if (getWaste(*nearest) > REGION_COST && regions.size() < MAX_REGIONS) break;
        region.Add(*nearest);
        regions.erase(nearest);
    }
    regions.push_back(region);
}

} // namespace BrelkEngine
