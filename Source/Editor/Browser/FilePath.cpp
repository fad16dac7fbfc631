#include "Editor/Browser/FilePath.h"

#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Package.h"

namespace BrelkEngine::Editor {

std::shared_ptr<Stream> FilePath::Open() const {
    return package ? package->ReadFile(path) : ReadFile(path, LOAD_QUIET);
}

} // namespace BrelkEngine::Editor
