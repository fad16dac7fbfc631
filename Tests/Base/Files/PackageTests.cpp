#include "Classes/Files/Package.h"
#include "Tests/Base/Files/InTempFolder.h"

using namespace BrelkEngine;
using namespace BrelkEngine::Testing;
using namespace testing;

namespace {

class Packages : public InTempFolder {
protected:
    Packages() {
        for (int i = 0; large.size() < 3000000; ++i) large += std::to_string(i);
        folder.Write("source/Maps/Größe.txt", "packed");
        folder.Write("source/large", large);
        folder.Write("source/empty", "");
        CreateDir("game");
    }

    static std::shared_ptr<Package> Zip(const std::string& options = "") {
        EXPECT_TRUE(Shell("rm -f game/data.zip; cd source && zip -qr " + options + " ../game/data.zip ."));
        return LoadPackage("game/data.zip");
    }

    static std::shared_ptr<Package> PythonZip(const std::string& method, const std::string& statements) {
        EXPECT_TRUE(Shell("/usr/bin/python3 -c \"import zipfile; z = zipfile.ZipFile('game/data.zip', 'w', zipfile." +
                          method + "); " + statements + "; z.close()\""));
        return LoadPackage("game/data.zip");
    }

    std::string large;
};

/// A folder beside the program, for a game that starts from another one.
class PackagesBesideTheProgram : public Packages {
protected:
    PackagesBesideTheProgram() { EXPECT_TRUE(CopyDir("source", place)); }
    ~PackagesBesideTheProgram() override { DeleteDir(place, true); }

    const String name = StripDir(folder.Path()), place = [&] {
        EXPECT_TRUE(CreateDir(BinFolder() + "/" + name));
        return BinFolder() + "/" + name;
    }();
};

} // namespace

TEST_F(Packages, EntriesAppearBesideTheFileWhileItIsHeld) {
    auto package = Zip("-D");
    ASSERT_TRUE(package);
    EXPECT_EQ(LoadPackage(folder / "game/data.zip"), package);
    EXPECT_THAT(LoadDir("game"), ElementsAre("data.zip", "empty", "large", "Maps"));
    EXPECT_THAT(package->LoadDir("maps/"), ElementsAre("Größe.txt"));
    EXPECT_THAT(LoadDir("GAME"), ElementsAre("data.zip", "empty", "large", "Maps"));
    EXPECT_EQ(FileType("game/maps"), FILE_FOLDER);
    EXPECT_EQ(FileType("game/maps", false), FILE_NONE);
    EXPECT_EQ(FileType("gameMaps"), FILE_NONE);
    EXPECT_EQ(FileSize("game/large"), std::ssize(large));
    EXPECT_EQ(FileTime("game/large"), FileTime("game/data.zip"));
    for (const char* path : {"game/MAPS/GRÖßE.TXT", "GAME/maps/größe.txt"}) EXPECT_EQ(LoadString(path), "packed");
    EXPECT_EQ(ReadFile("game/empty")->GetPackage(), package);
    EXPECT_EQ(ReadFile("game/empty", LOAD_SKIP_PACKAGES), nullptr);

    folder.Write("game/large", "loose");
    EXPECT_EQ(LoadString("game/large"), "loose");
    package.reset();
    EXPECT_EQ(FileType("game/maps"), FILE_NONE);
}

TEST_F(Packages, CreatingAndDeletingFoldersLooksAtTheDiskAlone) {
    const auto package = Zip();
    EXPECT_TRUE(CreateDir("game/Maps/new", true));
    EXPECT_EQ(FileType("game/Maps/new", false), FILE_FOLDER);
    EXPECT_TRUE(DeleteDir("game/Maps", true));
    EXPECT_EQ(FileType("game/Maps", false), FILE_NONE);
}

TEST_F(Packages, ReadEveryCompressionMethod) {
    for (const char* options : {"-0", "-1", "-Z bzip2"}) {
        const auto package = Zip(options);
        EXPECT_TRUE(LoadString("game/large") == large) << options;
    }
    {
        const auto package = PythonZip("ZIP_LZMA", "z.write('source/large', 'large')");
        EXPECT_TRUE(LoadString("game/large") == large);
    }
    const auto locked = Zip("-P sesame");
    EXPECT_EQ(locked->ReadFile("large"), nullptr);
    locked->SetPassword("sesame");
    EXPECT_TRUE(LoadString("game/large") == large);
}

TEST_F(Packages, DamageGivesNull) {
    Zip("-0");
    std::string bytes = ReadBytes("game/data.zip");
    EXPECT_EQ(LoadPackage(folder.Write("cut.zip", bytes.substr(0, bytes.size() / 2))), nullptr);
    EXPECT_EQ(LoadPackage(folder.Write("empty.zip", "")), nullptr);
    EXPECT_EQ(LoadPackage("missing.zip"), nullptr);

    bytes[bytes.size() / 2] ^= 1;
    const auto package = LoadPackage(folder.Write("flipped.zip", bytes));
    EXPECT_EQ(package->ReadFile("large"), nullptr);
    EXPECT_NE(package->ReadFile("maps/größe.txt"), nullptr);
}

TEST_F(Packages, AFewBytesDoNotUnpackToGigabytes) {
    const auto package =
        PythonZip("ZIP_DEFLATED", "[z.writestr(n, bytes(s << 20)) for n, s in (('blank', 20), ('bomb', 257))]");
    EXPECT_EQ(package->ReadFile("blank")->GetSize(), 20u << 20);
    EXPECT_EQ(package->ReadFile("bomb"), nullptr);
}

TEST_F(Packages, EntriesThatClimbOutAreIgnored) {
    const auto package = PythonZip("ZIP_STORED", "[z.writestr(n, 'x') for n in ('../a', 'b/../../c', '/d', './e')]");
    EXPECT_THAT(package->LoadDir(), ElementsAre("d", "e"));
}

TEST_F(Packages, AddedFilesReachTheDiskAndMayBePackages) {
    const auto package = Zip();
    EXPECT_TRUE(package->AddFile("maps/größe.TXT", BufferOf("replaced")));
    EXPECT_FALSE(package->AddFile("maps", BufferOf("x")));
    EXPECT_EQ(LoadString("game/Maps/Größe.txt"), "replaced");
    EXPECT_TRUE(package->AddFile("new/inner.zip", LoadBuffer("game/data.zip"), false));
    EXPECT_TRUE(Shell("unzip -tq game/data.zip && test $(unzip -p game/data.zip 'Maps/G*') = replaced"));

    const auto inner = LoadPackage("game/new/inner.zip");
    EXPECT_EQ(LoadString("game/new/Maps/Größe.txt"), "replaced");
}

TEST_F(Packages, AReadOnlyPackageIsNotReplacedNorIsALink) {
    const auto package = Zip();
    const std::string before = ReadBytes("game/data.zip");
    ASSERT_TRUE(SetFileMode("game/data.zip", 0444));
    EXPECT_FALSE(package->AddFile("new", BufferOf("x")));
    EXPECT_TRUE(ReadBytes("game/data.zip") == before);

    ASSERT_TRUE(SetFileMode("game/data.zip", 0644) && Shell("ln -s game/data.zip link.zip"));
    EXPECT_TRUE(LoadPackage("link.zip")->AddFile("new", BufferOf("x")));
    EXPECT_TRUE(Shell("test -L link.zip && unzip -p game/data.zip new | grep -q x"));
}

TEST_F(PackagesBesideTheProgram, ServeAsInTheirOwnFolder) {
    EXPECT_TRUE(CanReadFile(name + "/large"));
    ASSERT_TRUE(CreateDir("copy") && CopyDir(name, "copy"));
    EXPECT_EQ(FileSize("copy/large"), std::ssize(large));
    EXPECT_EQ(PortablePath(place + "/large"), name + "/large");

    ASSERT_TRUE(Shell("cd " + place + " && zip -qrm data.zip Maps"));
    const auto package = LoadPackage(name + "/data.zip");
    ASSERT_TRUE(package);
    EXPECT_EQ(LoadPackage(place + "/data.zip"), package);
    EXPECT_EQ(FindProgramData(name + "/maps"), place + "/maps");
    EXPECT_TRUE(CanReadFile(name + "/Maps/Größe.txt"));
    EXPECT_EQ(FileType(name + "/Maps"), FILE_NONE);
    EXPECT_EQ(LoadString(name + "/Maps/Größe.txt"), "packed");
    EXPECT_TRUE(package->AddFile("Maps/new.txt", BufferOf("new")));
    EXPECT_THAT(LoadDir(place + "/Maps"), ElementsAre("Größe.txt", "new.txt"));

    folder.Write(name + "/Maps/new.txt", "mine");
    EXPECT_EQ(LoadString(name + "/Maps/new.txt"), "mine");
    EXPECT_EQ(FindProgramData(name + "/Maps/new.txt"), folder / name + "/Maps/new.txt");
}
