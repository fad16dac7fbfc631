#include "Classes/Scene/Actors/ActorFactory.h"

#include "Classes/Scene/Actors/Actor.h"

namespace BrelkEngine::Core {
namespace {

class FinalActorFactory : public ActorFactory {
public:
    std::shared_ptr<ActorBase> Create() override { return std::make_shared<Actor>(); }
};

constinit FinalActorFactory finalFactory;
constinit ActorFactory* currentFactory = &finalFactory;

} // namespace

ActorFactory* GetActorFactory() {
    return currentFactory;
}

void SetActorFactory(ActorFactory* factory) {
    currentFactory = factory;
}

} // namespace BrelkEngine::Core
