#pragma once

#include "Classes/GUI/Widgets/Button.h"
#include "Classes/GUI/Widgets/ComboBox.h"
#include "Classes/GUI/Widgets/Label.h"
#include "Classes/GUI/Widgets/ProgressBar.h"
#include "Classes/GUI/Widgets/TextArea.h"
#include "Classes/GUI/Widgets/UIElement.h"
#include "Hub/Mods/GameManager.h"

namespace BrelkEngine::Hub {

class DownloadInfo;

/// The mod browser: two rows of tiles, and a dialog on BackdropPanel that downloads, installs, plays and removes a mod.
/// The launcher has no entry for it; a host builds it, shows `rootPanel` and calls ListMods().
class DownloadsPanel : public UIElement {
public:
    struct ImageBox {
        int id;
        WString archiveUrl, pictureUrl;
        std::shared_ptr<Panel> panel, picture, cover;
        std::shared_ptr<Label> label;
    };

    ~DownloadsPanel() override;

    void BuildUI(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent);
    bool ProcessEvent(const Event& event) override;

    /// Asks the service, and adds the tiles of both rows once it answers. Their pictures follow one by one.
    void ListMods();
    bool IsListing() const { return listing; }

    bool IsModDownloaded(int id) const;
    bool IsModInstalled(int id) const { return manager.IsModInstalled(id); }

    /// Opens the dialog on a listed mod.
    void ShowModDetails(int id);

    GameManager manager;
    std::vector<ImageBox> tiles;
    std::shared_ptr<Panel> rootPanel;

    /// The dialog's widgets are null until it first opens.
    std::shared_ptr<Panel> detailsPanel, picturePanel;
    std::shared_ptr<Button> actionButton, uninstallButton;
    std::shared_ptr<ProgressBar> progressBar;
    std::shared_ptr<Label> titleLabel;
    std::shared_ptr<TextArea> descriptionArea;
    std::shared_ptr<ComboBox> mapList;

private:
    void AddTiles(const Json& reply, int y);
    void AddTile(const Json& info, int x, int y);
    void LoadPictures(size_t first);
    bool HandleTileEvent(const Event& event);
    const ImageBox* FindTile(int id) const;

    void CreateDetailsPanel();
    void LayoutDetailsPanel();
    void UpdateActions();

    void RunAction();
    void StartDownload();
    void FollowDownload();
    void StopDownload();
    void StartGame();

    /// The mod in the dialog.
    int selectedId = 0;
    bool listing = false;
    std::shared_ptr<DownloadInfo> job;
    std::shared_ptr<Timer> progressTimer, restTimer;
};

/// Turns the paragraphs, line breaks and lists of a description into paragraphs. All other markup stays.
String DescriptionToText(const String& html);

} // namespace BrelkEngine::Hub
