#pragma once

#include <cstdint>
#include <string>

// Facts about this process and its user. Each gives an empty text or 0 when it cannot be found out.

namespace BrelkEngine::Platform {

std::string GetExecutablePath();
std::string GetHomeFolder();
std::string GetDataFolder();
std::string GetDesktopFolder();
std::string GetDocumentsFolder();

/// In bytes.
uint64_t GetResidentMemory();

} // namespace BrelkEngine::Platform
