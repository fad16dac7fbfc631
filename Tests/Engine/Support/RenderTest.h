#pragma once

#include "Classes/Materials/Framebuffer.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Models/Model.h"
#include "Classes/Models/Primitives.h"
#include "Classes/Scene/Camera.h"
#include "Classes/Scene/World.h"
#include "Tests/GUI/Support/TestDesktop.h"

#include <gmock/gmock.h>

namespace BrelkEngine::Testing {

/// Colours as screenshots hold them.
inline constexpr uint32_t BLACK = 0x000000, WHITE = 0xFFFFFF, RED = 0xFF0000, GREEN = 0x00FF00, BLUE = 0x0000FF;

/// Matches a 0xRRGGBB value whose channels are each within `tolerance` of the expected ones.
testing::Matcher<uint32_t> IsColor(uint32_t expected, int tolerance = 2);

/// The mean of the three channels, 0 to 255.
int Brightness(uint32_t color);

/// Left, top, width and height of the box around the pixels that differ from `background`; zeros when there are none.
iVec4 CoveredArea(const Screenshot& screenshot, uint32_t background = BLACK);

/// Shows exactly its colour, whatever the light.
std::shared_ptr<Material> CreateUnlitMaterial(const Vec4& color);

/// An unfiltered RGBA texture from 0xRRGGBB values, row by row from the top; the top byte holds 255 minus alpha.
std::shared_ptr<Texture> CreateTestTexture(int width, const std::vector<uint32_t>& colors);

/// A cube with one colour, as above, on each face: +X, -X, +Y, -Y, +Z, -Z.
std::shared_ptr<Texture> CreateTestCube(const std::array<uint32_t, 6>& colors);

/// Has the Vulkan device, when it is made, run under the validation layers with synchronization checks. Messages that
/// nobody has taken when the process exits, such as those about leaked objects, make it exit with a failure.
void EnableValidation();
std::string TakeValidationMessages();

/// Runs the body in a process of its own, for what can only be chosen once, such as the threading mode.
void RunInOwnProcess(const std::function<void()>& body);

/// A window on the test's own screen with an empty world and a camera at the origin, which looks along +Z with a field
/// of view of 90 degrees: the point (x, y, z) lands on the pixel (128 + 96 x / z, 96 - 96 y / z).
///
/// Any message of the validation layers fails the test.
class RenderScene {
public:
    static constexpr iVec2 SIZE{256, 192};

    /// Only the first scene of a process chooses the threading mode.
    explicit RenderScene(bool multithreaded = false, iVec2 size = SIZE, int style = 0);
    ~RenderScene();

    /// One update and one frame.
    void Step(int frequency = 60);

    /// Steps a few times and reads the window back. Single-threaded, the picture shows all changes made so far.
    Screenshot Draw();

    /// Draws until the picture is as wanted. False at the deadline.
    [[nodiscard]] bool DrawUntil(const std::function<bool(const Screenshot&)>& wanted);

    /// An unlit box, which lives as long as the scene unless it is taken out of `entities`.
    std::shared_ptr<Model> AddBox(const Vec3& position, const Vec4& color, const Vec3& size = Vec3(1, 1, 1));

    std::shared_ptr<Window> window;
    std::shared_ptr<Framebuffer> framebuffer;
    std::shared_ptr<World> world;
    std::shared_ptr<Camera> camera;
    std::vector<std::shared_ptr<Entity>> entities;
};

/// A single-threaded RenderScene as a fixture.
class RenderTest : public testing::Test, public RenderScene {};

} // namespace BrelkEngine::Testing
