#pragma once

#include <memory>

namespace BrelkEngine {
class ActorBase;
}

namespace BrelkEngine::Core {

/// Makes the actors of entities that are loaded from scene files.
class ActorFactory {
public:
    virtual ~ActorFactory() = default;
    virtual std::shared_ptr<ActorBase> Create() = 0;
};

/// The factory in use: one that makes an Actor, until a game installs its own. With null, no actors are loaded.
ActorFactory* GetActorFactory();

/// The caller keeps `factory` alive.
void SetActorFactory(ActorFactory* factory);

} // namespace BrelkEngine::Core
