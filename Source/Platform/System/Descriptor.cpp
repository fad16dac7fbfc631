#include "Platform/System/Descriptor.h"

#include <unistd.h>

namespace BrelkEngine::Platform {

Descriptor::~Descriptor() {
    if (value >= 0) close(value);
}

} // namespace BrelkEngine::Platform
