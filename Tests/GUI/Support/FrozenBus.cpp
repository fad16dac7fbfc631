#include "Tests/GUI/Support/FrozenBus.h"

#include <stdexcept>
#include <sys/socket.h>
#include <sys/un.h>

namespace BrelkEngine::Testing {

FrozenBus::FrozenBus() : listener(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    const String path = folder / "bus";
    sockaddr_un place{AF_UNIX, ""};
    path.copy(place.sun_path, sizeof place.sun_path - 1);
    if (bind(listener.Get(), reinterpret_cast<const sockaddr*>(&place), sizeof place) != 0 ||
        listen(listener.Get(), SOMAXCONN) != 0)
        throw std::runtime_error("cannot listen at " + path);
    setenv("DBUS_SESSION_BUS_ADDRESS", ("unix:path=" + path).c_str(), true);
}

FrozenBus::~FrozenBus() {
    unsetenv("DBUS_SESSION_BUS_ADDRESS");
}

} // namespace BrelkEngine::Testing
