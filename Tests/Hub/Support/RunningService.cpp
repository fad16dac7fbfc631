#include "Tests/Hub/Support/RunningService.h"

#include "Classes/Core/Json.h"
#include "Platform/System/ChildProcess.h"
#include "Platform/System/Http.h"
#include "Tests/Support/Folders.h"
#include "Tests/Support/WaitUntil.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine::Testing {

RunningService::RunningService(const String& folder)
    : process(Platform::ChildProcess::Start("/usr/bin/setpriv", {"--pdeathsig", "KILL", BinFolder() + "/LocalService",
                                                                 "+folder", folder, "+port", "0"})) {
    const auto announced = [&] {
        address += process->output->Take();
        return address.EndsWith("\n") || process->GetExitCode();
    };
    if (!process || !WaitUntil(announced) || address.empty()) throw std::runtime_error("LocalService did not start");
    address = address.Trim();
    password = String(process->error->Take()).Split("Password: ").at(1).Split("\n").at(0);
}

RunningService::~RunningService() = default;

String RunningService::SignIn() const {
    Platform::HttpRequest request;
    request.url = address + "/community/oauth/token/";
    request.body = "grant_type=password&username=developer&password=" + Platform::EscapeUrlComponent(password);
    return JsonToWString(Member(ParseJson(Platform::SendHttpRequest(request).body), "access_token"));
}

} // namespace BrelkEngine::Testing
