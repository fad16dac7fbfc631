#pragma once

#include "Classes/Core/String.h"

#include <memory>

namespace BrelkEngine::Platform {
class ChildProcess;
}

namespace BrelkEngine::Testing {

/// The real LocalService on a free port, serving "Channels" and "Mods" of a folder for as long as this lives.
class RunningService {
public:
    explicit RunningService(const String& folder);
    ~RunningService();

    /// A token of the user "developer"; empty when the password is refused.
    String SignIn() const;

    String address;

    /// Only right on the first start in a folder.
    String password;

private:
    std::unique_ptr<Platform::ChildProcess> process;
};

} // namespace BrelkEngine::Testing
