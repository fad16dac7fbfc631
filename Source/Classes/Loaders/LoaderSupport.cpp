#include "Classes/Loaders/LoaderSupport.h"

#include "Classes/Files/AssetLoading.h"
#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Stream.h"
#include "PluginSDK/MemReader.h"

namespace BrelkEngine::Core {

bool HasSignature(Stream& stream, std::string_view signature) {
    if (stream.GetRemaining() < signature.size()) return false;
    const uint64_t start = stream.GetPosition();
    std::string found(signature.size(), 0);
    stream.Read(found.data(), found.size());
    stream.Seek(start);
    return found == signature;
}

WString PathBeside(const WString& owner, const WString& name) {
    const auto join = [&](const WString& file) {
        return WString(file.substr(0, file.rfind(u'/') + 1) + CleanPath(name));
    };
    const WString beside = join(CleanPath(owner));
    if (FileType(beside) != FILE_NONE) return beside;
    const WString besideLinked = join(RealPath(owner));
    return FileType(besideLinked, false) == FILE_FILE ? besideLinked : beside;
}

bool ReadOrReport(const Stream& stream, int flags, const std::function<bool()>& read) {
    try {
        return read();
    } catch (const FormatError& error) {
        const WString source = stream.GetPath().empty() ? WString("stream") : ShownPath(stream.GetPath());
        if (!(flags & LOAD_QUIET)) Print("Error: Cannot read " + source + ": " + error.what());
        return false;
    }
}

} // namespace BrelkEngine::Core
