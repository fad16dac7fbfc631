// Toy formats, each recognised by its first bytes:
//   "GREY" and one byte for each pixel of a single row; "VER?" answers with a record of an unknown version, "MAG?" with
//   one that does not begin as a record does.
//   "TRI" is a model of one triangle, "MTL" a material.
//   A file named *.lines is a package whose entries are its lines, each containing its own name. A line that ends with
//   "=" and a number claims to be so many bytes long.

#include "PluginSDK/GMFFile.h"
#include "PluginSDK/PluginInterface.h"

#include <fstream>
#include <string_view>

using namespace BrelkEngine;

namespace {

constexpr int32_t FORMAT_GREY = 9, FORMAT_SIGNED_GREY = 10;

using Lines = std::vector<std::string>;

bool StartsWith(const void* data, uint64_t size, std::string_view magic) {
    return std::string_view(static_cast<const char*>(data), size).starts_with(magic);
}

MemWriter& Output(void* context) {
    return *static_cast<MemWriter*>(context);
}

const void* Answer(void* context, uint64_t* size) {
    *size = Output(context).GetSize();
    return Output(context).Data();
}

} // namespace

namespace PluginExports {

const char* GetPluginInfo() {
    return R"({"title": "Sample", "description": "Toy formats", "saveModelExtensions": "tri",
               "saveTextureExtensions": [{"extension": "gray, GREY", "mipmaps": false, "formats": [9]}]})";
}

void* CreateContext() {
    return new MemWriter;
}

void FreeContext(void* context) {
    delete &Output(context);
}

const void* LoadTexture(void* context, const void* data, uint64_t size, const char*, uint64_t* resultSize) {
    PluginTextureHeader header;
    if (StartsWith(data, size, "VER?"))
        ++header.version;
    else if (StartsWith(data, size, "MAG?"))
        ++header.magic[0];
    else if (!StartsWith(data, size, "GREY"))
        return nullptr;
    header.width = static_cast<int32_t>(size - 4);
    header.height = 1;
    header.format = FORMAT_GREY;
    Output(context).Write(header);
    Output(context).Write(header.width);
    Output(context).Write(static_cast<const char*>(data) + 4);
    return Answer(context, resultSize);
}

const void* SaveTexture(void* context, const char*, const PluginTextureSource* source, uint64_t* resultSize, int32_t) {
    Output(context).Write("GREY", 4);
    for (int i = 0; i < source->layers * source->mipmaps; ++i)
        Output(context).Write(source->images[i], source->sizes[i]);
    return Answer(context, resultSize);
}

int32_t CanConvertPixmap(int32_t, int32_t, int32_t sourceFormat, int32_t targetFormat) {
    return sourceFormat == FORMAT_GREY && targetFormat == FORMAT_SIGNED_GREY;
}

int32_t ConvertPixmap(void*, int32_t, int32_t, int32_t, const void* source, uint64_t sourceSize, int32_t, void* target,
                      uint64_t targetSize) {
    if (sourceSize != targetSize) return false;
    for (uint64_t i = 0; i < sourceSize; ++i)
        static_cast<uint8_t*>(target)[i] = static_cast<const uint8_t*>(source)[i] / 2;
    return true;
}

const void* LoadMaterial(void* context, const void* data, uint64_t size, const char*, uint64_t* resultSize) {
    if (!StartsWith(data, size, "MTL")) return nullptr;
    Output(context).Array(std::string_view(R"({"material": {}})"));
    return Answer(context, resultSize);
}

const void* LoadModel(void* context, const void* data, uint64_t size, const char*, uint64_t* resultSize) {
    if (!StartsWith(data, size, "TRI")) return nullptr;
    GMFFile file;
    GMFMesh& mesh = file.meshes.emplace_back();
    mesh.vertices = {{.position = {0, 0, 0}}, {.position = {0, 1, 0}}, {.position = {1, 0, 0}}};
    mesh.indices = {0, 1, 2};
    GMFNode& node = file.nodes.emplace_back();
    node.kind = GMF_NODE_MODEL;
    node.lods = {{1}};
    file.Write(Output(context));
    return Answer(context, resultSize);
}

const void* SaveModel(void* context, const char* json, uint64_t jsonSize, const void* binary, uint64_t binarySize,
                      const char*, uint64_t* resultSize, int32_t) {
    Output(context).Write(json, jsonSize);
    Output(context).Write(binary, binarySize);
    return Answer(context, resultSize);
}

void* OpenPackage(const char* path) {
    if (!std::string_view(path).ends_with(".lines")) return nullptr;
    auto* lines = new Lines;
    std::ifstream file(path);
    for (std::string line; std::getline(file, line);) lines->push_back(line);
    return lines;
}

void ClosePackage(void* package) {
    delete static_cast<Lines*>(package);
}

const char* GetPackageEntry(void* package, uint64_t index, uint64_t* size) {
    const Lines& lines = *static_cast<Lines*>(package);
    if (index >= lines.size()) return nullptr;
    const size_t claim = lines[index].find('=');
    *size = claim == std::string::npos ? lines[index].size() : std::stoull(lines[index].substr(claim + 1));
    return lines[index].c_str();
}

int32_t ReadPackageEntry(void* package, uint64_t index, void* data, uint64_t size) {
    return (*static_cast<Lines*>(package))[index].copy(static_cast<char*>(data), size) == size;
}

} // namespace PluginExports
