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

// A home's controller on the network, with messages of the kind that real ones send. It founds a
// fabric and takes one node into it. Answers are texts; it waits for each with a test's patience.
class Hub {
public:
    explicit Hub(uint64_t fabric);
    ~Hub();

    // All that a commissioner does. "ok", or what went wrong.
    std::string Commission(const net::Endpoint& node, uint32_t passcode);
    // Only the first step of that: what follows goes over the commissioner's session.
    std::string Pair(const net::Endpoint& node, uint32_t passcode);
    // All but the last step: the node has joined, and the hub has a session with it.
    std::string AlmostCommission(const net::Endpoint& node, uint32_t passcode);
    // Lets another commissioner in, who knows this passcode.
    std::string OpenWindow(uint32_t passcode, uint16_t discriminator);
    // Opens a new session with its node; so does Commission at the end.
    std::string Connect(const net::Endpoint& node);

    // "0x1 {0: 0}", "ok" or "im: BUSY".
    std::string Invoke(uint16_t endpoint, uint32_t cluster, uint32_t command,
                       const Fields& fields = {}, bool timed = false);
    std::string Write(const im::AttributePath& path, const tlv::Node& value);
    // "1/0x6/0x0 = true", several with ", " between them; an event as "event 0/0x1f/0x0".
    std::string Read(const Asked& what);
    // The same of everything that the subscription covers.
    std::string Subscribe(const Asked& what, uint16_t min, uint16_t max);
    // The next report, which also says of which subscription it is: "#7: 1/0x6/0x0 = true". Empty
    // when none comes in time.
    std::string Heard(Duration patience = kit::Patience);

    net::Endpoint Address() const;                                               // on this machine
    const std::shared_ptr<transport::Session>& Session() const { return home; }  // the last one
    uint64_t CompressedFabric() const { return identity->CompressedID; }

    static constexpr uint64_t OwnNode = 0xAB;
    static constexpr uint64_t ItsNode = 0x11;  // what the commissioned node is called

    uint32_t Subscription = 0;  // the last one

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
