#pragma once

#include "Classes/GUI/Widgets/Label.h"
#include "Classes/GUI/Widgets/UIElement.h"

namespace BrelkEngine::Hub {

/// The column at the left of the signed-in launcher: who the user is, and one entry for each page.
class SidePanel : public UIElement {
public:
    /// The column starts hidden.
    void BuildUI(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent);
    bool ProcessEvent(const Event& event) override;

    /// Takes a profile as the service sends it. What it lacks stays as it is, except the photo, which follows later.
    void SetUserInfo(const Json& profile);

    /// Shows the page with that PageIndex and hides the others.
    void SelectPage(int index);

    /// Lights the bar of the current page, and that of the updates page while it has an update to offer.
    void UpdateIndicators();

    int selectedIndex = 0;
    std::shared_ptr<Panel> columnPanel, photoPanel;
    std::shared_ptr<Label> nameLabel, groupLabel;
    std::vector<std::shared_ptr<Panel>> entryPanels, indicatorPanels;

private:
    void AddEntry(const WString& caption);

    void ShowPhoto(const WString& address);

    WString profileUrl, photoUrl;
};

} // namespace BrelkEngine::Hub
