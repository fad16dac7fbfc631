#include "Classes/Core/Semaphore.h"

#include <utility>

namespace BrelkEngine {

void Semaphore::Signal() {
    std::scoped_lock lock(mutex);
    signalled = true;
    condition.notify_one();
}

bool Semaphore::Wait(int milliseconds) {
    std::unique_lock lock(mutex);
    const auto raised = [this] { return signalled; };
    if (milliseconds > 0)
        condition.wait_for(lock, std::chrono::milliseconds(milliseconds), raised);
    else
        condition.wait(lock, raised);
    return std::exchange(signalled, false);
}

std::shared_ptr<Semaphore> CreateSemaphore() {
    return std::make_shared<Semaphore>();
}

} // namespace BrelkEngine
