#pragma once

#include "Classes/Files/Asset.h"

namespace BrelkEngine {

class Buffer;
class Speaker;

namespace Audio {
class Handle;
}

enum SoundFormat : int {
    SOUND_MONO8 = 1,
    SOUND_STEREO8,
    SOUND_MONO16,
    SOUND_STEREO16,
    SOUND_MONO32,
    SOUND_STEREO32,
};

/// Samples that speakers play. Only mono sounds have a place in the world. Main thread only.
class Sound : public Asset {
public:
    ~Sound() override;

    /// Speakers that are playing the old samples finish with them.
    void Unload() override;
    bool Reload(int flags = LOAD_DEFAULT) override;
    bool Load(const std::shared_ptr<Stream>& stream, int flags = LOAD_DEFAULT) override;

    /// A sound with the same samples and a speaker of its own.
    std::shared_ptr<Asset> Copy() override;

    /// For loaders: hands interleaved samples to the device. False unless they have 8 or 16 bits and 1 or 2 channels.
    bool Finalize(const Buffer& samples, int frequency, int channels, int bits);

    /// In seconds.
    float Length() const { return description.length; }
    int GetChannels() const { return description.channels; }
    int GetFrequency() const { return description.frequency; }
    SoundFormat GetFormat() const { return description.format; }

    /// The OpenAL buffer; 0 until loaded.
    unsigned GetBuffer() const;

    /// Starts the sound's own speaker over. The sound stays alive until it has played out. Null without audio.
    std::shared_ptr<Speaker> Play();

    /// That speaker; null until then.
    const std::shared_ptr<Speaker>& GetSpeaker() const { return speaker; }

    /// Lets go of the sounds that Play() keeps alive: those that have ended, or `all`.
    static void ReleasePlayed(bool all = false);

private:
    friend class Speaker;

    struct {
        float length = 0;
        int channels = 0;
        int frequency = 0;
        SoundFormat format = SOUND_MONO8;
    } description;
    std::shared_ptr<Audio::Handle> buffer; // shared with speakers: OpenAL cannot delete a buffer that is in use
    std::shared_ptr<Speaker> speaker;
};

/// Reads WAV files. Null when there is no audio device.
std::shared_ptr<Sound> LoadSound(const WString& path, int flags = LOAD_DEFAULT);
std::shared_ptr<Sound> LoadSound(const std::shared_ptr<Stream>& stream, int flags = LOAD_DEFAULT);

} // namespace BrelkEngine
