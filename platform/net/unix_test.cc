#include "platform/net/unix.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <array>

#include "platform/system/descriptor.h"
#include "tests/kit/clock.h"
#include "tests/kit/folder.h"
#include "tests/kit/octets.h"

namespace tarnwel::net {
namespace {

system::Descriptor listenAt(const std::string& name) {
    system::Descriptor listener(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_un address{.sun_family = AF_UNIX};
    name.copy(address.sun_path, name.size());
    EXPECT_EQ(bind(listener.Number(), reinterpret_cast<sockaddr*>(&address),
                   offsetof(sockaddr_un, sun_path) + name.size()),
              0);
    listen(listener.Number(), 1);
    return listener;
}

TEST(Unix, ConnectsByPathAndByAbstractName) {
    kit::FakeClock clock;
    const kit::TemporaryFolder folder;
    const std::string path = folder.Path() + "/bus";
    for (const auto& [asked, bound] :
         {std::pair(path, path), std::pair(std::string("@bus"), std::string("\0bus", 4))}) {
        EXPECT_FALSE(ConnectUnix(asked));
        const auto listener = listenAt(bound);
        const auto stream = ConnectUnix(asked);
        ASSERT_TRUE(stream) << stream.error();
        const system::Descriptor accepted(accept(listener.Number(), nullptr, nullptr));
        ASSERT_EQ(write(accepted.Number(), "OK", 2), 2);
        std::array<uint8_t, 2> got{};
        ASSERT_TRUE(ReadFull(Context::Root(clock), **stream, got));
        EXPECT_EQ(AsText(got), "OK");
    }
    EXPECT_FALSE(ConnectUnix(std::string(200, 'x')));
}

}  // namespace
}  // namespace tarnwel::net
