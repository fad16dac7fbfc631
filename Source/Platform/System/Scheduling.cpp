#include "Platform/System/Scheduling.h"

#include <sys/resource.h>
#include <unistd.h>

namespace BrelkEngine::Platform {

namespace {

/// Each step of the nice value changes a thread's share by about a quarter.
constexpr int NICE_STEPS = 5;

} // namespace

int GetThreadId() {
    return gettid();
}

bool SetThreadPriority(int threadId, int priority) {
    const int normal = getpriority(PRIO_PROCESS, id_t(getpid())); // that of the main thread
    return setpriority(PRIO_PROCESS, id_t(threadId), normal - priority * NICE_STEPS) == 0;
}

} // namespace BrelkEngine::Platform
