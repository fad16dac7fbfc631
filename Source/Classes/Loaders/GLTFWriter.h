#pragma once

#include "Classes/Core/Json.h"
#include "Classes/Files/Companions.h"
#include "Classes/Files/FileSet.h"
#include "Classes/Loaders/GLTFAccessor.h"
#include "Classes/Loaders/WriterSupport.h"
#include "PluginSDK/MemWriter.h"

#include <nlohmann/json.hpp>

#include <map>
#include <memory>
#include <optional>

namespace BrelkEngine {
class Buffer;
class Entity;
class Material;
class Mesh;
class Model;
class ModelBase;
class Texture;
enum TextureSlot : int;
} // namespace BrelkEngine

namespace BrelkEngine::Core {

/// One run of Entity::SaveGLTF(). X is mirrored on the way out. Skins and animations are not written.
class GLTFWriter {
public:
    explicit GLTFWriter(const WString& path);

    bool Write(const Entity& root);

private:
    bool WriteFiles(const Entity& root);

    /// Appends the nodes of an entity and of all below it, and gives the index of its own.
    int SaveGLTFChildren(const Entity& entity);

    // The Add functions append a record to one of the document's arrays, and give its index.

    int Add(const char* array, Json record);
    std::optional<int> AddMesh(const Model& model);
    Json WritePrimitive(const Mesh& mesh, std::vector<uint32_t> corners);
    Json WriteAttributes(const Mesh& mesh);

    /// The index that the material will have in the document.
    int FindMaterial(const std::shared_ptr<Material>& material);
    int AddView(const void* data, size_t size);
    template <class T>
    int AddAccessor(const std::vector<T>& elements, GLTFComponentType componentType, const char* type);
    void UseExtension(const char* name);
    bool WriteContainer(std::string json);

    // GLTFWriterMaterials.cpp

    void WriteMaterials();
    int AddMaterial(const Material& material);

    /// Nothing for an empty slot, or for a texture that has no image to write.
    std::optional<Json> ReferToTexture(const Material& material, TextureSlot slot);
    std::optional<int> AddTexture(const Texture& texture, int slot);

    /// Writes the numbers by which levels name the textures inside the file. Each keeps its own, and one that takes the
    /// place of another gets that one's.
    void NumberTextures();

    /// For a file that was not there when the material was loaded.
    int AddMissingTexture(const WString& file);
    Json EmbedImage(const ImageFile& image);
    Json AddImageFile(const ImageFile& image, const Texture& texture);

    const WString path;
    const bool binaryContainer;
    std::shared_ptr<ModelBase> source; ///< The file that the model comes from, if any.
    Json document;
    MemWriter buffer;
    std::vector<std::shared_ptr<Material>> materials; // by the index that the primitives were given
    std::map<std::shared_ptr<Texture>, std::optional<int>> textures;
    std::vector<std::pair<std::shared_ptr<Texture>, int>> successors; // with the number of what the file has there
    std::vector<std::shared_ptr<Texture>> numbered;                   // see ModelBase::GetEmbeddedTextures()
    std::map<WString, int> missingTextures;

    /// The pictures first, which the document will need.
    FileSet files;
    Companions companions;
    bool picturesComplete = true;
};

} // namespace BrelkEngine::Core
