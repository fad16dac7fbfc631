#include "Tests/Hub/Support/RunningKeyring.h"

#include "Hub/Keyring.h"
#include "Platform/System/ChildProcess.h"
#include "Tests/Support/WaitUntil.h"

#include <csignal>

namespace BrelkEngine::Testing {

namespace {

using Platform::ChildProcess;

constexpr const char* BUS = "DBUS_SESSION_BUS_ADDRESS";

/// Names no folder of services, or the bus would start a keyring by itself.
String BusSettings(const String& folder) {
    return "<busconfig><listen>unix:tmpdir=" + folder +
           "</listen><policy context='default'><allow send_destination='*' eavesdrop='true'/><allow eavesdrop='true'/>"
           "<allow own='*'/></policy></busconfig>";
}

std::unique_ptr<ChildProcess> StartBound(std::vector<std::string> command) {
    command.insert(command.begin(), {"--pdeathsig", "KILL"});
    return ChildProcess::Start("/usr/bin/setpriv", command);
}

} // namespace

RunningKeyring::RunningKeyring()
    : bus(StartBound({"dbus-daemon", "--nofork", "--print-address",
                      "--config-file=" + folder.Write("bus.conf", BusSettings(folder.Path()))})) {
    std::string address;
    if (!bus || !WaitUntil([&] { return (address += bus->output->Take()).ends_with('\n'); }))
        throw std::runtime_error("dbus-daemon did not start");
    address.pop_back();
    setenv(BUS, address.c_str(), true);
    Restart();
}

RunningKeyring::~RunningKeyring() {
    unsetenv(BUS);
}

void RunningKeyring::Stop() {
    keyring = nullptr;
}

void RunningKeyring::Restart() {
    keyring = StartBound({"env", "XDG_DATA_HOME=" + folder.Path(), "XDG_RUNTIME_DIR=" + folder.Path(),
                          "gnome-keyring-daemon", "--foreground", "--components=secrets", "--unlock"});
    constexpr std::string_view PASSWORD = "password";
    keyring->input->Write(PASSWORD.data(), PASSWORD.size());
    keyring->input->Close();
    if (!WaitUntil([] { return Hub::Keyring::Store("test", "test", "test"); }))
        throw std::runtime_error("The keyring did not start");
}

void RunningKeyring::EndBus() {
    bus = nullptr;
}

void RunningKeyring::Freeze() {
    kill(keyring->GetId(), SIGSTOP);
}

void RunningKeyring::Thaw() {
    kill(keyring->GetId(), SIGCONT);
}

} // namespace BrelkEngine::Testing
