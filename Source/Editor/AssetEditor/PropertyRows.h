#pragma once

#include "Classes/GUI/Widgets/PropertyGrid.h"
#include "Classes/GUI/Widgets/PropertyGroup.h"

#include <limits>

// What the asset editor's property grids have in common.

namespace BrelkEngine {

class Asset;

namespace Editor {

/// The items of a choice of assets that stand for none of them.
inline constexpr const char *CHOICE_NONE = "None", *CHOICE_NEW = "New...", *CHOICE_BROWSE = "Browse...",
                            *CHOICE_EDIT = "Edit...";

/// A number or vector row that also takes negative values.
void AddSignedProperty(PropertyGroup& group, const WString& label, PropertyKind kind);

/// A number row from 0 to `maximum`.
std::shared_ptr<Widget> AddUnsignedProperty(PropertyGroup& group, const WString& label,
                                            float maximum = std::numeric_limits<float>::max());
void AddChoiceProperty(PropertyGroup& group, const WString& label, std::initializer_list<const char*> items);

/// Fills a choice with "None", the assets with `current` among them, "New..." if wanted, "Browse..." and, with a
/// current one, "Edit...". Keys and the wheel do not reach the last three.
void OfferAssets(Widget& box, std::vector<std::shared_ptr<Asset>> assets, const std::shared_ptr<Asset>& current,
                 bool offerNew);

/// Of a three-component row.
Vec3 GetVector(const std::shared_ptr<Widget>& editor);

} // namespace Editor
} // namespace BrelkEngine
