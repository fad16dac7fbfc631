#pragma once

#include "Classes/Math/Vector.h"

#include <memory>

namespace BrelkEngine {

class World;

/// Opens the default device on first use. False, with a warning, when there is none. All audio is main thread only.
bool InitAudio();

/// Closes the device; happens by itself on exit. Sounds and speakers that outlive it stay silent.
void ShutdownAudio();

/// Has the world's listener entity hear from now on, if it has one. World::Update calls it.
void UpdateAudioListener(const std::shared_ptr<World>& world);

/// For the listener entity of a world, whenever it has moved. The ears move along if they are in that world.
void MoveAudioListener(const std::shared_ptr<World>& world);

/// In world space; the origin while the device is closed.
Vec3 GetAudioListenerPosition();

/// Switches the head-related transfer functions, which place sounds for headphones. False when that fails.
bool SetHRTF(bool on);

/// The property set of the EFX "EAX reverb", with its defaults.
struct ReverbProperties {
    float density = 1, diffusion = 1;
    float gain = 0.32f, gainHF = 0.89f, gainLF = 1;
    float decayTime = 1.49f, decayHFRatio = 0.83f, decayLFRatio = 1;
    float reflectionsGain = 0.05f, reflectionsDelay = 0.007f;
    Vec3 reflectionsPan;
    float lateReverbGain = 1.26f, lateReverbDelay = 0.011f;
    Vec3 lateReverbPan;
    float echoTime = 0.25f, echoDepth = 0;
    float modulationTime = 0.25f, modulationDepth = 0;
    float airAbsorptionGainHF = 0.994f, hfReference = 5000, lfReference = 250;
    float roomRolloffFactor = 0;
    int decayHFLimit = 1;
};

/// An OpenAL effect id that the caller owns, or 0.
unsigned CreateReverbEffect(const ReverbProperties& properties);

} // namespace BrelkEngine
