#pragma once

#include "Platform/System/Descriptor.h"
#include "Tests/Support/Folders.h"

namespace BrelkEngine::Testing {

/// A message bus of the session that takes connections and never says a word, for as long as this lives.
class FrozenBus {
public:
    FrozenBus();
    ~FrozenBus();

private:
    const TempFolder folder;
    const Platform::Descriptor listener;
};

} // namespace BrelkEngine::Testing
