#pragma once

#include "Classes/Models/Model.h"
#include "PluginSDK/GMFFile.h"

#include <nlohmann/json.hpp>

// Small writers for the formats that the loaders read.

namespace BrelkEngine::Testing {

inline const String FOREIGN_MODELS = "/usr/share/assimp/models/";

template <class... Values>
std::string Pack(const Values&... values) {
    std::string bytes;
    (bytes.append(reinterpret_cast<const char*>(&values), sizeof values), ...);
    return bytes;
}

std::shared_ptr<Model> LoadModelBytes(const std::string& bytes, const WString& path = {}, int flags = LOAD_DEFAULT);

/// Starts with mesh 0, the triangle (0, 0, 0), (1, 0, 0), (0, 2, 0), and a scene of node 0, which shows it.
class GLTFFile {
public:
    GLTFFile();

    /// Each returns the index of the new record.
    int AddView(const std::string& bytes);
    int AddAccessor(const std::string& bytes, int count, const char* type, int componentType = 5126);

    /// Appends a channel with a key at 0 and one at 1 second to the first animation, "Move".
    void Animate(int node, const char* path, const std::string& twoValues);

    /// Merges JSON text into the document.
    GLTFFile& Patch(const char* text);
    Json& Primitive() { return json["meshes"][0]["primitives"][0]; }

    std::string ToGLB() const;
    std::shared_ptr<Model> Load(int flags = LOAD_DEFAULT) const { return LoadModelBytes(ToGLB(), {}, flags); }

    Json json;
    std::string binary;
};

/// A root with the parts "0", "1" and so on, each with a picture of its own inside the file, of those widths. Needs the
/// image plug-in.
GLTFFile MakeSigns(const std::vector<int>& widths);

/// The width of the picture on a model's first mesh; 0 without one.
int GetPictureWidth(const std::shared_ptr<Entity>& part);

/// A turned root with a mesh node that is offset, and the joints "Hip" and, one unit above it, "Knee". The triangle's
/// tip hangs on the knee, which turns 90 degrees about z; the rest hangs on the hip.
GLTFFile MakeSkinnedFile();

std::string MakeChunk(int id, const std::string& data, const std::vector<std::string>& children = {});

/// Version 2: the tinted node "Body" with a skinned triangle, the bones "Hip" and "Knee", the animation "Walk" and the
/// child nodes "First" and "Second".
std::string MakeLegacyModel(uint16_t lastIndex = 2, int kneeId = 3);

/// Each image is filled with the byte 16 * level + face.
std::string MakeLegacyTexture(int formatCode, int storedFormat, int side, int levels, int targetCode = 2);

/// "Body" with the child "Wheel", whose second level of detail is a triangle with an embedded material and texture.
GMFFile MakeContainer();
std::string ToBytes(const GMFFile& file);

} // namespace BrelkEngine::Testing
