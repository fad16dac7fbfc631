#pragma once

#include "Tests/Support/Folders.h"

namespace BrelkEngine::Testing {

/// The blocks of code in a language, such as "lua" or "cpp", on a page, such as "README.md" or "Docs/Scene.md".
inline std::vector<std::string> ReadSamples(const String& page, const std::string& language) {
    const std::string text = ReadBytes(RepositoryFolder() + "/" + page), fence = "\n```";
    std::vector<std::string> samples;
    for (size_t end = 0, start; (start = text.find(fence + language + "\n", end)) != std::string::npos;) {
        const size_t code = start + fence.size() + language.size() + 1;
        end = text.find(fence, code) + 1;
        samples.push_back(text.substr(code, end - code));
    }
    return samples;
}

} // namespace BrelkEngine::Testing
