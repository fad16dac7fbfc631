#pragma once

#include "Classes/Core/String.h"

#include <set>
#include <vector>

namespace BrelkEngine {

class Plugin;

namespace Editor {

enum AssetKind {
    ASSET_MODEL = 1,
    ASSET_TEXTURE = 2,
    ASSET_MATERIAL = 4,
    ASSET_SCENE = 8,
    ASSET_SOUND = 16,
    ASSET_PACKAGE = 64,
};

struct FileFormat {
    /// As declared: in any letter case, and perhaps several with commas between them.
    WString extension;
    WString description;
};

/// The formats with an extension in one list of a plug-in's description, such as "loadModelExtensions".
std::vector<FileFormat> GetPluginFormats(const Plugin& plugin, const String& list);

/// Adds each extension of a format, trimmed and in lower case.
void AddExtensions(std::set<WString>& extensions, const FileFormat& format);

/// What the engine and the loaded plug-ins read or, with `save`, write for a set of AssetKind bits. In lower case.
std::set<WString> GetSupportedExtensions(int kinds, bool save = false);

/// The same as a filter for RequestFile(). When there are several entries, the last is "All Supported Files".
WString GetFileTypeDescriptions(int kinds, bool save = false);

/// The filter with these entries, followed by one for all of `extensions`.
WString MakeFileFilter(const std::vector<FileFormat>& formats, const std::set<WString>& extensions);

} // namespace Editor
} // namespace BrelkEngine
