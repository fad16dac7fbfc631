#pragma once

#include "Tests/Editor/Support/EditorTest.h"
#include "Tests/Engine/Support/RenderTest.h"

namespace BrelkEngine::Testing {

/// The editor on a real screen, with the menus, templates and panels of a scene editor in place of the asset browser.
/// Any message of the validation layers fails the test.
class PanelHost : public EditorTest {
protected:
    void SetUp() override;
    void TearDown() override;

    /// Runs the main loop until the condition holds. False at the deadline.
    [[nodiscard]] bool RunUntil(const std::function<bool()>& condition);

    /// With the real pointer, as ClickAt(). Each waits until the window manager has passed the click on, and settles.
    void Click(const std::shared_ptr<Window>& window, const iVec2& point, int button = 1, int times = 1);
    void Click(const std::shared_ptr<Widget>& widget);
    void ClickItem(const std::shared_ptr<Widget>& strip, int index);

    bool IsChecked(const WString& menuEntry) const;

    /// Adds an unlit box to the edited scene.
    std::shared_ptr<Model> AddBox(const WString& name, const Vec3& position, const Vec4& color);
};

} // namespace BrelkEngine::Testing
