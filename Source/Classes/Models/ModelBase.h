#pragma once

#include "Classes/Files/Asset.h"
#include "Classes/Files/FileTimes.h"

#include <map>
#include <memory>
#include <optional>
#include <set>
#include <unordered_map>
#include <vector>

namespace BrelkEngine {

class Collider;
class Entity;
class Material;
class Mesh;
class Model;
class Texture;
class World;
namespace Core {
struct Chunk;
}

/// One model file, loaded into a template that is in no world. Instances share its meshes and keep it alive.
/// Main thread only.
class ModelBase : public Asset {
public:
    ~ModelBase() override;

    // Filled by the loaders of Core::LoaderKind::Model.
    std::shared_ptr<Model> root;
    std::vector<std::shared_ptr<Material>> materials;
    std::vector<std::shared_ptr<Object>> loaderObjects; ///< Anything else that must live as long as the asset.
    bool occlusionCulling = false;                      ///< Given to every instance.
    std::set<String> missing;                           ///< What the file has and is not loaded: "morph targets".
    std::string copyright;                              ///< The author's notice, which a save as glTF keeps.
    std::set<std::shared_ptr<Material>> standIns; ///< Found by name for missing files. Scenes do not refer to them.
    std::map<int, std::shared_ptr<Texture>> numberedTextures; ///< By the numbers that the file has. Null has gone.

    /// The files besides its own that the last load took data from, or looked for in vain. Not textures, which are
    /// assets of their own.
    FileTimes sideFiles;

    /// The same for coarser levels of detail, which a save of the model leaves where they are, and how many it got.
    FileTimes lodFiles;
    size_t loadedLods = 0;

    void FollowMove(const WString& from, const WString& to) override;
    void Unload() override;
    /// Also takes up to three coarser levels from the files "NAME_LOD1" to "NAME_LOD3" beside this one, and a
    /// collider from "NAME.phy".
    bool Reload(int flags = LOAD_DEFAULT) override;
    bool Load(const std::shared_ptr<Stream>& stream, int flags = LOAD_DEFAULT) override;

    /// For loaders: makes a finished tree of models the template, marking its entities and updating their bounds.
    void SetRoot(std::shared_ptr<Model> model);

    /// The template's models by Model::partNumber.
    const std::vector<std::shared_ptr<Model>>& GetParts() const { return parts; }

    /// The material, or null, that the file has for a mesh of the template, which a game may have painted since.
    /// Nothing for any other mesh.
    std::optional<std::shared_ptr<Material>> GetSupplied(const Mesh& mesh) const;

    /// Builds the template from the chunks of the legacy model file at `filePath`. False when they hold no node;
    /// throws FormatError when they are damaged.
    bool ReadChunk(const Core::Chunk& file, const WString& filePath, int flags);

    /// The textures inside the file by number, which is how levels name them: "car.glb#2". A save keeps the numbers,
    /// and leaves null for a texture that has gone.
    const std::vector<std::shared_ptr<Texture>>& GetEmbeddedTextures() const { return embeddedTextures; }

    /// The number of a texture inside the file, or -1.
    int FindNumber(const std::shared_ptr<Texture>& texture) const;

    /// The number of the texture that the file has in that slot of the mesh's material, or -1.
    int FindNumber(const Mesh& mesh, int slot) const;

    /// Whether a save keeps what no mesh of the model shows: the file had it to spare.
    bool IsSpare(const std::shared_ptr<Material>& material) const { return spareMaterials.contains(material); }

    /// For writers, which have given the textures of a file at `target` these numbers.
    void NoteNumbers(const WString& target, const std::vector<std::shared_ptr<Texture>>& textures);

    /// Notes that the file was saved with the materials of that instance or copy, which new instances then have too.
    void NoteSave(const Entity& root);

    /// Whether that is the path of the file.
    bool IsAt(const WString& target) const;

    /// A texture inside the file for a material of another, or null. Until the file has an instance, it stays loaded
    /// for as long as the texture is used.
    std::shared_ptr<Texture> LendTexture(int number);

    /// Has a new instance look as the file does, whatever the game has painted on the meshes that instances share.
    void RestoreLook(Entity& instance) const;

    /// Null while nothing is loaded.
    std::shared_ptr<Model> Instantiate(std::shared_ptr<World> world);

    /// A collider made from the geometry on first request: hulls, or a triangle mesh. Null when there is none.
    std::shared_ptr<Collider> GetCollider(bool convex);

private:
    struct Look {
        explicit Look(const Mesh& mesh);

        std::shared_ptr<Material> material;
        std::vector<std::shared_ptr<Texture>> textures; ///< By slot, as a game may change them too.
    };

    void LoadLodSiblings(int flags);
    void NoteLooks();
    void NoteSpares();
    void NumberEmbeddedTextures();

    std::vector<std::shared_ptr<Model>> parts;
    std::vector<std::shared_ptr<Texture>> embeddedTextures;
    std::unordered_map<const Mesh*, Look> looks; // of the template's meshes, as the file has them
    std::set<std::shared_ptr<Material>> spareMaterials;
    std::weak_ptr<std::shared_ptr<ModelBase>> lendersHold; // a cycle only as long as nobody can paint the template
    bool hasInstances = false;
    std::shared_ptr<Collider> meshCollider;
    std::shared_ptr<Collider> convexCollider;
};

/// The file beside a model's own from which that coarser level of its detail is loaded. The first is 1.
WString GetLodFile(const WString& modelPath, int level);

/// The texture with that Texture::embeddedPath, or null.
std::shared_ptr<Texture> LoadEmbeddedTexture(const WString& modelPath, int number, int flags = LOAD_DEFAULT);

} // namespace BrelkEngine
