#include "Classes/Physics/PhysicsThreadManager.h"

#include "Classes/Core/Report.h"

namespace BrelkEngine::Physics {

PhysicsThreadManager::PhysicsThreadManager(Dimension dimension)
    : ThreadManager(true), world(std::make_shared<PhysicsWorld>(dimension)) {}

PhysicsThreadManager::~PhysicsThreadManager() {
    Finish();
}

std::shared_ptr<PhysicsThreadResult> PhysicsThreadManager::Exchange(const StepSettings& step) {
    auto result = nextStep > 0 ? Cast<PhysicsThreadResult>(WaitResult()) : nullptr;
    AddCommand([this, step, number = nextStep++] { RunStep(step, number); });
    Publish();
    return result;
}

void PhysicsThreadManager::RunStep(const StepSettings& step, uint64_t number) {
    // The main thread waits for an answer, even to a step that fails.
    std::shared_ptr<PhysicsThreadResult> result;
    Core::ReportExceptions([&] {
        result = world->Step(step);
        result->step = number;
    });
    PostResult(std::move(result));
}

void PhysicsThreadManager::OnFinish() {
    world->DestroyWorlds();
}

} // namespace BrelkEngine::Physics
