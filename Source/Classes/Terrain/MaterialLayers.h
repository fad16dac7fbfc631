#pragma once

#include "Classes/Terrain/SampleRegion.h"

#include <array>
#include <memory>
#include <vector>

namespace BrelkEngine {

class Material;
class Pixmap;

/// What is painted on a terrain: up to four weighted materials on each sample.
class MaterialLayers {
public:
    static constexpr int SLOTS = 4;
    static constexpr size_t MAX_MATERIALS = 255;

    explicit MaterialLayers(const iVec2& size) : size(size) {}

    /// Samples name these by their position plus 1, and no material by 0.
    std::vector<std::shared_ptr<Material>> materials;

    /// The form that shaders read, made by PackMaterialLayers(). Each cell has the numbers of the four heaviest
    /// materials of its corners, and 2 by 2 texels with their weights at those corners.
    std::shared_ptr<Pixmap> packedIndexMap, packedWeightMap;

    bool IsPainted() const { return !samples.empty(); }

    /// For a sample of the grid; see Terrain::SetMaterial(). False when the list of materials is full.
    bool Paint(int x, int y, const std::shared_ptr<Material>& material, float weight, bool normalize);
    /// Starts over with one material everywhere, or none.
    void Fill(const std::shared_ptr<Material>& material);

    std::vector<std::shared_ptr<Material>> GetMaterials(int x, int y) const;
    float GetWeight(int x, int y, const std::shared_ptr<Material>& material) const;

    /// Brings the packed maps up to date for a region of cells.
    void PackMaterialLayers(const SampleRegion& cells);

private:
    using Bytes = std::array<uint8_t, SLOTS>;

    struct Sample {
        Bytes numbers{};
        Bytes weights{};

        /// SLOTS when there is none.
        int FindSlot(int number) const;
        bool HasWeight() const;
        void Paint(uint8_t number, float weight, bool normalize);
        /// The weights of the given materials, scaled to add up to 255.
        Bytes Share(const Bytes& chosen) const;
    };

    /// Empty outside the grid.
    Sample GetSample(int x, int y) const;
    /// One beyond the last for a material that is not listed.
    size_t FindNumber(const std::shared_ptr<Material>& material) const;
    static Bytes ChooseHeaviest(const std::array<Sample, 4>& corners);

    iVec2 size;
    std::vector<Sample> samples; ///< Row by row; empty until painted.
};

} // namespace BrelkEngine
