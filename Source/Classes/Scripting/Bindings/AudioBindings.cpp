#include "Classes/Audio/Sound.h"
#include "Classes/Audio/Speaker.h"
#include "Classes/Scripting/Binding.h"

namespace BrelkEngine::Lua {

void BindAudio() {
    Class<Sound, Asset>("Sound")
        .Method("Length", &Sound::Length)
        .Method("Play", &Sound::Play)
        .Method("Copy", &Sound::Copy);

    Class<Speaker>("Speaker")
        .Method("Copy", &Speaker::Copy)
        .Method("Play", &Speaker::Play)
        .Method("Pause", &Speaker::Pause)
        .Method("Resume", &Speaker::Resume)
        .Method("Stop", &Speaker::Stop)
        .Method("GetState", &Speaker::GetState)
        .Method("SetSound", &Speaker::SetSound)
        .Method("SetRange", &Speaker::SetRange)
        .Method("SetLooping", &Speaker::SetLooping)
        .Method("SetPitch", &Speaker::SetPitch)
        .Method("SetVolume", &Speaker::SetVolume)
        .Method("SetPosition", &Speaker::SetPosition);

    Function("LoadSound", [](const WString& path, int flags) { return LoadSound(path, flags); }, 0);
    Function("CreateSpeaker", &CreateSpeaker, nullptr);
    Constants({BRELK_CONSTANT(SPEAKER_STOPPED), BRELK_CONSTANT(SPEAKER_PLAYING), BRELK_CONSTANT(SPEAKER_PAUSED),
               BRELK_CONSTANT(SOUND_MONO8), BRELK_CONSTANT(SOUND_STEREO8), BRELK_CONSTANT(SOUND_MONO16),
               BRELK_CONSTANT(SOUND_STEREO16), BRELK_CONSTANT(SOUND_MONO32), BRELK_CONSTANT(SOUND_STEREO32)});
}

} // namespace BrelkEngine::Lua
