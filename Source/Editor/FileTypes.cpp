#include "Editor/FileTypes.h"

#include "Classes/Files/Plugin.h"

#include <map>
#include <nlohmann/json.hpp>

namespace BrelkEngine::Editor {
namespace {

constexpr struct {
    AssetKind kind;
    const char *extension, *description;
    bool readOnly;
} BUILT_IN_FORMATS[] = {
    {ASSET_MODEL, "glTF", "GL Transmission Format", false},
    {ASSET_MODEL, "glb", "glTF Binary", false},
    {ASSET_MODEL, "obj", "Wavefront Object", false},
    {ASSET_MODEL, "mdl", "Quorvance Model", true},
    {ASSET_TEXTURE, "dds", "Direct Draw Surface", false},
    {ASSET_TEXTURE, "tex", "Quorvance Texture", true},
    {ASSET_MATERIAL, "json", "Javascript Object Notation", false},
    {ASSET_MATERIAL, "mat", "Quorvance Material", true},
    {ASSET_SCENE, "json", "Javascript Object Notation", false},
    {ASSET_SCENE, "map", "Quorvance Map", false},
    {ASSET_SOUND, "wav", "Sound (*.wav)", false},
    {ASSET_PACKAGE, "zip", "Zip Archive", false},
    {ASSET_PACKAGE, "pk3", "Quake 3 Arena Package", false},
};

/// How the names of a plug-in's lists end, after "load" or "save".
constexpr std::pair<AssetKind, const char*> PLUGIN_LISTS[] = {
    {ASSET_PACKAGE, "PackageExtensions"},   {ASSET_MODEL, "ModelExtensions"}, {ASSET_TEXTURE, "TextureExtensions"},
    {ASSET_MATERIAL, "MaterialExtensions"}, {ASSET_SOUND, "SoundExtensions"},
};

/// The built-in formats first, then those of each plug-in.
std::vector<FileFormat> GetFormats(int kinds, bool save) {
    std::vector<FileFormat> formats;
    for (const auto& [kind, extension, description, readOnly] : BUILT_IN_FORMATS)
        if ((kinds & kind) && !(save && readOnly)) formats.push_back({extension, description});
    for (const auto& plugin : GetPlugins())
        for (const auto& [kind, list] : PLUGIN_LISTS)
            if (kinds & kind)
                std::ranges::move(GetPluginFormats(*plugin, String(save ? "save" : "load") + list),
                                  std::back_inserter(formats));
    return formats;
}

} // namespace

std::vector<FileFormat> GetPluginFormats(const Plugin& plugin, const String& list) {
    std::vector<FileFormat> formats;
    const Json& entries = Member(plugin.GetInfo(), list);
    if (!entries.is_array()) return formats;
    for (const Json& entry : entries) {
        FileFormat format{JsonToWString(Member(entry, "extension")), JsonToWString(Member(entry, "description"))};
        if (!format.extension.empty()) formats.push_back(std::move(format));
    }
    return formats;
}

void AddExtensions(std::set<WString>& extensions, const FileFormat& format) {
    for (const WString& part : format.extension.Split(","))
        if (const WString extension = part.Trim().Lower(); !extension.empty()) extensions.insert(extension);
}

std::set<WString> GetSupportedExtensions(int kinds, bool save) {
    std::set<WString> extensions;
    for (const FileFormat& format : GetFormats(kinds, save)) AddExtensions(extensions, format);
    return extensions;
}

WString GetFileTypeDescriptions(int kinds, bool save) {
    std::map<WString, WString> descriptions;
    for (const auto& [extension, description] : GetFormats(kinds, save)) descriptions[extension] = description;
    if (descriptions.empty()) return "All Files:*.*";

    std::vector<FileFormat> formats;
    std::set<WString> extensions;
    for (const auto& [extension, description] : descriptions) {
        formats.push_back({extension, description});
        extensions.insert(extension);
    }
    if (formats.size() == 1) return formats[0].description + ":" + formats[0].extension;
    return MakeFileFilter(formats, extensions);
}

WString MakeFileFilter(const std::vector<FileFormat>& formats, const std::set<WString>& extensions) {
    WString filter, all;
    for (const auto& [extension, description] : formats) filter += description + ":" + extension + ";";
    for (const WString& extension : extensions) all += (all.empty() ? "" : ",") + extension;
    return filter + "All Supported Files:" + all;
}

} // namespace BrelkEngine::Editor
