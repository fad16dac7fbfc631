#include "Classes/Audio/Sound.h"
#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Package.h"
#include "Classes/Files/Path.h"
#include "Editor/Browser/SearchIndex.h"
#include "Tests/Engine/Loaders/Fixtures.h"
#include "Tests/Fuzz/FuzzTarget.h"
#include "Tests/Images/Support/ImageFixtures.h"
#include "Tests/Support/Folders.h"

#include <fstream>

namespace BrelkEngine::Testing {
namespace {

bool ReadSound(const std::string& bytes) {
    return LoadSound(MakeStream(bytes)) != nullptr;
}

Seeds MakeSounds() {
    const auto chunk = [](const char* id, const std::string& data) { return id + Pack(int(data.size())) + data; };
    Seeds seeds;
    for (const int16_t channels : {1, 2}) {
        for (const int16_t bits : {8, 16, 24}) {
            const int16_t frameSize = channels * bits / 8;
            const std::string format = Pack(int16_t{1}, channels, 8000, 8000 * frameSize, frameSize, bits);
            seeds.push_back(chunk("RIFF", "WAVE" + chunk("fmt ", format) + chunk("LIST", "INFO") +
                                              chunk("data", std::string(24, 'a'))));
        }
    }
    return seeds;
}

int ReadEntries(Package& package, const WString& folder) {
    int count = 0;
    for (const WString& name : package.LoadDir(folder)) {
        const WString path = JoinPath(folder, name);
        count += package.FileType(path) == FILE_FILE ? package.ReadFile(path) != nullptr : ReadEntries(package, path);
    }
    return count;
}

bool ReadZip(const std::string& bytes) {
    const auto package = LoadPackage(FuzzFolder().Write("input.zip", bytes), LOAD_UNMANAGED);
    if (!package) return false;
    package->SetPassword("secret");
    return ReadEntries(*package, {}) > 0;
}

Seeds MakeZipFiles() {
    FuzzFolder().Write("Art/Skins/wall.txt", std::string(200, 'a'));
    FuzzFolder().Write("Art/Grün.txt", "b");
    Seeds seeds;
    for (const std::string options : {"-0", "-9", "-fz", "-P secret", "-Z bzip2"}) {
        seeds.push_back(SavedBytes("seed.zip", [&](const String& path) {
            DeleteFile(path);
            return std::system(("zip -qr " + options + " seed.zip Art").c_str()) == 0;
        }));
    }
    return seeds;
}

bool ReadSearchIndex(const std::string& bytes) {
    std::ofstream(String(Editor::SearchIndex::GetIndexFile(CurrentDir())), std::ios::binary) << bytes;
    Editor::SearchIndex index({});
    return index.Load() && !index.Find("*a*.t*").empty();
}

Seeds MakeSearchIndex() {
    for (const char* name : {"a.txt", "Art/a.txt", "Art/wall.tex"}) FuzzFolder().Write(name, "");
    Editor::SearchIndex({}).BuildCurrent();
    return {ReadBytes(Editor::SearchIndex::GetIndexFile(CurrentDir()))};
}

const FuzzRegistration registration = {
    {"wav", {ReadSound, MakeSounds}},
    {"zip", {ReadZip, MakeZipFiles}},
    {"index", {ReadSearchIndex, MakeSearchIndex}},
};

} // namespace
} // namespace BrelkEngine::Testing
