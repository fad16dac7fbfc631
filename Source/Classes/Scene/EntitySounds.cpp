#include "Classes/Scene/Entity.h"

#include "Classes/Audio/AudioDevice.h"
#include "Classes/Audio/Sound.h"
#include "Classes/Audio/Speaker.h"
#include "Classes/Scene/EntityPhysics.h"

namespace BrelkEngine {

std::shared_ptr<Speaker> Entity::EmitSound(const std::shared_ptr<Sound>& sound, float range, float volume, float pitch,
                                           bool loop, bool cull) {
    if (!sound) return nullptr;
    const bool cullable = cull && !loop && range > 0 && sound->GetChannels() == 1;
    if (cullable && GetDistance(GetAudioListenerPosition()) > range) return nullptr;

    UpdateSounds(); // or an entity that does not move would keep those that have ended
    auto speaker = CreateSpeaker(sound);
    if (!speaker) return nullptr;
    speaker->emitter = Self<Entity>();
    speaker->wasEmitted = true;
    speaker->SetVolume(volume);
    speaker->SetPitch(pitch);
    speaker->SetLooping(loop);
    speaker->SetRange(range);
    speaker->Play();
    return speaker;
}

void Entity::CarrySpeaker(const std::shared_ptr<Speaker>& speaker) {
    speaker->SetPosition(GetPosition(true));
    if (IsMovedByPhysics()) speaker->SetVelocity(physics.velocity);
    if (std::ranges::find(speakers, speaker) == speakers.end()) speakers.push_back(speaker);
}

void Entity::UpdateSounds() {
    std::erase_if(speakers, [this](const auto& speaker) {
        speaker->SetPosition(GetPosition(true));
        const SpeakerState state = speaker->GetState();
        const bool neverStarted = state == SPEAKER_PLAYING && !speaker->IsSounding();
        return state == SPEAKER_STOPPED || (neverStarted && speaker.use_count() == 1);
    });
}

void Entity::StopSounds(bool loopingOnly) {
    std::erase_if(speakers, [&](const auto& speaker) {
        if (loopingOnly && !speaker->GetLooping()) return false;
        speaker->Stop();
        return true;
    });
}

void Entity::SetSoundVelocity(const Vec3& value) {
    for (const auto& speaker : speakers) speaker->SetVelocity(value);
}

} // namespace BrelkEngine
