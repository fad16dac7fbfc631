#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

namespace BrelkEngine::Testing {

class TempFolder;

using Seeds = std::vector<std::string>;

/// One reader of outside data, driven as a program would drive it.
struct FuzzTarget {
    /// Reads the bytes and uses the result; false when they are refused. No input may make it throw, crash or hang.
    std::function<bool(const std::string& bytes)> read;

    /// Inputs to start from.
    std::function<Seeds()> makeSeeds;
};

/// By name.
std::map<std::string, FuzzTarget>& GetFuzzTargets();

/// Adds targets before main.
struct FuzzRegistration {
    FuzzRegistration(std::initializer_list<std::pair<const std::string, FuzzTarget>> targets) {
        GetFuzzTargets().insert(targets);
    }
};

/// Silences the engine, keeps it off the network and makes FuzzFolder() current. Call it before using a target.
void PrepareFuzzing();

/// For readers that need a file, and for the files that seeds refer to.
const TempFolder& FuzzFolder();

/// The contents of the small files with that extension below a folder.
Seeds FindSeeds(const std::string& folder, const std::string& extension);

/// Has `save` write a file of that name, and gives its contents.
std::string SavedBytes(const std::string& name, const std::function<bool(const std::string& path)>& save);

} // namespace BrelkEngine::Testing
