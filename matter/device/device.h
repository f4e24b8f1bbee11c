#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "base/clock.h"
#include "base/current.h"
#include "matter/attest/attest.h"
#include "matter/device/state.h"
#include "matter/dm/node.h"
#include "matter/message/cipher.h"
#include "matter/sigma/fabric.h"
#include "matter/spake2p/spake2p.h"

namespace tarnwel::device {

// While it is open, commissioners who know the code behind the verifier are let in.
struct Window {
    spake2p::Verifier Verifier;
    Bytes Salt;
    uint32_t Iterations = 0;
    uint16_t Discriminator = 0;
    bool ByAdministrator = false;  // opened for one more controller, with a code of its own
};

// With which keys messages to groups are received.
struct GroupReception {
    uint8_t FabricIndex = 0;
    uint64_t FabricID = 0;
    std::vector<message::Key> Keys;
    std::vector<uint16_t> Groups;
};

struct Config {
    attest::Credentials Attestation;
    std::weak_ptr<const dm::Node> Node;  // for rights that are given by type of device
    size_t SupportedFabrics = 5;
    // With the printed code. It is open whenever nobody else could commission the device any more.
    std::optional<Window> Start;

    // Gets what is to be kept. Calls come one after another, each with all that changed before it.
    // They hold up controllers, so none waits for the disk.
    std::function<void(const State& state)> OnState;

    // The others must not wait: they may run on the clock's thread.

    // The window opened or closed. After a failure it is closed.
    std::function<Result<void>(const std::optional<Window>& window)> OnWindow;
    // The reason for which commissioners were let in is gone: PASE sessions are to be closed.
    std::function<void()> ClosePASE;
    std::function<void()> OnFabrics;  // see Device::Fabrics
    std::function<void(uint8_t fabric)> OnFabricRemoved;
    std::function<void(uint8_t fabric)> OnCommissioned;
    std::function<void()> OnFailSafeExpired;  // what a commissioner had begun was undone
};

class core;

// Who may control the node: the fabrics that it belongs to, their rights and groups, and how new
// controllers join.
//
// Any thread may call it.
class Device final : public dm::AccessControl {
public:
    // `clock` must outlive the device and its clusters.
    static Result<std::shared_ptr<Device>> Create(Config config, Clock& clock,
                                                  const State& saved = {});
    // Its clusters may live on, but no timer calls a hook afterwards.
    ~Device() override;

    // Those of the root endpoint.
    std::vector<std::shared_ptr<dm::Cluster>> Clusters() const;
    // One for each endpoint that can be in groups.
    std::shared_ptr<dm::Cluster> Groups(std::function<bool()> identifying) const;

    // The node's identities, also of fabrics that it is just joining.
    std::shared_ptr<const Current<sigma::FabricList>> Fabrics() const;
    bool Commissioned() const;  // belongs to a fabric for good

    std::optional<device::Window> Window() const;
    // A commissioner has opened a session and has a minute to go on. False: it is to be closed, the
    // window has closed meanwhile.
    bool AdmitCommissioner();

    // Hands what has changed to OnState. To be called when the writes or commands of a message have
    // run, before they are answered.
    void Commit();

    bool Allowed(const dm::Subject& subject, uint16_t endpoint, uint32_t cluster,
                 dm::Privilege needed) const override;
    std::vector<GroupReception> GroupReceptions() const;
    std::vector<uint16_t> GroupEndpoints(uint8_t fabric, uint16_t group) const;

private:
    explicit Device(std::shared_ptr<core> inside) : inside(std::move(inside)) {}

    const std::shared_ptr<core> inside;
};

}  // namespace tarnwel::device
