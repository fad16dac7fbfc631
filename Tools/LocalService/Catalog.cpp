#include "Catalog.h"

#include "Classes/Files/FileSystem.h"

#include <algorithm>
#include <nlohmann/json.hpp>

namespace BrelkEngine::Service {

namespace fs = std::filesystem;

namespace {

std::vector<fs::path> ListFolders(const fs::path& parent) {
    std::vector<fs::path> folders;
    std::error_code missing;
    for (const auto& entry : fs::directory_iterator(parent, missing))
        if (entry.is_directory() && !entry.is_symlink()) folders.push_back(entry.path());
    std::ranges::sort(folders);
    return folders;
}

} // namespace

fs::path FindInside(const fs::path& folder, const std::string& name) {
    if (name.empty() || name.find('\0') != std::string::npos) return {};
    std::error_code error;
    const fs::path path = fs::canonical(folder, error) / name;

    // A path that is its own canonical form has no link, "." or ".." in it.
    const bool plain = !error && fs::path(name).is_relative() && fs::canonical(path, error) == path;
    return plain ? path : fs::path();
}

Json ListChannels(const fs::path& channels, Json& memory) {
    Json list = Json::array(), offered = Json::object();
    for (const fs::path& channel : ListFolders(channels)) {
        const std::string name = channel.filename().string();
        const Json files = ListFiles(channel), &before = Member(memory, name);
        int64_t time = 0;
        for (const Json& file : files) time = std::max(time, file["time"].get<int64_t>());

        // Files may come with old times, or go.
        if (const Json& last = Member(before, "time"); last.is_number())
            time = std::max(time, last.get<int64_t>() + (files != Member(before, "files")));
        list.push_back({{"name", name}, {"time", time}});
        offered[name] = {{"time", time}, {"files", files}};
    }
    memory = offered;
    return list;
}

Json ListFiles(const fs::path& channel) {
    Json list = Json::array();
    for (const auto& entry : fs::recursive_directory_iterator(channel)) {
        if (!entry.is_regular_file() || entry.is_symlink()) continue;
        list.push_back({{"type", FILE_FILE},
                        {"name", entry.path().lexically_relative(channel).string()},
                        {"time", FileTime(entry.path().string(), false)},
                        {"size", entry.file_size()}});
    }
    std::ranges::sort(list.get_ref<Json::array_t&>(), {}, [](const Json& file) { return file["name"]; });
    return list;
}

Json ListMods(const fs::path& mods, const String& address, bool byRating) {
    Json::array_t list;
    for (const fs::path& folder : ListFolders(mods)) {
        const String id = folder.filename().string();
        const fs::path archive = FindInside(folder, "mod.zip");
        if (String(id.ToInt()) != id || archive.empty()) continue;

        const Json info = LoadJson(FindInside(folder, "info.json").string());
        Json mod = {{"id", id.ToInt()},
                    {"title", String(JsonToWString(Member(info, "title")))},
                    {"description", String(JsonToWString(Member(info, "description")))},
                    {"rating", ValueOr(Member(info, "rating"), 0.0f)},
                    {"updated", FileTime(archive.string(), false)}};
        mod["files"][0]["url"] = address + id + "/mod.zip";
        if (!FindInside(folder, "picture.jpg").empty()) mod["primaryScreenshot"]["url"] = address + id + "/picture.jpg";
        list.push_back(std::move(mod));
    }
    const char* key = byRating ? "rating" : "updated";
    std::ranges::stable_sort(list, [&](const Json& a, const Json& b) { return b[key] < a[key]; });
    return list;
}

} // namespace BrelkEngine::Service
