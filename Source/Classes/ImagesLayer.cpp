#include "Classes/Images/DDSTextureLoader.h"

namespace BrelkEngine {
namespace {

[[maybe_unused]] const bool installed = [] {
    Core::RegisterLoader(Core::LoaderKind::Texture, std::make_shared<Core::DDSTextureLoader>());
    return true;
}();

} // namespace
} // namespace BrelkEngine
