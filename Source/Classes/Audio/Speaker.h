#pragma once

#include "Classes/Audio/Handle.h"
#include "Classes/Core/Object.h"
#include "Classes/Math/Vector.h"

#include <chrono>
#include <optional>

namespace BrelkEngine {

class AudioFilter;
class Entity;
class Sound;

enum SpeakerState : int { SPEAKER_STOPPED = 0, SPEAKER_PLAYING = 1, SPEAKER_PAUSED = 2 };

/// Plays one sound at a position in the world, for as long as somebody holds it. Main thread only.
class Speaker : public Object {
public:
    ~Speaker() override;

    /// Stops what was playing. Null leaves the speaker without a sound.
    void SetSound(std::shared_ptr<Sound> value);
    const std::shared_ptr<Sound>& GetSound() const { return sound; }

    /// Plays from the start, or from where SetTime() has put a speaker that is not playing. Out of range of the
    /// listener, a sound that does not loop is not started.
    void Play();

    /// Stops playback and keeps the position for Resume(). What has ended, or was too far away to start, stays silent.
    /// So does what the game has stopped, if an entity emitted it.
    void Pause();
    void Resume();
    void Stop();

    /// A sound that has played out counts as stopped.
    SpeakerState GetState();

    /// Whether it is under way, if only in silence because the device has no source for it. Unlike GetState(), false
    /// for a sound that was out of range at its start.
    bool IsSounding() const;

    /// The position in the sound, in seconds.
    void SetTime(float seconds);
    float GetTime() const;

    /// Counts as playing from here on, and notes the position, without touching the output.
    void RecordTime();

    /// Distance in metres over which the sound fades to silence. 0 or less plays it at the listener.
    void SetRange(float value);
    void SetPosition(const Vec3& value);

    /// Metres per second, for the Doppler effect.
    void SetVelocity(const Vec3& value);

    /// Makes the speaker directional: full volume inside the inner cone and silent outside the outer. Degrees.
    void SetDirection(const Vec3& value);
    void SetConeAngles(float inner, float outer);

    void SetVolume(float value);
    float GetVolume() const { return volume; }
    void SetPitch(float value);
    float GetPitch() const { return pitch; }
    void SetLooping(bool value);
    bool GetLooping() const { return looping; }

    /// Also sends the sound through the filter; null ends that. Sends that the device lacks are ignored.
    void SetFilter(std::shared_ptr<AudioFilter> filter, int send = 0);

    /// A stopped speaker with this one's sound, position, volume, looping, pitch, range, velocity and time.
    std::shared_ptr<Speaker> Copy() const;

    /// The OpenAL source; 0 while other speakers need them more. Devices have few, so the loudest at the listener get
    /// them, and the others go on in silence.
    unsigned GetSource() const { return source ? source->Get() : 0; }

    /// Gives sources to the speakers that have come within hearing. The listener does it whenever it may have moved.
    static void ShareSources();

private:
    friend class Entity;
    friend class Sound;

    friend std::shared_ptr<Speaker> CreateSpeaker(std::shared_ptr<Sound> sound);

    /// At the listener, from 0.
    float GetLoudness() const;
    float GetLength() const;
    bool AcquireSource(float loudness);
    void GiveUpSource();
    void Mute(float from);
    void Unmute();
    void SendSettings();
    void SendFilter(int send);
    void Attach(const std::shared_ptr<Audio::Handle>& samples);
    void Start(float from);
    int GetOutputState() const;
    void SendPosition();
    void Set(int parameter, float value);
    void Set(int parameter, int value);
    void Set(int parameter, const Vec3& value);

    SpeakerState state = SPEAKER_STOPPED;
    float time = 0;
    std::optional<std::chrono::steady_clock::time_point> mutedSince; ///< It was at `time` then, and goes on unheard.
    float volume = 1;
    float pitch = 1;
    float range = 0;
    bool looping = false;
    Vec3 position;
    Vec3 velocity;
    Vec3 direction;
    Vec2 coneAngles = Vec2(360);
    std::weak_ptr<Entity> emitter; ///< Carries the speaker while it plays.
    bool wasEmitted = false;       ///< By an entity, which may be gone.
    std::shared_ptr<Sound> sound;
    std::shared_ptr<Audio::Handle> buffer;
    std::vector<std::shared_ptr<AudioFilter>> filters;
    std::unique_ptr<Audio::Handle> source; // last, so that it goes before what it uses
};

/// Null without an audio device.
std::shared_ptr<Speaker> CreateSpeaker(std::shared_ptr<Sound> sound = nullptr);

} // namespace BrelkEngine
