#pragma once

#include "Tests/Support/Folders.h"

#include <stdexcept>

namespace BrelkEngine::Testing {

/// The README's first block of code in a language, such as "lua" or "cpp".
inline std::string ReadmeSample(const std::string& language) {
    const std::string text = ReadBytes(RepositoryFolder() + "/README.md"), fence = "\n```";
    const size_t start = text.find(fence + language + "\n");
    if (start == std::string::npos) throw std::runtime_error("the README has no sample in " + language);
    const size_t code = start + fence.size() + language.size() + 1;
    return text.substr(code, text.find(fence, code) + 1 - code);
}

} // namespace BrelkEngine::Testing
