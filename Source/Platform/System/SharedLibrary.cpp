#include "Platform/System/SharedLibrary.h"

#include "Platform/System/Disk.h"

#include <dlfcn.h>
#include <elf.h>
#include <fstream>

namespace BrelkEngine::Platform {

namespace {

/// The dynamic loader maps segments without comparing them to the file's size, so a cut-off library would crash it.
bool HoldsAllSegments(const std::string& path) {
    const auto status = GetFileStatus(path);
    if (!status || !status->isFile) return false;
    const uint64_t fileSize = status->size;

    std::ifstream file(path, std::ios::binary);
    Elf64_Ehdr header;
    if (!file.read(reinterpret_cast<char*>(&header), sizeof header) || !file.seekg(header.e_phoff)) return false;
    for (int i = 0; i < header.e_phnum; ++i) {
        Elf64_Phdr segment;
        if (!file.read(reinterpret_cast<char*>(&segment), sizeof segment)) return false;
        if (segment.p_offset > fileSize || segment.p_filesz > fileSize - segment.p_offset) return false;
    }
    return true;
}

} // namespace

std::unique_ptr<SharedLibrary> SharedLibrary::Open(const std::string& path) {
    void* handle = HoldsAllSegments(path) ? dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL) : nullptr;
    return std::unique_ptr<SharedLibrary>(handle ? new SharedLibrary(handle) : nullptr);
}

SharedLibrary::~SharedLibrary() {
    dlclose(handle);
}

void* SharedLibrary::Find(const char* name) const {
    return dlsym(handle, name);
}

} // namespace BrelkEngine::Platform
