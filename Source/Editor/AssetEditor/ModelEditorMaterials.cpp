#include "Editor/AssetEditor/ModelEditor.h"

#include "Classes/Core/Json.h"
#include "Classes/Files/Path.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Widgets/ColorEdit.h"
#include "Classes/GUI/Widgets/TreeView.h"
#include "Classes/GUI/Widgets/TreeViewNode.h"
#include "Classes/GUI/Window.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/ShaderFamily.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Models/Model.h"
#include "Editor/AssetEditor/PropertyRows.h"
#include "Editor/Browser/AssetBrowser.h"
#include "Editor/FileTypes.h"
#include "Editor/Program.h"
#include "Editor/Windows/Placement.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine::Editor {
namespace {

/// How far a window that was opened from another lies below and right of it, before scaling.
constexpr float CASCADE_STEP = 50;

/// A colour row ends at 1, so a brighter colour is shown as one that fits and this factor.
float GetIntensity(const Vec3& color) {
    return std::max({color.x, color.y, color.z, 1.0f});
}

std::vector<WString> GetSlotLabels(const Material& material) {
    std::vector<WString> labels;
    if (const auto& family = material.GetShaderFamily())
        if (const Json& names = Member(family->GetDescription(), "textures"); names.is_array())
            for (const Json& name : names)
                if (labels.size() < TEXTURE_SLOT_COUNT) labels.push_back(JsonToWString(name));
    return labels;
}

void ApplySetting(Material& material, const WString& row, const Widget& editor) {
    const float number = float(editor.GetValue());
    const bool on = editor.GetState() == STATE_ON;
    if (row == "Name") material.name = editor.GetText();
    if (row == "Metalness") material.SetMetalness(number);
    if (row == "Roughness") material.SetRoughness(number);
    if (row == "Transparent") material.SetTransparent(on);
    if (row == "Alpha mask") material.SetAlphaMask(on);
    if (row == "Two-sided") material.SetBackfaceCulling(!on);
    if (row == "Shadows") material.SetShadow(on);
    if (row == "Tessellation") material.SetTessellation(on);
    if (row == "Displacement") material.SetDisplacement(number, material.GetDisplacement().y);
    if (row == "Offset") material.SetDisplacement(material.GetDisplacement().x, number);
    if (row == "Shader family")
        if (auto family = LoadShaderFamily("Shaders/" + editor.GetItemText(editor.GetSelectedItem()) + ".json"))
            material.SetShaderFamily(std::move(family));
}

} // namespace

void ModelEditor::AddMaterialProperties(const std::shared_ptr<PropertyGrid>& grid, bool withName) {
    PropertyGroup& group = *grid->AddGroup("Material");
    if (withName) group.AddProperty("Name");
    group.AddProperty("Color", PROPERTY_COLOR, COLOREDIT_ALPHA);
    AddUnsignedProperty(group, "Intensity");
    group.AddProperty("Emission", PROPERTY_COLOR);
    emissionIntensityRows[grid] = AddUnsignedProperty(group, "Intensity");
    for (const char* row : {"Metalness", "Roughness"}) AddUnsignedProperty(group, row, 1);
    for (const char* row : {"Transparent", "Alpha mask", "Two-sided", "Shadows", "Tessellation"})
        group.AddProperty(row, PROPERTY_BOOLEAN);
    for (const char* row : {"Displacement", "Offset"}) AddSignedProperty(group, row, PROPERTY_NUMBER);
    AddChoiceProperty(group, "Shader family", {"Classic", "PBR", "SpecularGloss", "Unlit"});
    grid->AddGroup("Textures");
}

void ModelEditor::UpdateMaterialProperties(const std::shared_ptr<Material>& material) {
    const auto& grid = GetGrid(materialGrid);
    const Vec4 color = material->GetColor();
    const float intensity = GetIntensity(color.xyz()), glow = GetIntensity(material->GetEmission());
    grid->SetPropertyText("Material", "Name", material->name);
    grid->SetPropertyValue("Material", "Color", Vec4(color.xyz() / intensity, color.w));
    grid->SetPropertyValue("Material", "Intensity", intensity);
    grid->SetPropertyValue("Material", "Emission", material->GetEmission() / glow);
    emissionIntensityRows.at(grid)->SetValue(glow);
    grid->SetPropertyValue("Material", "Metalness", material->GetMetalness());
    grid->SetPropertyValue("Material", "Roughness", material->GetRoughness());
    grid->SetPropertyState("Material", "Transparent", material->GetTransparent());
    grid->SetPropertyState("Material", "Alpha mask", material->GetAlphaMask());
    grid->SetPropertyState("Material", "Two-sided", !material->GetBackfaceCulling());
    grid->SetPropertyState("Material", "Shadows", material->GetShadow());
    grid->SetPropertyState("Material", "Tessellation", material->GetTessellation());
    grid->SetPropertyValue("Material", "Displacement", material->GetDisplacement().x);
    grid->SetPropertyValue("Material", "Offset", material->GetDisplacement().y);

    const auto families = grid->FindGroup("Material")->FindProperty("Shader family");
    const WString family = material->GetShaderFamily() ? StripAll(material->GetShaderFamily()->GetPath()) : WString();
    families->SelectItem(-1);
    for (int i = 0; i < families->CountItems(); ++i)
        if (families->GetItemText(i) == family) families->SelectItem(i);
    UpdateTextureSlots(material);
}

void ModelEditor::UpdateTextureSlots(const std::shared_ptr<Material>& material) {
    // The rows stay while the labels do, since one of them may be in the middle of reporting a choice.
    if (auto labels = GetSlotLabels(*material); labels != textureSlotLabels) {
        const auto& grid = GetGrid(materialGrid);
        PropertyGroup& group = *grid->FindGroup("Textures");
        group.Clear();
        textureSlotBoxes.clear();
        for (const WString& label : labels) textureSlotBoxes.push_back(group.AddProperty(label, PROPERTY_CHOICE));
        textureSlotLabels = std::move(labels);
        grid->ArrangeGroups();
    }
    for (int slot = 0; slot < std::ssize(textureSlotBoxes); ++slot)
        OfferAssets(*textureSlotBoxes[slot], {modelTextures.begin(), modelTextures.end()}, material->GetTexture(slot),
                    false);
}

void ModelEditor::ApplyMaterialEdit(const WString& row, const std::shared_ptr<Widget>& editor) {
    const auto material = GetCurrent<Material>();
    if (!material) return;
    if (const auto box = std::ranges::find(textureSlotBoxes, editor); box != textureSlotBoxes.end())
        return ChooseTexture(material, int(box - textureSlotBoxes.begin()));
    if (row == "Name" && editor->GetText() == material->name) return;

    const auto& grid = GetGrid(materialGrid);
    const PropertyGroup& group = *grid->FindGroup("Material");
    if (const auto& glow = emissionIntensityRows.at(grid); row == "Emission" || editor == glow) {
        material->SetEmission(group.GetPropertyColor("Emission").xyz() * float(glow->GetValue()));
    } else if (row == "Color" || row == "Intensity") {
        const Vec4 color = group.GetPropertyColor("Color");
        material->SetColor(Vec4(color.xyz() * float(group.FindProperty("Intensity")->GetValue()), color.w));
    }
    NoteEdit(material);
    ApplySetting(*material, row, *editor);

    if (row == "Name") RefreshMeshNodeTexts(hierarchyTree->GetRoot());
    if (row == "Shader family") UpdateTextureSlots(material);
    grid->SetPropertyState("Material", "Shadows", material->GetShadow()); // transparency changes it
    if (modelInstance) modelInstance->RecordShadowBounds();
    SetModified();
}

void ModelEditor::ChooseTexture(const std::shared_ptr<Material>& material, int slot) {
    const Widget& box = *textureSlotBoxes[slot];
    const auto current = material->GetTexture(slot);
    auto texture = Cast<Texture>(box.GetItemExtra(box.GetSelectedItem()));
    const WString action = texture ? WString() : box.GetItemText(box.GetSelectedItem());
    UpdateTextureSlots(material); // an action never stays selected
    if (action == CHOICE_EDIT) return EditTexture(current);
    if (action == CHOICE_BROWSE) {
        texture = LoadTexture(BrowseFor(ASSET_TEXTURE, current));
        if (!texture || !asset) return;
    }
    if (texture == current) return;

    material->SetTexture(texture, slot);
    NoteEdit(material);
    WatchUsedFiles(asset);
    UpdateModelSummary();
    if (modelInstance) UpdateTextureNodes();
    UpdateMaterialProperties(material);
    SetModified();
}

void ModelEditor::EditTexture(const std::shared_ptr<Texture>& texture) {
    if (modelInstance) return Select(FindNode(texture));
    if (!texture || texture->GetPath().empty() || !program->assetbrowser) return;
    const auto other = program->assetbrowser->OpenAssetEditor(texture->GetPath(), nullptr);
    if (!other || window->Maximized()) return;
    const int step = Round(CASCADE_STEP * tabber->GetInterface()->GetScale());
    PlaceWindow(*other->window, other->window->GetSize(), window->GetPosition() + iVec2(step));
}

} // namespace BrelkEngine::Editor
