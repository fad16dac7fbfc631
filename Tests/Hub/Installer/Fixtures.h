#pragma once

#include "Tests/Support/Folders.h"

#include <httplib.h>
#include <map>
#include <thread>

namespace BrelkEngine::Testing {

struct ZipMember {
    std::string name, content;

    /// With LINK, the content is the link's target.
    int mode = 0100644;
    static constexpr int LINK = 0120777;
};

/// The bytes of a zip archive, written by Python, which stores any name as it is given.
std::string MakeZip(const std::vector<ZipMember>& members);

/// Everything below a folder: "a/b" with the bytes of a file, "a/" with nothing for a folder. The list that updates
/// keep in an install folder is left out.
using Tree = std::map<std::string, std::string>;
Tree ReadTree(const String& folder);

/// A web server that answers every GET with the given function, for as long as it lives.
class ScriptedService {
public:
    explicit ScriptedService(httplib::Server::Handler answer);
    ~ScriptedService();

    String address;

private:
    httplib::Server server;
    std::thread thread;
};

/// Lays out Steam in `home` with the game in the second of two libraries, and gives the game's folder below `home`.
String MakeSteamLibrary(const TempFolder& home);

/// Changes an environment variable until the end of the scope.
class ScopedVariable {
public:
    ScopedVariable(const char* name, const String& value) : name(name), previous(getenv(name)) {
        setenv(name, value.c_str(), true);
    }
    ~ScopedVariable() { setenv(name, previous.c_str(), true); }

private:
    const char* name;
    String previous;
};

} // namespace BrelkEngine::Testing
