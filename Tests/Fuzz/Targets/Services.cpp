#include "Classes/Files/FileSystem.h"
#include "Classes/GUI/Display.h"
#include "Classes/GUI/Interface.h"
#include "Editor/Maps/WMSServer.h"
#include "Hub/Background.h"
#include "Hub/Client.h"
#include "Hub/Install/InstallPanel.h"
#include "Hub/Install/Installation.h"
#include "Hub/Install/UpdateJob.h"
#include "Hub/Launcher.h"
#include "Hub/Mods/DownloadsPanel.h"
#include "Hub/Mods/KeyValues.h"
#include "Hub/Mods/ModFiles.h"
#include "Hub/Pages/SidePanel.h"
#include "Hub/Style.h"
#include "Hub/UserData.h"
#include "Hub/WebClient.h"
#include "Platform/System/Http.h"
#include "Tests/Fuzz/FuzzTarget.h"
#include "Tests/GUI/Support/FakeDesktop.h"
#include "Tests/Support/Folders.h"

#include <httplib.h>
#include <nlohmann/json.hpp>

namespace BrelkEngine::Testing {
namespace {

/// Gives one reply to every request, except that a download is always the three bytes "#!a".
class ParrotServer {
public:
    ParrotServer() {
        const auto answer = [this](const httplib::Request& request, httplib::Response& response) {
            std::scoped_lock lock(mutex);
            response.set_content(request.get_param_value("action") == "download" ? "#!a" : reply, "text/plain");
        };
        server.Get(".*", answer).Post(".*", answer).set_tcp_nodelay(true);
        address = "http://127.0.0.1:" + std::to_string(server.bind_to_any_port("127.0.0.1"));
        thread = std::jthread([this] { server.listen_after_bind(); });
        while (!server.is_running()) std::this_thread::yield();
    }
    ~ParrotServer() { server.stop(); }

    /// Returns the server's address.
    static String Answer(const std::string& bytes) {
        static ParrotServer parrot;
        std::scoped_lock lock(parrot.mutex);
        parrot.reply = bytes;
        return parrot.address;
    }

private:
    httplib::Server server;
    std::mutex mutex;
    std::string address, reply;
    std::jthread thread;
};

bool ReadServiceReply(const std::string& bytes) {
    using namespace Hub;
    InitWebClient({ParrotServer::Answer(bytes), "client"});
    GetApplicationInfo();
    WebApiRequest("/core/me", RequestAccessToken("user", "password", "profile"));
    GetChannels("token");

    UpdateJob job(FuzzFolder() / "Install", {"Stable"}, "token", 0);
    job.firstRetryDelay = {};
    const bool downloaded = job.DownloadUpdate();
    DeleteDir(GetUpdateCacheFolder(), true);
    return downloaded;
}

Seeds MakeServiceReplies() {
    return {R"({"appInfo": {"defaultChannel": "Stable", "clientVersions": ["1.01"]}})",
            R"({"access_token": "abc", "errorMessage": "No.", "error": "No."})",
            R"({"results": [{"name": "linux/Tools/a", "type": 1, "size": 3, "time": 1700000000}]})",
            R"({"results": [{"name": "common/a b.txt", "type": 1, "size": 0, "time": 1.5}, {"type": 2}]})",
            R"({"results": [{"name": "common/Templates/a.zip", "type": 1, "size": 3, "time": 5}]})"};
}

/// As much of the launcher as the side column and the mod browser need.
struct LauncherShell {
    LauncherShell() {
        Hub::UserData["authenticationToken"] = "token";
        Hub::InstallPage = std::make_shared<Hub::InstallPanel>();
        Hub::BackdropPanel = Hub::CreatePage(ui->GetRoot());
        column->BuildUI(0, 0, SIZE.x, SIZE.y, ui->GetRoot());
    }
    ~LauncherShell() {
        Hub::InstallPage = nullptr;
        Hub::BackdropPanel = nullptr;
    }

    static constexpr iVec2 SIZE{500, 400};
    FakeDesktop desktop;
    std::shared_ptr<Window> window = CreateWindow("", 0, 0, SIZE.x, SIZE.y, GetDisplays()[0]);
    std::shared_ptr<Interface> ui = CreateInterface(window);
    std::shared_ptr<Hub::SidePanel> column = std::make_shared<Hub::SidePanel>();
};

/// The reply is shown as the user's profile and as the list of mods.
bool ShowServiceReply(const std::string& bytes) {
    using namespace Hub;
    static const LauncherShell shell;
    InitWebClient({ParrotServer::Answer(bytes), "client"});
    const Json profile = WebApiRequest("/core/me", "token");
    {
        const Platform::HttpBlock withoutPhoto;
        shell.column->SetUserInfo(profile);
        EndBackgroundWork();
    }
    shell.column->columnPanel->Show();

    const auto mods = std::make_shared<DownloadsPanel>();
    mods->BuildUI(0, 0, shell.SIZE.x, shell.SIZE.y, shell.ui->GetRoot());
    mods->rootPanel->Show();
    mods->ListMods();
    while (mods->IsListing()) PeekEvent();
    BackdropPanel->Hide();
    if (!mods->tiles.empty()) mods->ShowModDetails(mods->tiles.front().id);
    shell.window->Paint(0, 0, shell.SIZE.x, shell.SIZE.y);

    for (const auto& panel : {mods->rootPanel, mods->detailsPanel})
        if (panel) panel->SetParent(nullptr);
    FakeDesktop::NativeOf(shell.window).presented.clear();
    DeleteDir(ExtractDir(ModFiles(0).info), true);
    return !mods->tiles.empty();
}

Seeds MakeShownReplies() {
    return {
        R"({"id": 1, "name": "Zoë", "profileUrl": "https://a/b", "photoUrl": "//a/b.png", "primaryGroup": {"id": 4}})",
        R"({"results": [{"id": 1, "title": "Hügel 丘", "description": "<p>a b</p><ul><li>c</li></ul>",
                "primaryScreenshot": {"url": "http://a/b.jpg"}, "files": [{"url": "https://a/b.zip"}]}]})"};
}

bool ReadKeyValues(const std::string& bytes) {
    return Hub::ParseKeyValues(bytes).has_value();
}

bool ReadMapCapabilities(const std::string& bytes) {
    return WMSServer().GetCapabilities(ParrotServer::Answer(bytes) + "/wms", iVec3(1, 3, 0));
}

Seeds MakeMapCapabilities() {
    return {R"(<WMS_Capabilities version="1.3.0"><Capability><Layer><Title>All</Title><CRS>EPSG:4326</CRS>
        <Layer queryable="1" opaque="0" fixedWidth="256"><Name>a</Name><Style><Name>s</Name></Style>
        <BoundingBox CRS="EPSG:4326" minx="-90" miny="-180" maxx="90" maxy="180" resx="0.5"/></Layer>
        </Layer></Capability></WMS_Capabilities>)"};
}

const FuzzRegistration registration = {
    {"service", {ReadServiceReply, MakeServiceReplies}},
    {"pages", {ShowServiceReply, MakeShownReplies}},
    {"vdf", {ReadKeyValues, [] { return Seeds{"// note\n\"a\" { \"0\" { path \"b\\\\c\" [$LINUX] } }"}; }}},
    {"wms", {ReadMapCapabilities, MakeMapCapabilities}},
};

} // namespace
} // namespace BrelkEngine::Testing
