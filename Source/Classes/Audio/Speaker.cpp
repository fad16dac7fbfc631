#include "Classes/Audio/Speaker.h"

#include "Classes/Audio/AudioDevice.h"
#include "Classes/Audio/AudioFilter.h"
#include "Classes/Audio/OpenAL.h"
#include "Classes/Audio/Sound.h"
#include "Classes/Scene/Entity.h"

#include <cmath>
#include <set>

namespace BrelkEngine {

namespace {

using Speakers = std::set<Speaker*>;

/// Never destroyed, since speakers may outlive everything else.
Speakers& GetSourceOwners() {
    static auto* const owners = new Speakers;
    return *owners;
}

Speakers& GetMutedSpeakers() {
    static auto* const muted = new Speakers;
    return *muted;
}

} // namespace

Speaker::~Speaker() {
    GetSourceOwners().erase(this);
    GetMutedSpeakers().erase(this);
}

float Speaker::GetLoudness() const {
    const float distance = range > 0 ? position.DistanceToPoint(GetAudioListenerPosition()) / range : 0;
    return volume * Max(1 - distance, 0.0f);
}

/// Takes the source of the speaker that needs it least, unless all are playing at that loudness or above.
bool Speaker::AcquireSource(float loudness) {
    if (GetSource()) return true;
    source = std::make_unique<Audio::Handle>(Audio::Handle::Kind::Source);
    while (!GetSource() && !GetSourceOwners().empty()) {
        const auto getNeed = [](const Speaker* owner) { return owner->IsSounding() ? owner->GetLoudness() : -1; };
        Speaker* const quietest = *std::ranges::min_element(GetSourceOwners(), {}, getNeed);
        if (getNeed(quietest) >= loudness) return false;
        quietest->GiveUpSource();
        source = std::make_unique<Audio::Handle>(Audio::Handle::Kind::Source);
    }
    if (!GetSource()) return false;
    GetSourceOwners().insert(this);
    SendSettings();
    return true;
}

void Speaker::GiveUpSource() {
    if (IsSounding())
        Mute(GetTime());
    else if (state == SPEAKER_PLAYING && GetState() == SPEAKER_STOPPED)
        Stop();
    source.reset();
    GetSourceOwners().erase(this);
}

float Speaker::GetLength() const {
    if (!buffer || !buffer->Get()) return 0;
    const auto get = [&](int parameter) {
        ALint value = 0;
        alGetBufferi(buffer->Get(), parameter, &value);
        return value;
    };
    const int bytesPerSecond = get(AL_FREQUENCY) * get(AL_CHANNELS) * get(AL_BITS) / 8;
    return bytesPerSecond > 0 ? static_cast<float>(get(AL_SIZE)) / bytesPerSecond : 0;
}

void Speaker::Mute(float from) {
    time = from;
    mutedSince = std::chrono::steady_clock::now();
    GetMutedSpeakers().insert(this);
}

void Speaker::Unmute() {
    mutedSince.reset();
    GetMutedSpeakers().erase(this);
}

void Speaker::ShareSources() {
    std::vector<std::pair<float, Speaker*>> audible;
    for (Speaker* speaker : GetMutedSpeakers())
        if (const float loudness = speaker->GetLoudness(); loudness > 0 && speaker->IsSounding())
            audible.emplace_back(loudness, speaker);
    std::ranges::sort(audible, std::greater());
    for (const auto& [loudness, speaker] : audible) {
        if (!speaker->AcquireSource(loudness)) return;
        speaker->Start(speaker->GetTime());
    }
}

void Speaker::SendSettings() {
    Set(AL_BUFFER, static_cast<int>(buffer ? buffer->Get() : 0));
    SetVolume(volume);
    SetPitch(pitch);
    SetLooping(looping);
    SetRange(range);
    Set(AL_VELOCITY, velocity);
    SetDirection(direction);
    SetConeAngles(coneAngles.x, coneAngles.y);
    for (int send = 0; send < std::ssize(filters); ++send) SendFilter(send);
}

void Speaker::Set(int parameter, float value) {
    if (GetSource()) alSourcef(GetSource(), parameter, value);
}

void Speaker::Set(int parameter, int value) {
    if (GetSource()) alSourcei(GetSource(), parameter, value);
}

void Speaker::Set(int parameter, const Vec3& value) {
    const Vec3 mirrored = Audio::MirrorZ(value);
    if (GetSource()) alSource3f(GetSource(), parameter, mirrored.x, mirrored.y, mirrored.z);
}

void Speaker::SetSound(std::shared_ptr<Sound> value) {
    Attach(value ? value->buffer : nullptr);
    sound = std::move(value);
}

void Speaker::Attach(const std::shared_ptr<Audio::Handle>& samples) {
    if (samples == buffer) return;
    Stop(); // OpenAL refuses to change the buffer of a playing source
    Set(AL_BUFFER, static_cast<int>(samples ? samples->Get() : 0));
    buffer = samples;
}

void Speaker::Start(float from) {
    if (const auto entity = emitter.lock()) entity->CarrySpeaker(Self<Speaker>());
    const bool inRange = range <= 0 || position.DistanceToPoint(GetAudioListenerPosition()) <= range;
    Unmute();
    if (inRange || looping) {
        if (GetSource() || (inRange && AcquireSource(GetLoudness()))) {
            if (from > 0) Set(AL_SEC_OFFSET, from);
            alSourcePlay(GetSource());
        } else {
            Mute(from);
        }
    }
    state = SPEAKER_PLAYING;
}

void Speaker::Play() {
    if (sound) Attach(sound->buffer); // it may have been reloaded
    if (buffer) Start(state == SPEAKER_STOPPED ? time : 0);
}

void Speaker::Pause() {
    const bool hasPlayed = state == SPEAKER_PLAYING || wasEmitted; // entities emit what plays at once
    if (hasPlayed && !IsSounding()) return;
    const float reached = state == SPEAKER_STOPPED ? 0 : GetTime();
    Stop();
    state = SPEAKER_PAUSED;
    time = reached;
}

void Speaker::Resume() {
    if (buffer && state == SPEAKER_PAUSED) Start(time);
}

void Speaker::Stop() {
    Unmute();
    state = SPEAKER_STOPPED;
    time = 0;
    if (GetSource()) alSourceStop(GetSource());
}

int Speaker::GetOutputState() const {
    if (!source) return AL_INITIAL;
    ALint output = AL_STOPPED;
    if (GetSource()) alGetSourcei(GetSource(), AL_SOURCE_STATE, &output);
    return output;
}

SpeakerState Speaker::GetState() {
    const bool hasEnded = mutedSince ? !IsSounding() : GetOutputState() == AL_STOPPED;
    return state == SPEAKER_PLAYING && hasEnded ? SPEAKER_STOPPED : state;
}

bool Speaker::IsSounding() const {
    return mutedSince ? looping || GetTime() < GetLength() : GetOutputState() == AL_PLAYING;
}

void Speaker::SetTime(float seconds) {
    if (mutedSince) return Mute(seconds);
    time = seconds;
    if (state != SPEAKER_PAUSED) Set(AL_SEC_OFFSET, seconds);
}

float Speaker::GetTime() const {
    if (mutedSince) {
        const std::chrono::duration<float> elapsed = std::chrono::steady_clock::now() - *mutedSince;
        const float reached = time + elapsed.count() * pitch, length = GetLength();
        return looping && length > 0 ? std::fmod(reached, length) : reached;
    }
    float seconds = 0;
    if (GetSource()) alGetSourcef(GetSource(), AL_SEC_OFFSET, &seconds);
    return state == SPEAKER_PAUSED ? time : seconds;
}

void Speaker::RecordTime() {
    if (!buffer) return;
    if (mutedSince) return Mute(GetTime());
    time = GetTime();
    state = SPEAKER_PLAYING;
}

void Speaker::SetRange(float value) {
    range = value;
    Set(AL_SOURCE_RELATIVE, range > 0 ? AL_FALSE : AL_TRUE);
    SendPosition();
    if (range <= 0) return;
    Set(AL_REFERENCE_DISTANCE, 0.0f);
    Set(AL_ROLLOFF_FACTOR, 1.0f);
    Set(AL_ROOM_ROLLOFF_FACTOR, 1.0f); // for what goes through filters
    Set(AL_MAX_DISTANCE, range);
}

void Speaker::SetPosition(const Vec3& value) {
    position = value;
    SendPosition();
}

void Speaker::SendPosition() {
    Set(AL_POSITION, range > 0 ? position : Vec3());
}

void Speaker::SetVelocity(const Vec3& value) {
    if (std::exchange(velocity, value) != value) Set(AL_VELOCITY, value);
}

void Speaker::SetDirection(const Vec3& value) {
    Set(AL_DIRECTION, direction = value);
    Set(AL_CONE_OUTER_GAIN, 0.0f);
}

void Speaker::SetConeAngles(float inner, float outer) {
    coneAngles = Vec2(inner, outer);
    Set(AL_CONE_INNER_ANGLE, inner);
    Set(AL_CONE_OUTER_ANGLE, outer);
    Set(AL_CONE_OUTER_GAIN, 0.0f);
}

void Speaker::SetVolume(float value) {
    Set(AL_GAIN, volume = value);
}
void Speaker::SetPitch(float value) {
    if (mutedSince) Mute(GetTime());
    Set(AL_PITCH, pitch = value);
}

void Speaker::SetLooping(bool value) {
    looping = value;
    Set(AL_LOOPING, value ? AL_TRUE : AL_FALSE);
}

void Speaker::SetFilter(std::shared_ptr<AudioFilter> filter, int send) {
    if (!Audio::HasEffects()) return;
    ALCint sends = 0;
    alcGetIntegerv(Audio::GetDevice(), ALC_MAX_AUXILIARY_SENDS, 1, &sends);
    if (send < 0 || send >= sends) return;
    filters.resize(sends);
    filters[send].swap(filter); // the former one goes last, since OpenAL keeps a slot that the source still uses
    SendFilter(send);
}

void Speaker::SendFilter(int send) {
    const auto& filter = filters[send];
    if (GetSource())
        alSource3i(GetSource(), AL_AUXILIARY_SEND_FILTER, filter ? filter->GetEffectSlot() : AL_EFFECTSLOT_NULL, send,
                   AL_FILTER_NULL);
}

std::shared_ptr<Speaker> Speaker::Copy() const {
    auto copy = CreateSpeaker(sound);
    if (!copy) return nullptr;
    copy->Attach(buffer);
    copy->SetPosition(position);
    copy->SetVolume(volume);
    copy->SetLooping(looping);
    copy->SetPitch(pitch);
    copy->SetRange(range);
    copy->SetVelocity(velocity);
    copy->SetTime(time);
    return copy;
}

std::shared_ptr<Speaker> CreateSpeaker(std::shared_ptr<Sound> sound) {
    if (!InitAudio()) return nullptr;
    auto speaker = std::make_shared<Speaker>();
    speaker->AcquireSource(0);
    speaker->SetSound(std::move(sound));
    return speaker;
}

} // namespace BrelkEngine
