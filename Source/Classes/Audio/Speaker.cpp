#include "Classes/Audio/Speaker.h"

#include "Classes/Audio/AudioDevice.h"
#include "Classes/Audio/AudioFilter.h"
#include "Classes/Audio/OpenAL.h"
#include "Classes/Audio/Sound.h"

#include <set>

namespace BrelkEngine {

namespace {

/// Never destroyed, since speakers may outlive everything else.
std::set<Speaker*>& GetSourceOwners() {
    static auto* const owners = new std::set<Speaker*>;
    return *owners;
}

} // namespace

Speaker::~Speaker() {
    GetSourceOwners().erase(this);
}

bool Speaker::AcquireSource() {
    if (GetSource()) return true;
    source = std::make_unique<Audio::Handle>(Audio::Handle::Kind::Source);
    if (!GetSource() && std::ranges::any_of(GetSourceOwners(), &Speaker::GiveUpSource))
        source = std::make_unique<Audio::Handle>(Audio::Handle::Kind::Source);
    if (!GetSource()) return false;
    GetSourceOwners().insert(this);
    SendSettings();
    return true;
}

/// False for a speaker that is sounding or has none.
bool Speaker::GiveUpSource() {
    if (!GetSource() || IsSounding()) return false;
    const bool hasEnded = state == SPEAKER_PLAYING && GetState() == SPEAKER_STOPPED;
    if (hasEnded) Stop();
    source.reset();
    return true;
}

void Speaker::SendSettings() {
    Set(AL_BUFFER, static_cast<int>(buffer ? buffer->Get() : 0));
    if (state == SPEAKER_STOPPED && time > 0) Set(AL_SEC_OFFSET, time);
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

void Speaker::Start() {
    const bool inaudible = range > 0 && position.DistanceToPoint(GetAudioListenerPosition()) > range;
    if (inaudible && !looping) {
        state = SPEAKER_PLAYING;
    } else if (AcquireSource()) {
        state = SPEAKER_PLAYING;
        alSourcePlay(GetSource());
    }
}

void Speaker::Play() {
    if (sound) Attach(sound->buffer); // it may have been reloaded
    if (buffer) Start();
}

void Speaker::Pause() {
    const float reached = GetState() == SPEAKER_STOPPED ? 0 : GetTime();
    Stop();
    state = SPEAKER_PAUSED;
    time = reached;
}

void Speaker::Resume() {
    if (!buffer || state != SPEAKER_PAUSED || !AcquireSource()) return;
    Set(AL_SEC_OFFSET, time);
    Start();
}

void Speaker::Stop() {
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
    return state == SPEAKER_PLAYING && GetOutputState() == AL_STOPPED ? SPEAKER_STOPPED : state;
}

bool Speaker::IsSounding() const {
    return GetOutputState() == AL_PLAYING;
}

void Speaker::SetTime(float seconds) {
    time = seconds;
    if (state != SPEAKER_PAUSED) Set(AL_SEC_OFFSET, seconds);
}

float Speaker::GetTime() const {
    float seconds = 0;
    if (GetSource()) alGetSourcef(GetSource(), AL_SEC_OFFSET, &seconds);
    return state == SPEAKER_PAUSED ? time : seconds;
}

void Speaker::RecordTime() {
    if (!buffer) return;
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
    filters[send] = std::move(filter);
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
    if (!speaker->AcquireSource()) return nullptr;
    speaker->SetSound(std::move(sound));
    return speaker;
}

} // namespace BrelkEngine
