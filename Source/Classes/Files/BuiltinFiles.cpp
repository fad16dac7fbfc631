#include "Classes/Files/BuiltinFiles.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/BufferStream.h"
#include "Classes/Files/CompiledInFiles.h"
#include "Classes/Files/Path.h"

#include <map>
#include <mutex>

namespace BrelkEngine {

namespace {

using Generator = std::function<std::shared_ptr<Buffer>()>;

struct BuiltinRegistry {
    static BuiltinRegistry& Get() {
        static auto& registry = *new BuiltinRegistry;
        return registry;
    }

    BuiltinRegistry() {
        for (const CompiledInFile& file : GetCompiledInFiles())
            compiledIn[file.path] = [&file] { return CreateBuffer(file.bytes.data(), file.bytes.size()); };
    }

    std::mutex mutex;
    std::map<WString, std::shared_ptr<Buffer>> registered;
    std::map<WString, Generator> compiledIn; // by path relative to the current folder, whichever that is
};

Generator FindBuiltinFile(const WString& path) {
    const WString relative = RelativePath(path);
    BuiltinRegistry& registry = BuiltinRegistry::Get();
    const std::scoped_lock lock(registry.mutex);
    for (const auto& [name, buffer] : registry.registered)
        if (path.ends_with(name) && path == AbsolutePath(name)) return [shared = buffer] { return shared; };
    const auto found = registry.compiledIn.find(relative);
    return found == registry.compiledIn.end() ? nullptr : found->second;
}

} // namespace

std::shared_ptr<Stream> OpenBuiltinFile(const WString& path) {
    const Generator contents = FindBuiltinFile(path);
    return contents ? CreateBufferStream(contents()) : nullptr;
}

void RegisterBuiltinFile(const WString& path, std::shared_ptr<Buffer> buffer) {
    if (!buffer) RuntimeError("Buffer cannot be NULL");
    BuiltinRegistry& registry = BuiltinRegistry::Get();
    const std::scoped_lock lock(registry.mutex);
    registry.registered[path] = std::move(buffer);
}

void AddGeneratedFile(const WString& path, Generator generate) {
    BuiltinRegistry& registry = BuiltinRegistry::Get();
    const std::scoped_lock lock(registry.mutex);
    registry.compiledIn[path] = std::move(generate);
}

} // namespace BrelkEngine
