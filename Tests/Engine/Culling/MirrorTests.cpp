#include "Classes/Core/IDSystem.h"
#include "Classes/Culling/MeshGeometry.h"
#include "Classes/Rendering/RenderLight.h"
#include "Classes/Rendering/RenderMaterial.h"
#include "Classes/Rendering/RenderMesh.h"
#include "Classes/Rendering/RenderModel.h"
#include "Classes/Rendering/RenderParticleSystem.h"
#include "Classes/Rendering/RenderPostEffect.h"
#include "Classes/Rendering/RenderTerrain.h"
#include "Classes/Rendering/RenderWorld.h"
#include "Classes/Rendering/RenderingThreadManager.h"
#include "Classes/Rendering/VoxelCascades.h"
#include "Classes/Rendering/Vulkan/GPUDevice.h"
#include "Classes/Rendering/Vulkan/RenderBuffer.h"
#include "Classes/Rendering/Vulkan/RenderTexture.h"
#include "Tests/Support/PrintCapture.h"

#include <cstring>
#include <gmock/gmock.h>

// These tests play the rendering thread themselves. They need no GPU: the device's buffers have copies in memory.

using namespace BrelkEngine;
using namespace BrelkEngine::Render;
using testing::ElementsAre;

namespace {

template <class T>
T ReadBuffer(DeviceBuffer buffer, size_t offset) {
    T value;
    const auto bytes = GPUDevice::Get().GetBuffer(buffer).GetData();
    EXPECT_LE(offset + sizeof value, bytes.size());
    std::memcpy(static_cast<void*>(&value), bytes.data() + offset, sizeof value);
    return value;
}

class Mirrors : public testing::Test {
protected:
    template <class Node, class... Arguments>
    std::shared_ptr<Node> Make(Arguments... arguments) {
        auto node = std::make_shared<Node>(arguments...);
        node->Initialize(world);
        return node;
    }

    template <class Record>
    Record Read(const RenderNode& node, int slot = 0) {
        world->RefreshNodes();
        return ReadBuffer<Record>(BUFFER_NODES, size_t(node.GetID() + slot) * 64);
    }

    static void Place(RenderNode& node, const Vec3& position, const Quat& rotation = {}, const Mat4& parent = {}) {
        node.SetTransform(parent * Mat4(position, rotation), position, rotation, Vec3(1), Vec4(1));
    }

    static std::shared_ptr<RenderTexture> MakeTexture(int format, int edge) {
        return CreateTargetTexture(iVec2(edge), format);
    }

    const std::shared_ptr<RenderWorld> world = std::make_shared<RenderWorld>();
};

} // namespace

TEST_F(Mirrors, NodeRecordPacksMirroredScaleBrightColourMappingAndClipping) {
    const auto model = Make<RenderModel>();
    const Vec3 position(1, 2, 3), scale(2, 2, -2);
    model->SetTransform(Mat4(position, Quat(), scale), position, Quat(), scale, {4, 0.5f, 1, 1});
    model->SetTextureMapping(1.25f, 0, 1, 16);
    auto record = Read<NodeRecord>(*model);
    EXPECT_EQ(record.position, position);
    EXPECT_EQ(record.xAxis.Cross(record.yAxis) * record.zScale, Vec3(0, 0, -2));
    EXPECT_EQ(record.color, PackBytes(255, 127, 255, 255));
    EXPECT_EQ(record.colorRange, PackBytes(127, 31, 31, 255));
    EXPECT_EQ(record.textureMapping, PackBytes(63, 0, 15, 255));
    EXPECT_EQ(record.link, -1);
    EXPECT_EQ(record.flags, 0u);

    model->SetClipRegion(true, {10, 20, 100, 50});
    record = Read<NodeRecord>(*model);
    EXPECT_EQ(record.link, 20 << 16 | 10);
    EXPECT_EQ(record.clipEnd, 70u << 16 | 110);

    model->SetClipRegion(true, {-10, -20, 100, 50});
    EXPECT_EQ(Read<NodeRecord>(*model).link, 0) << "a corner outside the target must not wrap around";
}

TEST_F(Mirrors, NodesGlideForwardsAndChildrenSwingWithTheirParent) {
    const auto parent = Make<RenderNode>();
    const auto child = Make<RenderModel>();
    child->SetParent(parent);
    Place(*parent, {});
    Place(*child, {0, 0, 2});
    world->RefreshNodes();

    const double period = 1000.0 / 60;
    const auto update = [&](int number) { world->BeginGlide(1000 + number * period, period); };
    const auto draw = [&](double time) { world->UpdateInterpolation(1000 + time); };
    const Quat turn(Vec3(0, 90, 0));
    update(0);
    Place(*child, {0, 0, 2}, {}, Mat4(Vec3(), turn));
    Place(*parent, {}, turn);
    for (const float share : {0.0f, 0.5f, 1.0f}) {
        draw(share * period);
        const Vec3 expected(2 * Sin(90 * share), 0, 2 * Cos(90 * share));
        EXPECT_LT(Read<NodeRecord>(*child).position.Distance(expected), 1e-3) << share;
    }

    update(1);
    Place(*parent, {6, 0, 0}, turn);
    draw(period);
    EXPECT_NEAR(parent->GetMatrix().t.x, 0, 1e-3) << "a frame must not run ahead of the one after it";
    draw(period + 10);
    EXPECT_NEAR(parent->GetMatrix().t.x, 3.6, 1e-3);
    parent->SnapTransform();
    draw(period + 11);
    EXPECT_NEAR(parent->GetMatrix().t.x, 6, 1e-3);

    update(2);
    Place(*parent, {8, 0, 0}, turn);
    draw(2 * period);
    update(3);
    Place(*parent, {9, 0, 0}, turn);
    child->SetParent(nullptr);
    Place(*child, {5, 0, 0});
    draw(3 * period + 10);
    EXPECT_NEAR(parent->GetMatrix().t.x, 8.6, 1e-3) << "each way starts where the last one ended";
    EXPECT_NEAR(child->GetMatrix().t.x, 5, 1e-3) << "a new parent is no reason to glide";
}

TEST_F(Mirrors, NodesGlideEvenlyAtAnyPace) {
    const struct {
        const char* what;
        double gameTime, interval; // milliseconds from one update to the next, as the game counts them and in truth
        int updatesPerFrame;
    } cases[] = {
        {"slow updates", 100, 100, 1},   {"fast updates", 7, 7, 1}, {"a game that cannot keep its pace", 10, 25, 1},
        {"no updates at all", 0, 30, 1}, {"slow frames", 7, 7, 3},
    };
    constexpr int UPDATES = 30;
    const auto node = Make<RenderNode>();
    Place(*node, {});
    world->RefreshNodes();
    double start = 1000;
    for (const auto& [what, gameTime, interval, updatesPerFrame] : cases) {
        for (int i = 1; i <= UPDATES; ++i) {
            world->BeginGlide(start + i * interval, gameTime);
            Place(*node, {float(i), 0, 0});
            if (i % updatesPerFrame == 0) world->UpdateInterpolation(start + i * interval);
        }
        for (const float share : {0.1f, 0.5f, 0.9f}) {
            world->UpdateInterpolation(start + (UPDATES + share) * interval);
            EXPECT_NEAR(node->GetMatrix().t.x, UPDATES - 1 + share, 0.05f) << what;
        }
        start += 1e6; // a rest
    }
}

TEST_F(Mirrors, RunningOutOfNodeIdsIsReportedAndRecovers) {
    auto& ids = *GetRenderingThreadManager()->nodeIds;
    std::vector<std::shared_ptr<Core::IDHandle>> taken;
    for (int count = MAX_NODE_IDS; count > 0; count /= 2)
        while (auto handle = ids.Allocate(count)) taken.push_back(handle);

    const Testing::PrintCapture output;
    EXPECT_EQ(Make<RenderModel>()->GetID(), -1);
    world->RefreshNodes();
    EXPECT_THAT(output.Lines(), ElementsAre(testing::StartsWith("Error: ")));
    taken.clear();
    EXPECT_GT(Make<RenderModel>()->GetID(), 0);
}

TEST_F(Mirrors, MeshesKeepTheirRunsUntilTheCountsChangeAndQuadsGetTriangles) {
    const auto mesh = std::make_shared<RenderMesh>(4);
    const auto upload = [&](size_t vertices, std::vector<uint32_t> indices) {
        mesh->SetVertices(std::vector<GPUVertex>(vertices), std::move(indices), {}, {}, {});
        mesh->Upload();
        return mesh->GetGeometry();
    };
    const auto first = upload(8, {0, 1, 2, 3, 4, 5, 6, 7});
    EXPECT_THAT((ReadBuffer<std::array<uint32_t, 12>>(BUFFER_INDICES, first->triangleIndices.first * 4)),
                ElementsAre(0, 3, 1, 1, 3, 2, 4, 7, 5, 5, 7, 6));
    EXPECT_EQ(upload(8, {7, 6, 5, 4, 3, 2, 1, 0})->indices.first, first->indices.first);

    const auto moved = upload(4, {0, 1, 2, 3, 0, 1});
    EXPECT_EQ(moved->triangleIndices.count, 6u);
    EXPECT_NE(moved->vertices.first, first->vertices.first) << "a list being drawn may still hold the old runs";
    EXPECT_EQ(upload(0, {}), nullptr);
}

TEST_F(Mirrors, MaterialRecordFollowsItsTextures) {
    const auto material = std::make_shared<RenderMaterial>();
    const auto normals = MakeTexture(TEXTURE_RG8, 8), glow = MakeTexture(TEXTURE_RGBA8, 4);
    const auto upload = [&] {
        material->Upload();
        return ReadBuffer<MaterialRecord>(BUFFER_MATERIALS, material->GetIndex() * 544);
    };
    material->Initialize();
    material->SetTexture(normals, 1);
    material->SetTexture(glow, 4);
    material->SetTexture(glow, 32);
    material->SetTransparent(1);
    material->SetMetalness(1.7f);
    const MaterialRecord record = upload();
    EXPECT_EQ(record.flags, 6u);
    EXPECT_EQ(record.metalness, 1);
    EXPECT_EQ(record.emission, Vec3(1));
    EXPECT_EQ(record.textureSize, iVec2(8));
    EXPECT_EQ(record.textures[4], glow->GetSlot());
    EXPECT_EQ(std::ranges::count(record.textures, -1), 30);

    material->SetEmission(0, 0.5f, 0);
    EXPECT_EQ(upload().emission, Vec3(0, 0.5f, 0));
}

TEST_F(Mirrors, TerrainsAndParticlesFillTheSlotsAfterTheirNode) {
    const auto terrain = Make<RenderTerrain>();
    const auto patch = Make<RenderModel>();
    const auto grass = std::make_shared<RenderMaterial>();
    terrain->SetMaterials({nullptr, grass});
    patch->SetRecordParent(terrain, {3, 4});
    EXPECT_THAT((Read<std::array<int, 3>>(*terrain, 2)), ElementsAre(-1, grass->GetIndex(), -1));
    const auto record = Read<NodeRecord>(*patch);
    EXPECT_EQ(std::tuple(record.link, record.color, record.colorRange), std::tuple(terrain->GetID(), 3u, 4u));

    const auto particles = Make<RenderParticleSystem>(2);
    particles->SetParticles({ParticleRecord{1}, ParticleRecord{2}});
    EXPECT_EQ(Read<float>(*particles, 2), 2);
    EXPECT_ANY_THROW(particles->SetParticles(std::vector<ParticleRecord>(3)));
}

TEST_F(Mirrors, CameraTargetsHoldWhatTheEffectsReadAndFollowTheSize) {
    const auto reading = [](PostEffectSampler sampler) {
        const auto effect = std::make_shared<RenderPostEffect>();
        effect->subpasses.emplace_back().samplers[0] = sampler;
        return effect;
    };
    CameraTargets targets;
    targets.Update({64, 32}, 0, {}, false);
    EXPECT_FALSE(targets.IsActive());

    const auto albedo = reading(SAMPLER_ALBEDO);
    targets.Update({64, 32}, 0, {albedo}, false);
    EXPECT_THAT(targets.gBufferAttachments, ElementsAre(-1, -1, 1, -1));
    const auto kept = targets.mainBuffer;
    targets.Update({64, 32}, 0, {albedo}, false);
    EXPECT_EQ(targets.mainBuffer, kept);

    targets.Update({6, 5}, 0, {reading(SAMPLER_TRANSPARENCY_NORMAL), albedo}, true);
    EXPECT_THAT(targets.gBufferAttachments, ElementsAre(1, -1, 2, -1));
    EXPECT_EQ(targets.mainBuffer->GetColorAttachment(0)->GetMipCount(), 3);
    EXPECT_EQ(targets.refractionBuffer->GetColorAttachment(2), targets.gBuffer[GBUFFER_ALBEDO]);
}

TEST_F(Mirrors, VoxelCascadesDoubleInSizeAndMoveByWholeCells) {
    const auto camera = Make<RenderCamera>();
    camera->SetVoxelCascades(true, 16, 0.125f, 3, 1);
    EXPECT_EQ(camera->GetVoxelCascades(), nullptr) << "there is no conservative rasterization without a GPU";

    VoxelCascades cascades(*camera, 16, 0.125f, 20, 1);
    auto& levels = cascades.GetLevels();
    ASSERT_EQ(levels.size(), 8u);
    EXPECT_EQ(VoxelCascades(*camera, 16, 1, 1, 1).GetSharedImages().volume, cascades.GetSharedImages().volume);
    cascades.Follow({10.9f, 0, -0.1f});
    const auto record = Read<CameraRecord>(*levels[2].camera);
    EXPECT_EQ(record.node.position, Vec3(8, 0, -4));
    EXPECT_EQ(record.voxelSize, 0.5f);
    EXPECT_EQ(record.range, Vec2(-8, 8));
    EXPECT_EQ(record.relatedCamera, camera->GetID());

    for (auto& level : levels) level.needsRender = false;
    cascades.Follow({11.1f, 0, -0.1f});
    EXPECT_TRUE(levels[0].needsRender);
    EXPECT_FALSE(levels[1].needsRender);
}
