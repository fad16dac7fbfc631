#include "Classes/Math/Scalar.h"

#include <mutex>
#include <random>

namespace BrelkEngine {
namespace {

constexpr int MAX_INT_EXPONENT = 30;

std::mutex generatorMutex;

std::mt19937& Generator() {
    static std::mt19937 generator;
    return generator;
}

} // namespace

int Pow2(int value) {
    if (value < 1) return 0;
    return 1 << Min(Round(std::log2(value)), MAX_INT_EXPONENT);
}

float Random(float max) {
    return Random(0, max);
}

float Random(float min, float max) {
    const std::lock_guard lock(generatorMutex);
    const double fraction = static_cast<double>(Generator()()) / std::mt19937::max();
    return static_cast<float>(Mix(min, max, fraction));
}

void Seed(uint32_t seed) {
    const std::lock_guard lock(generatorMutex);
    Generator().seed(seed);
}

} // namespace BrelkEngine
