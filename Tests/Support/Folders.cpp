#include "Tests/Support/Folders.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>

namespace BrelkEngine::Testing {

namespace fs = std::filesystem;

TempFolder::TempFolder() : path((fs::temp_directory_path() / "brelk-XXXXXX").string()) {
    if (!mkdtemp(path.data())) throw std::runtime_error("cannot make a temporary folder");
}

TempFolder::~TempFolder() {
    std::error_code ignored;
    fs::remove_all(path.c_str(), ignored);
}

String TempFolder::Write(const String& name, std::string_view bytes) const {
    const fs::path file = (*this / name).c_str();
    fs::create_directories(file.parent_path());
    std::ofstream(file, std::ios::binary) << bytes;
    return file.string();
}

std::string ReadBytes(const String& path) {
    std::ifstream file(path.c_str(), std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

String BinFolder() {
    return fs::read_symlink("/proc/self/exe").parent_path().string();
}
String BuildFolder() {
    return fs::path(BinFolder().c_str()).parent_path().string();
}
String RepositoryFolder() {
    return fs::read_symlink((BuildFolder() + "/Repository").c_str()).string();
}

} // namespace BrelkEngine::Testing
