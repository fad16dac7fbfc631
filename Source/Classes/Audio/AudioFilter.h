#pragma once

#include "Classes/Audio/Handle.h"
#include "Classes/Files/Asset.h"

#include <optional>

namespace BrelkEngine {

/// An effect, such as reverb, that speakers send their sound through. See Docs/Audio.md for the file. Main thread only.
class AudioFilter : public Asset {
public:
    ~AudioFilter() override;

    void Unload() override;

    /// Always false: speakers are connected to the effect as it was loaded.
    bool Reload(int flags = LOAD_DEFAULT) override;
    bool Load(const std::shared_ptr<Stream>& stream, int flags = LOAD_DEFAULT) override;

    /// The OpenAL objects; 0 until loaded.
    unsigned GetEffect() const { return effect ? effect->Get() : 0; }
    unsigned GetEffectSlot() const { return slot ? slot->Get() : 0; }

private:
    std::optional<Audio::Handle> effect;
    std::optional<Audio::Handle> slot;
};

/// Null when the file is missing or malformed, and when the device has no effects.
std::shared_ptr<AudioFilter> LoadAudioFilter(const WString& path, int flags = LOAD_DEFAULT);

} // namespace BrelkEngine
