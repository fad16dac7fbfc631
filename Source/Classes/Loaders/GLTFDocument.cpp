#include "Classes/Loaders/GLTFDocument.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/Base64.h"
#include "Classes/Files/BufferStream.h"
#include "Classes/Files/Companions.h"
#include "Classes/Files/FileSet.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Loaders/LoaderSupport.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine::Core {

namespace {

constexpr std::string_view GLB_SIGNATURE = "glTF";
constexpr uint32_t GLB_CHUNK_JSON = 0x4E4F534A, GLB_CHUNK_BINARY = 0x004E4942;
constexpr std::string_view DATA_URI = "data:";

constexpr uint64_t FREE_CLAIM = 512 << 20, CLAIM_PER_BYTE_READ = 64;
constexpr size_t MAX_REPEATED_NODES = 1 << 16;

struct GLBHeader {
    uint32_t signature, version, totalLength;
};
struct GLBChunkHeader {
    uint32_t length, type;
};

/// Whether that is the first character, in any encoding that LoadJson() takes.
bool StartsWithBrace(Stream& stream) {
    constexpr std::string_view SKIPPED(" \t\n\v\f\r\0\xEF\xBB\xBF\xFF\xFE", 12);
    const uint64_t start = stream.GetPosition();
    uint8_t first = ' ';
    while (SKIPPED.find(static_cast<char>(first)) != SKIPPED.npos && !stream.Eof()) first = stream.ReadByte();
    stream.Seek(start);
    return first == '{';
}

/// Leaves the reader at the contents of the binary chunk. Empty when the first chunk is no JSON text.
std::span<const uint8_t> ReadGLBText(MemReader& in) {
    if (in.GetSize() <= sizeof(GLBHeader) + sizeof(GLBChunkHeader)) return {};
    in.Skip(sizeof(GLBHeader));
    const auto chunk = in.Read<GLBChunkHeader>();
    if (chunk.type != GLB_CHUNK_JSON || chunk.length == 0 || chunk.length > in.GetRemaining()) return {};
    const auto text = in.Bytes(chunk.length);
    if (in.GetRemaining() >= sizeof(GLBChunkHeader) && in.Read<GLBChunkHeader>().type == GLB_CHUNK_BINARY) return text;
    Print("Error: Binary chunk ID missing from file.");
    return {};
}

Json ParseText(std::span<const uint8_t> text) {
    Json root = LoadJson(CreateBufferStream(CreateStaticBuffer(text.data(), text.size())));
    if (root.is_object()) return root;
    try {
        root = Json::parse(text.begin(), text.end()); // for the parser's own account of the error
    } catch (const Json::exception& error) {
        throw FormatError(error.what());
    }
    throw FormatError(root.is_object() ? "nested too deeply" : "the document is not an object");
}

/// Null unless the URI holds one of these media types in base64.
std::shared_ptr<Buffer> DecodeDataUri(std::string_view uri, std::initializer_list<const char*> types) {
    for (const char* type : types) {
        const std::string prefix = std::string(DATA_URI) + type + ";base64,";
        if (!uri.starts_with(prefix)) continue;
        const auto bytes = std::make_shared<std::string>(DecodeBase64(uri.substr(prefix.size())));
        return CreateStaticBuffer(bytes->data(), bytes->size(), bytes);
    }
    return nullptr;
}

int CountComponents(const std::string& type) {
    constexpr std::pair<std::string_view, int> TYPES[] = {
        {"SCALAR", 1}, {"VEC2", 2}, {"VEC3", 3}, {"VEC4", 4}, {"MAT4", 16}};
    for (const auto& [name, components] : TYPES)
        if (type == name) return components;
    return 0;
}

} // namespace

Mat4 MatrixFromGLTF(std::span<const float> m) {
    return {{m[0], -m[1], -m[2], 0}, {-m[4], m[5], m[6], 0}, {-m[8], m[9], m[10], 0}, {-m[12], m[13], m[14], 1}};
}

std::optional<GLTFDocument> GLTFDocument::Read(Stream& stream) {
    if (stream.GetRemaining() <= GLB_SIGNATURE.size()) return std::nullopt;
    const bool binary = HasSignature(stream, GLB_SIGNATURE);
    if (!binary && !StartsWithBrace(stream)) return std::nullopt;

    GLTFDocument document;
    document.path = stream.GetPath();
    document.file = ReadFast(stream);
    document.bytesRead = document.file->GetSize();
    MemReader in(document.file->Bytes());
    const auto text = binary ? ReadGLBText(in) : in.Bytes(in.GetSize());
    if (text.empty()) return std::nullopt;
    document.binaryChunk = in.Bytes(in.GetRemaining());

    const Json root = ParseText(text);
    const Json& about = Member(root, "asset");
    if (Member(about, "version") != "2.0") return std::nullopt;
    if (const Json& notice = Member(about, "copyright"); notice.is_string()) document.copyright = notice;
    document.ReadRecords(root);
    return document;
}

std::vector<GLTFPlacement> GLTFDocument::PlaceNodes() const {
    std::vector<GLTFPlacement> placements;
    const auto place = [&](const auto& self, int index, int parent, int depth) -> void {
        if (depth > MemReader::MAX_NESTING) throw FormatError("nodes form a cycle or are nested too deeply");
        if (placements.size() >= nodes.size() + MAX_REPEATED_NODES) throw FormatError("nodes are repeated too often");
        const GLTFNode& node = GLTFAt(nodes, index);
        const Mat4 local(node.position, node.rotation, node.scale);
        const int own = static_cast<int>(placements.size());
        placements.push_back({index, parent, depth, parent < 0 ? local : placements[parent].matrix * local});
        for (const int child : node.children) self(self, child, own, depth + 1);
    };
    if (defaultScene < std::ssize(scenes))
        for (const int root : scenes[defaultScene].nodes) place(place, root, -1, 0);
    return placements;
}

WString GLTFDocument::FindFileOf(const std::string& uri) const {
    const WString literal = PathBeside(path, uri);
    const bool isPlain = uri.find('%') == std::string::npos || IsUrl(path);
    return isPlain || CanReadFile(literal) ? literal : PathBeside(path, DecodeUri(uri));
}

std::span<const uint8_t> GLTFDocument::GetBufferBytes(int index) {
    const std::string& uri = GLTFAt(buffers, index).uri;
    if (uri.empty()) return binaryChunk;

    std::shared_ptr<Buffer>& bytes = openedBuffers[index];
    if (bytes) return bytes->Bytes();
    if (uri.starts_with(DATA_URI)) {
        bytes = DecodeDataUri(uri, {"application/octet-stream", "application/gltf-buffer"});
        if (!bytes) throw FormatError("unknown kind of data URI");
    } else if (const auto twin = std::ranges::find_if(
                   openedBuffers, [&](const auto& entry) { return entry.second && buffers[entry.first].uri == uri; });
               twin != openedBuffers.end()) {
        bytes = twin->second;
    } else {
        const WString file = FindFileOf(uri);
        if (IsNamedAsPart(file, path, "bin")) FileSet::FinishInterrupted(path, file);
        bufferFiles.Note(file);
        bytes = LoadBuffer(file, LOAD_QUIET);
        if (!bytes) throw FormatError("the buffer file \"" + uri + "\" cannot be opened");
        bytesRead += bytes->GetSize();
    }
    return bytes->Bytes();
}

std::span<const uint8_t> GLTFDocument::GetViewBytes(int bufferView) {
    const GLTFBufferView& view = GLTFAt(bufferViews, bufferView);
    MemReader in(GetBufferBytes(view.buffer));
    in.Seek(view.byteOffset);
    return in.Bytes(view.byteLength);
}

GLTFElements GLTFDocument::GetElements(int index) {
    const GLTFAccessor& accessor = GLTFAt(accessors, index);
    const int components = CountComponents(accessor.type);
    const size_t size = GetComponentSize(accessor.componentType) * components;
    if (size == 0 || accessor.bufferView < 0 || accessor.count == 0) return {};

    const GLTFBufferView& view = GLTFAt(bufferViews, accessor.bufferView);
    if (GLTFAt(buffers, view.buffer).isPlaceholder) return {};
    const size_t stride = view.byteStride == 0 ? size : view.byteStride;
    if (stride < size) throw FormatError("the elements of an accessor overlap");

    // Against the buffer and not the view, whose length some exporters get wrong.
    MemReader in(GetBufferBytes(view.buffer));
    in.Seek(view.byteOffset);
    in.Skip(accessor.byteOffset);
    const auto bytes = in.Bytes((accessor.count - 1) * stride + size);
    return {bytes.data(), accessor.count, stride, components, accessor.componentType};
}

std::vector<Mat4> GLTFDocument::ReadInverseBindMatrices(const GLTFSkin& skin) {
    std::vector<Mat4> matrices(skin.joints.size());
    if (skin.inverseBindMatrices < 0) return matrices;

    const GLTFAccessor& accessor = GLTFAt(accessors, skin.inverseBindMatrices);
    if (accessor.type != "MAT4") {
        Print("Error: Skin inverse bind matrices must be stored as a Mat4 value.");
    } else if (accessor.count != matrices.size()) {
        Print("Error: Skin inverse bind matrices does not match skin joint count.");
    } else if (accessor.componentType != GLTF_FLOAT) {
        Print("Error: Skin inverse bind matrices using wrong component type (" + String(int(accessor.componentType)) +
              ").");
    } else {
        const GLTFElements elements = GetElements(skin.inverseBindMatrices);
        std::array<float, 16> values;
        for (size_t i = 0; i < elements.count; ++i) {
            std::memcpy(values.data(), elements.data + i * elements.stride, sizeof values);
            matrices[i] = MatrixFromGLTF(values);
        }
    }
    return matrices;
}

WString GLTFDocument::GetImagePath(const GLTFImage& image) const {
    return image.uri.empty() || image.uri.starts_with(DATA_URI) ? WString() : FindFileOf(image.uri);
}

std::shared_ptr<Stream> GLTFDocument::OpenEmbeddedImage(const GLTFImage& image) {
    auto bytes = DecodeDataUri(image.uri, {"image/jpeg", "image/png", "image/vnd-ms.dds"});
    if (image.uri.empty() && image.bufferView >= 0) {
        const auto view = GetViewBytes(image.bufferView);
        Claim(view.size());
        bytes = CreateStaticBuffer(view.data(), view.size());
    }
    return bytes ? CreateBufferStream(bytes) : nullptr;
}

void GLTFDocument::Claim(uint64_t bytes) {
    bytesClaimed += bytes;
    if (bytesClaimed > FREE_CLAIM + bytesRead * CLAIM_PER_BYTE_READ)
        throw FormatError("the contents need far more memory than the file's size explains");
}

} // namespace BrelkEngine::Core
