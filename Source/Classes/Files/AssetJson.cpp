#include "Classes/Files/AssetJson.h"

#include "Classes/Core/Encoding.h"
#include "Classes/Files/AssetLoading.h"
#include "Classes/Files/Buffer.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Stream.h"

#include <algorithm>
#include <nlohmann/json.hpp>

namespace BrelkEngine {
namespace {

/// As "line 3: syntax error while parsing value".
String DescribeError(std::string_view text) {
    try {
        [[maybe_unused]] const Json document = Json::parse(text);
        return "nested too deeply";
    } catch (const Json::parse_error& error) {
        const std::string_view parsed = text.substr(0, error.byte);
        const String message = error.what(); // names the place itself, up to the first colon
        return "line " + String(std::ranges::count(parsed, '\n') + 1) + message.Mid(message.Find(": "));
    } catch (const Json::exception& error) {
        return error.what();
    }
}

} // namespace

Json LoadAssetJson(const std::shared_ptr<Stream>& stream, int flags) {
    const uint64_t start = stream ? stream->GetPosition() : 0;
    Json document = LoadJson(stream);
    if (!stream || !document.is_null() || flags & LOAD_QUIET) return document;

    stream->Seek(start);
    const auto buffer = stream->ReadRemaining();
    std::string storage;
    const std::string_view text = Core::DecodeText(buffer->Bytes(), storage);
    Print("Error: Cannot read " + ShownPath(stream->GetPath()) + ", " + DescribeError(text.substr(0, text.find('\0'))));
    return document;
}

} // namespace BrelkEngine
