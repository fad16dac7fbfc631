#include "Tests/Engine/Loaders/Fixtures.h"

#include "Classes/Files/BufferStream.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/Texture.h"
#include "Tests/Images/Support/ImageFixtures.h"

namespace BrelkEngine::Testing {

using namespace std::string_literals;

std::shared_ptr<Model> LoadModelBytes(const std::string& bytes, const WString& path, int flags) {
    return LoadModel(nullptr, MakeStream(bytes, path), flags);
}

GLTFFile::GLTFFile() {
    Patch(R"({"asset": {"version": "2.0"}, "buffers": [{"byteLength": 0}], "scenes": [{"nodes": [0]}],
              "nodes": [{"mesh": 0}], "meshes": [{"name": "Sail", "primitives": [{"attributes": {"POSITION": 0}}]}]})");
    AddAccessor(Pack(Vec3(0, 0, 0), Vec3(1, 0, 0), Vec3(0, 2, 0)), 3, "VEC3");
}

int GLTFFile::AddView(const std::string& bytes) {
    json["bufferViews"].push_back({{"buffer", 0}, {"byteOffset", binary.size()}, {"byteLength", bytes.size()}});
    binary += bytes;
    return int(json["bufferViews"].size()) - 1;
}

int GLTFFile::AddAccessor(const std::string& bytes, int count, const char* type, int componentType) {
    const int view = AddView(bytes);
    json["accessors"].push_back(
        {{"bufferView", view}, {"count", count}, {"type", type}, {"componentType", componentType}});
    return int(json["accessors"].size()) - 1;
}

void GLTFFile::Animate(int node, const char* path, const std::string& twoValues) {
    const int input = AddAccessor(Pack(0.f, 1.f), 2, "SCALAR");
    const int output = AddAccessor(twoValues, 2, path == "rotation"s ? "VEC4" : "VEC3");
    Json& animation = json["animations"][0];
    animation["name"] = "Move";
    const size_t sampler = animation["samplers"].size();
    animation["samplers"].push_back({{"input", input}, {"output", output}});
    animation["channels"].push_back({{"sampler", sampler}, {"target", {{"node", node}, {"path", path}}}});
}

GLTFFile& GLTFFile::Patch(const char* text) {
    json.merge_patch(Json::parse(text));
    return *this;
}

std::string GLTFFile::ToGLB() const {
    const std::string text = json.dump();
    return "glTF" + Pack(2, int(28 + text.size() + binary.size()), int(text.size())) + "JSON" + text +
           Pack(int(binary.size())) + "BIN\0"s + binary;
}

GLTFFile MakeSigns(const std::vector<int>& widths) {
    GLTFFile file;
    file.json["nodes"] = Json::array({Json::object()});
    for (const int width : widths) {
        const auto png = CreateBufferStream(nullptr, "picture.png");
        EXPECT_TRUE(MakeNoise(width, 2, TEXTURE_RGBA)->Save(png));
        const auto bytes = png->GetBuffer()->Bytes();
        const size_t number = file.json["images"].size();
        file.json["images"].push_back({{"bufferView", file.AddView({bytes.begin(), bytes.end()})}});
        file.json["textures"].push_back({{"source", number}});
        file.json["materials"].push_back({{"pbrMetallicRoughness", {{"baseColorTexture", {{"index", number}}}}}});
        if (number > 0) file.json["meshes"].push_back(file.json["meshes"][0]);
        file.json["meshes"][number]["primitives"][0]["material"] = number;
        file.json["nodes"].push_back({{"name", std::to_string(number)}, {"mesh", number}});
        file.json["nodes"][0]["children"].push_back(number + 1);
    }
    return file;
}

int GetPictureWidth(const std::shared_ptr<Entity>& part) {
    const auto& material = part->As<Model>()->lods[0]->meshes.at(0)->material;
    const auto texture = material ? material->GetTexture() : nullptr;
    return texture ? texture->GetWidth() : 0;
}

GLTFFile MakeSkinnedFile() {
    GLTFFile file;
    file.Patch(R"({"nodes": [{"rotation": [0, 0.70710678, 0, 0.70710678], "children": [1, 2]},
                             {"mesh": 0, "skin": 0, "translation": [5, 5, 5]}, {"name": "Hip", "children": [3]},
                             {"name": "Knee", "translation": [0, 1, 0]}],
                   "skins": [{"joints": [2, 3]}]})");
    file.json["skins"][0]["inverseBindMatrices"] =
        file.AddAccessor(Pack(Mat4(), Mat4(Vec3(0, -1, 0), Quat())), 2, "MAT4");
    file.Primitive()["attributes"]["JOINTS_0"] = file.AddAccessor(Pack(0, 0, 1), 3, "VEC4", 5121);
    file.Primitive()["attributes"]["WEIGHTS_0"] = file.AddAccessor(Pack(255, 255, 255), 3, "VEC4", 5121);
    file.Animate(3, "rotation", Pack(Vec4(0, 0, 0, 1), Vec4(0, 0, 0.70710678f, 0.70710678f)));
    return file;
}

std::string MakeChunk(int id, const std::string& data, const std::vector<std::string>& children) {
    std::string bytes = Pack(id, int(children.size()), int(data.size())) + data;
    for (const std::string& child : children) bytes += child;
    return bytes;
}

std::string MakeLegacyModel(uint16_t lastIndex, int kneeId) {
    const auto property = [](const std::string& key, const std::string& value) {
        return MakeChunk(7, Pack(1) + key + "\r\n" + value + '\0');
    };
    const auto array = [](int component, int type, int elements, const std::string& values) {
        return MakeChunk(5, Pack(3, component, type, elements) + values);
    };
    const Mat4 raised(Vec3(0, 1, 0), Quat());
    const auto keys = MakeChunk(8, Pack(2, raised, Mat4(Vec3(0, 3, 0), Quat(), Vec3(7))) + "Walk\0"s);
    const auto surface = MakeChunk(10, "",
                                   {array(1, 8, 3, Pack(Vec3(0, 0, 0), Vec3(0, 2, 0), Vec3(1, 0, 0))),
                                    array(3, 8, 2, Pack(Vec2(0, 0), Vec2(0, 1), Vec2(1, 0))),
                                    array(3, 8, 2, Pack(Vec2(9), Vec2(9), Vec2(9))), array(7, 2, 4, Pack(0, 3, 0)),
                                    array(8, 2, 4, Pack(255, 255, 255)), property("material", "Skins\\wall.mat"),
                                    MakeChunk(6, Pack(3, 0, 4, uint16_t(0), uint16_t(1), lastIndex))});
    const auto knee = MakeChunk(4, Pack(raised, kneeId), {property("name", "Knee"), keys});
    const auto hip = MakeChunk(4, Pack(raised, 0), {property("name", "Hip"), keys, knee});
    Mat4 body(Vec3(4, 0, 0), Quat());
    body.i.w = 0.25f;
    return MakeChunk(1, Pack(2),
                     {MakeChunk(3, Pack(body),
                                {property("name", "Body"), surface, hip, MakeChunk(99, "?"),
                                 MakeChunk(2, Pack(raised), {property("name", "First")}),
                                 MakeChunk(2, Pack(raised), {property("name", "Second")})})});
}

std::string MakeLegacyTexture(int formatCode, int storedFormat, int side, int levels, int targetCode) {
    std::string bytes = "TEX\0"s + Pack(1, formatCode, targetCode, side, side, 1, 0, 1, 0, 1, 0, levels);
    for (int level = 0; level < levels; ++level, side /= 2) {
        const auto size = int(TextureMemorySize(side, side, 1, storedFormat));
        bytes += Pack(side, side, size);
        for (int face = 0; face < (targetCode == 4 ? 6 : 1); ++face) bytes.append(size, char(16 * level + face));
    }
    return bytes;
}

GMFFile MakeContainer() {
    static const std::string texture = MakeLegacyTexture(1, TEXTURE_RGBA8, 2, 1);
    static const std::string material = R"({"material": {"textures": [null, 0, -1, 7, 0,0,0,0,0,0,0,0,0,0,0,0, 0]}})";
    const auto view = [](const std::string& bytes) {
        return std::span(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size());
    };
    GMFFile file;
    file.textures = {{u"paint.tex", view(texture)}};
    file.materials = {{u"", view(material)}};
    GMFMesh& mesh = file.meshes.emplace_back();
    mesh.material = 1;
    mesh.vertices = {{.position = {0, 0, 0}}, {.position = {0, 2, 0}}, {.position = {1, 0, 0}, .texCoords = {1, 0}}};
    mesh.indices = {0, 1, 2};

    file.nodes.resize(2);
    GMFNode &wheel = file.nodes[0], &body = file.nodes[1];
    wheel.name = u"Wheel";
    wheel.kind = GMF_NODE_MODEL;
    wheel.parent = 2;
    wheel.lods = {{}, {1}};
    wheel.flags = GMF_POSITION | GMF_MATRIX;
    wheel.position = {9, 9, 9};
    wheel.matrix[14] = 3;
    body.name = u"Body";
    body.flags = GMF_ROTATION;
    body.rotation = {0, 90, 0};
    body.position = {9, 9, 9};
    return file;
}

std::string ToBytes(const GMFFile& file) {
    MemWriter out;
    file.Write(out);
    return {reinterpret_cast<const char*>(out.Data()), out.GetSize()};
}

} // namespace BrelkEngine::Testing
