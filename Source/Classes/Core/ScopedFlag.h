#pragma once

#include <utility>

namespace BrelkEngine {

/// Sets a flag until the end of the scope, however that is left.
class ScopedFlag {
public:
    explicit ScopedFlag(bool& flag) : flag(flag), previous(std::exchange(flag, true)) {}
    ~ScopedFlag() { flag = previous; }

    ScopedFlag(const ScopedFlag&) = delete;
    ScopedFlag& operator=(const ScopedFlag&) = delete;

private:
    bool& flag;
    bool previous;
};

} // namespace BrelkEngine
