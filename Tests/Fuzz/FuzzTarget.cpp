#include "Tests/Fuzz/FuzzTarget.h"

#include "Classes/Core/GameEngine.h"
#include "Classes/Core/Report.h"
#include "Classes/Files/Path.h"
#include "Tests/Support/Folders.h"

#include <filesystem>

namespace BrelkEngine::Testing {

std::map<std::string, FuzzTarget>& GetFuzzTargets() {
    static std::map<std::string, FuzzTarget> targets;
    return targets;
}

void PrepareFuzzing() {
    SetPrintEnabled(false);
    SetMultithreading(false);
    // Files may name others by URL. Nothing listens on this port.
    for (const char* name : {"http_proxy", "https_proxy", "all_proxy"}) setenv(name, "http://127.0.0.1:1", true);
    ChangeDir(FuzzFolder().Path());
}

const TempFolder& FuzzFolder() {
    static const TempFolder folder;
    return folder;
}

Seeds FindSeeds(const std::string& folder, const std::string& extension) {
    constexpr uintmax_t LARGEST = 12'000;
    Seeds seeds;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder))
        if (entry.path().extension() == extension && entry.file_size() <= LARGEST)
            seeds.push_back(ReadBytes(entry.path().string()));
    return seeds;
}

std::string SavedBytes(const std::string& name, const std::function<bool(const std::string& path)>& save) {
    const String path = FuzzFolder() / name;
    if (!save(path)) throw std::runtime_error("cannot make the seed " + name);
    return ReadBytes(path);
}

} // namespace BrelkEngine::Testing
