#include "Classes/Core/Json.h"
#include "Classes/Files/FileSystem.h"
#include "Platform/System/Descriptor.h"
#include "Platform/System/Http.h"
#include "Tests/Hub/Support/RunningService.h"
#include "Tests/Support/Folders.h"

#include <filesystem>
#include <gmock/gmock.h>
#include <netinet/in.h>
#include <nlohmann/json.hpp>
#include <sys/socket.h>

namespace BrelkEngine::Testing {
namespace {

using testing::HasSubstr;
using testing::Not;

Platform::HttpResponse Get(const String& url, const String& token = {}) {
    Platform::HttpRequest request;
    request.url = url;
    request.headers = {"Authorization: Bearer " + token};
    return Platform::SendHttpRequest(request);
}

TEST(LocalService, KeepsNoSecretInTheClearAndRemembersTokens) {
    const TempFolder folder, other;
    String token, password, address;
    {
        RunningService service(folder.Path());
        address = service.address;
        token = service.SignIn();
        password = std::exchange(service.password, "wrong");
        EXPECT_EQ(service.SignIn(), "");
        EXPECT_NE(RunningService(other.Path()).password, password);
        EXPECT_NE(RunningService(folder.Path()).address, address) << "started again beside the first";
    }
    ASSERT_FALSE(token.empty());
    EXPECT_THAT(ReadBytes(folder / "account.json"), AllOf(Not(HasSubstr(password)), Not(HasSubstr(token))));

    RunningService restarted(folder.Path());
    EXPECT_EQ(restarted.address, address) << "the launcher takes another address for another service";
    EXPECT_EQ(Get(restarted.address + "/community/api/core/me", token).status, 200);
    restarted.password = password;
    EXPECT_NE(restarted.SignIn(), "");
}

TEST(LocalService, ChecksTheTokenOfEveryRequestButThoseForPublicPages) {
    const TempFolder folder;
    folder.Write("Channels/Beta/common/a.txt", "a");
    folder.Write("Mods/1/mod.zip", "zip");
    const RunningService service(folder.Path());
    const String token = service.SignIn();

    for (const String path : {"/appdata/brelkengine/?action=getversions", "/community/api/core/me?",
                              "/appdata/brelkengine/?action=listfiles&version=Beta", "/community/api/downloads/files?",
                              "/appdata/brelkengine/?action=download&version=Beta&file=common/a.txt"}) {
        for (const String& tried : {token, String(), token.Left(63), token + "0"})
            EXPECT_EQ(Get(service.address + path + "&authtoken=" + tried, tried).status, tried == token ? 200 : 401)
                << path;
    }
    EXPECT_EQ(Get(service.address + "/community/files/0/1/mod.zip").status, 401);
    for (const char* path : {"/appdata/brelkengine/appinfo.json", "/community", "/community/lostpassword/",
                             "/community/register/", "/community/video", "/learn/EntityComponentSystem"})
        EXPECT_EQ(Get(service.address + path).status, 200) << path;
}

TEST(LocalService, NoNameReachesOutsideItsFolder) {
    const TempFolder folder;
    SetFileTime(folder.Write("Channels/Beta/common/a.txt", "a"), 500);
    std::filesystem::create_symlink((folder / "account.json").c_str(), (folder / "Channels/Beta/link").c_str());
    std::filesystem::create_symlink(folder.Path().c_str(), (folder / "Channels/Beta/up").c_str());
    const RunningService service(folder.Path());
    const String url = service.address + "/appdata/brelkengine/?authtoken=" + service.SignIn();

    const std::pair<String, String> requests[] = {
        {"Beta", "../../account.json"},    {"..", "account.json"},
        {"Beta", folder / "account.json"}, {"Beta", "link"},
        {"Beta", "up/account.json"},       {folder.Path(), "account.json"},
        {"Beta/up", "account.json"},       {"Beta", "common"},
        {"Beta", "common/a.txt%00"},
    };
    for (const auto& [channel, file] : requests)
        EXPECT_EQ(Get(url + "&action=download&version=" + channel + "&file=" + file).status, 404) << channel << file;
    EXPECT_EQ(ParseJson(Get(url + "&action=listfiles&version=Beta").body)["results"],
              Json::parse(R"([{"type": 1, "name": "common/a.txt", "time": 500, "size": 1}])"));
}

TEST(LocalService, DropsARequestThatNeverEnds) {
    const TempFolder folder;
    const RunningService service(folder.Path());
    const std::string post = "POST /community/oauth/token/ HTTP/1.1\r\n", block(1 << 16, 'a');
    std::string lines;
    while (lines.size() < block.size()) lines += "Name: value\r\n";
    const std::pair<std::string, std::string> requests[] = {
        {"GET /", block},
        {"GET / HTTP/1.1\r\nName: ", block},
        {"GET / HTTP/1.1\r\n", lines},
        {post + "\r\n", block},
        {post + "Transfer-Encoding: chunked\r\n\r\n", "10000\r\n" + block + "\r\n"},
    };
    for (const auto& [start, rest] : requests) {
        const Platform::Descriptor connection(socket(AF_INET, SOCK_STREAM, 0));
        const sockaddr_in address{
            AF_INET, htons(service.address.Split(":").back().ToInt()), {htonl(INADDR_LOOPBACK)}, {}};
        ASSERT_EQ(connect(connection.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);

        constexpr size_t TOO_MUCH = 20 << 20; // the connection itself holds far less
        size_t sent = 0;
        ssize_t written = send(connection.Get(), start.data(), start.size(), MSG_NOSIGNAL);
        for (; written > 0 && sent < TOO_MUCH; sent += std::max<ssize_t>(written, 0))
            written = send(connection.Get(), rest.data(), rest.size(), MSG_NOSIGNAL);
        EXPECT_LT(sent, TOO_MUCH) << start;
    }
    EXPECT_EQ(Get(service.address + "/community").status, 200);
}

} // namespace
} // namespace BrelkEngine::Testing
