#include "Editor/AssetEditor/ModelEditor.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/Asset.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Shell.h"
#include "Classes/GUI/Widgets/PropertyGrid.h"
#include "Classes/GUI/Widgets/SplitterPanel.h"
#include "Classes/GUI/Widgets/TextField.h"
#include "Classes/GUI/Widgets/TreeView.h"
#include "Classes/GUI/Widgets/TreeViewNode.h"
#include "Classes/GUI/Window.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Models/Mesh.h"
#include "Classes/Models/Model.h"
#include "Classes/Scene/Camera.h"
#include "Editor/AssetEditor/TextureConverter.h"
#include "Editor/Browser/AssetBrowser.h"
#include "Editor/Commands.h"
#include "Editor/FileTypes.h"
#include "Editor/Program.h"

namespace BrelkEngine::Editor {
namespace {

/// What one notch of the wheel multiplies the distance by, outside a drag.
constexpr float WHEEL_ZOOM = 1.15f;

void RemoveMesh(Model& model, const std::shared_ptr<Mesh>& removed) {
    const auto levels = model.lods;
    model.Clear();
    for (int level = 0; level < std::ssize(levels); ++level) {
        if (level > 0) model.AddLod();
        for (const auto& mesh : levels[level]->meshes)
            if (level > 0 || mesh != removed) model.AddMesh(mesh, level);
    }
    model.UpdateBounds();
}

} // namespace

bool ModelEditor::ProcessEvent(const Event& event) {
    if (event.source == viewportWindow) return ProcessViewportEvent(event);
    switch (event.id) {
    case EVENT_WINDOWCLOSE: CloseFile(); break;
    case EVENT_WINDOWSIZE: UpdateLayout(); break;
    case EVENT_SIZEMOVEBEGIN: splitterDragging = true; break;
    case EVENT_SIZEMOVEEND:
        splitterDragging = false;
        RenderPreview();
        break;
    case EVENT_WIDGETACTION: return ProcessAction(event);
    case EVENT_WIDGETSELECT:
        if (event.source == tabber)
            ShowTab(event.data);
        else if (event.data == 1)
            ShowSelection(Cast<TreeViewNode>(event.extra));
        else
            return true;
        break;
    default: return true;
    }
    return false;
}

bool ModelEditor::ProcessViewportEvent(const Event& event) {
    switch (event.id) {
    case EVENT_WINDOWPAINT:
        RenderPreview(); // at once, since the main loop stands still behind a dialog
        return false;
    case EVENT_MOUSEMOVE:
    case EVENT_MOUSEUP: return false;
    case EVENT_MOUSEWHEEL:
        if (navigating) return false;
        orbit.distance =
            std::max(orbit.distance, initialOrbit.distance / 100) * std::pow(WHEEL_ZOOM, float(event.data));
        RequestRender();
        return false;
    case EVENT_MOUSEDOWN:
        if (navigating) return false;
        window->Activate();
        viewportPanel->Activate();
        if (event.data == MOUSE_LEFT) PickAt(event.position);
        if (event.data == MOUSE_RIGHT || event.data == MOUSE_MIDDLE)
            EmitEvent(EVENT_ASSETEDITORDRAG, Self(), 0, event.position.x, event.position.y);
        return false;
    default: return true;
    }
}

/// A field reports what was typed into it when it loses the focus.
void ModelEditor::FinishTyping() {
    viewportPanel->Activate();
}

bool ModelEditor::IsTyping() const {
    return Cast<TextField>(viewportPanel->GetInterface()->GetFocus()) != nullptr;
}

void ModelEditor::PickAt(const iVec2& pixel) {
    if (!modelInstance || !framebuffer) return;
    const PickInfo hit = camera->Pick(framebuffer, float(pixel.x), float(pixel.y), 0, true);
    if (!hit.mesh) return Select(nullptr);
    if (!window->KeyDown(KEY_ALT)) return Select(FindNode(hit.mesh, FindNode(hit.entity)));
    if (hit.mesh->material) Select(FindNode(hit.mesh->material));
}

bool ModelEditor::ProcessAction(const Event& event) {
    const auto widget = Cast<Widget>(event.extra);
    if (event.source == closeButton) {
        FinishTyping();
        if (!IsModified() && !window->Maximized()) EmitEvent(EVENT_WINDOWCLOSE, window);
    } else if (!widget || !asset) {
        return true;
    } else if (event.source == hierarchyTree) {
        if (!widget->GetKids().empty()) Cast<TreeViewNode>(widget)->Toggle();
    } else if (!Cast<PropertyGrid>(event.source)) {
        ProcessMenuCommand(widget->GetText());
    } else if (widget->CountItems() == 0 || widget->GetSelectedItem() >= 0) {
        const int colon = event.text.Find(":");
        const WString group = event.text.Left(colon), row = event.text.Mid(colon + 1);
        if (group == "File Information")
            row == "Folder" ? void(RevealFile(GetDiskPath())) : OpenInShell(GetDiskPath());
        else if (group == "Texture")
            ApplyTextureEdit(row, widget);
        else if (group == "Material" || group == "Textures")
            ApplyMaterialEdit(row, widget);
        else if (group == "Mesh")
            ApplyMeshEdit(row, widget);
        else
            ApplyEntityEdit(row, widget);
    }
    return false;
}

void ModelEditor::ProcessMenuCommand(const WString& command) {
    if (command == "Close Window") return EmitEvent(EVENT_WINDOWCLOSE, window);
    if (command == "Save") return void(Save());
    if (command == "Save As") return void(SaveAs());
    if (command == "Wireframe") return SetWireframe(!modelInstance || !camera->GetWireframe());
    if (command == "Solid") return SetWireframe(false);
    if (command == "Reset View") return ResetView();
    if (command == "Build Mipmaps") return EditImages(&TextureInfo::BuildMipmaps);
    if (command == "Clear Mipmaps") return EditImages(&TextureInfo::ClearMipmaps);
    if (command == "Open File") {
        const WString path = BrowseFor(ASSET_MODEL, nullptr);
        if (!path.empty() && program->assetbrowser) program->assetbrowser->OpenAssetEditor(path, nullptr);
        return;
    }
    if (OpenHelp(command) || !modelInstance) return;

    if (command == "Collapse") return CollapseModel();
    if (command == "Delete") return DeleteSelection();
    if (command == "Convert Textures to DDS") return ConvertModelTextures("dds");
    if (command == "Convert Textures to KTX2") return ConvertModelTextures("ktx2");
    if (command == "Convert Textures to Basis") return ConvertModelTextures("basis");
    if (command == "Update Normals") {
        modelInstance->UpdateNormals(true);
        SetModified();
    }
}

void ModelEditor::CollapseModel() {
    modelInstance->Collapse();
    RebuildHierarchy();
    Select(FindNode(modelInstance));
    SetModified();
}

void ModelEditor::ConvertModelTextures(const WString& extension) {
    if (document.path.empty()) return Notify("No model path.", "Error", true);
    TextureConverter converter(extension, document.path,
                               [this](const auto& texture) { return GetTextureInfo(texture); });
    const bool converted = converter.ConvertTextures(modelInstance);
    ClearWarnings();
    if (converter.CountReplaced() > 0) {
        for (const auto& material : statistics.materials) NoteEdit(material);
        ShowOtherTextures();
        SetModified();
    }
    if (converted)
        Notify("Modified " + WString(converter.CountReplaced()) + " textures in model.", "Convert Textures");
    else
        Print("Error: Failed to successfully convert all textures.");
}

void ModelEditor::DeleteSelection() {
    const auto node = hierarchyTree->GetSelectedNode();
    if (const auto entity = Cast<Entity>(GetSelectedObject())) {
        if (!entity->GetParent()) return Notify("Cannot delete the model root.", "");
        entity->SetHidden(true);
        entity->SetParent(nullptr);
    } else if (const auto mesh = Cast<Mesh>(GetSelectedObject())) {
        RemoveMesh(*Cast<Model>(node->GetParent()->GetAttachedObject()), mesh);
    } else {
        return;
    }
    Select(nullptr);
    node->SetParent(nullptr);
    RefreshMeshNodeTexts(hierarchyTree->GetRoot());
    UpdateModelSummary();
    SetModified();
}

} // namespace BrelkEngine::Editor
