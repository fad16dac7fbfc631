#include "Classes/Physics/PhysicsParticleSystem.h"

#include "Classes/Core/Report.h"
#include "Classes/Physics/PhysicsWorld.h"
#include "Classes/Physics/Simulation.h"

namespace BrelkEngine::Physics {
namespace {

/// How far off a surface a particle is put, so that its next move starts outside.
constexpr float SKIN = 0.01f;

/// Enough to follow a surface into a corner.
constexpr int MAX_SLIDES = 3;

uint32_t PackChannels(const Vec4& color) {
    uint32_t packed = 0;
    for (int channel = 0; channel < 4; ++channel)
        packed |= uint32_t(Clamp(Round(color[channel] * UINT8_MAX), 0, UINT8_MAX)) << (8 * channel);
    return packed;
}

/// Along what is in the way now.
void Slide(PhysicsParticleSystem::Particle& particle, float seconds, const Simulation& simulation) {
    for (int slide = 0; slide < MAX_SLIDES; ++slide) {
        const Vec3 end = particle.position + particle.velocity * seconds;
        const auto hit = simulation.CastRay(particle.position.xy(), end.xy());
        if (!hit) {
            particle.position = end;
            return;
        }
        const Vec3 normal(hit->normal, 0);
        particle.position = Mix(particle.position, end, hit->fraction) + normal * SKIN;
        particle.velocity -= normal * particle.velocity.Dot(normal);
        seconds *= 1 - hit->fraction;
    }
}

/// Out of the way of what moves itself.
void Yield(PhysicsParticleSystem::Particle& particle, float seconds, const Simulation& simulation) {
    const auto impact = simulation.FindImpact(particle.position.xy(), seconds);
    if (!impact) return;
    const Vec3 normal(impact->normal, 0);
    particle.position = Vec3(impact->position, particle.position.z) + normal * SKIN;
    particle.velocity += normal * Max(normal.Dot(Vec3(impact->velocity, 0) - particle.velocity), 0.0f);
}

} // namespace

void PhysicsParticleSystem::Initialize(std::shared_ptr<PhysicsWorld> home) {
    Assert(!world && home && home->GetDimension() == Dimension::Two, "Particles need a 2-D world.");
    world = std::move(home);
    world->AddNode(*this, true);
    registered = true;
}

void PhysicsParticleSystem::EmitParticle(int slot, float lifetime, const Vec3& position, const Vec3& velocity,
                                         const Vec4& color) {
    Assert(slot >= 0 && slot < std::ssize(particles), "Particle slot out of range.");
    particles[slot] = {position, Vec3(velocity.xy(), 0), PackChannels(color),
                       lifetime > 0 ? lifetime : std::numeric_limits<float>::infinity()};
}

const PhysicsParticleSystem::Particle* PhysicsParticleSystem::GetParticle(int slot) const {
    return slot >= 0 && slot < std::ssize(particles) && particles[slot].lifetime > 0 ? &particles[slot] : nullptr;
}

void PhysicsParticleSystem::DestroyParticle(int slot) {
    if (GetParticle(slot)) particles[slot].lifetime = 0;
}

void PhysicsParticleSystem::StopParticle(int slot) {
    if (GetParticle(slot)) particles[slot].velocity = {};
}

void PhysicsParticleSystem::Update(float seconds) {
    const Simulation& simulation = world->GetSimulation();
    for (Particle& particle : particles) {
        particle.lifetime = Max(particle.lifetime - seconds, 0.0f);
        if (particle.lifetime == 0) continue;
        particle.velocity += Vec3(world->GetGravity().xy(), 0) * seconds;
        Slide(particle, seconds, simulation);
        Yield(particle, seconds, simulation);
    }
}

} // namespace BrelkEngine::Physics
