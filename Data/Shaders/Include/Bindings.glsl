// The texture arrays, which are indexed by a texture's slot. An index that can differ between the pixels of one draw
// must be wrapped in nonuniformEXT(). The layout is made in Source/Classes/Rendering/Vulkan/DescriptorSet.cpp.
#ifndef BINDINGS_GLSL
#define BINDINGS_GLSL
#extension GL_EXT_nonuniform_qualifier : require

layout(set = 0, binding = 6) uniform sampler2D textures[];
layout(set = 0, binding = 7) uniform samplerCube cubeTextures[];
layout(set = 0, binding = 8) uniform sampler2DShadow shadowMaps[];
layout(set = 0, binding = 9) uniform isampler2D integerTextures[];
layout(set = 0, binding = 10) uniform usampler2D unsignedTextures[];
layout(set = 0, binding = 11) uniform sampler3D volumeTextures[];
layout(set = 0, binding = 12) uniform sampler2DArrayShadow cubeShadowMaps[]; // one layer to a face
layout(set = 0, binding = 15) uniform sampler2DArray cubeFaces[];
layout(set = 0, binding = 19) uniform sampler2DMS multisampledTextures[];
layout(set = 0, binding = 20) uniform sampler2D colorTextures[]; // `textures` again, see SampleColor()

#endif
