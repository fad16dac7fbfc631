#include "Classes/Files/AssetLoading.h"
#include "Classes/Files/Loader.h"
#include "Tests/Base/Files/InTempFolder.h"
#include "Tests/Support/PrintCapture.h"

using namespace BrelkEngine;
using namespace BrelkEngine::Testing;
using namespace testing;

namespace {

struct Note : Asset {
    bool Load(const std::shared_ptr<Stream>& stream, int flags) override {
        return RunLoaders(Core::LoaderKind::Sound, stream, flags);
    }
};

struct NoteLoader : Core::Loader {
    explicit NoteLoader(String magic) : magic(std::move(magic)) {}

    bool Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Asset>& asset, int) override {
        if (stream->ReadLine() != magic) return false;
        asset->name = stream->ReadLine();
        return true;
    }

    String magic;
};

std::shared_ptr<Note> CachedNote(const WString& path) {
    auto note = std::make_shared<Note>();
    note->SetPath(path);
    note->AddToCache();
    return note;
}

} // namespace

using Assets = InTempFolder;

TEST_F(Assets, TheCacheHoldsTheLatestLiveAssetOfAPath) {
    auto first = CachedNote("a/Note");
    EXPECT_EQ(FindCachedAsset(folder / "a/./Note"), first);
    EXPECT_EQ(FindCachedAsset("a/note"), nullptr);

    auto second = CachedNote("a/Note");
    first.reset();
    std::make_shared<Note>(*second).reset();
    EXPECT_EQ(FindCachedAsset("a/Note"), second);
    second.reset();
    EXPECT_EQ(FindCachedAsset("a/Note"), nullptr);
}

TEST_F(Assets, ALoadAsAnotherKindSaysWhyItFails) {
    struct Sheet : Asset {};
    const auto load = [](int flags) { return LoadCachedAsset<Sheet>("Note", flags, [](Sheet&) { return true; }); };
    const auto note = CachedNote("Note");
    const PrintCapture output;
    EXPECT_FALSE(load(LOAD_QUIET));
    EXPECT_THAT(output.Lines(), testing::IsEmpty());
    EXPECT_FALSE(load(LOAD_DEFAULT));
    EXPECT_THAT(output.Lines(), testing::ElementsAre(testing::HasSubstr("\"Note\" is loaded as another kind")));
    EXPECT_TRUE(load(LOAD_UNMANAGED));
}

TEST_F(Assets, EachLoaderSeesTheStreamFromWhereItStood) {
    Core::RegisterLoader(Core::LoaderKind::Sound, std::make_shared<NoteLoader>("one"));
    Core::RegisterLoader(Core::LoaderKind::Sound, std::make_shared<NoteLoader>("two"));
    const auto note = CachedNote(folder.Write("file", "two\nfrom disk"));

    const auto stream = CreateBufferStream(BufferOf("--two\nfrom memory"));
    stream->Seek(2);
    EXPECT_TRUE(note->ReloadFrom(stream));
    EXPECT_EQ(note->name, "from memory");

    SetFileTime("file", 1234);
    EXPECT_TRUE(note->Reload());
    EXPECT_EQ(note->name, "from disk");
    EXPECT_EQ(note->GetFileTime(), 1234);
    folder.Write("file", "three");
    EXPECT_FALSE(note->Reload());
}
