#include "Classes/Files/Web.h"
#include "Platform/System/Http.h"
#include "Tests/Base/Files/InTempFolder.h"
#include "Tests/Support/PrintCapture.h"
#include "Tests/Support/WaitUntil.h"

#include <future>
#include <httplib.h>

using namespace BrelkEngine;
using namespace BrelkEngine::Testing;
using namespace testing;

namespace {

using Clock = std::chrono::steady_clock;

class Web : public InTempFolder {
protected:
    Web() {
        using httplib::Request, httplib::Response;
        server.Get("/large", [&](const Request&, Response& reply) { reply.set_content(large, "text/plain"); });
        server.Get("/count", [&](const Request&, Response& reply) { reply.body = std::to_string(++requests); });
        server.Get("/echo.*", [](const Request& request, Response& reply) { reply.body = request.target; });
        server.Get("/moved", [](const Request&, Response& reply) { reply.set_redirect("/echo"); });
        server.Get("/gone", [](const Request&, Response& reply) {
            reply.status = 410;
            reply.body = "error page";
        });
        server.Get("/broken", [](const Request&, Response& reply) {
            reply.set_content_provider(100, "text/plain", [](size_t offset, size_t, httplib::DataSink& sink) {
                return offset == 0 && sink.write("half", 4);
            });
        });
        server.Get("/silent", [this](const Request&, Response&) { released.wait(false); });
        server.Post("/post", [](const Request& request, Response& reply) {
            reply.body = request.get_header_value("X-Name") + request.body;
        });
        base = "http://127.0.0.1:" + std::to_string(server.bind_to_any_port("127.0.0.1"));
        thread = std::thread([this] { server.listen_after_bind(); });
        while (!server.is_running()) std::this_thread::yield();
    }

    ~Web() override {
        released = true;
        released.notify_all();
        server.stop();
        thread.join();
    }

    const std::string large = std::string(4 << 20, 'x');
    std::atomic<int> requests = 0;
    std::atomic<bool> released = false;
    httplib::Server server;
    std::thread thread;
    String base;
};

} // namespace

TEST_F(Web, FetchGivesWholeBodiesOnly) {
    EXPECT_EQ(FetchUrl(base + "/moved"), "/echo");
    EXPECT_EQ(FetchUrl(base + "/gone"), "error page");
    EXPECT_EQ(FetchUrl(base + "/broken"), "");
    EXPECT_EQ(FetchUrl("file://" + folder.Write("local", "private")), "");
}

TEST_F(Web, RequestsCarryHeadersAndABody) {
    Platform::HttpRequest request;
    request.url = base + "/post";
    request.headers = {"X-Name: a="};
    request.body = Platform::EscapeUrlComponent("é &");
    EXPECT_EQ(Platform::SendHttpRequest(request).body, "a=%C3%A9%20%26");
    request.headers = {"X-Name: a\r\nX-Injected: b"};
    EXPECT_FALSE(Platform::SendHttpRequest(request).complete);
}

TEST_F(Web, AProxyHearsNothingThatIsMeantForThisMachine) {
    // The server is the proxy too. Asked as such it gets the whole address, and it answers with what it gets.
    server.Get("http://.*",
               [](const httplib::Request& request, httplib::Response& reply) { reply.body = request.target; });
    for (const char* name : {"no_proxy", "NO_PROXY"}) unsetenv(name);
    for (const char* name : {"http_proxy", "ALL_PROXY"}) setenv(name, base.c_str(), true);
    const String port = base.Mid(base.rfind(':')), elsewhere = "http://0.0.0.0" + port + "/echo";
    EXPECT_EQ(FetchUrl(elsewhere), elsewhere);
    for (const char* host : {"127.0.0.1", "127.1", "localhost", "LOCALHOST"})
        EXPECT_EQ(FetchUrl("http://" + String(host) + port + "/echo"), "/echo") << host;

    setenv("no_proxy", "0.0.0.0", true);
    EXPECT_EQ(FetchUrl(elsewhere), "/echo");
    for (const char* name : {"http_proxy", "ALL_PROXY", "no_proxy"}) unsetenv(name);
}

TEST_F(Web, DownloadsReportProgress) {
    std::vector<float> progress;
    const auto extra = std::make_shared<Object>();
    const auto record = [&](float fraction, std::shared_ptr<Object> given) {
        progress.push_back(fraction);
        return given == extra;
    };
    ASSERT_TRUE(DownloadFile(base + "/large", "größe", record, extra));
    EXPECT_TRUE(ReadBytes("größe") == large);
    EXPECT_TRUE(std::ranges::is_sorted(progress));
    EXPECT_THAT(progress, AllOf(Contains(AllOf(Gt(0), Lt(1))), Contains(1)));

    EXPECT_TRUE(CopyFile(base + "/echo a+b", "escaped"));
    EXPECT_EQ(ReadBytes("escaped"), "/echo%20a%2Bb");
}

TEST_F(Web, AFailedDownloadLeavesNothingBehind) {
    folder.Write("old", "old");
    EXPECT_FALSE(DownloadFile(base + "/large", "new", [](float fraction, auto) { return fraction == 0; }));
    EXPECT_FALSE(DownloadFile(base + "/broken", "old"));
    EXPECT_FALSE(DownloadFile(base + "/gone", "old"));
    EXPECT_THAT(LoadDir(""), ElementsAre("old"));
    EXPECT_EQ(ReadBytes("old"), "old");
    EXPECT_EQ(FileType(base + "/broken"), FILE_NONE);
    EXPECT_EQ(ReadFile(base + "/broken"), nullptr);
}

TEST_F(Web, ASilentServerIsGivenUp) {
    // The server makes its tables in the first request, which the thread sanitizer sees once that is answered.
    EXPECT_EQ(FetchUrl(base + "/echo"), "/echo");

    Platform::HttpRequest request;
    request.url = base + "/silent";
    request.stallSeconds = 1;
    EXPECT_TRUE(Platform::SendHttpRequest(request).silent);

    request.stallSeconds = 1000;
    std::future<Platform::HttpResponse> response =
        std::async(std::launch::async, [&] { return Platform::SendHttpRequest(request); });
    EXPECT_EQ(response.wait_for(std::chrono::milliseconds(100)), std::future_status::timeout);
    const PrintCapture printed;
    {
        const Platform::HttpBlock closing;
        EXPECT_FALSE(response.get().complete);
        EXPECT_EQ(FileType(base + "/count"), FILE_NONE);
        EXPECT_TRUE(printed.Contains("Error: Failed to read \"" + base + "/count\""));
    }
    EXPECT_EQ(FileType(base + "/count"), FILE_FILE);
    EXPECT_EQ(requests, 1);
}

TEST_F(Web, OnlySilenceCountsAgainstAServer) {
    std::atomic<bool> done = false;
    server.Get("/endless", [&](const httplib::Request&, httplib::Response& reply) {
        reply.set_chunked_content_provider("text/plain", [&](size_t, httplib::DataSink& sink) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            return !done && sink.write("a little more each time, but never the end", 42);
        });
    });
    Platform::HttpRequest request;
    request.url = base + "/endless";
    request.timeoutSeconds = 1;
    Platform::HttpResponse response;
    EXPECT_TRUE(WaitUntil([&] {
        response = Platform::SendHttpRequest(request);
        return !response.body.empty();
    }));
    EXPECT_FALSE(response.complete || response.silent);

    EXPECT_EQ(CacheUrl(base + "/endless", false, 1000), "");
    EXPECT_EQ(LoadString(base + "/echo"), "/echo");
    done = true;
}

TEST_F(Web, AReadTakesAsLongAsItsServerKeepsSending) {
    constexpr int LIMIT = 4; // On a busy machine the server may be kept from sending for a second or two.
    constexpr auto LENGTH = std::chrono::seconds(LIMIT + 1);
    SetSilenceLimit(LIMIT);
    const std::string piece(100, 'x');
    server.Get("/slow", [&](const httplib::Request&, httplib::Response& reply) {
        reply.set_chunked_content_provider("text/plain", [&, start = Clock::now()](size_t, httplib::DataSink& sink) {
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
            if (Clock::now() - start < LENGTH) return sink.write(piece.data(), piece.size());
            sink.done();
            return true;
        });
    });
    EXPECT_GT(LoadString(base + "/slow").size(), piece.size());

    SetSilenceLimit(1);
    const PrintCapture printed;
    EXPECT_EQ(ReadFile(base + "/silent"), nullptr);
    EXPECT_EQ(ReadFile(base + "/count"), nullptr);
    EXPECT_TRUE(printed.Contains("/count\": The server has just kept another request waiting"));
}

TEST_F(Web, NoAddressStandsInTheWayOfAnother) {
    for (const char* path : {"/echo", "/echo/", "/echo/a", "/echo//a", "/echo/a/b", "/echo/a", "/echo/a?b"})
        EXPECT_EQ(LoadString(base + path), path);
    EXPECT_EQ(LoadString(base + "/echo?" + std::string(600, 'x')).size(), 606u);
    server.Get("/", [](const httplib::Request&, httplib::Response& reply) { reply.body = "root"; });
    EXPECT_EQ(LoadString(base), "root");
    EXPECT_EQ(LoadString(base + "/"), "root");
    EXPECT_EQ(LoadString(base + "/count"), "1");
}

TEST_F(Web, UrlsAreReadThroughTheCache) {
    const String url = base + "/count";
    EXPECT_EQ(FileType(url), FILE_FILE);
    EXPECT_EQ(LoadString(url), "1");
    EXPECT_EQ(ReadFile(url, LOAD_UNMANAGED)->GetPath(), url);
    EXPECT_EQ(LoadString(url), "2");
    EXPECT_TRUE(ClearWebCache());
    EXPECT_EQ(LoadString(url), "3");

    const WString root = GetPath(PATH_PROGRAMDATA) + "/Brelk Engine/WebCache";
    EXPECT_EQ(WebCachePath("https://host/a/b?c=d"), root + "/https/host/a/b?c=d");
    EXPECT_TRUE(IsInsideDir(WebCachePath("http://host/../..\\..\\../x"), root + "/http/host"));
}
