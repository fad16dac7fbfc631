#pragma once

#include "Classes/Core/Object.h"

#include <unordered_map>

namespace BrelkEngine {

/// A dictionary that translates the texts of sprites and menus.
class Language : public Object {
public:
    /// The entry for the key, else the key itself.
    WString Translate(const WString& key) const;

    std::unordered_map<WString, WString> dictionary;
};

/// Reads a JSON object that maps texts to their translations. Null, with an error line, when it cannot be read.
std::shared_ptr<Language> LoadLanguage(const WString& path);

/// Null turns translation off. Main thread only.
void SetLanguage(std::shared_ptr<Language> language);
std::shared_ptr<Language> GetLanguage();

} // namespace BrelkEngine
