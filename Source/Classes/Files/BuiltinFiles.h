#pragma once

#include "Classes/Core/String.h"

#include <functional>
#include <memory>

namespace BrelkEngine {

class Buffer;
class Stream;

/// A stream over a registered or compiled-in file, or null. ReadFile() calls this last.
std::shared_ptr<Stream> OpenBuiltinFile(const WString& path);

/// Makes the buffer, which its streams share, readable under the absolute form of `path`, ahead of compiled-in files.
void RegisterBuiltinFile(const WString& path, std::shared_ptr<Buffer> buffer);

/// Adds a compiled-in file that is computed on every open. `path` is relative. May be called before main().
void AddGeneratedFile(const WString& path, std::function<std::shared_ptr<Buffer>()> generate);

} // namespace BrelkEngine
