#include "Tests/Engine/Support/RenderTest.h"

#include "Classes/Core/GameEngine.h"
#include "Classes/GUI/Display.h"
#include "Classes/Images/Color.h"
#include "Classes/Images/Pixmap.h"
#include "Classes/Materials/ShaderFamily.h"
#include "Tests/Support/Folders.h"

#include <cstdlib>
#include <dlfcn.h>
#include <filesystem>
#include <utility>

namespace BrelkEngine::Testing {

namespace {

int Channel(uint32_t color, int index) {
    return color >> (8 * index) & 255;
}

uint32_t ToPixel(uint32_t color) {
    return Rgba(Channel(color, 2), Channel(color, 1), Channel(color, 0), 255 - Channel(color, 3));
}

class ColorMatcher {
public:
    using is_gtest_matcher = void;

    bool MatchAndExplain(uint32_t actual, std::ostream* explanation) const {
        if (explanation) *explanation << "which is 0x" << std::hex << actual;
        for (int i = 0; i < 3; ++i)
            if (std::abs(Channel(actual, i) - Channel(expected, i)) > tolerance) return false;
        return true;
    }
    void DescribeTo(std::ostream* out) const { *out << "is about 0x" << std::hex << expected << std::dec; }
    void DescribeNegationTo(std::ostream* out) const { *out << "is not 0x" << std::hex << expected << std::dec; }

    uint32_t expected;
    int tolerance;
};

/// A static object, so it ends after the engine has shut down.
class ValidationLog {
public:
    ValidationLog() {
        const std::string settings =
            "khronos_validation.debug_action = VK_DBG_LAYER_ACTION_LOG_MSG\n"
            "khronos_validation.report_flags = error,warn\n"
            "khronos_validation.enables = VK_VALIDATION_FEATURE_ENABLE_SYNCHRONIZATION_VALIDATION_EXT\n"
            "khronos_validation.log_filename = " +
            path + "\n";
        setenv("VK_LAYER_SETTINGS_PATH", folder.Write("vk_layer_settings.txt", settings).c_str(), true);
        setenv("VK_INSTANCE_LAYERS", "VK_LAYER_KHRONOS_validation", true);
        // The leak sanitizer can tell the layer's leaks from ours only while it is loaded.
        dlopen("libVkLayer_khronos_validation.so", RTLD_LAZY | RTLD_NODELETE);
    }

    ~ValidationLog() {
        const std::string messages = Take();
        if (messages.empty()) return;
        std::fprintf(stderr, "Validation messages at exit:\n%s\n", messages.c_str());
        std::_Exit(EXIT_FAILURE);
    }

    std::string Take() {
        const std::string text = ReadBytes(path);
        return text.substr(std::min(std::exchange(taken, text.size()), text.size()));
    }

    bool IsLayerLoaded() const { return std::filesystem::exists(path); }

private:
    TempFolder folder;
    const std::string path = folder / "validation.log";
    size_t taken = 0;
};

ValidationLog& GetValidationLog() {
    static ValidationLog log;
    return log;
}

} // namespace

testing::Matcher<uint32_t> IsColor(uint32_t expected, int tolerance) {
    return ColorMatcher{expected, tolerance};
}

int Brightness(uint32_t color) {
    return (Channel(color, 0) + Channel(color, 1) + Channel(color, 2)) / 3;
}

iVec4 CoveredArea(const Screenshot& screenshot, uint32_t background) {
    int left = screenshot.size.x, top = screenshot.size.y, right = 0, bottom = 0;
    for (int y = 0; y < screenshot.size.y; ++y) {
        for (int x = 0; x < screenshot.size.x; ++x) {
            if (screenshot.At(x, y) == background) continue;
            left = std::min(left, x), right = std::max(right, x + 1);
            top = std::min(top, y), bottom = std::max(bottom, y + 1);
        }
    }
    return right > 0 ? iVec4(left, top, right - left, bottom - top) : iVec4();
}

std::shared_ptr<Material> CreateUnlitMaterial(const Vec4& color) {
    auto material = CreateMaterial();
    material->SetShaderFamily(LoadShaderFamily("Shaders/Unlit.json"));
    material->SetColor(color);
    material->SetTransparent(color.w < 1);
    return material;
}

std::shared_ptr<Texture> CreateTestTexture(int width, const std::vector<uint32_t>& colors) {
    const auto pixmap = CreatePixmap(width, int(colors.size()) / width);
    for (int i = 0; i < int(colors.size()); ++i) pixmap->WritePixel(i % width, i / width, ToPixel(colors[i]));
    return CreateTexture(TEXTURE_2D, pixmap->size.x, pixmap->size.y, TEXTURE_RGBA, {pixmap});
}

std::shared_ptr<Texture> CreateTestCube(const std::array<uint32_t, 6>& colors) {
    constexpr int EDGE = 8;
    std::vector<std::shared_ptr<Pixmap>> faces;
    for (uint32_t color : colors) faces.emplace_back(CreatePixmap(EDGE, EDGE))->Fill(ToPixel(color));
    return CreateTexture(TEXTURE_CUBE, EDGE, EDGE, TEXTURE_RGBA, faces, CUBE_FACE_COUNT);
}

void EnableValidation() {
    GetValidationLog();
}

std::string TakeValidationMessages() {
    return GetValidationLog().Take();
}

void RunInOwnProcess(const std::function<void()>& body) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto run = [&] {
        body();
        // The parent shows only what is written to the error stream.
        const testing::TestResult& result = *testing::UnitTest::GetInstance()->current_test_info()->result();
        for (int i = 0; i < result.total_part_count(); ++i) std::cerr << result.GetTestPartResult(i);
        std::exit(result.Failed());
    };
    EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}

RenderScene::RenderScene(bool multithreaded, iVec2 size, int style) {
    StartDesktop();
    EnableValidation();
    SetMultithreading(multithreaded);
    window = CreateWindow("Rendering", 0, 0, size.x, size.y, GetDisplays().at(0), style | WINDOW_CLIENTCOORDS);
    EXPECT_TRUE(WaitUntilShown(window));
    framebuffer = CreateFramebuffer(window);
    world = CreateWorld();
    camera = CreateCamera(world);
}

RenderScene::~RenderScene() {
    const auto emptied = world ? world : CreateWorld();
    entities.clear();
    camera.reset();
    framebuffer.reset();
    emptied->Render(nullptr, false, 0);
    EXPECT_EQ(TakeValidationMessages(), "");
}

void RenderScene::Step(int frequency) {
    Desktop::PumpMessages();
    world->Update(frequency);
    world->Render(framebuffer, false, 0);
}

Screenshot RenderScene::Draw() {
    // The driver presents in the background. A frame is surely on the screen once its image has come round again.
    constexpr int FRAMES_UNTIL_SHOWN = 5;
    for (int i = 0; i < FRAMES_UNTIL_SHOWN; ++i) Step();
    Screenshot screenshot = TakeScreenshot(window);
    if (!GetEngine()->IsMultithreaded()) {
        EXPECT_TRUE(GetValidationLog().IsLayerLoaded()) << "the validation layers did not start";
    }
    return screenshot;
}

bool RenderScene::DrawUntil(const std::function<bool(const Screenshot&)>& wanted) {
    return WaitUntil([&] { return wanted(Draw()); });
}

std::shared_ptr<Model> RenderScene::AddBox(const Vec3& position, const Vec4& color, const Vec3& size) {
    auto box = CreateBox(world, size.x, size.y, size.z);
    box->SetPosition(position);
    box->SetMaterial(CreateUnlitMaterial(color));
    entities.push_back(box);
    return box;
}

} // namespace BrelkEngine::Testing
