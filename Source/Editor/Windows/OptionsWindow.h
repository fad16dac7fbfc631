#pragma once

#include "Editor/Windows/Dialog.h"

namespace BrelkEngine {

class TreeView;

namespace Editor {

/// The editor's options, and what the loaded plug-ins say about themselves.
class OptionsWindow : public Dialog {
public:
    using Dialog::Initialize;
    bool Initialize(const std::shared_ptr<Window>& parentWindow) override;

    /// Reads the settings and the plug-ins again if the window was hidden.
    void Show() override;
    bool ProcessEvent(const Event& event) override;
    virtual void RefreshPlugins();

private:
    void BuildGeneralPage(const std::shared_ptr<Widget>& page);
    void BuildPluginsPage(const std::shared_ptr<Widget>& page);
    void ReadSettings();
    void ApplySettings();
    void ShowPlugin(int index);

    std::shared_ptr<Widget> okButton, applyButton;
    std::shared_ptr<Widget> reloadBox, sandboxBox, splashBox;
    std::shared_ptr<Widget> pluginList, description;
    std::shared_ptr<TreeView> propertiesTree;
};

/// Adds the members of a JSON object, at any depth, below a tree node.
void AddJsonToTree(Widget& node, const Json& value);

} // namespace Editor
} // namespace BrelkEngine
