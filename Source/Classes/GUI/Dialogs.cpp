#include "Classes/GUI/Dialogs.h"

#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/GUI/Window.h"
#include "Platform/Desktop/SystemDialogs.h"
#include "Platform/System/Disk.h"

#include <algorithm>

namespace BrelkEngine {
namespace {

using Desktop::FileRequest;

std::vector<Desktop::FileFilter> ParseFilters(const String& text) {
    std::vector<Desktop::FileFilter> filters;
    for (const String& group : text.Split(";")) {
        auto fields = group.Split(":");
        fields.resize(2);
        const auto extensions = fields[1].Split(",");
        filters.push_back({fields[0], {extensions.begin(), extensions.end()}});
    }
    return filters;
}

std::optional<Desktop::FileChoice> Ask(FileRequest request, const WString& title, const WString& defaultPath) {
    request.title = title.ToUtf8();
    request.folder = ExtractDir(defaultPath).ToUtf8();
    request.name = StripDir(defaultPath).ToUtf8();

    const auto previous = ActiveWindow();
    auto choice = Desktop::GetSystemDialogs().ChooseFile(request);
    if (previous) previous->Activate();
    return choice;
}

/// What the chosen filter adds to a name that has none of the offered extensions. The end of "crate.v2" is no
/// extension.
WString MissingExtension(const FileRequest& request, const Desktop::FileChoice& choice) {
    if (size_t(choice.filterIndex) >= request.filters.size()) return {};
    const auto& wanted = request.filters[choice.filterIndex].extensions;
    if (wanted.empty() || wanted[0].empty() || std::ranges::count(wanted, "*") > 0) return {};

    const WString present = ExtractExt(choice.path).Lower();
    const auto isPresent = [&](const std::string& extension) { return WString(extension).Trim().Lower() == present; };
    for (const auto& filter : request.filters)
        if (!present.empty() && std::ranges::any_of(filter.extensions, isPresent)) return {};
    return "." + WString(wanted[0]).Trim().Lower();
}

uint8_t ToChannel(int value) {
    return uint8_t(std::clamp(value, 0, 255));
}

} // namespace

WString RequestFile(const WString& title, const WString& defaultPath, const WString& filter, int filterIndex,
                    bool save) {
    FileRequest request;
    request.kind = save ? FileRequest::Save : FileRequest::Open;
    request.filters = ParseFilters(filter);
    request.filterIndex = filterIndex;
    const auto choice = Ask(request, title, defaultPath);
    if (!choice) return {};

    const WString chosen = choice->path;
    if (!save && StripDir(chosen).Contains(".")) return chosen;
    const WString extension = MissingExtension(request, *choice), path = chosen + extension;
    if (!save || FileType(path, false) == FILE_NONE) return path;

    // The dialog has only asked about replacing the name as it was typed.
    if (!extension.empty() && !ConfirmLoss("\"" + StripDir(path) + "\" already exists. Replace it?", title, true))
        return {};
    if (Platform::IsWritable(DiskPath(path))) return path;
    Notify("\"" + StripDir(path) + "\" is read-only.", title, true);
    return {};
}

WString RequestDir(const WString& title, const WString& defaultPath) {
    FileRequest request;
    request.kind = FileRequest::Folder;
    const auto choice = Ask(request, title, defaultPath);
    return choice ? choice->path : std::string();
}

int RequestColor(int red, int green, int blue) {
    const auto color = Desktop::GetSystemDialogs().ChooseColor({ToChannel(red), ToChannel(green), ToChannel(blue)});
    return color ? color->r | color->g << 8 | color->b << 16 : -1;
}

} // namespace BrelkEngine
