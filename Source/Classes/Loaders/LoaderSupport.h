#pragma once

#include "Classes/Core/String.h"

#include <functional>
#include <string_view>

// What the loaders share in reading files. Any thread.

namespace BrelkEngine {
class Stream;
}

namespace BrelkEngine::Core {

/// Whether these bytes come next. The stream stays where it is.
bool HasSignature(Stream& stream, std::string_view signature);

/// The path of a file that the file at `owner` names relative to its own folder; or, when `owner` is a link and has no
/// such file beside it, relative to the folder of the linked file.
WString PathBeside(const WString& owner, const WString& name);

/// The result of `read`; when that throws FormatError, false and an error line that names the stream's file.
bool ReadOrReport(const Stream& stream, int flags, const std::function<bool()>& read);

} // namespace BrelkEngine::Core
