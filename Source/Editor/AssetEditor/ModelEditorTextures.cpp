#include "Editor/AssetEditor/ModelEditor.h"

#include "Classes/GUI/Widgets/TreeView.h"
#include "Classes/GUI/Widgets/TreeViewNode.h"
#include "Classes/Images/Pixmap.h"
#include "Classes/Images/TextureFormatName.h"
#include "Classes/Materials/Texture.h"
#include "Editor/AssetEditor/PropertyRows.h"

namespace BrelkEngine::Editor {
namespace {

/// What images are converted to, and DDS files hold.
constexpr TextureFormat OFFERED_FORMATS[] = {
    TEXTURE_RGB8,          TEXTURE_RGBA8,      TEXTURE_BGRA8,         TEXTURE_BC1, TEXTURE_BC1_RGBA,
    TEXTURE_BC3,           TEXTURE_BC4,        TEXTURE_BC5,           TEXTURE_BC7, TEXTURE_R16_UINT,
    TEXTURE_RGBA16_SFLOAT, TEXTURE_R32_SFLOAT, TEXTURE_RGBA32_SFLOAT,
};
constexpr int OFFERED_FORMAT_COUNT = std::size(OFFERED_FORMATS);

constexpr std::pair<const char*, TextureFlags> CLAMP_ROWS[] = {
    {"Clamp U", TEXTURE_CLAMP_U}, {"Clamp V", TEXTURE_CLAMP_V}, {"Clamp W", TEXTURE_CLAMP_W}};

/// A format that is not on offer is listed last, for as long as it is shown.
void ShowFormat(Widget& box, TextureFormat format) {
    while (box.CountItems() > OFFERED_FORMAT_COUNT) box.RemoveItem(box.CountItems() - 1);
    const int index = int(std::ranges::find(OFFERED_FORMATS, format) - OFFERED_FORMATS);
    if (index == OFFERED_FORMAT_COUNT) box.AddItem(TextureFormatName(format));
    box.SelectItem(index);
}

/// Has a choice list the numbers from 1 to `count`, and keeps its selection as far as it can.
void OfferNumbers(Widget& box, int count) {
    const int selected = box.GetSelectedItem();
    while (box.CountItems() > count) box.RemoveItem(box.CountItems() - 1);
    while (box.CountItems() < count) box.AddItem(WString(box.CountItems() + 1));
    if (count > 0) box.SelectItem(std::clamp(selected, 0, count - 1));
}

} // namespace

void ModelEditor::AddTextureProperties(const std::shared_ptr<PropertyGrid>& grid, bool withName) {
    PropertyGroup& group = *grid->AddGroup("Texture");
    if (withName) group.AddProperty("Name");
    for (const char* row : {"Type", "Size"}) group.AddProperty(row, PROPERTY_LABEL);
    const auto formats = group.AddProperty("Format", PROPERTY_CHOICE);
    for (const TextureFormat format : OFFERED_FORMATS) formats->AddItem(TextureFormatName(format));
    group.AddProperty("VRAM", PROPERTY_LABEL);

    // The sampling settings are only shown.
    AddChoiceProperty(group, "Filter", {"Nearest", "Linear", "Cubic"});
    group.FindProperty("Filter")->Disable();
    for (const auto& [row, flag] : CLAMP_ROWS) group.AddProperty(row, PROPERTY_BOOLEAN)->Disable();

    for (const char* row : {"Mipmap", "Layer"}) group.AddProperty(row, PROPERTY_CHOICE);
    grid->ArrangeGroups();
}

TextureInfo& ModelEditor::GetTextureInfo(const std::shared_ptr<Texture>& texture) {
    return textureInfos.try_emplace(texture, *texture).first->second;
}

void ModelEditor::UpdateTextureProperties(const std::shared_ptr<Texture>& texture) {
    PropertyGrid& grid = *GetGrid(textureGrid);
    const TextureInfo& info = GetTextureInfo(texture);
    const auto image = info.GetTexturePixmap();
    const TextureType type = texture->GetType();
    const iVec2 extent = image ? image->size : iVec2(texture->GetWidth(), texture->GetHeight());
    const WString depth = texture->GetDepth() > 1 ? " x " + WString(texture->GetDepth()) : WString();

    grid.SetPropertyText("Texture", "Name", texture->name);
    grid.SetPropertyText("Texture", "Type", type == TEXTURE_CUBE ? "Cubemap" : type == TEXTURE_3D ? "3D" : "2D");
    grid.SetPropertyText("Texture", "Size", WString(extent.x) + " x " + WString(extent.y) + depth);
    grid.SetPropertyText("Texture", "VRAM", FormatBytes(info.CountBytes()));
    grid.SelectPropertyItem("Texture", "Filter", std::clamp<int>(texture->GetFilter(), 0, 2));
    for (const auto& [row, flag] : CLAMP_ROWS) grid.SetPropertyState("Texture", row, (texture->GetFlags() & flag) != 0);

    const PropertyGroup& group = *grid.FindGroup("Texture");
    ShowFormat(*group.FindProperty("Format"), image ? image->format : texture->GetFormat());
    for (const char* row : {"Mipmap", "Layer"}) group.FindProperty(row)->SelectItem(-1);
    ShowChosenImage(texture);
}

void ModelEditor::ShowChosenImage(const std::shared_ptr<Texture>& texture) {
    const TextureInfo& info = GetTextureInfo(texture);
    const PropertyGroup& group = *GetGrid(textureGrid)->FindGroup("Texture");
    Widget &levels = *group.FindProperty("Mipmap"), &layers = *group.FindProperty("Layer");
    OfferNumbers(levels, info.CountMipmaps());
    OfferNumbers(layers, info.CountLayers(levels.GetSelectedItem()));
    textureView->SetPixmap(info.GetTexturePixmap(levels.GetSelectedItem(), layers.GetSelectedItem()), PIXMAP_CONTAIN,
                           TEXTUREFILTER_NEAREST);
}

void ModelEditor::ApplyTextureEdit(const WString& row, const std::shared_ptr<Widget>& editor) {
    const auto texture = GetCurrent<Texture>();
    if (!texture) return;
    if (row == "Mipmap" || row == "Layer") {
        ShowChosenImage(texture);
    } else if (row == "Format" && editor->GetSelectedItem() < OFFERED_FORMAT_COUNT) {
        const TextureFormat format = OFFERED_FORMATS[editor->GetSelectedItem()];
        EditImages([format](TextureInfo& info) { return info.Convert(format); });
    } else if (row == "Name" && editor->GetText() != texture->name) {
        texture->name = editor->GetText();
        RefreshMeshNodeTexts(hierarchyTree->GetRoot());
        SetModified();
    }
}

void ModelEditor::EditImages(const std::function<bool(TextureInfo&)>& edit) {
    const auto texture = GetCurrent<Texture>();
    if (!texture) return;
    if (edit(GetTextureInfo(texture))) {
        NoteEdit(texture);
        SetModified();
    }
    UpdateTextureProperties(texture);
}

} // namespace BrelkEngine::Editor
