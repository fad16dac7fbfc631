#pragma once

#include "Classes/Core/String.h"

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <vector>

// What the writers of exchange formats share.

namespace BrelkEngine {
class Buffer;
class Companions;
class Entity;
class FileSet;
class Mesh;
class Texture;
} // namespace BrelkEngine

namespace BrelkEngine::Core {

/// Hands out names, adding a number to those that were handed out before.
class UniqueNames {
public:
    WString Take(const WString& stem, const WString& suffix = {});

private:
    std::set<WString> taken;
};

struct ImageFile {
    WString name; ///< Without a folder. Its extension fits the bytes.
    std::shared_ptr<Buffer> bytes;
};

/// The file that a texture was read from, on disk or inside another file; else its pixels as a PNG. Nothing for a
/// texture that has neither, such as a render target. One without a name is called after the model at `modelPath`.
std::optional<ImageFile> ReadImageFile(const Texture& texture, const WString& modelPath);

/// The same image in a form that every reader takes: converted to PNG unless it is a PNG or JPEG file.
std::optional<ImageFile> ToPlainImage(const ImageFile& image);

/// Adds a texture's picture to a save and gives its name, as Companions does. A ".meta" file joins it if the texture is
/// sampled in a way of its own.
WString AddPicture(FileSet& files, Companions& companions, const ImageFile& image, const Texture& texture);

/// Runs a save on this thread, and gives the files beside the model that hold its textures' pictures from then on.
std::map<const Texture*, WString> CollectPictures(const std::function<void()>& save);

/// Has the collider that a model got from a file lie beside the saved model, as "NAME.phy", where loading finds it.
/// What belongs to another model stays as it is, which a warning tells. False when the file cannot be written.
bool AddColliderFile(FileSet& files, const Entity& model, const WString& path);

/// The corners of a mesh's triangles or quads, in the order that keeps their fronts once X is mirrored.
std::vector<uint32_t> GetMirroredCorners(const Mesh& mesh);

} // namespace BrelkEngine::Core
