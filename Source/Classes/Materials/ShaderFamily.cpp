#include "Classes/Materials/ShaderFamily.h"

#include "Classes/Core/JsonNesting.h"
#include "Classes/Files/AssetLoading.h"
#include "Classes/Files/Buffer.h"
#include "Classes/Files/Stream.h"
#include "Classes/Materials/Shader.h"
#include "Classes/Materials/ShaderModule.h"
#include "Classes/Rendering/RenderingThreadManager.h"
#include "Classes/Rendering/Vulkan/RenderShaderFamily.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine {

using namespace Render;

namespace {

constexpr const char* STAGE_KEYS[SHADER_STAGE_COUNT] = {
    "vertex", "tessellationControl", "tessellationEvaluation", "geometry", "fragment", "compute"};
constexpr const char* PASS_KEYS[SHADER_PASS_COUNT] = {"base", "depthPass", "shadow", "transparency"};
constexpr const char* BANK_KEYS[] = {"static", "dynamic"};
constexpr std::pair<const char*, bool> ALPHA_MODES[] = {{"OPAQUE", false}, {"MASK", true}};
constexpr std::pair<const char*, int> PRIMITIVES[] = {{"default", 1}, {"triangles", 3}, {"quads", 4}};

/// Marks a family file as being read, so that a chain of roots which leads back to it can be refused.
class LoadInProgress {
public:
    explicit LoadInProgress(const WString& path) { paths.push_back(AbsolutePath(path)); }
    ~LoadInProgress() { paths.pop_back(); }

    static bool Includes(const WString& path) { return std::ranges::count(paths, AbsolutePath(path)) > 0; }

private:
    static inline std::vector<WString> paths;
};

} // namespace

ShaderFamily::ShaderFamily()
    : description(std::make_unique<Json>()), renderFamily(std::make_shared<RenderShaderFamily>()) {}

ShaderFamily::~ShaderFamily() {
    if (!path.empty()) Print("Deleting shader family " + ShownPath(path));
    GetRenderingThreadManager()->Release(std::move(renderFamily));
}

void ShaderFamily::Unload() {
    *description = nullptr;
}

bool ShaderFamily::Reload(int flags) {
    Unload();
    Print("Loading shader family " + ShownPath(path));
    const auto stream = OpenSource(flags);
    if (!stream) Print("Error: Failed to read file \"" + path + "\"");
    return stream && Load(stream, flags);
}

bool ShaderFamily::Load(const std::shared_ptr<Stream>& stream, int) {
    if (!stream) return false;
    const auto file = stream->ReadRemaining();
    const std::string_view text(reinterpret_cast<const char*>(file->Data()), file->GetSize());
    if (Core::IsNestedTooDeeply(text)) {
        Print("Error: Shader family " + ShownPath(path) + " is nested too deeply.");
        return false;
    }
    Json document;
    try {
        document = Json::parse(text);
    } catch (const Json::exception& error) {
        Print(error.what());
        return false;
    }
    if (!Member(document, "shaderFamily").is_object()) return false;
    GetMetaData() = *description = document["shaderFamily"];
    if (!MergeRoot(stream->GetPath())) return false;

    for (int bank = 0; bank < std::ssize(BANK_KEYS); ++bank) {
        const Json& modes = Member(Member(*description, BANK_KEYS[bank]), "float");
        for (const auto& [modeKey, masked] : ALPHA_MODES)
            for (const auto& [primitiveKey, primitive] : PRIMITIVES)
                BuildPasses(Member(Member(modes, modeKey), primitiveKey), masked, primitive, bank);
    }
    return true;
}

bool ShaderFamily::MergeRoot(const WString& filePath) {
    if (!Member(*description, "root").is_string()) return true;
    WString rootPath = JsonToWString(Member(*description, "root"));
    if (rootPath.StartsWith("./")) rootPath = ExtractDir(filePath) + rootPath.Mid(1);

    const LoadInProgress loading(path);
    if (LoadInProgress::Includes(rootPath)) {
        Print("Error: Shader family " + ShownPath(path) + " is its own root.");
        return false;
    }
    rootFamily = LoadShaderFamily(rootPath);
    if (!rootFamily || !rootFamily->GetDescription().is_object()) return false;

    Json merged = rootFamily->GetDescription();
    merged.update(*description);
    *description = std::move(merged);
    return true;
}

void ShaderFamily::BuildPasses(const Json& passes, bool masked, int primitive, int bank) {
    for (int pass = 0; pass < SHADER_PASS_COUNT; ++pass) {
        const Json& stages = Member(passes, PASS_KEYS[pass]);
        if (!stages.is_object()) continue;

        const auto store = [&](const std::shared_ptr<Shader>& shader, bool animated, bool transparent) {
            GetRenderingThreadManager()->Post(&RenderShaderFamily::SetShader, renderFamily,
                                              shader ? shader->GetRenderShader() : nullptr, masked, primitive, pass,
                                              animated, transparent, bank);
        };
        const auto makeVariant = [&](const char* key, ShaderStage replacedStage) -> std::shared_ptr<Shader> {
            if (!Member(stages, key).is_string()) return nullptr;
            Json variant = stages;
            variant[STAGE_KEYS[replacedStage]] = stages[key];
            return MakeShader(variant);
        };

        store(MakeShader(stages), false, false);
        if (pass == SHADER_PASS_TRANSPARENCY) continue;
        if (const auto shader = makeVariant("animation", SHADER_STAGE_VERTEX)) store(shader, true, false);
        if (pass != SHADER_PASS_BASE) continue;
        if (const auto shader = makeVariant("transparency", SHADER_STAGE_FRAGMENT)) store(shader, false, true);
    }
}

std::shared_ptr<Shader> ShaderFamily::MakeShader(const Json& stages) {
    auto shader = CreateShader();
    for (int stage = 0; stage < SHADER_STAGE_COUNT; ++stage) {
        const Json& entry = Member(stages, STAGE_KEYS[stage]);
        const WString modulePath = entry.is_string() ? JsonToWString(entry) : WString();
        if (modulePath.empty()) continue;
        const auto module = LoadShaderModule(modulePath, LOAD_QUIET);
        if (!module) {
            Warn("Error: Failed to load shader module \"" + modulePath + "\"");
            return nullptr;
        }
        modules.insert(module);
        shader->SetModule(module, stage);
    }
    return shader;
}

std::shared_ptr<Asset> ShaderFamily::Copy() {
    RuntimeError("Shader families cannot be copied");
}

std::shared_ptr<ShaderFamily> LoadShaderFamily(const WString& path, int flags) {
    return LoadCachedAsset<ShaderFamily>(path, flags, [flags](ShaderFamily& family) {
        if (family.Reload()) {
            family.Retain(); // materials are often made and dropped in quick succession
            return true;
        }
        if (!(flags & LOAD_QUIET)) Warn("Error: Failed to load shader family \"" + family.GetPath() + "\"");
        return false;
    });
}

} // namespace BrelkEngine
