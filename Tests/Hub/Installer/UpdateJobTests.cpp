#include "Hub/Install/UpdateJob.h"

#include "Classes/Files/FileSystem.h"
#include "Classes/GUI/Shell.h"
#include "Classes/Images/Pixmap.h"
#include "Fixtures.h"
#include "Hub/DownloadInfo.h"
#include "Hub/FileIcon.h"
#include "Hub/Install/Installation.h"
#include "Hub/WebClient.h"
#include "Platform/System/ChildProcess.h"
#include "Platform/System/Disk.h"
#include "Tests/Support/WaitUntil.h"

#include <csignal>
#include <gmock/gmock.h>
#include <nlohmann/json.hpp>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

namespace BrelkEngine::Testing {
namespace {

using namespace Hub;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr int RELEASED = 1000;

/// Stands in for a disk that is nearly full: no file can grow beyond ROOM.
class FullDisk {
public:
    static constexpr int ROOM = 100000;

    FullDisk() : handler(std::signal(SIGXFSZ, SIG_IGN)) {
        getrlimit(RLIMIT_FSIZE, &limit);
        const rlimit small{ROOM, limit.rlim_max};
        setrlimit(RLIMIT_FSIZE, &small);
    }
    ~FullDisk() {
        setrlimit(RLIMIT_FSIZE, &limit);
        std::signal(SIGXFSZ, handler);
    }

private:
    rlimit limit;
    sighandler_t handler;
};

/// Updates from a service that lists and sends whatever a test tells it to.
class UpdateJobTest : public testing::Test {
protected:
    UpdateJobTest() {
        InitWebClient({service.address, "id"});
        CreateDir(install, true);
    }

    void Offer(const String& name, const std::string& content) {
        list.push_back({{"type", 1}, {"name", name}, {"time", RELEASED}, {"size", content.size()}});
        contents[name] = content;
    }

    /// Downloads, saves the script and notes what it is about to install; gives the error text.
    String Download(uint64_t lastUpdateTime = 0) {
        job = std::make_unique<UpdateJob>(install, ChannelRecord{"a&b #1"}, "to+ken", lastUpdateTime);
        job->firstRetryDelay = {};
        if (!job->DownloadUpdate()) return job->errorText;
        EXPECT_TRUE(job->script.Save(patch, "", false) && NotePendingFiles(job->installedFiles));
        return "";
    }

    /// The same, and runs the script and records that.
    String Update(uint64_t lastUpdateTime = 0) {
        if (const String error = Download(lastUpdateTime); !error.empty()) return error;
        EXPECT_EQ(InstallScript::Run(patch, install), InstallScript::Outcome::Succeeded);
        EXPECT_TRUE(CommitInstalledFiles(job->obsoleteFiles));
        return "";
    }

    void Uninstall() {
        const Json recorded = LoadJson(GetInstallRecordPath())["files"];
        ASSERT_TRUE(ComposeRemovalScript(install, recorded).Save(data / "remove.sh", "", false));
        ASSERT_EQ(InstallScript::Run(data / "remove.sh", install), InstallScript::Outcome::Succeeded);
    }

    void Answer(const httplib::Request& request, httplib::Response& response) {
        if (request.get_param_value("version") != "a&b #1" || request.get_param_value("authtoken") != "to+ken")
            return response.set_content(R"({"error": "Garbled query."})", "application/json");
        if (request.get_param_value("action") == "listfiles")
            return response.set_content(Json{{"results", list}}.dump(), "application/json");
        ++downloads;
        if (sendFile) return sendFile(response);
        response.set_content(contents.at(request.get_param_value("file")), "application/octet-stream");
    }

    const TempFolder machine, data;
    const ScopedVariable dataHome{"XDG_DATA_HOME", data / "it's $(here)"};
    String install = machine / "Jo's \"$(exit 1)\" `engine`";
    const String patch = data / "patch.sh";
    Json list = Json::array();
    std::map<std::string, std::string> contents;
    std::function<void(httplib::Response&)> sendFile;
    std::atomic<int> downloads = 0;
    std::unique_ptr<UpdateJob> job;
    ScriptedService service{[this](auto& request, auto& response) { Answer(request, response); }};
};

TEST_F(UpdateJobTest, InstallsOddNamesLiterallyAndSkipsHostileOnes) {
    Offer("common/Templates/C++/$PROJECTNAME #1.txt", "template");
    Offer("common/$(touch ran)", "inert");
    Offer("linux/-rf", "");
    Offer("common//etc/.//./tidied", "inside");
    Offer("common/.installed.zip", MakeZip({{".incoming mail", "odd"}}));
    for (const String name : {"common/../escaped", "common/a/../../escaped", "common/a';touch ran;'", "common/a\"b",
                              "common/`touch ran`", "common/a\nb", "common/", "win32/Editor.exe", "/etc/escaped",
                              "common/a\\b", "common/a/.", "common/a/", "common/.installed", "common/./.incoming/a"})
        Offer(name, "hostile");
    list.push_back({{"type", 2}, {"name", "common/folder"}, {"size", 1}});
    list.push_back({{"type", 1}, {"name", "common/unsized"}, {"size", "1"}});
    list.push_back(7);

    ASSERT_EQ(Update(), "");
    EXPECT_EQ(ReadTree(install), (Tree{{"$(touch ran)", "inert"},
                                       {"-rf", ""},
                                       {".incoming mail", "odd"},
                                       {"Templates/", ""},
                                       {"Templates/C++/", ""},
                                       {"Templates/C++/$PROJECTNAME #1.txt", "template"},
                                       {"etc/", ""},
                                       {"etc/tidied", "inside"}}));
    EXPECT_EQ(LoadDir(machine.Path()).size(), 1u);
    EXPECT_EQ(job->installedFiles.size(), 5u);
    EXPECT_EQ(job->GetProgress(), 1);
    EXPECT_EQ(GetFileMode(GetUpdateFolder()) & 0777, 0700);
}

TEST_F(UpdateJobTest, AFileWithAnUntidyRecordStays) {
    Offer("common/Templates//a", "a");
    ASSERT_EQ(Update(), "");
    const String record = GetInstallRecordPath();
    ASSERT_TRUE(SaveFile(record, String(ReadBytes(record)).Replace("Templates/a", "Templates//a")));
    ASSERT_EQ(Update(), "");
    EXPECT_EQ(ReadBytes(install + "/Templates/a"), "a");
}

TEST_F(UpdateJobTest, NoRowOfReleasesDeletesAFileElsewhere) {
    const String thesis = data.Write("thesis", "the user's");
    const String inside = "common" + thesis, outside = "common/" + thesis;
    const std::vector<String> releases[] = {{inside}, {inside, outside}, {outside + "/folder"}};
    for (const auto& release : releases) {
        list.clear();
        for (const String& name : release) Offer(name, "hostile " + name);
        ASSERT_EQ(Update(), "");
        EXPECT_EQ(ReadBytes(thesis), "the user's");
    }

    for (const char* command : {"claim ", "remove "}) {
        InstallScript script(install);
        AddFileCommands(script);
        script.AddLine(command + QuoteArgument(thesis));
        ASSERT_TRUE(script.Save(patch, "", false));
        String complaint;
        EXPECT_EQ(InstallScript::Run(patch, install, &complaint), InstallScript::Outcome::Failed);
        EXPECT_EQ(complaint, "\"" + thesis + "\" is not in the install folder");
    }
}

TEST_F(UpdateJobTest, UnpacksArchivesOnceAndFetchesOnlyWhatChanged) {
    Offer("common/a.txt", "a");
    Offer("common/Templates/all.zip", MakeZip({{"Common/", "", 040755}, {"Common/main.cpp", "main"}}));
    Offer("linux/tools.zip", MakeZip({{"tool.1", "tool", 0104755}, {"tool", "tool.1", ZipMember::LINK}}));
    ASSERT_EQ(Update(), "");
    EXPECT_THAT(job->installedFiles, ElementsAre("Templates/Common/main.cpp", "a.txt", "tool", "tool.1"));
    EXPECT_EQ(ReadBytes(install + "/tool"), "tool");
    EXPECT_EQ(GetFileMode(install + "/tool.1") & 04100, 0100) << "executable, but not set-user-id";

    constexpr int64_t YEAR_2002 = 1009843200;
    EXPECT_LT(FileTime(install + "/Templates/Common/main.cpp"), YEAR_2002);
    EXPECT_GT(FileTime(install + "/tool.1"), YEAR_2002);

    downloads = 0;
    ASSERT_EQ(Update(RELEASED), "");
    EXPECT_THAT(job->installedFiles, IsEmpty());
    ASSERT_EQ(Update(RELEASED - 1), "");
    EXPECT_EQ(job->installedFiles.size(), 3u);
    EXPECT_EQ(downloads, 0) << "the archives are still in the cache";
}

TEST_F(UpdateJobTest, AGameIsBuiltAnewWithWhatAnUpdateBrings) {
    const time_t before = time(nullptr);
    Offer("linux/Include/Box.h", "old");
    Offer("linux/Include/Moved.h", "old");
    Offer("common/Templates/Game.cpp", "template");
    Offer("common/Data/all.zip", MakeZip({{"packed", ""}}));
    ASSERT_EQ(Update(), "");

    // This release was made before the other one was installed, and its header is as long as the old one.
    list.clear();
    for (const String name : {"linux/Include/Box.h", "linux/Include/New/Moved.h", "common/Templates/Game.cpp"}) {
        Offer(name, name.EndsWith(".h") ? "new" : "template");
        list.back()["time"] = RELEASED + name.EndsWith(".h");
    }
    Offer("common/Data/all.zip", contents["common/Data/all.zip"]);
    ASSERT_EQ(Update(RELEASED), "");
    EXPECT_EQ(ReadTree(install + "/Include"), (Tree{{"Box.h", "new"}, {"New/", ""}, {"New/Moved.h", "new"}}));
    EXPECT_EQ(ReadTree(install + "/Data"), (Tree{{"packed", ""}}));
    EXPECT_GE(FileTime(install + "/Include/Box.h"), before);
    EXPECT_EQ(FileTime(install + "/Templates/Game.cpp"), RELEASED) << "projects are compared with it";

    downloads = 0;
    ASSERT_EQ(Update(RELEASED), "");
    EXPECT_EQ(downloads, 0);
    list.clear();
    ASSERT_EQ(Update(RELEASED), "");
    EXPECT_EQ(ReadBytes(install + "/Include/Box.h"), "new") << "a service that lists nothing has a fault";
}

TEST_F(UpdateJobTest, AnUpdateKeepsWhatTheUserHasChanged) {
    const String names[] = {"same.lua", "changed.lua", "dropped.lua"};
    for (const String& name : names) Offer("common/Examples/" + name, "old");
    ASSERT_EQ(Update(), "");
    for (const String& name : names) ASSERT_TRUE(SaveFile(install + "/Examples/" + name, "my own " + name));
    ASSERT_TRUE(SaveFile(install + "/Examples/new.lua", "my own new.lua"));
    ASSERT_TRUE(SetFileTime(install + "/Examples/changed.lua", 1)) << "as a version that was moved back";

    list.erase(2);
    list[1]["time"] = RELEASED + 1;
    Offer("common/Examples/new.lua", "theirs");
    ASSERT_EQ(Update(), "");
    EXPECT_EQ(ReadTree(install), (Tree{{"Examples/", ""},
                                       {"Examples/same.lua", "my own same.lua"},
                                       {"Examples/changed.lua", "old"},
                                       {"Examples/new.lua", "theirs"},
                                       {"backup/", ""},
                                       {"backup/Examples/", ""},
                                       {"backup/Examples/changed.lua.bak1", "my own changed.lua"},
                                       {"backup/Examples/dropped.lua.bak1", "my own dropped.lua"},
                                       {"backup/Examples/new.lua.bak1", "my own new.lua"}}));

    // Later updates still know which file is the user's.
    ASSERT_EQ(Update(), "");
    EXPECT_EQ(ReadBytes(install + "/Examples/same.lua"), "my own same.lua");
    list[0]["time"] = RELEASED + 2;
    ASSERT_EQ(Update(), "");
    EXPECT_EQ(ReadBytes(install + "/Examples/same.lua"), "old");
    EXPECT_EQ(ReadBytes(install + "/backup/Examples/same.lua.bak1"), "my own same.lua");
}

TEST_F(UpdateJobTest, KnowsItsFilesInEveryLanguage) {
    Offer("common/a", "old");
    ASSERT_EQ(Update(), "");

    // German has a comma in numbers.
    SetFileMode(data.Write("bin/stat", "#!/bin/sh\n/usr/bin/stat \"$@\" | if [ \"$LC_ALL\" = C ]; then cat; else "
                                       "tr . ,; fi\n"),
                0755);
    const ScopedVariable path("PATH", data / "bin:" + getenv("PATH"));
    list.clear();
    Offer("common/a", "newer");
    ASSERT_EQ(Update(), "");
    EXPECT_EQ(ReadTree(install), (Tree{{"a", "newer"}}));
}

TEST_F(UpdateJobTest, AScriptThatIsKilledLosesNothingAndTheNextUpdateCompletesIt) {
    const auto offer = [this](const String& version, const std::vector<String>& names) {
        list.clear();
        for (const String& name : names) Offer("common/" + name, version + name);
        Offer("linux/packed.zip", MakeZip({{"packed", version + "packed"}, {"link", "packed", ZipMember::LINK}}));
        for (Json& item : list) item["time"] = RELEASED + version.ToInt();
    };

    // Every move of files is the one at which the script ends.
    const String calls = data / "calls";
    SetFileMode(data.Write("bin/mv", "#!/bin/sh\necho >>" + calls + "\n[ $(wc -l <" + calls +
                                         ") -ne $LAST_CALL ] || kill -9 0\nexec /bin/mv \"$@\"\n"),
                0755);

    bool killed = true;
    for (int call = 1; killed; ++call) {
        SCOPED_TRACE(call);
        install = machine / String(call);
        ASSERT_TRUE(CreateDir(install));
        DeleteFile(GetInstallRecordPath());
        offer("1", {"Examples/changed", "Examples/dropped", "Examples/same", "becomes", "folder/file", "gone"});
        ASSERT_EQ(Update(), "");
        for (const String name : {"Examples/changed", "Examples/dropped", "Examples/new"})
            ASSERT_TRUE(SaveFile(install + "/" + name, "my " + name) && SetFileTime(install + "/" + name, 1));

        offer("2", {"Examples/changed", "Examples/new", "Examples/same", "becomes/folder", "folder"});
        ASSERT_EQ(Download(), "");
        DeleteFile(calls);
        const String run = "PATH=" + data / "bin" + ":$PATH LAST_CALL=" + String(call) + " setsid -w /bin/sh " + patch;
        killed = Platform::ChildProcess::Start("/bin/sh", {"-c", run})->Wait() != 0;

        ASSERT_EQ(Update(), "");
        EXPECT_EQ(ReadTree(install), (Tree{{"Examples/", ""},
                                           {"Examples/changed", "2Examples/changed"},
                                           {"Examples/new", "2Examples/new"},
                                           {"Examples/same", "2Examples/same"},
                                           {"backup/", ""},
                                           {"backup/Examples/", ""},
                                           {"backup/Examples/changed.bak1", "my Examples/changed"},
                                           {"backup/Examples/dropped.bak1", "my Examples/dropped"},
                                           {"backup/Examples/new.bak1", "my Examples/new"},
                                           {"becomes/", ""},
                                           {"becomes/folder", "2becomes/folder"},
                                           {"folder", "2folder"},
                                           {"link", "2packed"},
                                           {"packed", "2packed"}}));
    }
}

TEST_F(UpdateJobTest, WhatAScriptHasLeftUndoneCountsForNoRelease) {
    const auto offer = [this](const std::string& version, int time) {
        list.clear();
        for (const String name : {"common/a", "common/b"}) Offer(name, version);
        Offer("common/packed.zip", MakeZip({{"c", version}}));
        for (Json& item : list) item["time"] = time;
    };
    offer("old", RELEASED);
    ASSERT_EQ(Update(), "");

    offer("newer", RELEASED + 1);
    ASSERT_EQ(Download(RELEASED), "");
    ASSERT_TRUE(DeleteFile(install + "/b") && CreateDir(install + "/b"));
    EXPECT_EQ(InstallScript::Run(patch, install), InstallScript::Outcome::Failed);
    EXPECT_EQ(ReadTree(install), (Tree{{"a", "newer"}, {"b/", ""}, {"c", "newer"}}));

    ASSERT_TRUE(DeleteDir(install + "/b"));
    offer("old", RELEASED);
    ASSERT_EQ(Update(RELEASED), "");
    const Tree whole = {{"a", "old"}, {"b", "old"}, {"c", "old"}};
    EXPECT_EQ(ReadTree(install), whole);

    // The next update also completes what a removal has left.
    const String removal = data / "remove.sh";
    ASSERT_TRUE(ComposeRemovalScript(install, {"a", "b", "c"}).Save(removal, "", false));
    ASSERT_TRUE(SaveFile(removal, LoadString(removal).Replace("rm -f \"$LISTPATH\"", "exit 1")));
    EXPECT_EQ(InstallScript::Run(removal, install), InstallScript::Outcome::Failed);
    ASSERT_EQ(Update(RELEASED), "");
    EXPECT_EQ(ReadTree(install), whole);
}

TEST_F(UpdateJobTest, WhatIsInstalledAgainBeforeItsRemovalCanBeRemoved) {
    Offer("common/a", "a");
    Offer("common/Templates/keeps its time", "b");
    ASSERT_EQ(Update(), "");
    ForgetInstalledFiles(true);
    ASSERT_EQ(Update(), "");
    Uninstall();
    EXPECT_THAT(ReadTree(install), IsEmpty());

    list.erase(1);
    ASSERT_EQ(Update(), "");
    ASSERT_TRUE(DeleteFile(GetInstallRecordPath()));
    ASSERT_EQ(Update(), "");
    Uninstall();
    EXPECT_THAT(ReadTree(install), IsEmpty()) << "when the user has deleted the record";
}

TEST_F(UpdateJobTest, RefusesArchivesThatReachOutside) {
    const std::string archives[] = {
        MakeZip({{"fine", "1"}, {"../escaped", "x"}}),
        MakeZip({{"a\\..\\..\\escaped", "x"}}),
        MakeZip({{machine / "escaped", "x"}}),
        MakeZip({{".installed", "the user's file", ZipMember::LINK}}),
        MakeZip({{"out", machine.Path(), ZipMember::LINK}, {"out/escaped", "x"}}),
        MakeZip({{"here", ".", ZipMember::LINK}, {"up", "here/..", ZipMember::LINK}}),
        MakeZip({{"cut", std::string(500, 'x')}}).substr(0, 100),
        "#mtree\n./out type=dir mode=0755 link=" + machine.Path() + "\n",
        "#mtree\n./out type=file mode=0644 link=" + machine.Path() + "\n",
        "no archive",
    };
    for (const std::string& archive : archives) {
        list.clear();
        Offer("common/data.zip", archive);
        EXPECT_EQ(Update(), "The archive \"data.zip\" is damaged or unsafe.") << &archive - archives;
    }
    EXPECT_EQ(ReadTree(machine.Path()).size(), 1u);
}

TEST_F(UpdateJobTest, ABadTransferIsTriedFourTimesAndLeavesNothing) {
    Offer("linux/Bin/Editor", "12345");
    const std::function<void(httplib::Response&)> replies[] = {
        [](auto& response) { response.body = "1234"; },
        [](auto& response) { response.body = "123456"; },
        [](auto& response) { response.body = "oops!", response.status = 500; },
        [](httplib::Response& response) {
            response.set_content_provider(5, "text/plain",
                                          [](size_t, size_t, httplib::DataSink& sink) { return !sink.write("12", 2); });
        },
    };
    for (const auto& reply : replies) {
        sendFile = reply;
        downloads = 0;
        EXPECT_EQ(Update(), "Failed to download file \"Editor\"");
        EXPECT_EQ(downloads, 4);
        EXPECT_EQ(ReadTree(GetUpdateCacheFolder()), (Tree{{"Bin/", ""}}));
    }
}

TEST_F(UpdateJobTest, ADownloadThatTheDiskRefusesIsNotTriedAgain) {
    Offer("linux/Editor", std::string(2 * FullDisk::ROOM, 'x'));
    const FullDisk disk;
    EXPECT_EQ(Download(), "Failed to download file \"Editor\": File too large");
    EXPECT_EQ(downloads, 1);
}

TEST_F(UpdateJobTest, FollowsNoRedirectToPlainHttp) {
    Offer("linux/Editor", "12345");
    const ScriptedService elsewhere([](auto&, auto& response) { response.body = "evil!"; });
    sendFile = [&](auto& response) { response.set_redirect(elsewhere.address + "/Editor"); };
    EXPECT_EQ(Update(), "Failed to download file \"Editor\"");
}

TEST_F(UpdateJobTest, RemovalTakesALinkToAFolderButNotWhatTheUserPutThere) {
    Offer("linux/tools.zip", MakeZip({{"v1/tool", "tool"}, {"latest", "v1", ZipMember::LINK}}));
    ASSERT_EQ(Update(), "");
    ASSERT_TRUE(SaveFile(install + "/v1/notes", "mine"));
    Uninstall();
    EXPECT_EQ(ReadTree(install), (Tree{{"v1/", ""}, {"v1/notes", "mine"}}));
}

TEST_F(UpdateJobTest, RemovalKeepsTheUsersFileWhenTheInstallationWasLeftUndone) {
    Offer("common/a", "a");
    ASSERT_EQ(Download(), "");
    ASSERT_TRUE(CommitInstalledFiles()) << "as for a script that is run manually";
    ASSERT_TRUE(SaveFile(install + "/a", "mine"));
    Uninstall();
    EXPECT_EQ(ReadTree(install), (Tree{{"backup/", ""}, {"backup/a.bak1", "mine"}}));
}

TEST_F(UpdateJobTest, RemovalTakesWhatAnArchiveBroughtUnderAnyName) {
    const Tree content = {{"Größe 丘/", ""}, {"Größe 丘/it's \"50%\" & more..txt", "x"}, {"Empty/", ""}};
    Offer("common/data.zip", MakeZip({{"./Größe 丘/it's \"50%\" & more..txt", "x"}, {"Empty/", "", 040755}}));
    ASSERT_EQ(Update(), "");
    EXPECT_EQ(ReadTree(install), content);
    Uninstall();
    EXPECT_THAT(ReadTree(install), IsEmpty());
}

TEST_F(UpdateJobTest, AFullDiskLeavesTheOldVersionAndNothingHalfCopied) {
    // Files that are moved from one file system to another are copied, and can be cut off.
    const ScopedVariable otherFileSystem("TMPDIR", "/dev/shm");
    const TempFolder memory;
    install = memory.Path();
    Tree before;
    for (const char version : {'1', '2'}) {
        list.clear();
        for (const auto& [name, size] :
             {std::pair("a", 10), std::pair("large", 2 * FullDisk::ROOM), std::pair("z", 20)})
            Offer("common/" + String(name), std::string(size + version, version));
        ASSERT_EQ(Download(), "");
        {
            const FullDisk disk;
            EXPECT_EQ(InstallScript::Run(patch, install), InstallScript::Outcome::Failed);
        }
        EXPECT_EQ(ReadTree(install), before);

        downloads = 0;
        ASSERT_EQ(Update(), "");
        EXPECT_EQ(downloads, 0) << "a failure costs no download";
        before = ReadTree(install);
        EXPECT_EQ(
            before,
            (Tree{{"a", contents["common/a"]}, {"large", contents["common/large"]}, {"z", contents["common/z"]}}));
    }
}

TEST_F(UpdateJobTest, AReleaseMayTurnFilesIntoFoldersAndBack) {
    const auto release = [this](const std::vector<std::pair<String, String>>& files,
                                const std::vector<ZipMember>& packed) {
        list.clear();
        for (const auto& [name, content] : files) Offer("common/" + name, content);
        Offer("linux/packed.zip", MakeZip(packed));
    };
    release({{"data", "file"}, {"tools/deep/a", "a"}, {"tools/b", "b"}}, {{"latest", "tools", ZipMember::LINK}});
    ASSERT_EQ(Update(), "");
    release({{"data/inside", "1"}, {"tools", "2"}}, {{"latest/new", "3"}});
    ASSERT_EQ(Update(), "");
    const Tree second = {{"data/", ""}, {"data/inside", "1"}, {"latest/", ""}, {"latest/new", "3"}, {"tools", "2"}};
    EXPECT_EQ(ReadTree(install), second);

    // What the user has put there stays, and nothing else changes either.
    Tree expected = second;
    expected["data/mine"] = "mine";
    ASSERT_TRUE(SaveFile(install + "/data/mine", "mine"));
    release({{"data", "file again"}, {"other", "4"}}, {{"latest", "5"}});
    EXPECT_EQ(Update(), "\"" + install + "/data/mine\" is in the way of a new file. Please move it elsewhere.");
    EXPECT_EQ(ReadTree(install), expected);
    DeleteFile(install + "/data/mine");
    ASSERT_EQ(Update(), "");
    EXPECT_EQ(ReadTree(install), (Tree{{"data", "file again"}, {"latest", "5"}, {"other", "4"}}));
}

TEST_F(UpdateJobTest, WhatIsInstalledBelongsToWhoeverRanTheScriptAndEverybodyCanReadIt) {
    Offer("common/Data/text", "text");
    Offer("linux/tool", "#!/bin/sh\n");
    Offer("linux/packed.zip", MakeZip({{"Private/tool", "tool", 0100700}}));
    ASSERT_EQ(Download(), "");
    constexpr uid_t SOMEBODY = 12345;
    for (const char* name : {"Data/text", "tool", "packed.zip"}) {
        if (geteuid() != 0) break;
        ASSERT_EQ(chown((GetUpdateCacheFolder() + "/" + name).ToUtf8().c_str(), SOMEBODY, SOMEBODY), 0);
    }

    const mode_t previousMask = umask(077);
    EXPECT_EQ(InstallScript::Run(patch, install), InstallScript::Outcome::Succeeded);
    umask(previousMask);
    const std::pair<const char*, mode_t> modes[] = {
        {"Data", 0755}, {"Data/text", 0644}, {"tool", 0755}, {"Private", 0755}, {"Private/tool", 0755}};
    for (const auto& [name, mode] : modes) {
        struct stat status;
        ASSERT_EQ(stat((install + "/" + name).c_str(), &status), 0) << name;
        EXPECT_EQ(status.st_mode & 0777, mode) << name;
        EXPECT_EQ(status.st_uid, geteuid()) << name;
    }
}

TEST_F(UpdateJobTest, WaitsForTheScriptOfALauncherThatWasKilled) {
    Offer("common/a", "a");
    ASSERT_EQ(Download(), "");

    // The script's last step before it moves the files waits for a word from the test.
    const String word = data / "go on";
    SetFileMode(data.Write("bin/sync", "#!/bin/sh\nuntil [ -e '" + word + "' ]; do sleep 0.01; done\n"), 0755);
    const ScopedVariable path("PATH", data / "bin:" + getenv("PATH"));
    const auto orphan = Platform::ChildProcess::Start("/bin/sh", {patch});
    ASSERT_TRUE(WaitUntil([&] { return Platform::IsLocked(install); }));

    downloads = 0;
    std::atomic<bool> ended = false;
    std::thread next([&] {
        EXPECT_EQ(Download(), "");
        ended = true;
    });
    constexpr uint32_t LONG_ENOUGH_TO_GO_WRONG = 200;
    EXPECT_FALSE(WaitUntil([&] { return ended.load(); }, LONG_ENOUGH_TO_GO_WRONG));
    data.Write("go on", "");
    next.join();
    EXPECT_EQ(ReadTree(install), (Tree{{"a", "a"}}));
    EXPECT_EQ(downloads, 0);
}

TEST_F(UpdateJobTest, SaysWhyThereIsNoFileList) {
    UpdateJob refused(install, {"other"}, "to+ken", 0);
    EXPECT_FALSE(refused.DownloadUpdate());
    EXPECT_EQ(refused.errorText, "Garbled query.");

    list = "none";
    EXPECT_EQ(Update(), "Failed to retrieve file info.");
    {
        // In place of a current folder that somebody has deleted; never the root of the file system.
        UpdateJob nowhere("", {"a&b #1"}, "to+ken", 0);
        EXPECT_FALSE(nowhere.DownloadUpdate());
        EXPECT_THAT(nowhere.errorText.ToUtf8(), testing::HasSubstr("missing"));
    }
    InitWebClient({"http://service.invalid", "id"});
    EXPECT_THAT(Update(), testing::HasSubstr("HTTPS"));
}

TEST_F(UpdateJobTest, CancellingEndsTheWaitForARetry) {
    Offer("common/a", "a");
    UpdateJob slow(install, {"a&b #1"}, "to+ken", 0);
    slow.firstRetryDelay = std::chrono::hours(1);
    sendFile = [&](auto&) { slow.Cancel(); };
    EXPECT_FALSE(slow.DownloadUpdate());
    EXPECT_EQ(slow.errorText, "Update canceled.");
}

TEST(DownloadInfo, CancellingLeavesNoFile) {
    const TempFolder folder;
    std::atomic<bool> cancelled = false;
    const ScriptedService service([&](auto&, auto& response) {
        cancelled.wait(false);
        response.body = "late";
    });
    const auto job = DownloadInfo::Start(service.address + "/file", folder / "file");
    job->Cancel();
    cancelled = true;
    cancelled.notify_all();
    job->Wait();
    EXPECT_FALSE(job->Succeeded());
    EXPECT_THAT(ReadTree(folder.Path()), IsEmpty());
}

TEST(FileIcon, FollowsTheKindOfFileAtTheSizeAskedFor) {
    const TempFolder folder;
    const auto text = GetFileIcon(folder.Write("a.txt", "text"), 24), directory = GetFileIcon(folder.Path(), 24);
    ASSERT_TRUE(text && directory);
    EXPECT_EQ(text->size, iVec2(24, 24));
    EXPECT_NE(text->ReadPixel(12, 12), directory->ReadPixel(12, 12));
    EXPECT_FALSE(GetFileIcon(folder / "missing.txt", 24));

    const auto request = RequestFileIcon(folder / "a.txt", 24);
    request->Wait();
    const auto delivered = Cast<Pixmap>(request->GetResult());
    ASSERT_TRUE(delivered);
    EXPECT_EQ(delivered->ReadPixel(12, 12), text->ReadPixel(12, 12));
}

} // namespace
} // namespace BrelkEngine::Testing
