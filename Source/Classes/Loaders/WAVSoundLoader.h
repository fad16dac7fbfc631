#pragma once

#include "Classes/Files/Loader.h"

namespace BrelkEngine::Core {

/// Reads RIFF WAVE files of 8- or 16-bit samples, mono or stereo. A file that is cut off loads as far as it goes.
class WAVSoundLoader : public Loader {
public:
    bool Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Asset>& asset, int flags) override;
};

} // namespace BrelkEngine::Core
