// From JSON to records. An optional member of the wrong type counts as absent; a required one fails the read.

#include "Classes/Loaders/GLTFDocument.h"

#include "Classes/Core/Report.h"
#include "Classes/Loaders/GLTFSampler.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine::Core {

namespace {

constexpr const char* QUANTIZATION = "KHR_mesh_quantization";

constexpr std::string_view SUPPORTED_EXTENSIONS[] = {
    "KHR_texture_transform", "MSFT_texture_dds",        "KHR_materials_pbrSpecularGlossiness", "KHR_materials_unlit",
    "BRELK_primitive_quads", "BRELK_mesh_displacement", "BRELK_material_displacement",         QUANTIZATION};

/// What these offer is also in the file in a plain form, unless the file requires them; or it cannot be seen.
constexpr std::string_view OPTIONAL_EXTENSIONS[] = {"KHR_draco_mesh_compression",
                                                    "EXT_meshopt_compression",
                                                    "KHR_texture_basisu",
                                                    "EXT_texture_webp",
                                                    "EXT_texture_avif",
                                                    "KHR_xmp",
                                                    "KHR_xmp_json_ld",
                                                    "MSFT_packing_normalRoughnessMetallic",
                                                    "MSFT_packing_occlusionRoughnessMetallic"};

/// A list of that length is made for them.
constexpr int MAX_TEXTURE_NUMBERS = 1 << 16;

constexpr Vec3 LUMINANCE(0.2126f, 0.7152f, 0.0722f);

[[noreturn]] void WrongType(std::string_view key, const char* expected) {
    throw FormatError("\"" + std::string(key) + "\" must be " + expected);
}

int Index(const Json& object, std::string_view key, int fallback = -1) {
    const Json& value = Member(object, key);
    return value.is_number_unsigned() ? ValueOr(value, 0) : fallback;
}

uint64_t Offset(const Json& object, std::string_view key) {
    const Json& value = Member(object, key);
    return value.is_number_unsigned() ? value.get<uint64_t>() : 0;
}

std::string Text(const Json& object, std::string_view key, const std::string& fallback = {}) {
    const Json& value = Member(object, key);
    return value.is_string() ? value.get<std::string>() : fallback;
}

int RequiredInt(const Json& object, std::string_view key) {
    if (!Member(object, key).is_number()) WrongType(key, "a number");
    return ValueOr(Member(object, key), 0);
}

std::string RequiredText(const Json& object, std::string_view key) {
    if (!Member(object, key).is_string()) WrongType(key, "a string");
    return Text(object, key);
}

/// The elements of an array; none for anything else.
std::span<const Json> List(const Json& object, std::string_view key) {
    const Json& value = Member(object, key);
    return value.is_array() ? std::span<const Json>(value.get_ref<const Json::array_t&>()) : std::span<const Json>();
}

std::vector<int> Indices(const Json& object, std::string_view key) {
    std::vector<int> indices;
    for (const Json& element : List(object, key)) {
        if (!element.is_number()) WrongType(key, "a list of numbers");
        indices.push_back(ValueOr(element, 0));
    }
    return indices;
}

/// Empty when the member is no array.
std::vector<float> RequiredFloats(const Json& object, std::string_view key, size_t count) {
    const Json& value = Member(object, key);
    auto numbers = JsonToFloats(value);
    if (value.is_array() && numbers.size() < count) WrongType(key, "a complete list of numbers");
    return numbers;
}

template <int N>
Vector<float, N> ToVector(const std::vector<float>& numbers, Vector<float, N> fallback) {
    if (numbers.size() >= N)
        for (int i = 0; i < N; ++i) fallback[i] = numbers[i];
    return fallback;
}

template <int N>
Vector<float, N> VectorOr(const Json& object, std::string_view key, const Vector<float, N>& fallback) {
    return ToVector(JsonToFloats(Member(object, key)), fallback);
}

const Json& Extension(const Json& object, std::string_view name) {
    return Member(Member(object, "extensions"), name);
}

std::shared_ptr<Json> Extras(const Json& object) {
    const Json& extras = Member(object, "extras");
    return extras.is_null() ? nullptr : std::make_shared<Json>(extras);
}

/// A null element reads as an empty object, so that the indices of the others hold.
auto ReadList(const Json& root, std::string_view key, const std::string& label, auto read) {
    std::vector<decltype(read(root))> records;
    for (const Json& element : List(root, key)) {
        if (!element.is_object()) Print("Error: " + label + " must be object.");
        if (!element.is_object() && !element.is_null()) WrongType(key, "a list of objects");
        records.push_back(read(element));
    }
    return records;
}

GLTFBuffer ReadBuffer(const Json& source) {
    RequiredInt(source, "byteLength");
    return {Text(source, "uri"), ValueOr(Member(Extension(source, "EXT_meshopt_compression"), "fallback"), false)};
}

GLTFBufferView ReadBufferView(const Json& source) {
    return {RequiredInt(source, "buffer"), Offset(source, "byteOffset"), uint64_t(RequiredInt(source, "byteLength")),
            uint32_t(Index(source, "byteStride", 0))};
}

GLTFAccessor ReadAccessor(const Json& source, bool hasQuantization, Omissions& omissions) {
    if (Member(source, "sparse").is_object()) omissions.try_emplace("sparse accessors");
    return {ValueOr(Member(source, "bufferView"), -1),
            Offset(source, "byteOffset"),
            GLTFComponentType(RequiredInt(source, "componentType")),
            uint32_t(RequiredInt(source, "count")),
            RequiredText(source, "type"),
            hasQuantization && !ValueOr(Member(source, "normalized"), false)};
}

GLTFImage ReadImage(const Json& source) {
    return {Text(source, "uri"), Text(source, "mimeType"), Index(source, "bufferView")};
}

GLTFTexture ReadTexture(const Json& source, std::span<const Json> samplers) {
    GLTFTexture texture{Text(source, "name"), Index(source, "source"), Extras(source), {}};
    if (const Json& settings = Member(Member(source, "extras"), "brelk"); settings.is_object()) {
        for (const Json& number : List(settings, "numbers"))
            if (const int value = ValueOr(number, -1); value >= 0 && value < MAX_TEXTURE_NUMBERS)
                texture.numbers.push_back(value);
        texture.extras->erase("brelk");
        if (texture.extras->empty()) texture.extras = nullptr;
    }
    for (const char* name : {"MSFT_texture_dds", "KHR_texture_basisu"})
        texture.source = Index(Extension(source, name), "source", texture.source);

    const auto sampler = static_cast<size_t>(Index(source, "sampler"));
    if (sampler >= samplers.size()) return texture;
    texture.isUnfiltered = Index(samplers[sampler], "magFilter") == GLTF_NEAREST;
    for (const auto& [axis, flag] : GLTF_WRAPPED_AXES) {
        const int wrapping = Index(samplers[sampler], axis, GLTF_REPEAT);
        if (wrapping == GLTF_CLAMP_TO_EDGE) texture.clamp |= flag;
        texture.isMirrored |= wrapping == GLTF_MIRRORED_REPEAT;
    }
    return texture;
}

/// Leaves `info` as it is when there is no such texture.
void ReadTextureInfo(const Json& owner, std::string_view key, GLTFTextureInfo& info, Omissions& omissions) {
    const Json& source = Member(owner, key);
    if (Index(source, "index") < 0) return;
    const Json& transform = Extension(source, "KHR_texture_transform");
    info = {Index(source, "index"), VectorOr(transform, "scale", Vec2(1)), VectorOr(transform, "offset", Vec2())};
    if (ValueOr(Member(transform, "rotation"), 0.0f) != 0)
        omissions["texture rotation"] = "Rotation in KHR_texture_transform glTF extension is not supported";
    if (Index(transform, "texCoord", Index(source, "texCoord", 0)) > 0)
        omissions.try_emplace("textures on a second set of coordinates");
}

void ReadSpecularGlossiness(const Json& source, GLTFMaterial& material, Omissions& omissions) {
    material.specularGlossiness = true;
    material.color = VectorOr(source, "diffuseFactor", Vec4(1));
    material.specular = VectorOr(source, "specularFactor", Vec3(1));
    material.glossiness = ValueOr(Member(source, "glossinessFactor"), 1.0f);
    ReadTextureInfo(source, "diffuseTexture", material.baseColorTexture, omissions);
    ReadTextureInfo(source, "specularGlossinessTexture", material.metallicRoughnessTexture, omissions);
}

void ReadMetallicRoughness(const Json& owner, GLTFMaterial& material, Omissions& omissions) {
    const Json& source = Member(owner, "pbrMetallicRoughness");
    ReadTextureInfo(source, "baseColorTexture", material.baseColorTexture, omissions);
    ReadTextureInfo(source, "metallicRoughnessTexture", material.metallicRoughnessTexture, omissions);
    material.metalness = ValueOr(Member(source, "metallicFactor"), 1.0f);
    material.roughness = ValueOr(Member(source, "roughnessFactor"), 1.0f);

    Vec4& color = material.color;
    color = ToVector(RequiredFloats(source, "baseColorFactor", 4), Vec4(1));
    const Json& transmission = Extension(owner, "KHR_materials_transmission");
    if (transmission.is_object()) material.alphaMode = "TRANSMISSION";
    if (const Json& factor = Member(transmission, "transmissionFactor"); factor.is_number()) {
        const float alpha = 1 - LUMINANCE.Dot(color.xyz()) * factor.get<float>();
        color = Vec4(Max(color.xyz() - alpha, Vec3()), alpha);
    }
}

/// glTF's factors go from 0 to 1, so the engine notes other values itself. They hold unless another program has changed
/// the factor since.
void DropOutdated(Json& settings, const char* key, std::initializer_list<float> factor) {
    constexpr float TOLERANCE = 1e-6f;
    const Json& value = Member(settings, key);
    const auto own = value.is_number() ? std::vector{value.get<float>()} : JsonToFloats(value);
    const auto isLimited = [](float a, float b) { return std::abs(Clamp(a, 0.0f, 1.0f) - b) < TOLERANCE; };
    if (!std::ranges::equal(own, factor, isLimited)) settings.erase(key);
}

void DropOutdated(Json& settings, const GLTFMaterial& material) {
    const Vec4& c = material.color;
    const Vec3 &e = material.emission, &s = material.specular;
    DropOutdated(settings, "color", {c.x, c.y, c.z, c.w});
    DropOutdated(settings, "emission", {e.x, e.y, e.z});
    if (material.specularGlossiness) {
        DropOutdated(settings, "specularColor", {s.x, s.y, s.z});
        DropOutdated(settings, "roughness", {1 - material.glossiness});
    } else {
        DropOutdated(settings, "metallic", {material.metalness});
        DropOutdated(settings, "roughness", {material.roughness});
    }
}

void ReadEngineSettings(const Json& source, GLTFMaterial& material, Omissions& omissions) {
    if (const Json& extras = Member(source, "extras"); extras.is_object()) {
        if (const Json& settings = Member(extras, "brelk"); settings.is_object()) {
            material.shaderFamily = Text(settings, "shaderFamily");
            material.settings = std::make_shared<Json>(settings);
            DropOutdated(*material.settings, material);
        }
        material.extras = Extras(source);
        material.extras->erase("brelk");
    }

    const Json& extension = Extension(source, "BRELK_material_displacement");
    ReadTextureInfo(extension, "displacementTexture", material.displacementTexture, omissions);
    if (material.displacementTexture.index < 0) return;
    const Json& texture = Member(extension, "displacementTexture");
    material.displacement = {ValueOr(Member(texture, "strength"), material.displacement.x),
                             ValueOr(Member(texture, "offset"), material.displacement.y)};
}

/// Settings whose plain value is 1 and that the shaders have no place for.
void NoteStrengths(const Json& source, Omissions& omissions) {
    constexpr const char* SETTINGS[][3] = {{"normalTexture", "scale", "the strength of normal maps"},
                                           {"occlusionTexture", "strength", "the strength of occlusion maps"}};
    for (const auto& [texture, key, what] : SETTINGS)
        if (ValueOr(Member(Member(source, texture), key), 1.0f) != 1) omissions.try_emplace(what);
}

GLTFMaterial ReadMaterial(const Json& source, Omissions& omissions) {
    GLTFMaterial material;
    material.name = Text(source, "name");
    material.alphaMode = Text(source, "alphaMode", material.alphaMode);
    material.doubleSided = ValueOr(Member(source, "doubleSided"), false);
    material.unlit = Extension(source, "KHR_materials_unlit").is_object();
    if (const Json& extension = Extension(source, "KHR_materials_pbrSpecularGlossiness"); extension.is_object())
        ReadSpecularGlossiness(extension, material, omissions);
    else
        ReadMetallicRoughness(source, material, omissions);
    ReadTextureInfo(source, "normalTexture", material.normalTexture, omissions);
    ReadTextureInfo(source, "occlusionTexture", material.occlusionTexture, omissions);
    ReadTextureInfo(source, "emissiveTexture", material.emissiveTexture, omissions);
    material.emission = VectorOr(source, "emissiveFactor", Vec3(material.emissiveTexture.index < 0 ? 0 : 1));
    ReadEngineSettings(source, material, omissions);
    NoteStrengths(source, omissions);
    if (material.alphaMode == "MASK" && ValueOr(Member(source, "alphaCutoff"), 0.5f) != 0.5f)
        omissions.try_emplace("alpha cutoffs");
    return material;
}

GLTFPrimitive ReadPrimitive(const Json& source, Omissions& omissions) {
    GLTFPrimitive primitive;
    if (const Json& attributes = Member(source, "attributes"); attributes.is_object())
        for (const auto& entry : attributes.items())
            primitive.attributes[entry.key()] = RequiredInt(attributes, entry.key());
    if (const int accessor = Index(Extension(source, "BRELK_mesh_displacement"), "DISPLACEMENT"); accessor >= 0)
        primitive.attributes["DISPLACEMENT"] = accessor;

    const Json& quads = Extension(source, "BRELK_primitive_quads");
    primitive.quads = quads.is_object();
    primitive.indices = Index(quads, "indices", Index(source, "indices"));
    primitive.material = Index(source, "material");
    primitive.mode = static_cast<GLTFMode>(Index(source, "mode", GLTF_TRIANGLES));
    if (const Json& settings = Member(Member(source, "extras"), "brelk"); settings.is_object())
        primitive.settings = std::make_shared<Json>(settings);

    if (primitive.mode < GLTF_TRIANGLES) omissions.try_emplace("points and lines");
    if (!List(source, "targets").empty()) omissions.try_emplace("morph targets");
    if (primitive.attributes.contains("JOINTS_1")) omissions.try_emplace("more than four bones to a vertex");

    // The plain accessors have no data when the file has the compressed form alone.
    if (const Json& draco = Extension(source, "KHR_draco_mesh_compression"); draco.is_object()) {
        RequiredInt(draco, "bufferView");
        if (!Member(draco, "attributes").is_object()) WrongType("attributes", "an object");
    }
    return primitive;
}

GLTFMesh ReadMesh(const Json& source, Omissions& omissions) {
    return {Text(source, "name"), ReadList(source, "primitives", "Primitive",
                                           [&](const Json& item) { return ReadPrimitive(item, omissions); })};
}

/// A matrix that mirrors gets a negative scale in x, since no rotation can stand for it.
void SetTransform(GLTFNode& node, Mat4 matrix) {
    node.position = matrix.GetPosition();
    node.scale = matrix.GetScale();
    if (matrix.GetDeterminant() < 0) {
        node.scale.x = -node.scale.x;
        matrix.i = -matrix.i;
    }
    node.rotation = matrix.GetQuaternion();
}

GLTFNode ReadNode(const Json& source) {
    GLTFNode node;
    node.name = Text(source, "name");
    node.mesh = Index(source, "mesh");
    node.skin = Index(source, "skin");
    node.children = Indices(source, "children");
    node.extras = Extras(source);
    node.position = FromGLTF(ToVector(RequiredFloats(source, "translation", 3), Vec3()));
    node.rotation = RotationFromGLTF(ToVector(RequiredFloats(source, "rotation", 4), Vec4(0, 0, 0, 1)));
    node.scale = ToVector(RequiredFloats(source, "scale", 3), Vec3(1));
    if (const auto matrix = RequiredFloats(source, "matrix", 16); !matrix.empty())
        SetTransform(node, MatrixFromGLTF(matrix));
    return node;
}

GLTFScene ReadScene(const Json& source) {
    return {Indices(source, "nodes")};
}

GLTFSkin ReadSkin(const Json& source) {
    return {Index(source, "inverseBindMatrices"), Indices(source, "joints")};
}

GLTFAnimation ReadAnimation(const Json& source) {
    GLTFAnimation animation{Text(source, "name"), {}};
    const auto samplers = List(source, "samplers");
    for (const Json& channel : List(source, "channels")) {
        const Json& target = Member(channel, "target");
        const auto sampler = static_cast<size_t>(ValueOr(Member(channel, "sampler"), -1));
        if (!target.contains("node") || sampler >= samplers.size()) continue;
        animation.channels.push_back({RequiredInt(target, "node"), RequiredText(target, "path"),
                                      Text(samplers[sampler], "interpolation", "LINEAR"),
                                      RequiredInt(samplers[sampler], "input"),
                                      RequiredInt(samplers[sampler], "output")});
    }
    return animation;
}

} // namespace

void GLTFDocument::NoteExtensions(const Json& root) {
    const auto isAmong = [](std::span<const std::string_view> list, const std::string& name) {
        return std::ranges::find(list, name) != list.end();
    };
    const auto describe = [](const std::string& name) {
        if (name == "KHR_draco_mesh_compression") return std::string("Draco-compressed meshes");
        return name == "KHR_lights_punctual" ? "lights" : name;
    };
    for (const Json& entry : List(root, "extensionsRequired")) {
        const std::string name = entry.is_string() ? entry.get<std::string>() : "";
        if (!name.empty() && !isAmong(SUPPORTED_EXTENSIONS, name))
            omissions[describe(name)] =
                "Warning: glTF extension " + name + " is required by the file but not supported by the loader";
    }
    for (const Json& entry : List(root, "extensionsUsed")) {
        const std::string name = entry.is_string() ? entry.get<std::string>() : "";
        if (!name.empty() && !isAmong(SUPPORTED_EXTENSIONS, name) && !isAmong(OPTIONAL_EXTENSIONS, name))
            Omit(describe(name));
        if (name.starts_with("KHR_xmp")) quietOmissions.insert("XMP metadata");
    }
}

/// Nodes and materials keep theirs. The engine has nothing that could hold the others.
void GLTFDocument::NoteCustomProperties(const Json& root) {
    const auto hasOwn = [](const Json& record) {
        const Json& extras = Member(record, "extras");
        return extras.is_object() ? extras.size() > extras.count("brelk") : !extras.is_null();
    };
    const auto note = [&](std::span<const Json> records, const std::string& owners) {
        if (std::ranges::any_of(records, hasOwn)) quietOmissions.insert("custom properties of " + owners);
    };
    note({&root, 1}, "the file");
    note({&Member(root, "asset"), 1}, "the file");
    for (const auto& [key, records] : root.items())
        if (key != "nodes" && key != "materials") note(List(root, key), key);
    for (const Json& mesh : List(root, "meshes")) {
        note(List(mesh, "primitives"), "meshes");
        for (const Json& primitive : List(mesh, "primitives"))
            for (const auto& attribute : Member(primitive, "attributes").items())
                if (attribute.key().starts_with("_")) quietOmissions.insert("custom properties of vertices");
    }
}

void GLTFDocument::ReadRecords(const Json& root) {
    // Each record may note what it has and the engine does not load.
    const auto noting = [&](auto read) { return [this, read](const Json& item) { return read(item, omissions); }; };
    const auto samplers = List(root, "samplers");
    NoteExtensions(root);
    NoteCustomProperties(root);
    if (!List(root, "cameras").empty()) Omit("cameras");

    const Json& settings = Member(Member(Member(root, "asset"), "extras"), "brelk");
    textureNumbers = std::min(Index(settings, "textureNumbers", 0), MAX_TEXTURE_NUMBERS);
    defaultScene = Index(root, "scene", 0);
    skins = ReadList(root, "skins", "Skin", ReadSkin);
    images = ReadList(root, "images", "Image", ReadImage);
    textures = ReadList(root, "textures", "Texture", [&](const Json& item) { return ReadTexture(item, samplers); });
    materials = ReadList(root, "materials", "Material", noting(ReadMaterial));
    scenes = ReadList(root, "scenes", "Scene", ReadScene);
    if (scenes.size() > 1) Omit("further scenes");
    buffers = ReadList(root, "buffers", "Buffer", ReadBuffer);
    bufferViews = ReadList(root, "bufferViews", "BufferView", ReadBufferView);
    const bool hasQuantization = std::ranges::count(List(root, "extensionsUsed"), Json(QUANTIZATION)) > 0;
    accessors = ReadList(root, "accessors", "Accessor",
                         [&](const Json& item) { return ReadAccessor(item, hasQuantization, omissions); });
    meshes = ReadList(root, "meshes", "Mesh", noting(ReadMesh));
    nodes = ReadList(root, "nodes", "Node", ReadNode);
    for (const Json& animation : List(root, "animations")) animations.push_back(ReadAnimation(animation));
}

} // namespace BrelkEngine::Core
