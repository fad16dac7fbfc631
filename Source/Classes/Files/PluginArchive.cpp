#include "Classes/Core/Report.h"
#include "Classes/Files/Archive.h"
#include "Classes/Files/Buffer.h"
#include "Classes/Files/DiskPath.h"
#include "Classes/Files/Plugin.h"

#include <cstdlib>

namespace BrelkEngine {

namespace {

class PluginArchive : public Archive {
public:
    PluginArchive(std::shared_ptr<Plugin> owner, void* handle)
        : plugin(std::move(owner)), functions(plugin->GetEntryPoints()), handle(handle) {}

    ~PluginArchive() override {
        const PluginCall call(*plugin);
        functions.closePackage(handle);
    }

    std::vector<Entry> List() override {
        const PluginCall call(*plugin);
        std::vector<Entry> entries;
        uint64_t size = 0;
        while (const char* path = functions.getPackageEntry(handle, entries.size(), &size))
            entries.push_back({path, size});
        return entries;
    }

    std::shared_ptr<Buffer> Read(size_t entry, const String&) override {
        const PluginCall call(*plugin);
        uint64_t size = 0;
        if (!functions.getPackageEntry(handle, entry, &size) || size > Buffer::MAX_SIZE) return nullptr;

        // The stated size may be far from true. These pages cost nothing until the plug-in writes to them.
        const std::unique_ptr<void, decltype(&std::free)> pages(std::calloc(size + 1, 1), std::free);
        if (!pages || !functions.readPackageEntry(handle, entry, pages.get(), size)) return nullptr;
        return CreateBuffer(pages.get(), size);
    }

    bool Write(const WString& path, const Buffer& contents, bool compress, const String&) override {
        if (!functions.writePackageEntry) {
            Print("Error: This plugin does not support writing files to packages");
            return false;
        }
        const PluginCall call(*plugin);
        return functions.writePackageEntry(handle, String(path).c_str(), contents.Data(), contents.GetSize(), compress);
    }

private:
    std::shared_ptr<Plugin> plugin;
    const Plugin::EntryPoints& functions;
    void* handle;
};

} // namespace

std::unique_ptr<Archive> OpenPluginArchive(const WString& path) {
    const auto file = FindDiskFile(path);
    if (!file) return nullptr;
    for (const auto& plugin : GetPlugins()) {
        const Plugin::EntryPoints& has = plugin->GetEntryPoints();
        if (!has.openPackage || !has.closePackage || !has.getPackageEntry || !has.readPackageEntry) continue;
        const PluginCall call(*plugin);
        if (void* handle = has.openPackage(file->c_str())) return std::make_unique<PluginArchive>(plugin, handle);
    }
    return nullptr;
}

} // namespace BrelkEngine
