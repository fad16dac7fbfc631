#include "Classes/Rendering/Vulkan/RenderContext.h"

#include "Classes/Core/GameEngine.h"
#include "Classes/Culling/VisibilityList.h"
#include "Classes/GUI/Window.h"
#include "Classes/Rendering/RenderingThreadManager.h"
#include "Classes/Rendering/Vulkan/FrameRecorder.h"
#include "Classes/Rendering/Vulkan/GPUDevice.h"
#include "Classes/Rendering/Vulkan/Swapchain.h"

#include <utility>

namespace BrelkEngine::Render {

RenderContext::RenderContext() = default;
RenderContext::~RenderContext() = default;

void RenderContext::Initialize(const std::shared_ptr<Window>& newWindow, int width, int height) {
    window = newWindow;
    SetSize(iVec2(width, height));

    GPUDevice& gpu = GPUDevice::Get();
    const WindowHandle handle{window->GetDisplayHandle(), window->GetHandle()};
    if (!gpu.Initialize(handle, GetEngine()->GetProjectFlag("preferDiscreteGPU", true))) return;

    auto created = std::make_shared<VulkanSurface>(gpu.GetVulkan(), handle);
    if (!created->IsSupported()) return Refuse("Surface not supported.");
    surface = std::move(created);
}

void RenderContext::Release() {
    const auto& renderer = GetRenderingThreadManager();
    if (renderer->GetFrame().target.get() == this) renderer->SetFrame({});
    swapchain.reset();
    surface.reset();
    visibilityList.reset();
    framePending = false;
    if (window) renderer->ReleaseOnMain(std::move(window));
    RenderBuffer::Release();
}

void RenderContext::SetVSync(bool value) {
    if (std::exchange(vsync, value) == value) return;
    swapchain.reset();
    refused = false;
}

void RenderContext::SetVisibilityList(std::shared_ptr<Culling::VisibilityList> list) {
    visibilityList = std::move(list);
}

bool RenderContext::UpdateSize(const iVec2& expected) {
    if (!surface || (swapchain && swapchain->IsFitting() && expected == GetSize())) return false;
    const VkExtent2D extent = surface->GetCapabilities().currentExtent;
    const iVec2 current(int(extent.width), int(extent.height));
    if (current.x <= 0 || current.y <= 0 || current == GetSize()) return false;
    SetSize(current);
    swapchain.reset();
    refused = false;
    return true;
}

bool RenderContext::CreateSwapchain() {
    swapchain.reset();
    if (refused) return false;
    try {
        swapchain = Swapchain::Create(GPUDevice::Get().GetVulkan(), surface, vsync);
    } catch (const VulkanError& error) {
        if (error.IsFatal()) throw;
        Refuse(error.what());
    }
    return swapchain != nullptr;
}

void RenderContext::Refuse(const std::string& reason) {
    refused = true;
    if (!std::exchange(refusalReported, true)) GetRenderingThreadManager()->ReportFailure(reason);
}

bool RenderContext::SubmitFrame(bool resized) {
    if (!surface || !visibilityList) return false;
    if ((resized || !swapchain || swapchain->IsOutOfDate()) && !CreateSwapchain()) return false;
    if (!swapchain->Acquire()) return false;

    GPUDevice& gpu = GPUDevice::Get();
    const std::span commands(visibilityList->drawCommands);
    gpu.GetBuffer(BUFFER_DRAW_COMMANDS).Write(commands.data(), 0, commands.size_bytes());

    Swapchain::FrameSlot& slot = swapchain->GetSlot();
    FrameRecorder recorder(slot.graphics, *visibilityList, swapchain->GetTarget());
    slot.uploads.Begin();
    gpu.RecordUploads(slot.uploads);
    recorder.RunHooks(HOOKID_TRANSFER, slot.uploads);
    slot.uploads.End();
    recorder.RecordFrame();

    swapchain->Submit();
    return framePending = true;
}

void RenderContext::Present() {
    if (std::exchange(framePending, false) && swapchain) swapchain->Present();
}

} // namespace BrelkEngine::Render
