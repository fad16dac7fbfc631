#include "Classes/Core/IDSystem.h"
#include "Classes/Core/Report.h"
#include "Classes/GUI/Display.h"
#include "Classes/Rendering/RenderingThreadManager.h"
#include "Classes/Scene/DirectionalLight.h"
#include "Tests/Engine/Support/RenderTest.h"
#include "Tests/GUI/Support/EventLog.h"
#include "Tests/Support/Folders.h"
#include "Tests/Support/PrintCapture.h"

#include <dlfcn.h>
#include <filesystem>
#include <vulkan/vulkan.h>

namespace {

/// What Vulkan's functions are made to return. With VK_SUCCESS they do their work.
std::atomic<VkResult> swapchainResult, pipelineResult, submitResult;

/// Takes away what the devices offer.
void (*reduceProperties)(VkPhysicalDeviceProperties&) = [](auto&) {};
bool hasDepthFormats = true;
std::atomic<uint32_t> maxImageWidth = UINT32_MAX;

template <class Function>
Function FindNext(const char* name) {
    return reinterpret_cast<Function>(dlsym(RTLD_NEXT, name));
}

template <class Function, class... Arguments>
VkResult CallUnless(VkResult failure, const char* name, Arguments... arguments) {
    return failure != VK_SUCCESS ? failure : FindNext<Function>(name)(arguments...);
}

} // namespace

// The program's own functions take the place of the library's.
VkResult vkCreateSwapchainKHR(VkDevice device, const VkSwapchainCreateInfoKHR* info,
                              const VkAllocationCallbacks* allocator, VkSwapchainKHR* swapchain) {
    return CallUnless<PFN_vkCreateSwapchainKHR>(swapchainResult, __func__, device, info, allocator, swapchain);
}

VkResult vkCreateGraphicsPipelines(VkDevice device, VkPipelineCache cache, uint32_t count,
                                   const VkGraphicsPipelineCreateInfo* infos, const VkAllocationCallbacks* allocator,
                                   VkPipeline* pipelines) {
    return CallUnless<PFN_vkCreateGraphicsPipelines>(pipelineResult, __func__, device, cache, count, infos, allocator,
                                                     pipelines);
}

VkResult vkQueueSubmit(VkQueue queue, uint32_t count, const VkSubmitInfo* submissions, VkFence fence) {
    return CallUnless<PFN_vkQueueSubmit>(submitResult, __func__, queue, count, submissions, fence);
}

void vkGetPhysicalDeviceProperties(VkPhysicalDevice device, VkPhysicalDeviceProperties* properties) {
    FindNext<PFN_vkGetPhysicalDeviceProperties>(__func__)(device, properties);
    reduceProperties(*properties);
}

void vkGetPhysicalDeviceFormatProperties(VkPhysicalDevice device, VkFormat format, VkFormatProperties* properties) {
    FindNext<PFN_vkGetPhysicalDeviceFormatProperties>(__func__)(device, format, properties);
    if (!hasDepthFormats) properties->optimalTilingFeatures &= ~VK_FORMAT_FEATURE_DEPTH_STENCIL_ATTACHMENT_BIT;
}

VkResult vkGetPhysicalDeviceImageFormatProperties(VkPhysicalDevice device, VkFormat format, VkImageType type,
                                                  VkImageTiling tiling, VkImageUsageFlags usage,
                                                  VkImageCreateFlags flags, VkImageFormatProperties* properties) {
    const VkResult result = FindNext<PFN_vkGetPhysicalDeviceImageFormatProperties>(__func__)(
        device, format, type, tiling, usage, flags, properties);
    properties->maxExtent.width = std::min(properties->maxExtent.width, maxImageWidth.load());
    return result;
}

namespace BrelkEngine::Testing {
namespace {

constexpr Vec4 PAINT_RED(1, 0, 0, 1);

class RenderFailure : public testing::TestWithParam<bool> {
protected:
    /// A body that draws in the test's threading mode.
    void Run(const std::function<void(RenderScene&)>& body) {
        RunInOwnProcess([&] {
            RenderScene scene(GetParam());
            body(scene);
        });
    }

    /// Draws on after a failure, and checks that it was told once and that the window can still be closed.
    static void ExpectOneMessage(RenderScene& scene, const std::string& reason) {
        const PrintCapture output;
        const EventLog events;
        EXPECT_TRUE(WaitUntil([&] { return scene.Step(), output.Contains(reason); })) << reason;
        for (int i = 0; i < 20; ++i) scene.Step();
        EXPECT_EQ(output.Count(reason), 1);
        EXPECT_EQ(events.Data(EVENT_STARTRENDERER), std::vector{0});
        scene.window->Close();
        EXPECT_TRUE(scene.window->Closed());
    }
};

INSTANTIATE_TEST_SUITE_P(Threads, RenderFailure, testing::Bool(),
                         [](const auto& info) { return info.param ? "Threaded" : "Single"; });

TEST_P(RenderFailure, ARefusedSwapchainIsToldOnce) {
    Run([](RenderScene& scene) {
        swapchainResult = VK_ERROR_INITIALIZATION_FAILED;
        ExpectOneMessage(scene, "Vulkan error :-3");
    });
}

TEST_P(RenderFailure, AWindowLargerThanTheGPUsImagesIsToldOnceAndDrawnAsSoonAsItFits) {
    Run([](RenderScene& scene) {
        const PrintCapture output;
        scene.camera->SetClearColor(0, 1, 0);
        scene.camera->SetRefraction(true); // so that it has buffers of its own
        scene.AddBox({0, 0, 5}, {1, 0, 0, 0.5f});
        const auto isDrawn = [](const Screenshot& picture) { return picture.At(0, 0) == GREEN; };
        EXPECT_TRUE(scene.DrawUntil(isDrawn));

        maxImageWidth = 300;
        scene.window->SetSize(400, 192);
        const std::string reason = "The window is too large for the GPU.";
        EXPECT_TRUE(WaitUntil([&] { return scene.Step(), output.Contains(reason); }));
        for (int i = 0; i < 20; ++i) scene.Step();
        EXPECT_EQ(output.Count(reason), 1);
        scene.window->SetSize(300, 192);
        EXPECT_TRUE(scene.DrawUntil(isDrawn));
    });
}

TEST_P(RenderFailure, ALostDeviceIsToldOnce) {
    Run([](RenderScene& scene) {
        const EventLog events;
        EXPECT_TRUE(WaitUntil([&] { return scene.Step(), events.Count(EVENT_STARTRENDERER) > 0; }));
        submitResult = VK_ERROR_DEVICE_LOST;
        ExpectOneMessage(scene, "Vulkan error :-4");
    });
}

TEST_P(RenderFailure, AMissingPipelineLeavesOutOnlyWhatItDraws) {
    Run([](RenderScene& scene) {
        const PrintCapture output;
        scene.AddBox({-2, 0, 6}, PAINT_RED);
        pipelineResult = VK_ERROR_OUT_OF_DEVICE_MEMORY;
        EXPECT_TRUE(WaitUntil([&] { return scene.Step(), output.Contains("A shader could not be prepared"); }));
        pipelineResult = VK_SUCCESS;

        // It needs another pipeline, but the mesh and the material that were sent with the first frame.
        const auto second = scene.entities[0]->Instantiate();
        second->SetPosition(2, 0, 6);
        scene.camera->SetWireframe(true);
        EXPECT_TRUE(scene.DrawUntil([](const Screenshot& picture) { return CoveredArea(picture).z > 60; }));
        EXPECT_EQ(output.Count("A shader could not be prepared"), 1);
    });
}

TEST_P(RenderFailure, TooManyTexturesLeaveRoomForTheRenderersOwnAndShowOnceOthersAreGone) {
    const TempFolder project;
    project.Write("Brelk.json", R"({"project": {"maxTextures": 10}})");
    RunInOwnProcess([&] {
        std::filesystem::current_path(project.Path().c_str());
        const PrintCapture output;
        RenderScene scene(GetParam());
        std::vector<std::shared_ptr<Texture>> textures;
        for (int i = 0; i < 30; ++i) textures.push_back(CreateTestTexture(1, {GREEN}));
        const auto box = scene.AddBox({0, 0, 2}, PAINT_RED);
        scene.camera->SetRefraction(true);
        EXPECT_TRUE(scene.DrawUntil([](const Screenshot& picture) { return picture.At(128, 96) == RED; }));
        EXPECT_EQ(output.Count("\"maxTextures\""), 1);

        const auto material = CreateUnlitMaterial(Vec4(1));
        material->SetTexture(std::exchange(textures.back(), nullptr));
        box->SetMaterial(material);
        EXPECT_TRUE(scene.DrawUntil([](const Screenshot& picture) { return picture.At(128, 96) == WHITE; }));
        textures.clear();
        EXPECT_TRUE(scene.DrawUntil([](const Screenshot& picture) { return picture.At(128, 96) == GREEN; }));
    });
}

TEST_P(RenderFailure, TooManyEntitiesPutOutTheSunOnlyForAsLongAsTheyLast) {
    Run([](RenderScene& scene) {
        auto& ids = *Render::GetRenderingThreadManager()->nodeIds;
        std::vector<int> taken;
        for (int id = 0; id >= 0; id = ids.AllocateRange()) taken.push_back(id);

        const auto sun = CreateDirectionalLight(scene.world);
        const auto wall = scene.AddBox({0, 0, 5}, PAINT_RED, {4, 4, 1});
        wall->SetMaterial(CreateMaterial());
        scene.world->SetAmbientLight(Vec3());
        for (int i = 0; i < 3; ++i) scene.Step();
        for (int id : taken) ids.Free(id);
        EXPECT_TRUE(scene.DrawUntil([](const Screenshot& picture) { return Brightness(picture.At(128, 96)) > 100; }));
    });
}

TEST(DeviceSetUp, RaisesWhatTheHardwareLacks) {
    const struct {
        void (*reduce)(VkPhysicalDeviceProperties&);
        std::string message;
    } cases[] = {
        {[](auto& device) { device.apiVersion = VK_API_VERSION_1_2; }, "Vulkan 1.3 is required."},
        {[](auto& device) { device.limits.maxTessellationPatchSize = 3; },
         "Hardware must support at least 4 tesselation patch points."},
        {[](auto& device) { device.limits.maxPushConstantsSize = 64; }, "Max push constants size is too small (64)"},
        {[](auto&) { hasDepthFormats = false; }, "No supported depth image format found."},
    };
    for (const auto& [reduce, message] : cases) {
        RunInOwnProcess([&] {
            reduceProperties = reduce;
            std::vector<std::string> boxes;
            Core::SetMessageBoxHandler([&](const Core::MessageBox& box) {
                boxes.push_back(box.text.ToUtf8());
                return Core::MessageAnswer::Yes;
            });
            RenderScene scene;
            for (int i = 0; i < 3; ++i) scene.Step();
            EXPECT_THAT(boxes, testing::ElementsAre(testing::HasSubstr(message)));
            Core::SetMessageBoxHandler(Core::AnswerUnattended);
        });
    }
}

TEST(SecondWindow, IsRefusedByTheRenderingThreadWhileTheFirstGoesOn) {
    RunInOwnProcess([] {
        const PrintCapture output;
        RenderScene scene(true);
        scene.AddBox({0, 0, 2}, PAINT_RED);
        const auto other = CreateWindow("", 300, 0, 100, 100, GetDisplays().at(0));
        const auto otherFramebuffer = CreateFramebuffer(other);
        EXPECT_TRUE(scene.DrawUntil([&](const Screenshot& picture) {
            scene.world->Render(otherFramebuffer, false, 0);
            return picture.At(128, 96) == RED;
        }));
        EXPECT_EQ(output.Count("second window"), 1);

        // A program may still move on to it.
        scene.entities.clear();
        scene.camera->SetClearColor(0, 1, 0);
        EXPECT_TRUE(WaitUntil([&] {
            scene.world->Render(otherFramebuffer, false, 0);
            return TakeScreenshot(other).At(50, 50) == GREEN;
        }));
    });
}

} // namespace
} // namespace BrelkEngine::Testing
