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

class OBJWriter {
public:
    explicit OBJWriter(const WString& path) : path(path), companions(path) { usedNames.Take(DEFAULT_MATERIAL); }

    bool Write(const std::vector<std::shared_ptr<Mesh>>& meshes) {
        for (const auto& mesh : meshes)
            if (mesh->material && !materialNames.contains(mesh->material)) WriteMaterial(mesh->material);
        const WString library = materialNames.empty() ? WString() : companions.ChoosePart("mtl");
        if (!library.empty()) WriteLine(obj, String("mtllib " + library));
        for (const auto& mesh : meshes) WriteMesh(*mesh);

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
        if (!image) return Print("Warning: The texture \"" + texture->name + "\" has no image to save.");
        const WString name = companions.AddPicture(files, image->name, image->bytes);
        if (name.empty()) picturesComplete = false;
        WriteLine(mtl, String(keyword + name));
    }

    void WriteMesh(const Mesh& mesh) {
        WriteLine(obj, "o Mesh" + String(++meshCount));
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
    int meshCount = 0;
    size_t vertexCount = 0;

    /// The pictures and the library first, which the model will need.
    FileSet files;
    Companions companions;
    bool picturesComplete = true;
};

} // namespace

bool WriteOBJ(Model& model, const WString& path) {
    const auto merged = CreateModel();
    model.InstantiateInto(nullptr, true, false)->SetParent(merged, false); // so that its own transform counts as well
    merged->Collapse();
    return OBJWriter(path).Write(merged->lods[0]->meshes);
}

} // namespace BrelkEngine::Core
