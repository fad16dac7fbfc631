#include "Platform/System/Datagrams.h"

#include <linux/sockios.h>
#include <sys/ioctl.h>

namespace BrelkEngine::Platform {

std::chrono::system_clock::time_point GetArrivalTime(int socket) {
    using namespace std::chrono;
    timespec time{};
    if (ioctl(socket, SIOCGSTAMPNS, &time) != 0) return system_clock::now();
    return system_clock::time_point(seconds(time.tv_sec) + nanoseconds(time.tv_nsec));
}

} // namespace BrelkEngine::Platform
