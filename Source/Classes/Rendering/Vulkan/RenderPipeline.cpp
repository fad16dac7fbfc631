#include "Classes/Rendering/Vulkan/RenderPipeline.h"

#include <algorithm>
#include <optional>

namespace BrelkEngine::Render {

namespace {

constexpr VkVertexInputBindingDescription VERTEX_BINDING{0, 44, VK_VERTEX_INPUT_RATE_VERTEX};

constexpr VkVertexInputAttributeDescription VERTEX_ATTRIBUTES[] = {
    {0, 0, VK_FORMAT_R32G32B32A32_SFLOAT, 0},  // position
    {1, 0, VK_FORMAT_R32G32B32A32_SFLOAT, 16}, // texture coordinates
    {2, 0, VK_FORMAT_R8G8B8A8_SNORM, 32},      // the rotation that turns +Z into the normal
    {3, 0, VK_FORMAT_R8G8B8A8_UINT, 36},       // bone indices, or the colour
    {4, 0, VK_FORMAT_R8G8B8A8_UNORM, 40},      // three bone weights and the displacement
};

constexpr VkDynamicState DYNAMIC_STATES[] = {VK_DYNAMIC_STATE_DEPTH_BIAS, VK_DYNAMIC_STATE_VIEWPORT,
                                             VK_DYNAMIC_STATE_SCISSOR};

/// What a pipeline's shaders can leave out; the other side is in Geometry.glsl.
struct Specialization {
    VkBool32 multiview;
    VkBool32 points;
};

// The ids are high, to leave the usual ones to a program's own shaders.
constexpr VkSpecializationMapEntry SPECIALIZATION_ENTRIES[] = {
    {1000, offsetof(Specialization, multiview), sizeof(VkBool32)},
    {1001, offsetof(Specialization, points), sizeof(VkBool32)},
};

VkPipelineShaderStageCreateInfo DescribeStage(const ShaderStages& stages, int stage) {
    auto info = MakeInfo<VkPipelineShaderStageCreateInfo>(VK_STRUCTURE_TYPE_PIPELINE_SHADER_STAGE_CREATE_INFO);
    info.stage = VkShaderStageFlagBits(1 << stage);
    info.module = *stages[stage];
    info.pName = "main";
    return info;
}

std::optional<VkPrimitiveTopology> ChooseTopology(const ShaderStages& stages, int corners) {
    const bool control = bool(stages[SHADER_STAGE_TESSELLATION_CONTROL]);
    if (control != bool(stages[SHADER_STAGE_TESSELLATION_EVALUATION])) return std::nullopt;
    if (control) return VK_PRIMITIVE_TOPOLOGY_PATCH_LIST;
    switch (corners) {
    case 1: return VK_PRIMITIVE_TOPOLOGY_POINT_LIST;
    case 2: return VK_PRIMITIVE_TOPOLOGY_LINE_LIST;
    case 3: return VK_PRIMITIVE_TOPOLOGY_TRIANGLE_LIST;
    default: return std::nullopt;
    }
}

/// The first attachment holds premultiplied colour; the others hold plain values, which alpha mixes.
VkPipelineColorBlendAttachmentState DescribeBlending(const VulkanDevice& device, const RenderPipelineSettings& settings,
                                                     int attachment) {
    const bool first = attachment == 0;
    VkPipelineColorBlendAttachmentState state{};
    state.blendEnable = settings.transparent && device.Supports(VkFormat(settings.colorFormats[attachment]),
                                                                VK_FORMAT_FEATURE_COLOR_ATTACHMENT_BLEND_BIT);
    state.srcColorBlendFactor = first ? VK_BLEND_FACTOR_ONE : VK_BLEND_FACTOR_SRC_ALPHA;
    state.dstColorBlendFactor = VK_BLEND_FACTOR_ONE_MINUS_SRC_ALPHA;
    state.srcAlphaBlendFactor = VK_BLEND_FACTOR_ONE;
    state.dstAlphaBlendFactor = first ? VK_BLEND_FACTOR_ONE_MINUS_SRC_ALPHA : VK_BLEND_FACTOR_ZERO;
    state.colorWriteMask =
        VK_COLOR_COMPONENT_R_BIT | VK_COLOR_COMPONENT_G_BIT | VK_COLOR_COMPONENT_B_BIT | VK_COLOR_COMPONENT_A_BIT;
    return state;
}

VkPipeline CreateComputePipeline(const VulkanDevice& device, const ShaderStages& stages) {
    auto info = MakeInfo<VkComputePipelineCreateInfo>(VK_STRUCTURE_TYPE_COMPUTE_PIPELINE_CREATE_INFO);
    info.stage = DescribeStage(stages, SHADER_STAGE_COMPUTE);
    info.layout = device.pipelineLayout;
    VkPipeline pipeline;
    CheckVulkanResult(vkCreateComputePipelines(device.device, VK_NULL_HANDLE, 1, &info, nullptr, &pipeline));
    return pipeline;
}

VkPipeline CreateGraphicsPipeline(const VulkanDevice& device, const ShaderStages& stages,
                                  const RenderPipelineSettings& settings, VkPrimitiveTopology topology) {
    const Specialization values{.multiview = GetViewMask(settings.viewCount) != 0,
                                .points = topology == VK_PRIMITIVE_TOPOLOGY_POINT_LIST};
    const VkSpecializationInfo specialization{std::size(SPECIALIZATION_ENTRIES), SPECIALIZATION_ENTRIES, sizeof values,
                                              &values};
    std::vector<VkPipelineShaderStageCreateInfo> stageInfos;
    for (int stage = 0; stage < SHADER_STAGE_COMPUTE; ++stage)
        if (stages[stage]) stageInfos.push_back(DescribeStage(stages, stage));
    for (VkPipelineShaderStageCreateInfo& stage : stageInfos) stage.pSpecializationInfo = &specialization;

    auto vertices =
        MakeInfo<VkPipelineVertexInputStateCreateInfo>(VK_STRUCTURE_TYPE_PIPELINE_VERTEX_INPUT_STATE_CREATE_INFO);
    vertices.vertexBindingDescriptionCount = 1;
    vertices.pVertexBindingDescriptions = &VERTEX_BINDING;
    vertices.vertexAttributeDescriptionCount = std::size(VERTEX_ATTRIBUTES);
    vertices.pVertexAttributeDescriptions = VERTEX_ATTRIBUTES;

    auto assembly =
        MakeInfo<VkPipelineInputAssemblyStateCreateInfo>(VK_STRUCTURE_TYPE_PIPELINE_INPUT_ASSEMBLY_STATE_CREATE_INFO);
    assembly.topology = topology;

    auto patches =
        MakeInfo<VkPipelineTessellationStateCreateInfo>(VK_STRUCTURE_TYPE_PIPELINE_TESSELLATION_STATE_CREATE_INFO);
    patches.patchControlPoints = settings.primitive;

    auto viewport = MakeInfo<VkPipelineViewportStateCreateInfo>(VK_STRUCTURE_TYPE_PIPELINE_VIEWPORT_STATE_CREATE_INFO);
    viewport.viewportCount = viewport.scissorCount = 1;

    auto raster =
        MakeInfo<VkPipelineRasterizationStateCreateInfo>(VK_STRUCTURE_TYPE_PIPELINE_RASTERIZATION_STATE_CREATE_INFO);
    raster.polygonMode = settings.wireframe ? VK_POLYGON_MODE_LINE : VK_POLYGON_MODE_FILL;
    raster.cullMode = settings.cullBackFaces ? VK_CULL_MODE_BACK_BIT : VK_CULL_MODE_NONE;
    raster.frontFace = settings.mirrored ? VK_FRONT_FACE_COUNTER_CLOCKWISE : VK_FRONT_FACE_CLOCKWISE;
    raster.depthBiasEnable = VK_TRUE;
    raster.lineWidth = 1;

    auto multisample =
        MakeInfo<VkPipelineMultisampleStateCreateInfo>(VK_STRUCTURE_TYPE_PIPELINE_MULTISAMPLE_STATE_CREATE_INFO);
    multisample.rasterizationSamples = VkSampleCountFlagBits(std::max(settings.samples, 1));

    auto depth =
        MakeInfo<VkPipelineDepthStencilStateCreateInfo>(VK_STRUCTURE_TYPE_PIPELINE_DEPTH_STENCIL_STATE_CREATE_INFO);
    depth.depthTestEnable = settings.depthTest && settings.depthFormat;
    depth.depthWriteEnable = settings.depthWrite && settings.depthFormat;
    depth.depthCompareOp = VkCompareOp(settings.depthCompareOp);
    depth.maxDepthBounds = 1;

    std::vector<VkPipelineColorBlendAttachmentState> blends;
    std::vector<VkFormat> colorFormats;
    for (int i = 0; i < settings.colorAttachmentCount; ++i) {
        blends.push_back(DescribeBlending(device, settings, i));
        colorFormats.push_back(VkFormat(settings.colorFormats[i]));
    }
    auto blend =
        MakeInfo<VkPipelineColorBlendStateCreateInfo>(VK_STRUCTURE_TYPE_PIPELINE_COLOR_BLEND_STATE_CREATE_INFO);
    blend.attachmentCount = uint32_t(blends.size());
    blend.pAttachments = blends.data();

    auto dynamic = MakeInfo<VkPipelineDynamicStateCreateInfo>(VK_STRUCTURE_TYPE_PIPELINE_DYNAMIC_STATE_CREATE_INFO);
    dynamic.dynamicStateCount = std::size(DYNAMIC_STATES);
    dynamic.pDynamicStates = DYNAMIC_STATES;

    auto target = MakeInfo<VkPipelineRenderingCreateInfo>(VK_STRUCTURE_TYPE_PIPELINE_RENDERING_CREATE_INFO);
    target.viewMask = GetViewMask(settings.viewCount);
    target.colorAttachmentCount = uint32_t(colorFormats.size());
    target.pColorAttachmentFormats = colorFormats.data();
    target.depthAttachmentFormat = VkFormat(settings.depthFormat);

    auto info = MakeInfo<VkGraphicsPipelineCreateInfo>(VK_STRUCTURE_TYPE_GRAPHICS_PIPELINE_CREATE_INFO);
    info.pNext = &target;
    info.stageCount = uint32_t(stageInfos.size());
    info.pStages = stageInfos.data();
    info.pVertexInputState = &vertices;
    info.pInputAssemblyState = &assembly;
    info.pTessellationState = topology == VK_PRIMITIVE_TOPOLOGY_PATCH_LIST ? &patches : nullptr;
    info.pViewportState = &viewport;
    info.pRasterizationState = &raster;
    info.pMultisampleState = &multisample;
    info.pDepthStencilState = &depth;
    info.pColorBlendState = &blend;
    info.pDynamicState = &dynamic;
    info.layout = device.pipelineLayout;
    info.basePipelineIndex = -1;

    VkPipeline pipeline;
    CheckVulkanResult(vkCreateGraphicsPipelines(device.device, VK_NULL_HANDLE, 1, &info, nullptr, &pipeline));
    return pipeline;
}

} // namespace

std::shared_ptr<RenderPipeline> RenderPipeline::Build(const std::shared_ptr<VulkanDevice>& device,
                                                      const ShaderStages& stages,
                                                      const RenderPipelineSettings& settings) {
    if (stages[SHADER_STAGE_COMPUTE])
        return std::make_shared<RenderPipeline>(device, CreateComputePipeline(*device, stages));

    if (stages[SHADER_STAGE_TESSELLATION_CONTROL] && GetViewMask(settings.viewCount) && !device->multiviewTessellation)
        return nullptr;
    const auto topology = ChooseTopology(stages, settings.primitive);
    if (!stages[SHADER_STAGE_VERTEX] || !topology) return nullptr;
    return std::make_shared<RenderPipeline>(device, CreateGraphicsPipeline(*device, stages, settings, *topology));
}

} // namespace BrelkEngine::Render
