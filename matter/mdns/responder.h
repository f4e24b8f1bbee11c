#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/clock.h"
#include "base/log.h"
#include "matter/mdns/service.h"

namespace tarnwel::mdns {

struct ResponderConfig {
    mdns::Node Node;
    std::string Interface;  // its name; it may come, go and change its addresses
    tarnwel::Logf Logf;
    tarnwel::Logf Trace;  // every reply that could not leave; may be empty
};

// Makes this host and its services known on the home network, and answers questions for them.
//
// The Matter node and the HomeKit bridges each change their own part of what it advertises. Any
// thread may call it.
class Responder {
public:
    // At first it advertises the node as commissionable. `clock` must outlive the responder.
    static Result<std::unique_ptr<Responder>> New(Clock& clock, ResponderConfig config);
    ~Responder();  // closes it

    // The Matter services: that of the commissioning window, if one is open, and one for each
    // fabric. To be called before Start when the node is paired. After a failure what was
    // advertised stays.
    Result<void> Advertise(const std::optional<Commissioning>& window,
                           std::vector<Operational> fabrics);
    // All other services. After a failure the earlier ones stay.
    Result<void> SetServices(std::vector<Service> services);

    // Announces everything and answers questions from now on, on threads of its own. It follows the
    // interface's addresses. A family that can't be had, or is lost, is logged and tried again;
    // when neither can be had this fails.
    Result<void> Start();
    void Close();  // says goodbye for everything

    std::vector<net::Address> Addresses() const;  // as advertised now

    // Whether one could start on this interface now; fails as Start does.
    static Result<void> CheckPort(uint32_t interfaceIndex);

private:
    struct parts;
    explicit Responder(std::unique_ptr<parts> inside);
    std::unique_ptr<parts> inside;
};

}  // namespace tarnwel::mdns
