#pragma once

#include <memory>
#include <string>

namespace BrelkEngine::Platform {

/// A library loaded at run time, and unloaded on destruction.
class SharedLibrary {
public:
    static constexpr const char* EXTENSION = "so";

    /// Null when the file is missing, damaged or needs a symbol that nothing provides.
    static std::unique_ptr<SharedLibrary> Open(const std::string& path);

    SharedLibrary(const SharedLibrary&) = delete;
    SharedLibrary& operator=(const SharedLibrary&) = delete;
    ~SharedLibrary();

    /// Sets `function` to the export of that name, or to null.
    template <typename Function>
    void Bind(Function*& function, const char* name) const {
        function = reinterpret_cast<Function*>(Find(name));
    }

private:
    explicit SharedLibrary(void* handle) : handle(handle) {}
    void* Find(const char* name) const;

    void* handle;
};

} // namespace BrelkEngine::Platform
