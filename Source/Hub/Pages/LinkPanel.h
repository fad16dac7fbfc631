#pragma once

#include "Classes/GUI/Widgets/UIElement.h"

namespace BrelkEngine::Hub {

/// A grid of large tiles, each of which opens a page of the web service in the browser.
class LinkPanel : public UIElement {
public:
    struct Link {
        const char* caption;
        const char* icon;
        const char* path; ///< on the web service
        Vec3 color;
    };

    LinkPanel(WString title, std::vector<Link> links) : title(std::move(title)), links(std::move(links)) {}

    /// The page starts hidden.
    void BuildUI(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent);
    bool ProcessEvent(const Event& event) override;

private:
    struct ImageBox {
        void Highlight(bool on, int fade) const;

        WString url;
        std::shared_ptr<Widget> panel, cover, label;
    };

    void AddTile(const Link& link);

    WString title;
    std::vector<Link> links;
    std::vector<ImageBox> tiles;
    std::shared_ptr<Panel> rootPanel;
};

class CommunityPanel : public LinkPanel {
public:
    CommunityPanel();
};

class LearnPanel : public LinkPanel {
public:
    LearnPanel();
};

} // namespace BrelkEngine::Hub
