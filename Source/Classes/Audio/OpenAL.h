#pragma once

// For the sources of this folder only.

#include "Classes/Math/Vector.h"

#define AL_ALEXT_PROTOTYPES
#include <AL/al.h>
#include <AL/alc.h>
#include <AL/alext.h>
#include <AL/efx.h>

namespace BrelkEngine::Audio {

/// Null while closed.
ALCdevice* GetDevice();

/// Tells the openings of the device apart; 0 while it is closed.
int GetOpening();

bool HasEffects();

/// OpenAL's space is right-handed and ours left-handed. The same mirror converts in both directions.
inline Vec3 MirrorZ(const Vec3& v) {
    return {v.x, v.y, -v.z};
}

} // namespace BrelkEngine::Audio
