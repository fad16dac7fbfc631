#include "Fixtures.h"

#include "Platform/System/ChildProcess.h"
#include "Tests/Support/WaitUntil.h"

#include <filesystem>
#include <gtest/gtest.h>

namespace BrelkEngine::Testing {

std::string MakeZip(const std::vector<ZipMember>& members) {
    constexpr const char* SCRIPT = R"(
import os, sys, zipfile
words = iter(sys.argv[2:])
with zipfile.ZipFile(sys.argv[1], "w") as archive:
    for name, content, mode in zip(words, words, words):
        info = zipfile.ZipInfo(name, (2001, 6, 1, 12, 0, 0))
        info.external_attr = int(mode) << 16
        archive.writestr(info, bytes.fromhex(content))
)";
    const TempFolder folder;
    std::vector<std::string> arguments = {"-X", "utf8", "-c", SCRIPT, folder / "a.zip"};
    for (const auto& [name, content, mode] : members) {
        std::string hex;
        for (const unsigned char byte : content) hex += Hex(0x100 + byte).Right(2);
        arguments.insert(arguments.end(), {name, hex, std::to_string(mode)});
    }
    EXPECT_EQ(Platform::ChildProcess::Start("/usr/bin/python3", arguments)->Wait(), 0);
    return ReadBytes(folder / "a.zip");
}

Tree ReadTree(const String& folder) {
    Tree tree;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder.c_str())) {
        const std::string name = entry.path().string().substr(folder.size() + 1);
        if (entry.is_directory())
            tree[name + "/"];
        else if (name != ".installed")
            tree[name] = ReadBytes(entry.path().string());
    }
    return tree;
}

ScriptedService::ScriptedService(httplib::Server::Handler answer) {
    server.Get(".*", std::move(answer));
    address = "http://127.0.0.1:" + String(server.bind_to_any_port("127.0.0.1"));
    thread = std::thread([this] { server.listen_after_bind(); });
    EXPECT_TRUE(WaitUntil([this] { return server.is_running(); }));
}

ScriptedService::~ScriptedService() {
    server.stop();
    thread.join();
}

String MakeSteamLibrary(const TempFolder& home) {
    home.Write(".steam/steam/steamapps/libraryfolders.vdf", String(R"("libraryfolders"
{
	// The first library does not hold the game.
	"0" { "path" "$HOME/.steam/steam" "apps" { "70" "1" } }
	"1"
	{
		"label"		"a \"quoted\" } text\\"
		"path"		"$HOME/Spiele für alle"
	}
})")
                                                                .Replace("$HOME", home.Path()));
    home.Write("Spiele für alle/steamapps/appmanifest_2310.acf",
               "\"AppState\"\n{\n\t\"appid\"\t\t\"2310\"\n\t\"installdir\"\t\t\"The Game\"\n}\n");
    const String game = "Spiele für alle/steamapps/common/The Game/rerelease";
    home.Write(game + "/id1/pak0.pak", "the game's data");
    home.Write(game + "/game", "the game's program");
    std::filesystem::create_directory((home / game + "/id1/saves").c_str());
    return game;
}

} // namespace BrelkEngine::Testing
