#include "Classes/Terrain/MaterialLayers.h"

#include "Classes/Images/Pixmap.h"

#include <algorithm>
#include <cstring>
#include <numeric>

namespace BrelkEngine {
namespace {

constexpr uint8_t FULL_WEIGHT = 255;

uint8_t ToWeight(float fraction) {
    return uint8_t(Clamp(Round(fraction * FULL_WEIGHT), 0, FULL_WEIGHT));
}

float ToFraction(int weight) {
    return float(weight) / FULL_WEIGHT;
}

} // namespace

int MaterialLayers::Sample::FindSlot(int number) const {
    int slot = 0;
    while (slot < SLOTS && numbers[slot] != number) ++slot;
    return slot;
}

bool MaterialLayers::Sample::HasWeight() const {
    return weights != Bytes{};
}

void MaterialLayers::Sample::Paint(uint8_t number, float weight, bool normalize) {
    if (normalize && ToWeight(weight) == FULL_WEIGHT) {
        *this = {{number}, {FULL_WEIGHT}};
        return;
    }
    int slot = FindSlot(number);
    if (slot == SLOTS) slot = FindSlot(0);
    if (slot == SLOTS) return;
    const Sample before = *this;
    numbers[slot] = number;
    weights[slot] = ToWeight(weight);
    if (!normalize) return;

    const float sum = ToFraction(std::accumulate(weights.begin(), weights.end(), 0));
    for (int other = 0; other < SLOTS; ++other)
        if (other != slot) weights[other] = ToWeight((1 - weight) * ToFraction(weights[other]) * sum);

    // The faint rim of a brush must not wipe out what it passes over.
    if (HasWeight()) return;
    if (before.HasWeight())
        *this = before;
    else if (weight > 0)
        weights[slot] = 1;
}

MaterialLayers::Bytes MaterialLayers::Sample::Share(const Bytes& chosen) const {
    Bytes shares{};
    int sum = 0;
    for (int i = 0; i < SLOTS && chosen[i]; ++i)
        if (const int slot = FindSlot(chosen[i]); slot < SLOTS) sum += shares[i] = weights[slot];
    if (sum != 0 && sum != FULL_WEIGHT)
        for (uint8_t& share : shares) share = ToWeight(float(share) / sum);
    return shares;
}

size_t MaterialLayers::FindNumber(const std::shared_ptr<Material>& material) const {
    return std::ranges::find(materials, material) - materials.begin() + 1;
}

MaterialLayers::Sample MaterialLayers::GetSample(int x, int y) const {
    return IsPainted() && x >= 0 && y >= 0 && x < size.x && y < size.y ? samples[x + y * size.x] : Sample();
}

bool MaterialLayers::Paint(int x, int y, const std::shared_ptr<Material>& material, float weight, bool normalize) {
    if (!material) {
        if (IsPainted()) samples[x + y * size.x] = {};
        return true;
    }
    const size_t number = FindNumber(material);
    if (number > MAX_MATERIALS) return false;
    if (number > materials.size()) materials.push_back(material);
    if (!IsPainted()) samples.resize(size.x * size.y);
    samples[x + y * size.x].Paint(uint8_t(number), normalize ? Clamp(weight, 0.0f, 1.0f) : weight, normalize);
    return true;
}

void MaterialLayers::Fill(const std::shared_ptr<Material>& material) {
    materials.assign(material ? 1 : 0, material);
    samples.assign(size.x * size.y, material ? Sample{{1}, {FULL_WEIGHT}} : Sample());
}

std::vector<std::shared_ptr<Material>> MaterialLayers::GetMaterials(int x, int y) const {
    std::vector<std::shared_ptr<Material>> found;
    for (const uint8_t number : GetSample(x, y).numbers)
        if (number) found.push_back(materials[number - 1]);
    return found;
}

float MaterialLayers::GetWeight(int x, int y, const std::shared_ptr<Material>& material) const {
    const Sample sample = GetSample(x, y);
    const int slot = sample.FindSlot(int(FindNumber(material)));
    return slot < SLOTS ? ToFraction(sample.weights[slot]) : 0;
}

MaterialLayers::Bytes MaterialLayers::ChooseHeaviest(const std::array<Sample, 4>& corners) {
    struct Candidate {
        uint8_t number, weight;
    } candidates[4 * SLOTS]{};
    int count = 0;
    for (const Sample& corner : corners) {
        for (int slot = 0; slot < SLOTS && corner.numbers[slot]; ++slot) {
            if (corner.weights[slot] == 0) continue;
            int index = 0;
            while (index < count && candidates[index].number != corner.numbers[slot]) ++index;
            if (index == count) candidates[count++].number = corner.numbers[slot];
            candidates[index].weight = std::max(candidates[index].weight, corner.weights[slot]);
        }
    }

    Bytes chosen{};
    for (int i = 0; i < SLOTS && i < count; ++i) {
        Candidate& heaviest = *std::ranges::max_element(candidates, candidates + count, {}, &Candidate::weight);
        chosen[i] = heaviest.number;
        heaviest.weight = 0;
    }
    return chosen;
}

void MaterialLayers::PackMaterialLayers(const SampleRegion& cells) {
    if (!packedIndexMap) packedIndexMap = CreatePixmap(size, TEXTURE_RGBA8_UINT);
    if (!packedWeightMap) packedWeightMap = CreatePixmap(size * 2, TEXTURE_RGBA8);
    uint8_t* const indices = packedIndexMap->Data();
    uint8_t* const weights = packedWeightMap->Data();

    for (int y = cells.min.y; y <= cells.max.y; ++y) {
        for (int x = cells.min.x; x <= cells.max.x; ++x) {
            const std::array corners{GetSample(x, y), GetSample(x, y + 1), GetSample(x + 1, y),
                                     GetSample(x + 1, y + 1)};
            const Bytes chosen = ChooseHeaviest(corners);
            std::memcpy(indices + (x + y * size.x) * SLOTS, chosen.data(), SLOTS);
            for (int corner = 0; corner < 4; ++corner) {
                const int texel = 2 * x + corner / 2 + (2 * y + corner % 2) * 2 * size.x;
                std::memcpy(weights + texel * SLOTS, corners[corner].Share(chosen).data(), SLOTS);
            }
        }
    }
}

} // namespace BrelkEngine
