#include "Classes/Files/Language.h"

#include "Classes/Core/GameEngine.h"
#include "Classes/Core/Report.h"
#include "Classes/Files/FileSystem.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine {

WString Language::Translate(const WString& key) const {
    const auto entry = dictionary.find(key);
    return entry != dictionary.end() ? entry->second : key;
}

std::shared_ptr<Language> LoadLanguage(const WString& path) {
    const Json document = LoadJson(path);
    if (!document.is_object()) {
        Print("Error: Failed to load language \"" + path + "\".");
        return nullptr;
    }
    auto language = std::make_shared<Language>();
    for (const auto& [key, translation] : document.items()) language->dictionary[key] = JsonToWString(translation);
    return language;
}

void SetLanguage(std::shared_ptr<Language> language) {
    Core::Global<std::shared_ptr<Language>>() = std::move(language);
}

std::shared_ptr<Language> GetLanguage() {
    return Core::Global<std::shared_ptr<Language>>();
}

} // namespace BrelkEngine
