#pragma once

#include "Editor/Maps/WMSLayer.h"

#include <map>

namespace pugi {
class xml_node;
}

namespace BrelkEngine {

class Pixmap;

/// A client of one OGC Web Map Service, version 1.1 or 1.3. Requests block, and are printed.
class WMSServer {
public:
    virtual ~WMSServer() = default;

    /// Reads the layers of the server at `address`, which has no query, and adopts the version that it answers in.
    /// False, with an error line and nothing changed, on failure.
    bool GetCapabilities(const String& address, const iVec3& wantedVersion);

    /// Adds a "Layer" element, after those nested in it. `parent` may be null.
    virtual void ParseLayer(const std::shared_ptr<WMSLayer>& parent, const pugi::xml_node& element);

    /// A picture of `size` pixels. `box` is minimum x and y, then maximum x and y, in the reference system `srs`, and
    /// `format` a MIME type. Null, with a printed line, on failure.
    std::shared_ptr<Pixmap> GetMap(const std::vector<String>& layerNames, const iVec2& size, const Vec4& box,
                                   const String& format, const std::vector<String>& styles, const String& srs) const;

    String url;

    /// Major, minor and patch.
    iVec3 version = iVec3(1, 1, 1);
    std::vector<WMSLayer> layers;

    /// Of layers with the same name, the last.
    std::map<String, std::shared_ptr<WMSLayer>> layersByName;

private:
    /// Version 1.3.0 renamed "SRS" to "CRS".
    bool UsesCRS() const;
    bool OffersLayer(const String& name, const iVec2& size) const;
};

} // namespace BrelkEngine
