#include "Classes/Audio/Handle.h"

#include "Classes/Audio/OpenAL.h"

namespace BrelkEngine::Audio {

namespace {

constexpr struct {
    void (*generate)(ALsizei, ALuint*);
    void (*remove)(ALsizei, const ALuint*);
} FUNCTIONS[] = {
    {alGenBuffers, alDeleteBuffers},
    {alGenSources, alDeleteSources},
    {alGenEffects, alDeleteEffects},
    {alGenAuxiliaryEffectSlots, alDeleteAuxiliaryEffectSlots},
};

} // namespace

Handle::Handle(Kind kind) : kind(kind), opening(GetOpening()) {
    if (opening) FUNCTIONS[static_cast<int>(kind)].generate(1, &id);
}

Handle::~Handle() {
    if (Get()) FUNCTIONS[static_cast<int>(kind)].remove(1, &id);
}

unsigned Handle::Get() const {
    return opening == GetOpening() ? id : 0;
}

} // namespace BrelkEngine::Audio
