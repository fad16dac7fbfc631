#pragma once

#include "Classes/Physics/PhysicsNode.h"

#include <cstdint>

namespace BrelkEngine::Physics {

/// A fixed number of slots for particles in a 2-D world. Particles fall and slide along bodies, but push neither them
/// nor each other. Physics thread only.
class PhysicsParticleSystem : public PhysicsNode {
public:
    struct Particle {
        Vec3 position;
        Vec3 velocity;
        uint32_t color = 0; ///< Red in the lowest byte, then green, blue and alpha.
        float lifetime = 0; ///< Seconds left; 0 in an empty slot.
    };

    explicit PhysicsParticleSystem(size_t count) : PhysicsNode(nullptr), particles(count) {}

    void Initialize(std::shared_ptr<PhysicsWorld> home);

    /// Replaces what the slot held. A lifetime of 0 or less never ends.
    void EmitParticle(int slot, float lifetime, const Vec3& position, const Vec3& velocity, const Vec4& color);

    // These do nothing for an empty slot.
    void DestroyParticle(int slot);
    void StopParticle(int slot);

    /// Null for an empty slot.
    const Particle* GetParticle(int slot) const;

    void Update(float seconds) override;

private:
    std::vector<Particle> particles;
};

} // namespace BrelkEngine::Physics
