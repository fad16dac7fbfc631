#include "Classes/Core/IDSystem.h"
#include "Classes/Culling/CullingMaterial.h"
#include "Classes/Culling/CullingSurface.h"
#include "Classes/Culling/CullingView.h"
#include "Classes/Rendering/Vulkan/RenderShaderFamily.h"

#include <gtest/gtest.h>

namespace BrelkEngine::Culling {
namespace {

TEST(CullingView, ThePrepassLeavesOutSmallInstancesUpToThePicturesArea) {
    // At a distance of 10 an instance is 20 pixels across, and at 20 it is 10: a hundredth of the picture.
    const struct {
        int near, far;
        bool masked;
        uint32_t inPrepass;
    } cases[] = {{3, 0, false, 3}, {3, 5, false, 3}, {0, 5, false, 0}, {3, 130, false, 33}, {3, 5, true, 8}};

    const auto family = std::make_shared<Render::RenderShaderFamily>();
    const auto ids = CreateIDSystem();
    CullingMaterial material(ids->Allocate());
    material.settings.shaderFamily = family;
    CullingSurface surface;
    surface.geometry = std::make_shared<Render::MeshGeometry>();

    for (const auto& [near, far, masked, inPrepass] : cases) {
        SCOPED_TRACE(testing::Message() << near << " near, " << far << " far, masked " << masked);
        material.settings.alphaCutoff = masked ? 0.5f : 1;
        VisibilityList list;
        const CullingPass pass{list, &material};
        CullingView view(pass, {.matrix = {}, .volume = {}, .pictureSize = Vec2(100, 100), .pixelsPerUnit = 100});
        for (int i = 0; i < far + near; ++i) view.AddSurface(surface, {.distance = i < far ? 20.f : 10.f, .radius = 1});

        const auto countInstances = [&](CommandRange range) {
            return range.count > 0 ? list.drawCommands.at(range.first).instanceCount : 0;
        };
        const ShaderBatch& batch = view.Build().shaderBatches[BATCHES_MAIN].at(0);
        EXPECT_EQ(countInstances(batch.commands), uint32_t(near + far));
        EXPECT_EQ(countInstances(batch.depthCommands), inPrepass);
    }
}

} // namespace
} // namespace BrelkEngine::Culling
