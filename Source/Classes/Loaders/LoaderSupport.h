#pragma once

#include "Classes/Core/String.h"
#include "Classes/Math/Vector.h"

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>

// What the loaders share in reading files. Any thread.

namespace BrelkEngine {
class Buffer;
class ModelBase;
class Stream;
} // namespace BrelkEngine

namespace BrelkEngine::Core {

/// The rest of a stream. For large files: unlike Stream::ReadRemaining(), it does not clear the memory first.
std::shared_ptr<Buffer> ReadFast(Stream& stream);

/// Whether these bytes come next. The stream stays where it is.
bool HasSignature(Stream& stream, std::string_view signature);

/// The path of a file that the file at `owner` names relative to its own folder; or, when `owner` is a link and has no
/// such file beside it, relative to the folder of the linked file.
WString PathBeside(const WString& owner, const WString& name);

/// The reverse: how the file at `owner` names the one at `path`.
WString NameBeside(const WString& owner, const WString& path);

// Names of files in the URIs of glTF. Letters beyond ASCII stay as they are.

std::string EncodeUri(std::string_view name);
std::string DecodeUri(std::string_view uri);

/// Infinities and what is no number become 0, and set `found`.
inline Vec3 MakeFinite(Vec3 v, bool& found) {
    for (int i = 0; i < 3; ++i) {
        if (std::isfinite(v[i])) continue;
        v[i] = 0;
        found = true;
    }
    return v;
}

/// What a file has and its loader leaves out, as nouns such as "morph targets". Each has the line that says so; those
/// with an empty one share a line.
using Omissions = std::map<std::string, std::string>;
inline constexpr const char* INFINITE_POSITIONS = "infinite positions";

/// Records them in the model, and prints their lines.
void ReportOmissions(const Omissions& omissions, ModelBase& model, int flags);

/// The result of `read`; when that throws FormatError, false and an error line that names the stream's file.
bool ReadOrReport(const Stream& stream, int flags, const std::function<bool()>& read);

} // namespace BrelkEngine::Core
