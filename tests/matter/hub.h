#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/current.h"
#include "base/thread.h"
#include "base/wait.h"
#include "matter/im/block.h"
#include "matter/transport/node.h"
#include "tests/kit/eventually.h"
#include "tests/kit/fabric/administrator.h"
#include "tests/matter/fields.h"
#include "tests/matter/peer.h"

namespace tarnwel::matter {

// A home's controller on the network. Its messages are like those of real controllers. It founds a
// fabric and adds one node to it. Answers are texts; it waits for each up to kit::Patience.
class Hub {
public:
    explicit Hub(uint64_t fabric);
    ~Hub();

    // Commissions the node completely. Gives "ok", or the failure.
    std::string Commission(const net::Endpoint& node, uint32_t passcode);
    // Only the first step of that. Later messages use the commissioner's session.
    std::string Pair(const net::Endpoint& node, uint32_t passcode);
    // Everything except the last step: the node has joined, and the hub has a session with it.
    std::string AlmostCommission(const net::Endpoint& node, uint32_t passcode);
    // Opens a window for another commissioner, who knows this passcode.
    std::string OpenWindow(uint32_t passcode, uint16_t discriminator);
    // Opens a new session with its node. Commission does that at its end too.
    std::string Connect(const net::Endpoint& node);

    // Gives "0x1 {0: 0}", "ok" or "im: BUSY".
    std::string Invoke(uint16_t endpoint, uint32_t cluster, uint32_t command,
                       const Fields& fields = {}, bool timed = false);
    std::string Write(const im::AttributePath& path, const tlv::Node& value);
    // Gives "1/0x6/0x0 = true", several separated by ", ", and events as "event 0/0x1f/0x0".
    std::string Read(const Asked& what);
    // Gives the same for everything that the subscription covers.
    std::string Subscribe(const Asked& what, uint16_t min, uint16_t max);
    // Gives the next report with its subscription: "#7: 1/0x6/0x0 = true". Empty if none comes in
    // time.
    std::string Heard(Duration patience = kit::Patience);

    net::Endpoint Address() const;                                               // on this machine
    const std::shared_ptr<transport::Session>& Session() const { return home; }  // the latest
    uint64_t CompressedFabric() const { return identity->CompressedID; }

    static constexpr uint64_t OwnNode = 0xAB;
    static constexpr uint64_t ItsNode = 0x11;  // the node ID of the commissioned node

    uint32_t Subscription = 0;  // the latest

private:
    using session = std::shared_ptr<transport::Session>;

    std::string adopt(Result<session> opened);
    void hear(const transport::Message& message);
    Result<std::string> invoke(uint16_t endpoint, uint32_t cluster, uint32_t command,
                               const Fields& fields, bool timed = false);
    Result<std::string> introduce(const net::Endpoint& node, uint32_t passcode);
    Result<std::string> subscribe(const Asked& what, uint16_t min, uint16_t max);
    Result<std::string> collect(transport::Exchange& on, transport::Message report) const;

    SystemClock clock;
    const Context forever = Context::Root(clock);
    const kit::Administrator authority;
    std::shared_ptr<const sigma::Fabric> identity;
    std::unique_ptr<net::UdpSocket> socket;
    session home;
    Queue<std::string> reports{1000};
    std::unique_ptr<transport::Node> node;
    Thread serving;
};

}  // namespace tarnwel::matter
