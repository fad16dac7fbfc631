#pragma once

#include "Classes/Images/TextureFormat.h"

#include <utility>

// The numbers and members of a glTF file's samplers.

namespace BrelkEngine::Core {

enum GLTFSamplerValue : int {
    GLTF_NEAREST = 9728,
    GLTF_NEAREST_MIPMAP_NEAREST = 9984,
    GLTF_REPEAT = 10497,
    GLTF_CLAMP_TO_EDGE = 33071,
    GLTF_MIRRORED_REPEAT = 33648,
};

constexpr std::pair<const char*, TextureFlags> GLTF_WRAPPED_AXES[] = {{"wrapS", TEXTURE_CLAMP_U},
                                                                      {"wrapT", TEXTURE_CLAMP_V}};

} // namespace BrelkEngine::Core
