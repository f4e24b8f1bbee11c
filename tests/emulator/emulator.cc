// Preload this into a board's programs to give them multicast under qemu, which refuses several
// socket options. It joins groups by the older calls, which qemu supports, and ignores the other
// options.

#include <dlfcn.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>

namespace {

// Child processes run natively and can't load this.
const int hidden = unsetenv("LD_PRELOAD");

int change(int socket, int level, int option, const void* value, socklen_t size) {
    static const auto original =
        reinterpret_cast<decltype(&setsockopt)>(dlsym(RTLD_NEXT, "setsockopt"));
    return original(socket, level, option, value, size);
}

int join(int socket, int level, const group_req& group) {
    const int index = static_cast<int>(group.gr_interface);
    if (level == IPPROTO_IP) {
        sockaddr_in address;
        std::memcpy(&address, &group.gr_group, sizeof address);
        const ip_mreqn old{address.sin_addr, {}, index};
        return change(socket, level, IP_ADD_MEMBERSHIP, &old, sizeof old);
    }
    sockaddr_in6 address;
    std::memcpy(&address, &group.gr_group, sizeof address);
    const ipv6_mreq old{address.sin6_addr, group.gr_interface};
    return change(socket, level, IPV6_ADD_MEMBERSHIP, &old, sizeof old);
}

}  // namespace

extern "C" int setsockopt(int socket, int level, int option, const void* value,
                          socklen_t size) noexcept {
    if (option == MCAST_JOIN_GROUP && (level == IPPROTO_IP || level == IPPROTO_IPV6)) {
        return join(socket, level, *static_cast<const group_req*>(value));
    }
    const int result = change(socket, level, option, value, size);
    return result != 0 && errno == ENOPROTOOPT ? 0 : result;
}
