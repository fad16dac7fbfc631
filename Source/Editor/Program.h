#pragma once

#include "Classes/Core/Event.h"
#include "Classes/Core/Json.h"
#include "Classes/GUI/ColorScheme.h"
#include "Classes/Math/Vector.h"
#include "Editor/EditorEvents.h"

#include <map>
#include <nlohmann/json.hpp>
#include <set>
#include <vector>

namespace BrelkEngine {

class Asset;
class Display;
class Entity;
class FileSystemWatcher;
class Icon;
class Interface;
class Package;
class Plugin;
class Scene;
class SplitterPanel;
class Widget;
class Window;
class World;

namespace Platform {
class HttpBlock;
}

namespace Editor {

class AboutWindow;
class AssetBrowser;
class Console;
class EditMode;
class ModelEditor;
class ObjectBar;
class ObjectTemplate;
class OptionsWindow;
class PopupPreview;
class Project;
class ProjectDialog;
class SceneBrowser;
class SceneObject;
class SplashScreen;
class Statusbar;
class ThumbnailManager;
class Toolbar;
class ViewPanel;

inline constexpr iVec2 defaultWindowSize(1050, 720);

struct ObjectTemplateGroup {
    WString name;
    std::vector<std::shared_ptr<ObjectTemplate>> templates;
};

/// The editor application: its main window, panels, settings and open project. Main thread only.
class Program : public Object {
public:
    // Layout, in pixels before scaling.
    static constexpr iVec2 minWindowSize = iVec2(800, 600);
    static constexpr int statusbarHeight = 26, statusbarMargin = 44;
    static constexpr int sidePanelWidth = 360, bottomPanelHeight = 112, bottomPanelMinimum = 86, objectBarGap = 8;

    // The style of small captions. The colour is that of text on pictures; elsewhere, MuteText() follows the scheme.
    static constexpr Vec4 captionColor = Vec4(0.75f, 0.75f, 0.75f, 1);
    static constexpr float captionFontScale = 0.9f;

    Program();
    ~Program() override;

    /// @name Life
    /// Builds and shows the user interface. False, with an error line, without a display or the main menu's file.
    bool Start();

    /// Hides the windows and saves the settings and the project.
    void Close();

    /// Closes the asset editor windows in turn. False as soon as the user keeps one open.
    bool CloseAssetEditors();

    /// Closes, and ends the process with code 0; unless the user keeps an asset editor open.
    void Quit();

    /// Sees every event as it is emitted. False when it refuses a request to open a folder.
    bool ProcessEvent(const Event& event);

    /// Carries out the main menu's command of that text. `item` is the chosen entry, if there is one.
    void ProcessMenuCommand(const WString& text, std::shared_ptr<Widget> item = nullptr);

    /// @name Settings
    /// False when there is no usable file, which leaves the settings empty.
    bool LoadSettings();
    bool SaveSettings();

    /// A member of the settings to write into. It is made an object if it is anything else.
    Json& SettingsGroup(const char* name);

    /// @name Resources
    /// False when the icon folder does not exist.
    bool LoadIcons();

    /// The icon of that file name, without extension; or null.
    std::shared_ptr<Icon> GetIcon(const WString& name) const;

    /// Loads the libraries in "Plugins" beside the program and adds their formats to the extension sets.
    bool LoadPlugins();

    /// As ThumbnailManager::Request().
    std::shared_ptr<Object> RequestThumbnail(const WString& path, int size, std::shared_ptr<Package> package,
                                             std::shared_ptr<Object> receiver);

    void ClearThumbnailCache();
    void ClearWebCache();

    /// @name Project folder
    /// Makes the folder the project and the current folder. False when it is not a folder.
    bool OpenFolder(const WString& path);
    bool CloseFolder();

    /// Has the asset editors take over what other programs have changed, with a question where that would take edits.
    /// The main loop calls it when no event is left, so never while another question is open.
    void FollowChanges();

    /// Has whatever is open go on at the new place after a file or folder was moved.
    void FollowMove(const WString& from, const WString& to);

    /// Runs the open project's converters on the stale files in and below a folder.
    virtual void ConvertFolder(const WString& folder);
    void UpdateRecentFoldersMenu();

    /// @name Layout
    /// Each of these skips the bars, panels and splitters that do not exist.
    virtual void UpdateLayout();
    void ResetLayout();
    void SetSidePanelHidden(bool hide);
    void SetConsoleHidden(bool hide);
    void SetStatusbarHidden(bool hide);
    void SetToolbarHidden(bool hide);
    void SetObjectBarHidden(bool hide);

    /// Gives the other windows the colour scheme of the main one.
    void ShareColorScheme();

    /// Ticks or unticks the main menu's entry of that text, if there is one.
    void SetMenuChecked(const WString& text, bool checked);

    /// @name Scene editing
    /// Loads a scene into the world, and gives its entities scene objects. Their scripts do not start, since they would
    /// change what is saved. Null on failure.
    std::shared_ptr<Scene> LoadScene(const WString& path);

    /// Writes `scene`, with whatever else stands in the world.
    bool SaveScene(const WString& path);

    /// Makes `scene` a new one, and releases the scene objects of the old one's entities and their descendants.
    void ClearScene();

    /// Tells what SaveScene() would write now from what it would have written at another time. 0 when it is nothing.
    size_t HashScene();

    /// Whether SaveScene() would write something else than what was opened or saved last.
    bool IsSceneModified() { return HashScene() != savedScene; }

    /// Has the view panel, if there is one, draw its views again.
    void InvalidateViews();

    /// Ignores an index outside `editModes`. In all modes but the first, `activeTool` is kept but not active.
    void SetEditMode(int index);

    /// Null for none. Emits EVENT_TOOLCHANGE from the old template and from the new one.
    void SetActiveTool(std::shared_ptr<ObjectTemplate> tool);

    /// The index of the group of that name, which is made on first use.
    int AddObjectTemplateGroup(const WString& name);

    /// Those of all groups, in order.
    std::vector<std::shared_ptr<ObjectTemplate>> GetObjectTemplates() const;

    /// @name Other
    /// Builds it, hidden, on first use.
    std::shared_ptr<OptionsWindow> GetOptionsWindow();

    /// Asks before switching the sandbox off. What it took from scripts stays away until the next start.
    void SetSandboxed(bool on);
    bool IsSandboxed() const { return sandboxed; }

    WString title = "Asset Explorer";

    /// "config.json" and "Settings.json". Anybody may have written them: read with Member() and ValueOr().
    Json config, settings = Json::object();

    /// Most recent first.
    std::vector<WString> recentFiles, recentFolders;

    std::vector<std::shared_ptr<Plugin>> plugins;
    std::map<WString, std::shared_ptr<Icon>> icons;

    /// In lower case, without the dot.
    std::set<WString> textureExtensions{"dds", "svg"}, modelExtensions{"gltf", "glb", "mdl"};
    std::set<WString> materialExtensions, packageExtensions, excludedExtensions;

    std::shared_ptr<World> world;

    /// The document being edited.
    std::shared_ptr<Scene> scene;
    std::vector<std::shared_ptr<SceneObject>> sceneObjects;

    /// What stands in the world beside the scene: the editor's own lights and cameras, and what scripts made as the
    /// editor started or keep of earlier scenes.
    std::vector<std::weak_ptr<Entity>> outsiders;

    /// The HashScene() of what was opened or saved last.
    size_t savedScene = 0;

    /// Filled by LoadObjectTemplates() and LoadToolTemplates(), which start-up does not call.
    std::vector<ObjectTemplateGroup> objectTemplateGroups;
    std::vector<std::shared_ptr<EditMode>> editModes;
    std::shared_ptr<ObjectTemplate> activeTool;

    /// Into `editModes`; -1 until one is set.
    int editMode = -1;

    /// Both are null while no folder is open.
    std::shared_ptr<Project> project;
    std::shared_ptr<FileSystemWatcher> folderWatcher;

    std::shared_ptr<ThumbnailManager> thumbnailManager;

    std::shared_ptr<Display> display;
    std::shared_ptr<Window> window;
    std::shared_ptr<Interface> ui;
    std::shared_ptr<Widget> menu;

    /// What lies between the menu bar and the status bar.
    std::shared_ptr<Widget> mainPanel;
    std::shared_ptr<Statusbar> statusbar;
    std::shared_ptr<AssetBrowser> assetbrowser;
    std::shared_ptr<Console> console;
    std::shared_ptr<PopupPreview> popupPreview;
    std::vector<std::shared_ptr<ModelEditor>> assetEditors;

    /// Its second pane is the bottom panel, with the console. A scene editor replaces it with one around its views.
    std::shared_ptr<SplitterPanel> subsplitter;

    /// The parts of a scene editor's layout, which start-up does not make. The splitter's second pane is the side
    /// panel.
    std::shared_ptr<SplitterPanel> mainsplitter;
    std::shared_ptr<Toolbar> toolbar;
    std::shared_ptr<ObjectBar> objectbar;
    std::shared_ptr<ViewPanel> viewpanel;
    std::shared_ptr<SceneBrowser> scenebrowser;

    std::shared_ptr<SplashScreen> splashscreen;

    /// Null until first used.
    std::shared_ptr<AboutWindow> aboutWindow;
    std::shared_ptr<OptionsWindow> optionsWindow;
    std::shared_ptr<ProjectDialog> projectDialog;

private:
    bool CreateMainWindow();
    void CreatePanels();
    void ApplyDisplayScale();
    void RestoreSavedState();

    void PlaceScenePanels();

    /// Has the asset browser, the view panel and the bars follow a change of their shapes.
    void UpdatePanels();
    void ProcessSplitterEvent(const Event& event);

    void RememberPlacement(const char* name, const iVec2& value);
    bool ProcessOpenFolderRequest(const Event& event);
    void ConvertChangedFile(const WString& path);

    /// Reloads the shared assets that were read from a file, unless they are edited: those wait for FollowChanges().
    void ReloadChangedAssets(const WString& path);
    void ReloadAsset(const std::shared_ptr<Asset>& asset);
    void RequestFollowing();

    /// Has the asset editors hear of changes outside the open project, if there is one.
    void WatchDocuments();

    /// Shows the open project's folder in the status bar.
    void UpdateStatus();

    /// Where files and folders came from that had already left their new place when the program heard of the move. What
    /// was deleted there goes on being named as before, since it may be made anew.
    std::map<WString, WString> passingMoves;

    /// Changed files that FollowChanges() has yet to deal with, and the edited assets that were read from such.
    bool hasChangedFiles = false;
    std::vector<std::shared_ptr<Asset>> contestedAssets;

    bool sandboxed = false;
    std::shared_ptr<Platform::HttpBlock> networkBlock; // in the sandbox, since reading a URL can also send
};

/// The one program object; null in batch mode.
extern std::shared_ptr<Program> program;

/// As ParseCommandLine() gives them.
extern Json commandLineOptions;

/// The folder of "Settings.json", among the user's documents.
WString GetSettingsFolder();

/// Replaces $DOCUMENTS, $DESKTOP, $APP_DATA, $APP_DIR, $CURRENT_DIR, $APP_TITLE and $PROJECT_DIR, in this order.
WString ExpandPathVariables(const WString& path);

/// Gives text a colour between those of text and background: to one widget's scheme, or to a widget and what is in it.
void MuteText(ColorScheme& colors);
void MuteText(Widget& widget);

/// An interface with the colour scheme of the window that this one belongs to.
std::shared_ptr<Interface> CreateMatchingInterface(const std::shared_ptr<Window>& window);

/// How the recent-entries menus show the path at `index` of their list.
WString RecentEntryText(size_t index, const WString& path);

/// Emits EVENT_WINDOWPAINT for the window and its descendants that are shown and have a framebuffer.
void RepaintWindows(const std::shared_ptr<Window>& window);

} // namespace Editor
} // namespace BrelkEngine
