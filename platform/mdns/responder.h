#pragma once

#include <memory>
#include <string>
#include <vector>

#include "base/clock.h"
#include "base/log.h"
#include "platform/mdns/service.h"

namespace tarnwel::mdns {

struct ResponderConfig {
    std::string Host;       // the label of this host's name
    std::string Interface;  // the interface's name; it may come, go and change its addresses
    tarnwel::Logf Logf;
    tarnwel::Logf Trace;  // logs replies that could not be sent; may be empty
};

// Advertises this host and its services on the home network, and answers questions about them.
//
// Any thread may call it.
class Responder {
public:
    // `clock` must outlive the responder.
    static Result<std::unique_ptr<Responder>> New(Clock& clock, ResponderConfig config);
    ~Responder();  // closes it

    // Replaces the services of one owner, such as "HomeKit". After a failure the earlier ones stay.
    Result<void> Set(const std::string& owner, std::vector<Service> services);

    // Announces everything and answers questions from now on, on threads of its own. It follows the
    // interface's addresses. If IPv4 or IPv6 doesn't work, that is logged and tried again; if
    // neither works, this fails.
    Result<void> Start();
    void Close();  // sends goodbyes for everything

    std::vector<net::Address> Addresses() const;  // as currently advertised

    // Whether a responder could start on this interface now. Fails for the same reasons as Start.
    static Result<void> CheckPort(uint32_t interfaceIndex);

private:
    struct parts;
    explicit Responder(std::unique_ptr<parts> inside);
    std::unique_ptr<parts> inside;
};

}  // namespace tarnwel::mdns
