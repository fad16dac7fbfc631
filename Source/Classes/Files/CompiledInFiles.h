#pragma once

#include <span>
#include <string_view>

namespace BrelkEngine {

struct CompiledInFile {
    const char* path;
    std::string_view bytes;
};

/// Defined in a source that CMake/BuiltInFiles.cmake generates.
std::span<const CompiledInFile> GetCompiledInFiles();

} // namespace BrelkEngine
