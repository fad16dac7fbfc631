#include "Classes/Images/Pixmap.h"
#include "Editor/Maps/WMSServer.h"
#include "Tests/Support/Folders.h"
#include "Tests/Support/PrintCapture.h"

#include <gmock/gmock.h>
#include <httplib.h>

namespace BrelkEngine::Testing {
namespace {

using testing::ElementsAre;

std::string Capabilities(const std::string& version) {
    return R"(<?xml version="1.0"?><WMT_MS_Capabilities version=")" + version + R"("><Capability>
        <Layer><Title>All</Title>
            <Layer queryable="1"><Name>roads &amp; #rails</Name><SRS>EPSG:4326</SRS><CRS>CRS:84</CRS>
                <KeywordList><Keyword>traffic</Keyword><Other>no</Other></KeywordList>
                <LatLonBoundingBox minx="-10.5" miny="40" maxx="5"/><Style><Name>night</Name></Style></Layer>
            <Layer fixedWidth="256" fixedHeight="128"><Name>tiles</Name></Layer>
        </Layer></Capability></WMT_MS_Capabilities>)";
}

/// A loopback server that gives every request the same reply.
class MapClient : public testing::Test {
protected:
    MapClient() {
        server.Get("/wms", [this](const httplib::Request& request, httplib::Response& response) {
            const std::lock_guard lock(mutex);
            target = request.target;
            response.body = reply;
        });
        address = "http://127.0.0.1:" + std::to_string(server.bind_to_any_port("127.0.0.1")) + "/wms";
        thread = std::thread([this] { server.listen_after_bind(); });
        while (!server.is_running()) std::this_thread::yield();
    }

    ~MapClient() override {
        server.stop();
        thread.join();
    }

    void Serve(const std::string& body) {
        const std::lock_guard lock(mutex);
        reply = body;
    }

    std::string LastRequest() {
        const std::lock_guard lock(mutex);
        return target;
    }

    bool Connect(const std::string& document) {
        Serve(document);
        return client.GetCapabilities(address, iVec3(1, 3, 0));
    }

    WMSServer client;
    PrintCapture printed;

private:
    httplib::Server server;
    std::thread thread;
    std::mutex mutex;
    std::string address, reply, target;
};

TEST_F(MapClient, ReadsTheLayersInTheServersVersion) {
    ASSERT_TRUE(Connect(Capabilities("1.1.1")));
    EXPECT_EQ(LastRequest(), "/wms?version=1.3.0&service=WMS&request=GetCapabilities");
    ASSERT_EQ(client.layers.size(), 3u);
    const WMSLayer roads = client.layers[0];
    EXPECT_TRUE(roads.queryable && roads.name == "roads & #rails" && roads.styles.size() == 1);
    EXPECT_EQ(roads.boundingBox, Vec4(-10.5f, 40, 5, 0));
    EXPECT_THAT(roads.keywords, ElementsAre("traffic"));
    EXPECT_THAT(roads.referenceSystems, ElementsAre("EPSG:4326"));
    EXPECT_EQ(client.layersByName.at("default")->title, "All");

    ASSERT_TRUE(Connect(Capabilities("1.3.0")));
    EXPECT_THAT(client.layers.at(0).referenceSystems, ElementsAre("EPSG:4326", "CRS:84"));

    const auto repeat = [](const std::string& text) {
        std::string result;
        for (int i = 0; i < 100000; ++i) result += text;
        return result;
    };
    const std::string bottomless = "<a><Capability>" + repeat("<Layer>") + repeat("</Layer>") + "</Capability></a>";
    for (const std::string& bad : std::vector<std::string>{"", "<html/>", "<a><b>", bottomless})
        EXPECT_FALSE(Connect(bad));
    EXPECT_EQ(printed.Count("Error: "), 4);
    EXPECT_EQ(client.layers.size(), 3u);
}

TEST_F(MapClient, FetchesAMapWithEveryValueEscaped) {
    const TempFolder folder;
    const auto picture = CreatePixmap(256, 128);
    picture->Fill(0xFF336699);
    ASSERT_TRUE(picture->Save(folder / "map.dds"));

    for (const auto& [version, key] : {std::pair<std::string, std::string>{"1.1.1", "srs"}, {"1.3.0", "crs"}}) {
        ASSERT_TRUE(Connect(Capabilities(version)));
        Serve(ReadBytes(folder / "map.dds"));
        const auto map = client.GetMap({"roads & #rails", "tiles"}, iVec2(256, 128), Vec4(-10.5f, 40, 5, 2e6f),
                                       "image/vnd-ms.dds", {"", "a,b"}, "EPSG:4326");
        ASSERT_TRUE(map);
        EXPECT_EQ(map->ReadPixel(255, 127), 0xFF336699);
        EXPECT_EQ(LastRequest(), "/wms?request=GetMap&service=WMS&version=" + version +
                                     "&bbox=-10.5,40,5,2e%2B06&width=256&height=128&styles=,a%2Cb&" + key +
                                     "=EPSG%3A4326&layers=roads%20%26%20%23rails,tiles&format=image%2Fvnd-ms.dds");
    }
}

TEST_F(MapClient, EachFailureSaysWhy) {
    ASSERT_TRUE(Connect(Capabilities("1.1.1")));
    const std::string xml = R"(<?xml version="1.0"?>)";
    const struct {
        std::vector<String> layers;
        iVec2 size;
        std::string reply, line;
    } cases[] = {
        {{}, {8, 8}, "", "Error: At least one layer must be specified"},
        {{"rivers"}, {8, 8}, "", "Layer \"rivers\" not found in server layer list"},
        {{"tiles"}, {512, 128}, "", "Layer \"tiles\" uses a fixed width of 256"},
        {{"tiles"}, {256, 256}, "", "Layer \"tiles\" uses a fixed height of 128"},
        {{"default"}, {8, 8}, "", "Error: The map server sent no reply"},
        {{"default"}, {8, 8}, "not a picture", "Error: The map server sent no readable image"},
        {{"default"}, {8, 8}, xml + "<a>", "Error: Parse response error"},
        {{"default"},
         {8, 8},
         xml + "<ServiceExceptionReport><ServiceException> Too far\n</ServiceException></ServiceExceptionReport>",
         "Error: Too far"},
    };
    for (const auto& [layers, size, body, line] : cases) {
        Serve(body);
        EXPECT_FALSE(client.GetMap(layers, size, Vec4(0, 0, 1, 1), "image/png", {}, "EPSG:4326"));
        EXPECT_EQ(printed.Lines().back(), line);
    }
}

} // namespace
} // namespace BrelkEngine::Testing
