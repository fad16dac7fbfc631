#pragma once

#include "Classes/Core/ThreadManager.h"
#include "Classes/Physics/PhysicsWorld.h"

namespace BrelkEngine::Physics {

/// The physics thread of one world. It computes a step while the game goes on, so the game sees it one update later.
class PhysicsThreadManager : public Core::ThreadManager {
public:
    explicit PhysicsThreadManager(Dimension dimension = Dimension::Three);
    ~PhysicsThreadManager() override;

    /// Only for handing to commands.
    const std::shared_ptr<PhysicsWorld>& GetWorld() const { return world; }

    /// The number that the next step will carry. Commands posted now run before that step.
    uint64_t GetNextStep() const { return nextStep; }

    /// Waits for the step that is under way, starts the next one and gives the result of the former, if there is one.
    std::shared_ptr<PhysicsThreadResult> Exchange(const StepSettings& step);

protected:
    void OnFinish() override;

private:
    void RunStep(const StepSettings& step, uint64_t number);

    const std::shared_ptr<PhysicsWorld> world;
    uint64_t nextStep = 0;
};

} // namespace BrelkEngine::Physics
