#include "Classes/Culling/RenderPipelineSettings.h"

#include <tuple>

namespace BrelkEngine::Render {

namespace {

auto PipelineState(const RenderPipelineSettings& s) {
    return std::tie(s.colorFormats, s.samples, s.depthFormat, s.viewCount, s.colorAttachmentCount, s.wireframe,
                    s.transparent, s.depthWrite, s.depthTest, s.depthCompareOp, s.cullBackFaces, s.mirrored,
                    s.primitive);
}

auto DrawOrder(const RenderPipelineSettings& s) {
    return std::tuple(s.order, s.depthSorted, s.depthSorted ? -s.sortDistance : s.sortDistance, s.transparent,
                      s.skinned, !s.IsMasked(), s.depthWrite, s.cullBackFaces, s.primitive, s.tessellation);
}

} // namespace

bool operator<(const RenderPipelineSettings& a, const RenderPipelineSettings& b) {
    if (const auto order = DrawOrder(a) <=> DrawOrder(b); order != 0) return order < 0;
    if (const auto order = PipelineState(a) <=> PipelineState(b); order != 0) return order < 0;
    return a.shaderFamily.owner_before(b.shaderFamily);
}

bool PipelineStateLess::operator()(const RenderPipelineSettings& a, const RenderPipelineSettings& b) const {
    return PipelineState(a) < PipelineState(b);
}

} // namespace BrelkEngine::Render
