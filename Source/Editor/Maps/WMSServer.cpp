#include "Editor/Maps/WMSServer.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/Buffer.h"
#include "Classes/Files/BufferStream.h"
#include "Classes/Files/Web.h"
#include "Classes/Images/Pixmap.h"
#include "Platform/System/Http.h"

#include <pugixml.hpp>
#include <sstream>

namespace BrelkEngine {
namespace {

/// Far more than any real document has, and little enough for the stack.
constexpr int MAX_NESTING = 100;

struct NestingCheck : pugi::xml_tree_walker {
    bool for_each(pugi::xml_node&) override { return depth() < MAX_NESTING; }
};

String FormatVersion(const iVec3& version) {
    return String(version.x) + "." + String(version.y) + "." + String(version.z);
}

String FormatCoordinate(float value) {
    std::ostringstream text;
    text.imbue(std::locale::classic());
    text << value;
    return text.str();
}

String EscapeList(const std::vector<String>& values) {
    String list;
    for (const String& value : values)
        list += (&value == values.data() ? "" : ",") + Platform::EscapeUrlComponent(value);
    return list;
}

/// Empty, with an error line, when nothing came.
String Request(const String& address) {
    Print(address);
    const String reply = FetchUrl(address);
    if (reply.empty()) Print("Error: The map server sent no reply");
    return reply;
}

/// False, with an error line, when the reply is malformed or reports an exception.
bool ParseReply(const String& reply, pugi::xml_document& document) {
    NestingCheck nesting;
    if (!document.load_buffer(reply.data(), reply.size()) || !document.traverse(nesting)) {
        Print("Error: Parse response error");
        return false;
    }
    const auto exception = document.child("ServiceExceptionReport").child("ServiceException");
    if (exception) Print("Error: " + String(exception.child_value()).Trim());
    return !exception;
}

Vec4 ReadBox(const pugi::xml_node& element) {
    const auto edge = [&](const char* name) { return element.attribute(name).as_float(); };
    return Vec4(edge("minx"), edge("miny"), edge("maxx"), edge("maxy"));
}

} // namespace

bool WMSServer::UsesCRS() const {
    return std::pair(version.x, version.y) >= std::pair(1, 3);
}

bool WMSServer::GetCapabilities(const String& address, const iVec3& wantedVersion) {
    const String reply =
        Request(address + "?version=" + FormatVersion(wantedVersion) + "&service=WMS&request=GetCapabilities");
    pugi::xml_document document;
    if (reply.empty() || !ParseReply(reply, document)) return false;

    const auto root = document.document_element(), capability = root.child("Capability");
    if (!capability) {
        Print("Error: The map server sent no capabilities");
        return false;
    }

    iVec3 answered;
    const int parts =
        std::sscanf(root.attribute("version").value(), "%4d.%4d.%4d", &answered.x, &answered.y, &answered.z);
    url = address;
    version = parts == 3 ? answered : wantedVersion;
    layers.clear();
    layersByName.clear();
    for (const auto& element : capability.children("Layer")) ParseLayer(nullptr, element);
    return true;
}

void WMSServer::ParseLayer(const std::shared_ptr<WMSLayer>& parent, const pugi::xml_node& element) {
    const auto layer = std::make_shared<WMSLayer>();
    layer->parent = parent;
    layer->queryable = element.attribute("queryable").as_bool();
    layer->cascaded = element.attribute("cascaded").as_int();
    layer->noSubsets = element.attribute("noSubsets").as_bool();
    layer->fixedWidth = element.attribute("fixedWidth").as_int();
    layer->fixedHeight = element.attribute("fixedHeight").as_int();

    for (const auto& child : element.children()) {
        const std::string_view tag = child.name();
        if (tag == "Name") layer->name = child.child_value();
        if (tag == "Title") layer->title = child.child_value();
        if (tag == "Style") layer->styles.push_back({child.child_value("Name"), child.child_value("Title")});
        if (tag == "SRS" || (tag == "CRS" && UsesCRS())) layer->referenceSystems.push_back(child.child_value());
        if (tag == "LatLonBoundingBox") layer->boundingBox = ReadBox(child);
        if (tag == "Layer") ParseLayer(nullptr, child);
        if (tag == "KeywordList")
            for (const auto& keyword : child.children("Keyword")) layer->keywords.push_back(keyword.child_value());
    }

    layers.push_back(*layer);
    layersByName[layer->name] = layer;
    if (parent) parent->sublayers.push_back(layer);
}

/// Prints why not.
bool WMSServer::OffersLayer(const String& name, const iVec2& size) const {
    const auto refuse = [&](const String& reason) {
        Print("Layer \"" + name + "\" " + reason);
        return false;
    };
    const auto found = layersByName.find(name);
    if (found == layersByName.end()) return refuse("not found in server layer list");

    const int width = found->second->fixedWidth, height = found->second->fixedHeight;
    if (width > 0 && width != size.x) return refuse("uses a fixed width of " + String(width));
    if (height > 0 && height != size.y) return refuse("uses a fixed height of " + String(height));
    return true;
}

std::shared_ptr<Pixmap> WMSServer::GetMap(const std::vector<String>& layerNames, const iVec2& size, const Vec4& box,
                                          const String& format, const std::vector<String>& styles,
                                          const String& srs) const {
    if (layerNames.empty()) {
        Print("Error: At least one layer must be specified");
        return nullptr;
    }
    if (!std::ranges::all_of(layerNames, [&](const String& name) { return OffersLayer(name, size); })) return nullptr;

    // Escaped too: the "+" of an exponent would arrive as a blank.
    const String corners = EscapeList(
        {FormatCoordinate(box.x), FormatCoordinate(box.y), FormatCoordinate(box.z), FormatCoordinate(box.w)});
    const String reply = Request(url + "?request=GetMap&service=WMS&version=" + FormatVersion(version) +
                                 "&bbox=" + corners + "&width=" + String(size.x) + "&height=" + String(size.y) +
                                 "&styles=" + EscapeList(styles) + (UsesCRS() ? "&crs=" : "&srs=") + EscapeList({srs}) +
                                 "&layers=" + EscapeList(layerNames) + "&format=" + EscapeList({format}));
    if (reply.empty()) return nullptr;

    if (reply.starts_with("<?xml")) {
        pugi::xml_document document;
        if (!ParseReply(reply, document)) return nullptr;
    } else if (const auto map =
                   LoadPixmap(CreateBufferStream(CreateBuffer(reply.data(), reply.size())), 0, 0, LOAD_QUIET)) {
        return map;
    }
    Print("Error: The map server sent no readable image");
    return nullptr;
}

} // namespace BrelkEngine
