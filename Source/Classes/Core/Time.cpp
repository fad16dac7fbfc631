#include "Classes/Core/Time.h"

#include <chrono>
#include <thread>

namespace BrelkEngine {

using std::chrono::steady_clock;

uint32_t Millisecs() {
    return static_cast<uint32_t>(steady_clock::now().time_since_epoch() / std::chrono::milliseconds(1));
}

uint64_t Microsecs() {
    static const auto start = steady_clock::now();
    return (steady_clock::now() - start) / std::chrono::microseconds(1);
}

void Sleep(int milliseconds) {
    std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
}

} // namespace BrelkEngine
