#include "Classes/Audio/Sound.h"

#include "Classes/Audio/AudioDevice.h"
#include "Classes/Audio/OpenAL.h"
#include "Classes/Audio/Speaker.h"
#include "Classes/Core/GameEngine.h"
#include "Classes/Files/AssetLoading.h"
#include "Classes/Files/Buffer.h"
#include "Classes/Files/Loader.h"

#include <climits>

namespace BrelkEngine {

namespace {

struct PlayedSounds : std::set<std::shared_ptr<Sound>> {};

WString ShownSoundPath(const WString& path) {
    return "\"" + WithoutAppDir(path) + "\"";
}

} // namespace

Sound::~Sound() {
    if (!path.empty()) Print("Deleting sound " + ShownSoundPath(path));
}

void Sound::Unload() {
    buffer = nullptr;
    description = {};
}

bool Sound::Reload(int flags) {
    if (!InitAudio()) return false;
    Unload();
    return Asset::Reload(flags);
}

bool Sound::Load(const std::shared_ptr<Stream>& stream, int flags) {
    return stream && RunLoaders(Core::LoaderKind::Sound, stream, flags);
}

std::shared_ptr<Asset> Sound::Copy() {
    auto copy = std::make_shared<Sound>();
    copy->description = description;
    copy->buffer = buffer;
    return copy;
}

bool Sound::Finalize(const Buffer& samples, int frequency, int channels, int bits) {
    Unload();
    if ((bits != 8 && bits != 16) || (channels != 1 && channels != 2) || frequency <= 0 || !InitAudio()) return false;
    const auto format = SoundFormat((bits == 8 ? SOUND_MONO8 : SOUND_MONO16) + channels - 1);
    constexpr ALenum DEVICE_FORMATS[] = {AL_FORMAT_MONO8, AL_FORMAT_STEREO8, AL_FORMAT_MONO16, AL_FORMAT_STEREO16};
    const int frameSize = bits / 8 * channels;
    const int frames = static_cast<int>(std::min<uint64_t>(samples.GetSize(), INT_MAX) / frameSize);

    auto filled = std::make_shared<Audio::Handle>(Audio::Handle::Kind::Buffer);
    alGetError(); // forgets earlier errors
    alBufferData(filled->Get(), DEVICE_FORMATS[format - SOUND_MONO8], samples.Data(), frames * frameSize, frequency);
    if (alGetError() != AL_NO_ERROR) return false;
    buffer = std::move(filled);
    description = {static_cast<float>(frames) / frequency, channels, frequency, format};
    return true;
}

unsigned Sound::GetBuffer() const {
    return buffer ? buffer->Get() : 0;
}

std::shared_ptr<Speaker> Sound::Play() {
    ReleasePlayed();
    if (!speaker) speaker = CreateSpeaker();
    if (!speaker) return nullptr;

    // The speaker gets only the samples: owning its owner would keep both alive for ever.
    speaker->sound = nullptr;
    speaker->Attach(buffer);
    speaker->Play();
    Core::Global<PlayedSounds>().insert(Self<Sound>());
    return speaker;
}

void Sound::ReleasePlayed(bool all) {
    PlayedSounds played;
    played.swap(Core::Global<PlayedSounds>());
    for (const auto& sound : played)
        if (!all && sound->speaker->GetState() == SPEAKER_PLAYING) Core::Global<PlayedSounds>().insert(sound);
}

std::shared_ptr<Sound> LoadSound(const WString& path, int flags) {
    if (path.empty() || !InitAudio()) return nullptr;
    return LoadCachedAsset<Sound>(path, flags, [flags](Sound& sound) {
        if (!(flags & LOAD_QUIET)) Print("Loading sound " + ShownSoundPath(sound.GetPath()) + "...");
        if (sound.Reload(flags)) return true;
        Warn("Error: Failed to load sound " + ShownSoundPath(sound.GetPath()));
        return false;
    });
}

std::shared_ptr<Sound> LoadSound(const std::shared_ptr<Stream>& stream, int flags) {
    auto sound = std::make_shared<Sound>();
    return stream && sound->ReloadFrom(stream, flags) ? sound : nullptr;
}

} // namespace BrelkEngine
