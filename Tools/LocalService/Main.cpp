#include "Classes/Files/Utilities.h"
#include "LocalService.h"
#include "Platform/System/Disk.h"

#include <fstream>
#include <iostream>
#include <nlohmann/json.hpp>

using namespace BrelkEngine;
using namespace BrelkEngine::Service;
namespace fs = std::filesystem;

namespace {

constexpr int DEFAULT_PORT = 47310;

constexpr const char* USAGE = R"(LocalService +folder FOLDER [+channels FOLDER] [+port NUMBER]

Stands in for the launcher's web service, and writes its address to standard output once it listens.
  +folder    holds the account and Mods/; made on the first start
  +channels  holds one folder for each release channel; by default Channels/ in the first folder
  +port      0 takes any free port, the last one if possible; by default 47310
)";

/// Launchers show a token only to the address that gave it, so `portFile` remembers the port for the next start. A
/// service that still runs keeps the file locked, and its port.
String BindAnyPort(LocalService& service, const fs::path& portFile, const Platform::Descriptor& lock) {
    int port = 0;
    std::ifstream(portFile) >> port;
    try {
        if (port > 0) return service.Bind(port);
    } catch (const std::runtime_error&) {
        // Another program has it now.
    }
    const String address = service.Bind(0);
    if (lock) std::ofstream(portFile) << address.Split(":").back();
    return address;
}

void ExplainSignIn(Account& account, const fs::path& file) {
    const String password = account.Exists() ? String("as shown on the first start") : account.Create();
    std::cerr << "\nSign in to the launcher with\n"
              << "    Username: " << Account::USER_NAME << "\n"
              << "    Password: " << password << "\n"
              << "The password is shown only once. To get a new one, delete " << file << ".\n\n";
}

} // namespace

int main(int argc, char** argv) try {
    const Json options = ParseCommandLine(argc, argv);
    const fs::path folder = JsonToWString(Member(options, "folder")).ToUtf8().c_str();
    const fs::path channels = JsonToWString(Member(options, "channels")).ToUtf8().c_str();
    if (folder.empty()) {
        std::cerr << USAGE;
        return 2;
    }
    if (fs::create_directories(folder)) fs::permissions(folder, fs::perms::owner_all);

    const fs::path accountFile = folder / "account.json";
    Account account(accountFile.string());
    LocalService service(account, channels.empty() ? folder / "Channels" : channels, folder / "Mods",
                         folder / "releases.json");
    const int port = ValueOr(Member(options, "port"), DEFAULT_PORT);
    const fs::path portFile = folder / "port";
    const Platform::Descriptor portLock = port == 0 ? Platform::LockFile(portFile) : Platform::Descriptor();
    const String address = port == 0 ? BindAnyPort(service, portFile, portLock) : service.Bind(port);
    ExplainSignIn(account, accountFile);
    std::cout << address << std::endl;
    return service.Run() ? 0 : 1;
} catch (const std::exception& error) {
    std::cerr << "Error: " << error.what() << "\n";
    return 1;
}
