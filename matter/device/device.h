#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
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

// While a window is open, commissioners who know the code behind the verifier are let in.
struct Window {
    spake2p::Verifier Verifier;
    Bytes Salt;
    uint32_t Iterations = 0;
    uint16_t Discriminator = 0;
    bool ByAdministrator = false;  // opened for one more controller, with a code of its own
};

// The keys for receiving messages to a fabric's groups.
struct GroupReception {
    uint8_t FabricIndex = 0;
    uint64_t FabricID = 0;
    std::vector<message::Key> Keys;
    std::vector<uint16_t> Groups;
};

struct Config {
    attest::Credentials Attestation;
    std::weak_ptr<const dm::Node> Node;  // for rights that are given to a device type
    size_t SupportedFabrics = 5;
    // The window for the printed code. It opens whenever nobody else could commission the device.
    std::optional<Window> Start;

    // Called with the state to be saved. Calls come one at a time, each with all earlier changes.
    // They hold up controllers, so they must not wait for the disk.
    std::function<void(const State& state)> OnState;

    // The following hooks must not wait: they may run on the clock's thread.

    // The window opened or closed. If this fails, the window is closed.
    std::function<Result<void>(const std::optional<Window>& window)> OnWindow;
    // Commissioners are no longer welcome: close the PASE sessions.
    std::function<void()> ClosePASE;
    std::function<void()> OnFabrics;  // see Device::Fabrics
    // A commissioner has told where the device is: "DE". Called before that is answered.
    std::function<void(const std::string& country)> OnCountry;
    std::function<void(uint8_t fabric)> OnFabricRemoved;
    std::function<void(uint8_t fabric)> OnCommissioned;
    std::function<void()> OnFailSafeExpired;  // a commissioner's unfinished work was undone
};

class core;

// Controls access to the node: the fabrics that it belongs to, their rights and groups, and how new
// controllers join.
//
// Any thread may call it.
class Device final : public dm::AccessControl {
public:
    // `clock` must outlive the device and its clusters.
    static Result<std::shared_ptr<Device>> Create(Config config, Clock& clock,
                                                  const State& saved = {});
    // The clusters may outlive the device, but no timer calls a hook afterwards.
    ~Device() override;

    // The clusters of the root endpoint.
    std::vector<std::shared_ptr<dm::Cluster>> Clusters() const;
    // Makes a Groups cluster, for each endpoint that can be in groups.
    std::shared_ptr<dm::Cluster> Groups(std::function<bool()> identifying) const;

    // The node's identities, including those of fabrics that it is just joining.
    std::shared_ptr<const Current<sigma::FabricList>> Fabrics() const;
    bool Commissioned() const;  // whether it has fully joined a fabric

    std::optional<device::Window> Window() const;
    // A commissioner has opened a session; it now has a minute to begin. Returns false when the
    // window has closed meanwhile: then close the session.
    bool AdmitCommissioner();

    bool Allowed(const dm::Subject& subject, uint16_t endpoint, uint32_t cluster,
                 dm::Privilege needed) const override;
    std::vector<GroupReception> GroupReceptions() const;
    std::vector<uint16_t> GroupEndpoints(uint8_t fabric, uint16_t group) const;

private:
    explicit Device(std::shared_ptr<core> inside) : inside(std::move(inside)) {}

    const std::shared_ptr<core> inside;
};

}  // namespace tarnwel::device
