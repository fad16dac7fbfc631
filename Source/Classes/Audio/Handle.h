#pragma once

namespace BrelkEngine::Audio {

/// Owns one OpenAL object, which returns to the device on destruction.
class Handle {
public:
    enum class Kind { Buffer, Source, Effect, EffectSlot };

    /// Needs an open device. The handle is empty when the device has no such object left.
    explicit Handle(Kind kind);
    Handle(const Handle&) = delete;
    ~Handle();

    /// 0 when empty, and once the device that made it has been closed.
    unsigned Get() const;

private:
    const Kind kind;
    const int opening;
    unsigned id = 0;
};

} // namespace BrelkEngine::Audio
