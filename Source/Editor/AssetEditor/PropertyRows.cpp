#include "Editor/AssetEditor/PropertyRows.h"

#include "Classes/Files/Asset.h"
#include "Classes/GUI/Widgets/Spinner.h"
#include "Classes/GUI/Widgets/VectorEdit.h"
#include "Editor/AssetEditor/DisplayNames.h"
#include "Editor/AssetEditor/ModelStatistics.h"

namespace BrelkEngine::Editor {

void AddSignedProperty(PropertyGroup& group, const WString& label, PropertyKind kind) {
    group.AddProperty(label, kind)->SetRange(std::numeric_limits<float>::lowest(), std::numeric_limits<float>::max());
}

std::shared_ptr<Widget> AddUnsignedProperty(PropertyGroup& group, const WString& label, float maximum) {
    auto editor = group.AddProperty(label, PROPERTY_NUMBER);
    editor->SetRange(0, maximum);
    return editor;
}

void AddChoiceProperty(PropertyGroup& group, const WString& label, std::initializer_list<const char*> items) {
    const auto box = group.AddProperty(label, PROPERTY_CHOICE);
    for (const char* item : items) box->AddItem(item);
}

void OfferAssets(Widget& box, std::vector<std::shared_ptr<Asset>> assets, const std::shared_ptr<Asset>& current,
                 bool offerNew) {
    AddOnce(assets, current);
    box.ClearItems();
    box.AddItem(CHOICE_NONE, !current);
    for (const auto& asset : assets) box.SetItemExtra(box.AddItem(AssetDisplayName(*asset), asset == current), asset);
    box.SetSelectableRange(0, box.CountItems());
    if (offerNew) box.AddItem(CHOICE_NEW);
    box.AddItem(CHOICE_BROWSE);
    if (current) box.AddItem(CHOICE_EDIT);
}

Vec3 GetVector(const std::shared_ptr<Widget>& editor) {
    const auto& spinners = Cast<VectorEdit>(editor)->GetSpinners();
    return Vec3(float(spinners[0]->GetValue()), float(spinners[1]->GetValue()), float(spinners[2]->GetValue()));
}

} // namespace BrelkEngine::Editor
