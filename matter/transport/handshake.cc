/*
 * Puts the PASE and CASE machines for both sides behind one interface. A template forwards the
 * calls to the machine that it owns, and the overloads of agreedOn turn either kind of session
 * into the same result.
 */
#include "matter/transport/handshake.h"

#include <utility>

namespace tarnwel::transport {

namespace {

// Leaves the fields for CASE at their defaults, so `resumption` is null here.
established agreedOn(const pase::Session& session) {
    return {.peerID = session.PeerSessionID,
            .keys = &session.Keys,
            .initiator = session.Initiator,
            .params = session.PeerParams};
}

established agreedOn(const sigma::Session& session) {
    return {.peerID = session.PeerSessionID,
            .keys = &session.Keys,
            .initiator = session.Initiator,
            .params = session.PeerParams,
            .fabric = session.Fabric,
            .peerNode = session.PeerNodeID,
            .peerCATs = session.PeerCATs,
            .resumed = session.Resumed,
            .resumption = &session.Resumption};
}

template <class Machine>
class running final : public handshake {
public:
    running(const char* kind, Machine machine) : kind(kind), machine(std::move(machine)) {}

    const char* name() const override { return kind; }

    Result<pase::Reply> start() override {
        // Decided at compile time, so a machine that only answers needs no Start of its own.
        if constexpr (requires { machine.Start(); }) return machine.Start();
        return pase::Reply{};  // this side waits for the other
    }

    pase::Outcome handle(uint8_t opcode, ByteView payload) override {
        return machine.Handle(opcode, payload);
    }

    std::optional<established> result() const override {
        const auto* const session = machine.Session();
        if (session == nullptr) return {};
        // Passes on the machine's own session by reference, since the result keeps pointers into
        // it. With a local copy they would dangle on return.
        return agreedOn(*session);
    }

    bool guessed() const override {
        // A machine without Guessed tests no passcode as far as the caller can tell, and gives
        // false.
        if constexpr (requires { machine.Guessed(); }) return machine.Guessed();
        return false;
    }

private:
    const char* const kind;
    Machine machine;
};

}  // namespace

std::unique_ptr<handshake> run(pase::Initiator machine) {
    return std::make_unique<running<pase::Initiator>>("PASE", std::move(machine));
}
std::unique_ptr<handshake> run(pase::Responder machine) {
    return std::make_unique<running<pase::Responder>>("PASE", std::move(machine));
}
std::unique_ptr<handshake> run(sigma::Initiator machine) {
    return std::make_unique<running<sigma::Initiator>>("CASE", std::move(machine));
}
std::unique_ptr<handshake> run(sigma::Responder machine) {
    return std::make_unique<running<sigma::Responder>>("CASE", std::move(machine));
}

}  // namespace tarnwel::transport
