#pragma once

#include "Classes/Core/ErrorBoxes.h"
#include "Classes/Core/Report.h"

#include <exception>

namespace BrelkEngine::Core {

/// Gives every step of a pass its turn, although some may fail. The first error goes to the caller at the end, and the
/// others are only printed: a fault that a hundred objects share is worth one message box.
class LateError {
public:
    template <class Step>
    void Catch(Step step) {
        try {
            const ErrorBoxMute mute(first != nullptr);
            step();
        } catch (const std::exception&) {
            if (first)
                ReportExceptions([] { throw; });
            else
                first = std::current_exception();
        }
    }

    void Rethrow() const {
        if (first) std::rethrow_exception(first);
    }

private:
    std::exception_ptr first;
};

} // namespace BrelkEngine::Core
