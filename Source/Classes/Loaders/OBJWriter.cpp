#include "Classes/Loaders/OBJWriter.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/Buffer.h"
#include "Classes/Files/Companions.h"
#include "Classes/Files/FileSet.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Loaders/LoaderSupport.h"
#include "Classes/Loaders/WriterSupport.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Models/Model.h"

#include <charconv>
#include <map>

namespace BrelkEngine::Core {
namespace {

constexpr const char* HEADER = "# Exported from Brelk Engine\r\n# Right-handed, with Y up\n\r\n";
constexpr const char* DEFAULT_MATERIAL = "default";
constexpr int SIGNIFICANT_DIGITS = 6;

void WriteLine(std::string& out, std::string_view text, std::initializer_list<float> numbers = {}) {
    out += text;
    for (const float number : numbers) {
        char digits[sizeof "-1.23456e+38"];
        out += ' ';
        out.append(digits,
                   std::to_chars(digits, std::end(digits), number, std::chars_format::general, SIGNIFICANT_DIGITS).ptr);
    }
    out += "\r\n";
}

WString WithoutBlanks(WString text) {
    std::erase_if(text, [](char16_t c) { return c == ' ' || (c >= '\t' && c <= '\r'); });
    return text;
}

/// A name that stays on its line. Readers take whatever follows a "#" between blanks for a comment.
WString MakeObjectName(WString name) {
    for (char16_t& c : name)
        if (c < ' ') c = ' ';
    return name.Replace(" # ", " ").Trim();
}

struct Part {
    std::shared_ptr<Mesh> mesh;
    WString object; ///< Empty when the mesh belongs to the object of the one before.
};

/// Collects the meshes with their places in the space of the topmost entity's parent.
void GatherParts(const Entity& entity, std::vector<Part>& parts) {
    // A single model, such as one from an OBJ file, has its objects as meshes; a hierarchy has them as entities.
    const bool isObject = entity.GetParent() && !entity.name.empty();
    const auto nameOf = [&](const Mesh& mesh) {
        return MakeObjectName(isObject || mesh.name.empty() ? entity.name : mesh.name);
    };
    const auto* model = dynamic_cast<const Model*>(&entity);
    const Mesh* last = nullptr;
    for (const auto& mesh : model ? model->lods[0]->meshes : std::vector<std::shared_ptr<Mesh>>()) {
        const auto moved = CreateMesh(mesh->polygonPoints);
        mesh->AddTo(moved, entity.matrix);
        moved->SetMaterial(mesh->material);

        // An object may have several materials, and for each one a mesh of triangles and then one of quads.
        WString name = nameOf(*mesh);
        const bool continues = last && !name.empty() && name == nameOf(*last) &&
                               (mesh->material != last->material || mesh->polygonPoints > last->polygonPoints);
        if (name.empty()) name = "Mesh" + WString(parts.size() + 1);
        parts.push_back({moved, continues ? WString() : name});
        last = mesh.get();
    }
    for (const auto& kid : entity.GetKids()) GatherParts(*kid, parts);
}

class OBJWriter {
public:
    explicit OBJWriter(const WString& path) : path(path), companions(path) { usedNames.Take(DEFAULT_MATERIAL); }

    bool Write(const Model& model, const std::vector<Part>& parts) {
        for (const auto& [mesh, object] : parts)
            if (mesh->material && !materialNames.contains(mesh->material)) WriteMaterial(mesh->material);
        const WString library = materialNames.empty() ? WString() : companions.ChoosePart("mtl");
        if (!library.empty()) WriteLine(obj, String("mtllib " + library));
        for (const auto& [mesh, object] : parts) {
            if (!object.empty()) WriteLine(obj, String("o " + object));
            WriteMesh(*mesh);
        }

        if (FitsColliderInOBJ(model) && !AddColliderFile(files, model, path)) return false;
        return picturesComplete && (library.empty() || files.Add(companions.GetPath(library), mtl, SAVE_IN_FOLDER)) &&
               files.Add(path, obj) && files.Commit();
    }

private:
    void WriteMaterial(const std::shared_ptr<Material>& material) {
        if (materialNames.empty()) WriteLine(mtl, "newmtl " + String(DEFAULT_MATERIAL));
        WString name = WithoutBlanks(material->name);
        if (name.empty()) name = WithoutBlanks(StripAll(material->GetPath()));
        if (name.empty()) name = "material" + WString(materialNames.size() + 1);
        WriteLine(mtl, "newmtl " + (materialNames[material] = usedNames.Take(name)));

        const Vec4 color = material->GetColor();
        if (color.xyz() != Vec3(1, 1, 1)) WriteLine(mtl, "Kd", {color.x, color.y, color.z});
        if (color.w != 1) WriteLine(mtl, "d", {color.w});
        if (const Vec3 e = material->GetEmission(); e != Vec3()) WriteLine(mtl, "Ke", {e.x, e.y, e.z});
        constexpr std::pair<const char*, TextureSlot> MAPS[] = {
            {"map_Kd ", TEXTURE_BASE}, {"map_Kn ", TEXTURE_NORMAL}, {"map_Ke ", TEXTURE_EMISSION}};
        for (const auto& [keyword, slot] : MAPS) {
            if (const WString missing = material->GetMissingTexture(slot); !missing.empty())
                WriteLine(mtl, String(keyword + NameBeside(path, missing)));
            else
                WriteTexture(keyword, material->GetTexture(slot));
        }
    }

    void WriteTexture(const char* keyword, const std::shared_ptr<Texture>& texture) {
        if (!texture) return;
        const auto image = ReadImageFile(*texture, path);
        if (!image && !texture->GetPath().empty()) // it may come back
            return WriteLine(mtl, String(keyword + NameBeside(path, texture->GetPath())));
        if (!image) return Print("Warning: The texture \"" + texture->name + "\" has no image to save.");
        const WString name = AddPicture(files, companions, *image, *texture);
        if (name.empty()) picturesComplete = false;
        WriteLine(mtl, String(keyword + name));
    }

    void WriteMesh(const Mesh& mesh) {
        if (!materialNames.empty())
            WriteLine(obj, "usemtl " + (mesh.material ? materialNames[mesh.material] : String(DEFAULT_MATERIAL)));
        for (const Vertex& v : mesh.vertices) WriteLine(obj, "v", {-v.position.x, v.position.y, v.position.z});
        for (const Vertex& v : mesh.vertices) WriteLine(obj, "vn", {-v.normal.x, v.normal.y, v.normal.z});
        for (const Vertex& v : mesh.vertices) WriteLine(obj, "vt", {v.texcoords.x, 1 - v.texcoords.y});

        const auto corners = GetMirroredCorners(mesh);
        for (size_t first = 0; first < corners.size(); first += mesh.polygonPoints) {
            std::string line = "f";
            for (const uint32_t corner : std::span(corners).subspan(first, mesh.polygonPoints)) {
                const std::string number = std::to_string(vertexCount + corner + 1);
                line += ' ' + number + '/' + number + '/' + number;
            }
            WriteLine(obj, line);
        }
        vertexCount += mesh.vertices.size();
    }

    const WString path;
    std::string obj = HEADER;
    std::string mtl = HEADER;
    std::map<std::shared_ptr<Material>, String> materialNames;
    UniqueNames usedNames;
    size_t vertexCount = 0;

    /// The pictures and the library first, which the model will need.
    FileSet files;
    Companions companions;
    bool picturesComplete = true;
};

} // namespace

bool WriteOBJ(Model& model, const WString& path) {
    std::vector<Part> parts;
    GatherParts(*model.InstantiateInto(nullptr, true, false), parts); // which leaves out where its parent is
    return OBJWriter(path).Write(model, parts);
}

bool FitsColliderInOBJ(const Entity& model) {
    return model.GetPosition() == Vec3() && model.GetRotation() == Vec3() && model.GetScale() == Vec3(1);
}

} // namespace BrelkEngine::Core
