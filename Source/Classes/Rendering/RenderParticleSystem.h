#pragma once

#include "Classes/Rendering/RenderModel.h"

namespace BrelkEngine::Render {

/// A model whose record is followed by one slot per particle. The record's link is the first vertex of its first mesh,
/// from which a shader tells which particle a vertex belongs to.
class RenderParticleSystem : public RenderModel {
public:
    explicit RenderParticleSystem(int maxParticles) : RenderModel(maxParticles + 1), maxParticles(maxParticles) {}

    /// At most as many as the system was made for.
    void SetParticles(const std::vector<ParticleRecord>& records);

protected:
    void UpdateRecord() override;

private:
    const size_t maxParticles;
    std::vector<ParticleRecord> pendingParticles;
};

/// An emitter is a particle system that always sends all of its particles.
using RenderEmitter = RenderParticleSystem;

} // namespace BrelkEngine::Render
