#pragma once

#include "Classes/Files/Asset.h"
#include "Classes/Files/FileTimes.h"

#include <memory>
#include <set>
#include <unordered_map>
#include <vector>

namespace BrelkEngine {

class Collider;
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

    /// The files besides its own that the last load took data from, or looked for in vain. Not textures, which are
    /// assets of their own.
    FileTimes sideFiles;

    /// The same for coarser levels of detail, which a save of the model leaves where they are, and how many it got.
    FileTimes lodFiles;
    size_t loadedLods = 0;

    /// For when the file, or a folder, was moved: renames what it names by path, except for itself.
    void FollowMove(const WString& from, const WString& to);

    void Unload() override;
    /// Also takes up to three coarser levels from the files "NAME_LOD1" to "NAME_LOD3" beside this one, and a
    /// collider from "NAME.phy".
    bool Reload(int flags = LOAD_DEFAULT) override;
    bool Load(const std::shared_ptr<Stream>& stream, int flags = LOAD_DEFAULT) override;

    /// For loaders: makes a finished tree of models the template, marking its entities and updating their bounds.
    void SetRoot(std::shared_ptr<Model> model);

    /// The template's models by Model::partNumber.
    const std::vector<std::shared_ptr<Model>>& GetParts() const { return parts; }

    /// Whether the file gave that material, or none, to that mesh of the template. A game may have changed it since.
    bool HasSupplied(const Mesh& mesh, const std::shared_ptr<Material>& material) const;

    /// Builds the template from the chunks of the legacy model file at `filePath`. False when they hold no node;
    /// throws FormatError when they are damaged.
    bool ReadChunk(const Core::Chunk& file, const WString& filePath, int flags);

    /// The textures inside the file that its materials use, by the number in their Texture::embeddedPath.
    const std::vector<std::shared_ptr<Texture>>& GetEmbeddedTextures() const { return embeddedTextures; }

    /// Null while nothing is loaded.
    std::shared_ptr<Model> Instantiate(std::shared_ptr<World> world);

    /// A collider made from the geometry on first request: hulls, or a triangle mesh. Null when there is none.
    std::shared_ptr<Collider> GetCollider(bool convex);

private:
    void LoadLodSiblings(int flags);
    void NoteMaterials();
    void NumberEmbeddedTextures();

    std::vector<std::shared_ptr<Model>> parts;
    std::vector<std::shared_ptr<Texture>> embeddedTextures;
    std::unordered_map<const Mesh*, std::shared_ptr<Material>> suppliedMaterials;
    std::shared_ptr<Collider> meshCollider;
    std::shared_ptr<Collider> convexCollider;
};

/// The file beside a model's own from which that coarser level of its detail is loaded. The first is 1.
WString GetLodFile(const WString& modelPath, int level);

/// The texture with that Texture::embeddedPath, or null. It keeps its model's file loaded.
std::shared_ptr<Texture> LoadEmbeddedTexture(const WString& modelPath, int number, int flags = LOAD_DEFAULT);

} // namespace BrelkEngine
