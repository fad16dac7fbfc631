#include "Classes/Audio/AudioFilter.h"

#include "Classes/Audio/AudioDevice.h"
#include "Classes/Audio/OpenAL.h"
#include "Classes/Files/AssetJson.h"
#include "Classes/Files/AssetLoading.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Stream.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine {

namespace {

constexpr std::pair<const char*, ALenum> REVERB_KEYS[] = {
    {"AirAbsorptionGainHF", AL_EAXREVERB_AIR_ABSORPTION_GAINHF},
    {"DecayHFRatio", AL_EAXREVERB_DECAY_HFRATIO},
    {"DecayLFRatio", AL_EAXREVERB_DECAY_LFRATIO},
    {"DecayTime", AL_EAXREVERB_DECAY_TIME},
    {"Density", AL_EAXREVERB_DENSITY},
    {"Diffusion", AL_EAXREVERB_DIFFUSION},
    {"EchoDepth", AL_EAXREVERB_ECHO_DEPTH},
    {"EchoTime", AL_EAXREVERB_ECHO_TIME},
    {"Gain", AL_EAXREVERB_GAIN},
    {"GainHF", AL_EAXREVERB_GAINHF},
    {"GainLF", AL_EAXREVERB_GAINLF},
    {"HFReference", AL_EAXREVERB_HFREFERENCE},
    {"LateReverbGain", AL_EAXREVERB_LATE_REVERB_GAIN},
    {"LateReverbPan", AL_EAXREVERB_LATE_REVERB_PAN},
    {"LFReference", AL_EAXREVERB_LFREFERENCE},
    {"LateReverbDelay", AL_EAXREVERB_LATE_REVERB_DELAY},
    {"ModulationDepth", AL_EAXREVERB_MODULATION_DEPTH},
    {"ModulationTime", AL_EAXREVERB_MODULATION_TIME},
    {"ReflectionsDelay", AL_EAXREVERB_REFLECTIONS_DELAY},
    {"ReflectionsGain", AL_EAXREVERB_REFLECTIONS_GAIN},
    {"ReflectionsPan", AL_EAXREVERB_REFLECTIONS_PAN},
    {"RoomRolloffFactor", AL_EAXREVERB_ROOM_ROLLOFF_FACTOR},
};

void SetReverbParameters(ALuint effect, const Json& settings) {
    for (const auto& [key, parameter] : REVERB_KEYS)
        if (const Json& value = Member(settings, key); value.is_number())
            alEffectf(effect, parameter, value.get<float>());
    if (const Json& limit = Member(settings, "DecayHFLimit"); limit.is_number_unsigned())
        alEffecti(effect, AL_EAXREVERB_DECAY_HFLIMIT, ValueOr(limit, 0));
}

} // namespace

AudioFilter::~AudioFilter() {
    if (!path.empty()) Print("Deleting audio filter " + ShownPath(path));
}

void AudioFilter::Unload() {
    slot.reset();
    effect.reset();
}

bool AudioFilter::Reload(int) {
    return false;
}

bool AudioFilter::Load(const std::shared_ptr<Stream>& stream, int) {
    Unload();
    if (!stream) return false;
    if (!stream->GetPath().empty()) Print("Loading audio filter " + ShownPath(stream->GetPath()));

    const Json settings = Member(LoadAssetJson(stream), "audioFilter");
    const int type = Member(settings, "type").is_number_unsigned() ? ValueOr(settings["type"], 0) : AL_EFFECT_NULL;
    const bool known = type == AL_EFFECT_EAXREVERB || (type >= AL_EFFECT_REVERB && type <= AL_EFFECT_EQUALIZER);
    if (!known || !InitAudio() || !Audio::HasEffects()) return false;

    effect.emplace(Audio::Handle::Kind::Effect);
    slot.emplace(Audio::Handle::Kind::EffectSlot);
    if (!GetEffect() || !GetEffectSlot()) return false;
    alEffecti(GetEffect(), AL_EFFECT_TYPE, type);
    if (type == AL_EFFECT_EAXREVERB) SetReverbParameters(GetEffect(), settings);
    alAuxiliaryEffectSloti(GetEffectSlot(), AL_EFFECTSLOT_EFFECT, GetEffect());
    return true;
}

std::shared_ptr<AudioFilter> LoadAudioFilter(const WString& path, int flags) {
    return LoadCachedAsset<AudioFilter>(
        path, flags, [flags](AudioFilter& filter) { return filter.Load(ReadFile(filter.GetPath()), flags); });
}

} // namespace BrelkEngine
