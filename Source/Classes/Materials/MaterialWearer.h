#pragma once

#include <cstddef>

namespace BrelkEngine {

/// What is shown in a material, which does not own it. Main thread only.
class MaterialWearer {
public:
    /// The material has come to displace its surfaces, which takes a look at their seams.
    virtual void OnDisplacement() = 0;

protected:
    ~MaterialWearer() = default;

private:
    friend class Material;

    size_t place = 0; // among the material's wearers
};

} // namespace BrelkEngine
