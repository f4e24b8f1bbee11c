#include "platform/net/unix.h"

#include <sys/un.h>

#include <cstddef>

#include "platform/net/socket.h"

namespace tarnwel::net {

Result<std::unique_ptr<Stream>> ConnectUnix(std::string_view path) {
    const std::string name(path);
    sockaddr_un address{};
    if (path.size() >= sizeof address.sun_path) return system::Failed(name, ENAMETOOLONG);
    address.sun_family = AF_UNIX;
    path.copy(address.sun_path, path.size());
    if (path.starts_with('@')) address.sun_path[0] = '\0';
    const auto length = static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + path.size());

    system::Descriptor file(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    if (!file || connect(file.Number(), reinterpret_cast<sockaddr*>(&address), length) != 0) {
        return system::Failed(name, errno);
    }
    return std::make_unique<socketStream>(std::move(file), name);
}

}  // namespace tarnwel::net
