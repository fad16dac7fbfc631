#pragma once

#include "Classes/Files/FileTimes.h"
#include "Classes/GUI/Widgets/UIElement.h"
#include "Editor/AssetEditor/ModelStatistics.h"
#include "Editor/AssetEditor/OrbitNavigation.h"
#include "Editor/AssetEditor/TextureInfo.h"

#include <map>

namespace BrelkEngine {

class Asset;
class Camera;
class Entity;
class FileSystemWatcher;
class Framebuffer;
class Mesh;
class Model;
class Package;
class PropertyGrid;
class PropertyGroup;
class SplitterPanel;
class Sprite;
class TreeView;
class World;

namespace Editor {

/// A window in which one model, material or texture is inspected, edited, converted and saved. It is built once;
/// closing only hides it, so that it can be used for the next file. Main thread only.
class ModelEditor : public UIElement {
public:
    /// Builds the window, hidden. Called once.
    bool BuildWindow(const std::shared_ptr<Window>& parent);

    /// Fits the viewport and the texture view into their pane.
    void UpdateLayout() override;
    bool ProcessEvent(const Event& event) override;

    /// @name The document
    /// Shows the window with the file, as the kind that its extension names. With a package, the path is that of an
    /// entry. A failure changes nothing.
    bool OpenFile(const WString& path, const std::shared_ptr<Package>& package = nullptr);
    bool OpenModel(const WString& path, const std::shared_ptr<Package>& package = nullptr);
    bool OpenMaterial(const WString& path, const std::shared_ptr<Package>& package = nullptr);
    bool OpenTexture(const WString& path, const std::shared_ptr<Package>& package = nullptr);

    /// Whether that file is the open one. An entry of a package may also be given by the path at which it appears.
    bool Shows(const WString& path, const std::shared_ptr<Package>& package = nullptr) const;

    /// Offers to save any changes, then hides the window. False when the user cancels or the save fails.
    bool CloseFile();

    /// Save() asks for a new name when the file cannot be written in place. Each gives false when nothing was saved.
    using UIElement::Save;
    bool Save();
    bool SaveAs();
    bool SaveFile(const WString& path);

    void SetModified();

    /// Also true while the document's file names pictures that have been renamed, unless others have taken their
    /// places.
    bool IsModified() const;

    /// Loads the document again if one of its files has changed on disk, after a question if that would take unsaved
    /// edits. Files that cannot be read, or not yet, change nothing.
    void FollowFiles();

    /// Has the editor hear of changes outside the open project, to the document's files and to those that it uses.
    void WatchFolders();

    /// Whether a shared asset was edited here and not saved yet.
    bool Edits(const std::shared_ptr<Asset>& shared) const;

    /// For an edited asset whose file has changed on disk: whether to load it again, after a question.
    bool YieldsToFile(const std::shared_ptr<Asset>& changed);

    /// Goes on with the document, and with what it uses, at their new place.
    void FollowMove(const WString& from, const WString& to);

    /// Fills the panels again if they show a shared asset that was reloaded from disk.
    void RefreshAsset(const std::shared_ptr<Asset>& changed);

    /// @name The preview
    /// Emits EVENT_ASSETEDITORREDRAW, unless one is waiting for the main loop.
    void RequestRender();
    void RenderPreview(bool vsync = false);
    void ResetView();

    /// Follows a mouse drag that began at a pixel of the viewport, and returns when the camera has come to rest.
    void NavigateView(const iVec2& start);

    /// Carries out the menu command of that text.
    void ProcessMenuCommand(const WString& command);

    /// The first row of the hierarchy, at or below `below`, that stands for the object; or null.
    std::shared_ptr<TreeViewNode> FindNode(const std::shared_ptr<Object>& object,
                                           const std::shared_ptr<Widget>& below = nullptr) const;

    /// Moves the selection as a click in the hierarchy does. Null clears it.
    void Select(const std::shared_ptr<TreeViewNode>& node);

    /// A ModelBase, Material or Texture that only this window has, since edits must not show elsewhere until they are
    /// saved. Null while the window is closed.
    std::shared_ptr<Asset> asset;

    /// Null unless a model is open.
    std::shared_ptr<Model> modelInstance;
    Orbit orbit;

    std::shared_ptr<Window> window, viewportWindow;

    /// One of them is shown at a time.
    std::shared_ptr<Widget> modelMenu, materialMenu, textureMenu;
    std::shared_ptr<Widget> tabber, textureView;
    std::shared_ptr<TreeView> hierarchyTree;

    /// The first fills the "Properties" tab. The others take turns below the hierarchy.
    std::shared_ptr<PropertyGrid> propertiesGrid, entityGrid, meshGrid, materialGrid, textureGrid;

private:
    // ModelEditor.cpp
    void BuildMenus(const std::shared_ptr<Widget>& root);
    void BuildPanes(const std::shared_ptr<Widget>& root);
    void BuildTabs(const std::shared_ptr<Widget>& pane);
    void ListenToWidgets();
    void CenterWindow();
    void CenterTextureView();
    void ShowMenu(const std::shared_ptr<Widget>& menu);
    void ShowTab(int index);

    /// The pane shows either the texture view or the viewport.
    void ShowTextureView(bool show);

    // ModelEditorEvents.cpp
    bool ProcessAction(const Event& event);
    bool ProcessViewportEvent(const Event& event);
    void FinishTyping();
    bool IsTyping() const;
    void PickAt(const iVec2& pixel);
    void CollapseModel();
    void ConvertModelTextures(const WString& extension);
    void DeleteSelection();

    // ModelEditorFiles.cpp
    /// Reads a file into an asset that nothing else uses yet. What the file refers to is shared, and so follows its own
    /// files. Prints how long it took, or that it failed.
    static bool ReadOwn(Asset& target, const WString& path, const std::shared_ptr<Package>& package = nullptr);
    void BeginDocument(std::shared_ptr<Asset> opened, const WString& path, const std::shared_ptr<Package>& package);

    /// Has the panels and the preview show the asset. ShowAsset() is the one of these that fits it.
    void ShowAsset();
    void ShowModel();
    void ShowMaterial();
    void ShowTexture();

    /// The file that a desktop's programs can open.
    WString GetDiskPath() const;
    void ShowDocument();
    void ClearAsset();
    void UpdateTitle();
    void AdoptPath(const WString& path);

    /// Goes on with the files to which a save has put the pictures.
    void AdoptPictures(const std::map<const Texture*, WString>& saved);
    int GetAssetKind() const;
    bool CanSaveInPlace();

    /// Names all that a save to that file would lose, or bring in from outside the project, if there is any.
    bool ConfirmLosses(const WString& path);

    /// Also those of materials that no mesh uses, which the statistics leave out.
    std::vector<std::shared_ptr<Texture>> ListSavedTextures() const;
    std::vector<WString> FindForeignFiles(const WString& target) const;
    bool WriteAsset(const WString& path);
    bool WriteTexture(const std::shared_ptr<Texture>& texture, const WString& path);

    /// Asks for a file of an AssetKind, proposing that of `current` or else the document's folder. Empty if cancelled.
    WString BrowseFor(int kind, const std::shared_ptr<Asset>& current) const;

    // ModelEditorChanges.cpp
    /// The document's files as they were when `read` was read from them, even if in vain.
    FileTimes ListFiles(const Asset& read) const;
    void NoteSavedFiles();

    void ReadAgain();

    /// The same for the pictures alone, which leaves edits as they are.
    void ReadUsedFiles();

    /// Has FollowFiles() wait for the next change to the document's files.
    void WatchFiles(const std::shared_ptr<Asset>& read);

    /// The same for the files of pictures that were missing, or that lie in the files of other models. Those that are
    /// watched already stay as they were when they were read.
    void WatchUsedFiles(const std::shared_ptr<Asset>& read);

    /// Loads the pictures from those files.
    void FindPictures(Material& material);

    /// Takes the pictures as the ones that the document's file names.
    void NotePictures();

    /// Where that file has the pictures looked for that were moved since.
    std::vector<WString> ListFormerPlaces() const;

    /// The current folder from which the document's files name others, even if another project is open by now.
    WString GetNamingFolder() const;

    /// Call when an asset is edited that other windows may share, and that has a file of its own.
    void NoteEdit(const std::shared_ptr<Asset>& edited);

    // ModelEditorPreview.cpp
    void BuildPreview();
    void FrameModel();
    void PlaceCamera();
    void PrepareOutline(const iVec2& extent);
    void SetWireframe(bool on);

    // ModelEditorHierarchy.cpp
    void RebuildHierarchy();
    void UpdateTextureNodes();

    /// For when materials have got other textures.
    void ShowOtherTextures();

    /// Gives the model materials of its own in place of shared ones, whose files belong to another model.
    void TakeMaterials();
    void UpdateMaterialNodes();
    void AddEntityNode(const std::shared_ptr<Widget>& parent, const std::shared_ptr<Entity>& entity);

    /// Also those of the materials and textures below the node.
    void RefreshMeshNodeTexts(const std::shared_ptr<Widget>& node);
    void ShowSelection(const std::shared_ptr<TreeViewNode>& node);
    void HighlightSelection(const std::shared_ptr<Object>& selection);
    std::shared_ptr<Object> GetSelectedObject() const;

    /// The open asset if it is of this kind, else the selected object if that is.
    template <class Kind>
    std::shared_ptr<Kind> GetCurrent() const {
        const auto open = Cast<Kind>(asset);
        return open ? open : Cast<Kind>(GetSelectedObject());
    }

    // ModelEditorInformation.cpp
    void AddInformationProperties();
    void UpdateFileInformation();
    void UpdateModelSummary();

    // ModelEditorEntities.cpp
    void AddEntityProperties();
    void AddMeshProperties();
    void UpdateEntityProperties(const std::shared_ptr<Entity>& entity);
    void UpdateMeshProperties(const std::shared_ptr<Mesh>& mesh);
    void ApplyEntityEdit(const WString& row, const std::shared_ptr<Widget>& editor);
    void ApplyMeshEdit(const WString& row, const std::shared_ptr<Widget>& editor);
    void ChooseMaterial(const std::shared_ptr<Mesh>& mesh, const Widget& box);

    // ModelEditorMaterials.cpp
    void AddMaterialProperties(const std::shared_ptr<PropertyGrid>& grid, bool withName);
    void UpdateMaterialProperties(const std::shared_ptr<Material>& material);
    void UpdateTextureSlots(const std::shared_ptr<Material>& material);
    void ApplyMaterialEdit(const WString& row, const std::shared_ptr<Widget>& editor);
    void ChooseTexture(const std::shared_ptr<Material>& material, int slot);
    void EditTexture(const std::shared_ptr<Texture>& texture);

    // ModelEditorTextures.cpp
    void AddTextureProperties(const std::shared_ptr<PropertyGrid>& grid, bool withName);
    void UpdateTextureProperties(const std::shared_ptr<Texture>& texture);
    void ShowChosenImage(const std::shared_ptr<Texture>& texture);
    void ApplyTextureEdit(const WString& row, const std::shared_ptr<Widget>& editor);

    /// Runs an operation on the current texture's images, which gives false when it changed nothing.
    void EditImages(const std::function<bool(TextureInfo&)>& edit);
    TextureInfo& GetTextureInfo(const std::shared_ptr<Texture>& texture);

    /// The grid that holds the rows of a material or texture: the "Properties" tab for a file of its own.
    const std::shared_ptr<PropertyGrid>& GetGrid(const std::shared_ptr<PropertyGrid>& insideModel) const {
        return modelInstance ? insideModel : propertiesGrid;
    }

    /// What is being edited, and where Save() writes unless it lies in a package. Nothing here asks the asset, which
    /// goes on naming the file that others know it by.
    struct Document {
        /// Where a file appears in the file system, and the package that it comes from, if any.
        static Document Locate(const WString& path, const std::shared_ptr<Package>& package);

        bool operator==(const Document&) const = default;

        WString path;
        std::shared_ptr<Package> package;
    } document;
    bool modified = false;

    /// The project that was open when the document was; another may have taken its place since.
    WString projectFolder;

    /// The current folder at that time, or when the document was last saved elsewhere.
    WString namingFolder;

    /// The files that hold what the window began with or saved last.
    FileTimes baseFiles;

    /// The same as they were last looked at, even if they could not be read or the user turned them down.
    FileTimes watchedFiles;

    /// Files that only supply pictures, and are no part of the document.
    FileTimes usedFiles;

    /// Shared assets with unsaved edits, each with its own file as it was before them.
    std::map<std::shared_ptr<Asset>, FileTimes> editedAssets;

    /// Where the document's file has its pictures: relative to its own folder, or absolute if it names them from the
    /// project.
    std::map<std::shared_ptr<Texture>, WString> pictureNames;

    /// Textures that the last save copied into the document's file, and that are still shown from where they were.
    std::vector<std::shared_ptr<Texture>> copiedPictures;

    /// By folder. The project has a watcher of its own.
    std::map<WString, std::shared_ptr<FileSystemWatcher>> outsideWatchers;

    ModelStatistics statistics;

    /// The textures that the model has used since it was opened, so that one taken out of a slot can be put back.
    std::vector<std::shared_ptr<Texture>> modelTextures;
    std::map<std::shared_ptr<Texture>, TextureInfo> textureInfos;

    std::shared_ptr<Widget> closeButton, viewportPanel;
    std::shared_ptr<SplitterPanel> mainSplitter, hierarchySplitter;

    /// The second "Intensity" row of each grid, which its label cannot find.
    std::map<std::shared_ptr<PropertyGrid>, std::shared_ptr<Widget>> emissionIntensityRows;

    /// The rows of the "Textures" group that was filled last, by texture slot.
    std::vector<std::shared_ptr<Widget>> textureSlotBoxes;
    std::vector<WString> textureSlotLabels;

    std::shared_ptr<Framebuffer> framebuffer;
    std::shared_ptr<World> previewWorld;
    std::shared_ptr<Entity> light;
    std::shared_ptr<Model> previewSphere;

    /// `outlineCamera` draws the outline of the selection into a texture, which `overlayCamera` lays over the view.
    std::shared_ptr<Camera> camera, outlineCamera, overlayCamera;
    std::shared_ptr<Sprite> outlineSprite;

    /// What ResetView() returns to.
    Orbit initialOrbit;
    bool renderPending = false, splitterDragging = false, navigating = false;
};

} // namespace Editor
} // namespace BrelkEngine
