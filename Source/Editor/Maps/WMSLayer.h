#pragma once

#include "Classes/Core/String.h"
#include "Classes/Math/Vector.h"

#include <memory>
#include <vector>

namespace BrelkEngine {

struct WMSStyle {
    String name, title;
};

/// One layer of a map server, as its capabilities describe it.
struct WMSLayer {
    String name = "default", title;
    bool queryable = false, noSubsets = false;
    int cascaded = 0;

    /// In pixels; 0 means any.
    int fixedWidth = 0, fixedHeight = 0;
    std::vector<String> referenceSystems, keywords;
    std::vector<WMSStyle> styles;

    /// West, south, east and north, in degrees.
    Vec4 boundingBox = Vec4(0, 0, 0, 0);

    /// Set only for a layer that was parsed with a parent. Those nested in a document stand on their own.
    std::weak_ptr<WMSLayer> parent;
    std::vector<std::shared_ptr<WMSLayer>> sublayers;
};

} // namespace BrelkEngine
