#include "Classes/Animation/AnimSkeleton.h"
#include "Classes/Models/Model.h"
#include "Classes/Scene/World.h"
#include "Classes/Scripting/Binding.h"
#include "Tests/Engine/Support/RunLua.h"
#include "Tests/Engine/Support/Skeletons.h"

namespace BrelkEngine::Testing {
namespace {

TEST(ModelScripts, PrimitivesHaveTheirDefaultsAndOutwardNormals) {
    EXPECT_TRUE(RunLua(R"(
        local world = CreateWorld()
        for _, case in ipairs({
            {CreateBox(world), 24, 36, 0.5},
            {CreateBox(world, 4), 24, 36, 2},
            {CreateBox(world, 6, 1, 1), 24, 36, 3},
            {CreateBox(nil, 1, 1, 1, 1, 1, 1, 4), 24, 24, 0.5},
            {CreateCone(world), 52, 96, 0.5},
            {CreateSphere(world), 1984, 2880, 0.5},
            {CreateSphere(world, 3, 2), 16, 24, 3},
            {CreateCubeSphere(world, 2), 486, 2304, 2},
        }) do
            local mesh = case[1].lods[1].meshes[1]:debug()
            assert(#mesh.vertices == case[2] and #mesh.indices == case[3] and mesh.material == nil)
            near(mesh.bounds.max.x, case[4])
            for _, vertex in ipairs(mesh.vertices) do assert(vertex.normal:Dot(vertex.position) > 0) end
        end
        assert(CreateSphere(world, 1, 1) == nil and LoadModel(world, "missing.glb", LOAD_QUIET) == nil)
    )"));
}

TEST(ModelScripts, MeshesAreSharedEditedAndSwapped) {
    EXPECT_TRUE(RunLua(R"(
        local world = CreateWorld()
        local plane = CreatePlane(world, 2, 2, 1, 1, 3)
        local mesh = plane.lods[1].meshes[1]
        assert(plane:Instantiate().lods[1].meshes[1] == mesh and plane:Copy().lods[1].meshes[1] ~= mesh)
        assert(mesh:AddPrimitive(0, 1, 2, 0) == 2)
        fails(function() mesh:AddPrimitive(0, 1, 2) end, "Wrong number of polygon indices.")
        fails(function() mesh:AddPrimitive(0, 1, -1, 0) end, "Assert failed.")
        local vertices = mesh:debug().vertices
        assert(vertices[1] < vertices[2] and vertices[1]:debug().displacement == 1)

        local model = CreateModel(world)
        model.lods = plane.lods
        plane:Clear()
        assert(model.lods[1].meshes[1] == mesh and #plane.lods[1].meshes == 0)
        assert(Model(model) == model and Model(CreatePivot(world)) == nil and ModelBase(model) == nil)
        assert(#CreateModel().lods == 1 and #ModelClass.new().lods == 1)
    )"));
}

TEST(ModelScripts, BonesCountFromOneAndAnimationsFromZero) {
    const auto world = CreateWorld();
    const auto model = CreateModel(world);
    const auto arm = CreateArm();
    model->SetSkeleton(arm);
    Lua::Global("model", model);
    EXPECT_TRUE(RunLua(R"(
        local arm = model.skeleton
        local shoulder, hand = arm:GetBone(1), arm:FindBone("HAND")
        assert(shoulder == arm.root and shoulder.kids[1] == hand)
        assert(arm.bones[2] == nil and arm.bones[3] == hand and arm:GetBone(4) == nil)
        fails(function() arm:GetBone(0) end, "Index out of range.")
        fails(function() arm:GetBoneMatrix(2) end, "Bone does not exist.")

        shoulder:SetPosition(1, 2, 3)
        shoulder.rotation = Vec3(0, 90, 0)
        near(hand:GetPosition(true), Vec3(2, 2, 3))
        hand.matrix = Mat4()
        near(hand.position, Vec3(3, -2, -1))

        local slide = shoulder.animations[1]
        slide.keyframes = {slide.keyframes[2], slide.keyframes[1]}
        slide.speed = 2
        assert(model:Animate("nothing") == false and model:Animate("SWING") == true)
        model:Animate(0, 100, 0, ANIMATION_STOP)
        model.skeleton = CreateWorld()
        assert(model.skeleton == nil)
        model:Animate()
        model = nil
    )"));
    ASSERT_TRUE(arm->animSkeleton->Update());
    EXPECT_NEAR(arm->animSkeleton->root->pose.position.x, 8, 1e-5);
}

} // namespace
} // namespace BrelkEngine::Testing
