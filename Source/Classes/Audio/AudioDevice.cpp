#include "Classes/Audio/AudioDevice.h"

#include "Classes/Audio/OpenAL.h"
#include "Classes/Audio/Sound.h"
#include "Classes/Audio/Speaker.h"
#include "Classes/Core/GameEngine.h"
#include "Classes/Core/Report.h"
#include "Classes/Scene/Entity.h"
#include "Classes/Scene/World.h"

#include <cstdio>
#include <list>

namespace BrelkEngine {

using Audio::MirrorZ;

namespace {

ALCdevice* device = nullptr;
ALCcontext* context = nullptr;
int openings = 0;
bool hrtfOn = false;

/// The ears are those of its listener entity, which may move until the last static object is destroyed.
std::weak_ptr<World>& GetHeardWorld() {
    return Core::Global<std::weak_ptr<World>>();
}

void PlaceListener() {
    const auto world = GetHeardWorld().lock();
    const auto listener = world ? world->GetListener() : nullptr;
    if (!device || !listener) return;
    const Mat4 matrix = listener->GetMatrix(true);
    const Vec3 position = matrix * Vec3(0, 0, 0);
    const auto direction = [&](const Vec3& axis) { return MirrorZ(matrix * axis - position).Normalize(); };
    const Vec3 at = direction({0, 0, 1}), up = direction({0, 1, 0}), mirrored = MirrorZ(position);
    const float orientation[] = {at.x, at.y, at.z, up.x, up.y, up.z};
    alListener3f(AL_POSITION, mirrored.x, mirrored.y, mirrored.z);
    alListenerfv(AL_ORIENTATION, orientation);
}

struct ReverbParameter {
    float ReverbProperties::* field;
    ALenum extended;
    ALenum standard; ///< 0 where the standard reverb lacks it
};

constexpr ReverbParameter REVERB_PARAMETERS[] = {
    {&ReverbProperties::density, AL_EAXREVERB_DENSITY, AL_REVERB_DENSITY},
    {&ReverbProperties::diffusion, AL_EAXREVERB_DIFFUSION, AL_REVERB_DIFFUSION},
    {&ReverbProperties::gain, AL_EAXREVERB_GAIN, AL_REVERB_GAIN},
    {&ReverbProperties::gainHF, AL_EAXREVERB_GAINHF, AL_REVERB_GAINHF},
    {&ReverbProperties::gainLF, AL_EAXREVERB_GAINLF, 0},
    {&ReverbProperties::decayTime, AL_EAXREVERB_DECAY_TIME, AL_REVERB_DECAY_TIME},
    {&ReverbProperties::decayHFRatio, AL_EAXREVERB_DECAY_HFRATIO, AL_REVERB_DECAY_HFRATIO},
    {&ReverbProperties::decayLFRatio, AL_EAXREVERB_DECAY_LFRATIO, 0},
    {&ReverbProperties::reflectionsGain, AL_EAXREVERB_REFLECTIONS_GAIN, AL_REVERB_REFLECTIONS_GAIN},
    {&ReverbProperties::reflectionsDelay, AL_EAXREVERB_REFLECTIONS_DELAY, AL_REVERB_REFLECTIONS_DELAY},
    {&ReverbProperties::lateReverbGain, AL_EAXREVERB_LATE_REVERB_GAIN, AL_REVERB_LATE_REVERB_GAIN},
    {&ReverbProperties::lateReverbDelay, AL_EAXREVERB_LATE_REVERB_DELAY, AL_REVERB_LATE_REVERB_DELAY},
    {&ReverbProperties::echoTime, AL_EAXREVERB_ECHO_TIME, 0},
    {&ReverbProperties::echoDepth, AL_EAXREVERB_ECHO_DEPTH, 0},
    {&ReverbProperties::modulationTime, AL_EAXREVERB_MODULATION_TIME, 0},
    {&ReverbProperties::modulationDepth, AL_EAXREVERB_MODULATION_DEPTH, 0},
    {&ReverbProperties::airAbsorptionGainHF, AL_EAXREVERB_AIR_ABSORPTION_GAINHF, AL_REVERB_AIR_ABSORPTION_GAINHF},
    {&ReverbProperties::hfReference, AL_EAXREVERB_HFREFERENCE, 0},
    {&ReverbProperties::lfReference, AL_EAXREVERB_LFREFERENCE, 0},
    {&ReverbProperties::roomRolloffFactor, AL_EAXREVERB_ROOM_ROLLOFF_FACTOR, AL_REVERB_ROOM_ROLLOFF_FACTOR},
};

} // namespace

ALCdevice* Audio::GetDevice() {
    return device;
}
int Audio::GetOpening() {
    return device ? openings : 0;
}
bool Audio::HasEffects() {
    return device && alcIsExtensionPresent(device, "ALC_EXT_EFX");
}

bool InitAudio() {
    if (device) return true;
    if (GetEngine()->IsShuttingDown()) return false;
    device = alcOpenDevice(nullptr);
    if (!device) {
        Warn("Error: Failed to initialize sound device.");
        return false;
    }
    context = alcCreateContext(device, nullptr);
    if (!context) {
        ShutdownAudio();
        Warn("Failed to initialize sound context.");
        return false;
    }
    if (openings++ == 0) GetEngine()->AtShutdown(ShutdownAudio);
    alcMakeContextCurrent(context);
    alDistanceModel(AL_LINEAR_DISTANCE);
    PlaceListener();
    return true;
}

void ShutdownAudio() {
    if (!device) return;
    Sound::ReleasePlayed(true);
    alcMakeContextCurrent(nullptr);
    if (context) alcDestroyContext(std::exchange(context, nullptr));
    alcCloseDevice(std::exchange(device, nullptr));
    hrtfOn = false;
}

void UpdateAudioListener(const std::shared_ptr<World>& world) {
    if (world && world->GetListener()) GetHeardWorld() = world;
    if (!device) return;
    Sound::ReleasePlayed();
    PlaceListener();
    Speaker::ShareSources();
}

void MoveAudioListener(const std::shared_ptr<World>& world) {
    auto& heardWorld = GetHeardWorld();
    if (heardWorld.expired()) heardWorld = world;
    if (heardWorld.lock() == world) PlaceListener();
}

Vec3 GetAudioListenerPosition() {
    Vec3 position;
    if (device) alGetListener3f(AL_POSITION, &position.x, &position.y, &position.z);
    return MirrorZ(position);
}

bool SetHRTF(bool on) {
    if (on == hrtfOn) return true;
    if (!InitAudio() || !alcIsExtensionPresent(device, "ALC_SOFT_HRTF")) return false;
    ALCint available = 0;
    alcGetIntegerv(device, ALC_NUM_HRTF_SPECIFIERS_SOFT, 1, &available);
    if (on && available == 0) {
        Print("Error: No HRTFs found");
        return false;
    }
    // OpenAL Soft 1.19 crashes on a reset with a gap between the effect slots, which each released filter leaves.
    std::list<Audio::Handle> gaps;
    while (gaps.emplace_back(Audio::Handle::Kind::EffectSlot).Get()) {
    }
    const ALCint attributes[] = {ALC_HRTF_SOFT, on, ALC_HRTF_ID_SOFT, 0, 0};
    if (!alcResetDeviceSOFT(device, attributes)) {
        Print("Error: Failed to reset sound device");
        Print(alcGetString(device, alcGetError(device)));
        return false;
    }
    hrtfOn = on;
    return true;
}

unsigned CreateReverbEffect(const ReverbProperties& properties) {
    if (!InitAudio() || !Audio::HasEffects()) return 0;
    alGetError(); // forgets earlier errors
    ALuint effect = 0;
    alGenEffects(1, &effect);

    const bool extended = alGetEnumValue("AL_EFFECT_EAXREVERB") != 0;
    if (!extended) Print("Using Standard Reverb");
    alEffecti(effect, AL_EFFECT_TYPE, extended ? AL_EFFECT_EAXREVERB : AL_EFFECT_REVERB);
    alEffecti(effect, extended ? AL_EAXREVERB_DECAY_HFLIMIT : AL_REVERB_DECAY_HFLIMIT, properties.decayHFLimit);
    for (const auto& parameter : REVERB_PARAMETERS) {
        if (const ALenum name = extended ? parameter.extended : parameter.standard)
            alEffectf(effect, name, properties.*parameter.field);
    }
    if (extended) {
        alEffectfv(effect, AL_EAXREVERB_REFLECTIONS_PAN, &properties.reflectionsPan.x);
        alEffectfv(effect, AL_EAXREVERB_LATE_REVERB_PAN, &properties.lateReverbPan.x);
    }

    const ALenum error = alGetError();
    if (error == AL_NO_ERROR) return effect;
    std::fprintf(stderr, "OpenAL error: %s\n", alGetString(error));
    if (alIsEffect(effect)) alDeleteEffects(1, &effect);
    return 0;
}

} // namespace BrelkEngine
