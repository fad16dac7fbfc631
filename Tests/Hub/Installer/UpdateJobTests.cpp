#include "Hub/Install/UpdateJob.h"

#include "Classes/Files/FileSystem.h"
#include "Classes/Images/Pixmap.h"
#include "Fixtures.h"
#include "Hub/DownloadInfo.h"
#include "Hub/FileIcon.h"
#include "Hub/Install/Installation.h"
#include "Hub/WebClient.h"

#include <gmock/gmock.h>
#include <nlohmann/json.hpp>

namespace BrelkEngine::Testing {
namespace {

using namespace Hub;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr int RELEASED = 1000;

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

    /// Downloads and runs the script; gives the error text.
    String Update(uint64_t lastUpdateTime = 0) {
        job = std::make_unique<UpdateJob>(install, ChannelRecord{"a&b #1"}, "to+ken", lastUpdateTime);
        job->firstRetryDelay = {};
        if (!job->DownloadUpdate()) return job->errorText;
        EXPECT_TRUE(job->script.Save(data / "patch.sh", "", false));
        EXPECT_EQ(InstallScript::Run(data / "patch.sh", install), InstallScript::Outcome::Succeeded);
        return "";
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
    const String install = machine / "Jo's \"$(exit 1)\" `engine`";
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
    for (const String name : {"common/../escaped", "common/a/../../escaped", "common/a';touch ran;'", "common/a\"b",
                              "common/`touch ran`", "common/a\nb", "common/", "win32/Editor.exe", "/etc/escaped"})
        Offer(name, "hostile");
    list.push_back({{"type", 2}, {"name", "common/folder"}, {"size", 1}});
    list.push_back({{"type", 1}, {"name", "common/unsized"}, {"size", "1"}});
    list.push_back(7);

    ASSERT_EQ(Update(), "");
    EXPECT_EQ(ReadTree(install), (Tree{{"$(touch ran)", "inert"},
                                       {"-rf", ""},
                                       {"Templates/", ""},
                                       {"Templates/C++/", ""},
                                       {"Templates/C++/$PROJECTNAME #1.txt", "template"}}));
    EXPECT_EQ(LoadDir(machine.Path()).size(), 1u);
    EXPECT_EQ(job->installedFiles.size(), 3u);
    EXPECT_EQ(job->GetProgress(), 1);
    EXPECT_EQ(GetFileMode(GetUpdateFolder()) & 0777, 0700);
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

TEST_F(UpdateJobTest, RefusesArchivesThatReachOutside) {
    const std::string archives[] = {
        MakeZip({{"fine", "1"}, {"../escaped", "x"}}),
        MakeZip({{"a\\..\\..\\escaped", "x"}}),
        MakeZip({{machine / "escaped", "x"}}),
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
    ASSERT_TRUE(ComposeRemovalScript(install, Json::array({"latest", "v1/tool"})).Save(data / "remove.sh", "", false));
    ASSERT_EQ(InstallScript::Run(data / "remove.sh", install), InstallScript::Outcome::Succeeded);
    EXPECT_EQ(ReadTree(install), (Tree{{"v1/", ""}, {"v1/notes", "mine"}}));
}

TEST_F(UpdateJobTest, SaysWhyThereIsNoFileList) {
    UpdateJob refused(install, {"other"}, "to+ken", 0);
    EXPECT_FALSE(refused.DownloadUpdate());
    EXPECT_EQ(refused.errorText, "Garbled query.");

    list = "none";
    EXPECT_EQ(Update(), "Failed to retrieve file info.");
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
