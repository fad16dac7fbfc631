#include "Classes/Core/Event.h"
#include "Classes/Core/GameEngine.h"
#include "Platform/Desktop/MessageLoop.h"
#include "Platform/Desktop/SystemDialogs.h"

namespace BrelkEngine {
namespace {

class DesktopPump : public Core::EventPump {
public:
    void Poll() override { Desktop::PumpMessages(); }
    void Wait() override { Desktop::WaitForMessage(); }
    void Wake() override { Desktop::WakeMessageLoop(); }
};

[[maybe_unused]] const bool installed = [] {
    Core::SetEventPump(&Core::Global<DesktopPump>());
    Core::SetMessageBoxHandler(Desktop::ShowMessageBox);
    return true;
}();

} // namespace
} // namespace BrelkEngine
