#pragma once

#include "Classes/GUI/Widgets/UIElement.h"

namespace BrelkEngine {

class PropertyGrid;
class SplitterPanel;
class TreeView;

namespace Editor {

/// The side panel of the edited scene: its tree, and the property sheet of an entity. The element only listens; what
/// is seen is `splitter`.
class SceneBrowser : public UIElement {
public:
    using UIElement::Initialize;
    bool Initialize(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent);

    /// An action on a node folds or unfolds it, and one of the search field filters the tree.
    bool ProcessEvent(const Event& event) override;

    std::shared_ptr<SplitterPanel> splitter;
    std::shared_ptr<Widget> searchField;
    std::shared_ptr<TreeView> tree;

    /// Where the nodes of top-level entities go.
    std::shared_ptr<TreeViewNode> layerNode;
    std::shared_ptr<PropertyGrid> propertyGrid;

private:
    void BuildTreePane(const std::shared_ptr<Widget>& pane);
    void BuildPropertyPane(const std::shared_ptr<Widget>& pane);
};

} // namespace Editor
} // namespace BrelkEngine
