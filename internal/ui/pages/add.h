#pragma once

#include <string>
#include <vector>

#include "internal/ui/pages/frame.h"
#include "internal/ui/pages/pending_adds.h"
#include "platform/net/interfaces.h"

namespace tarnwel::ui::pages {

// "Add a device": the list of cards, and the steps of one. The card decides what a step asks and
// does (cards/integration.h). Steps run only for visitors at home, with no lock held.
class Add {
public:
    explicit Add(Frame& frame) : frame(frame), pending(frame.Config.Clock) {}

    http::Response List(Visit& visit);
    http::Response FirstStep(Visit& visit);
    http::Response Step(Visit& visit);

    void ForgetFlows() { pending.Clear(); }

private:
    const cards::Integration* cardOf(const Visit& visit) const;
    http::Response render(const cards::Integration& card, const Markup& content,
                          Page page = {}) const;
    http::Response ask(const cards::Integration& card, PendingAdd flow, std::string error = "");
    http::Response finish(const Visit& visit, const cards::Integration& card,
                          const cards::StepResult& result) const;
    bool turnBridgeOn() const;

    Frame& frame;
    PendingAdds pending;
};

// Whether an address belongs to the home network: it is loopback, private, link-local, in the
// shared range that VPNs use, or in the network of one of the interfaces.
bool AtHome(const net::Address& visitor, const std::vector<net::Interface>& interfaces);

}  // namespace tarnwel::ui::pages
