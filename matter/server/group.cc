/*
 * Applies each item of a group message to the group's endpoints in turn. handleGroup makes one
 * request for the whole message, and groupRequest looks up the endpoints once, before the opcode
 * decides between Write and Invoke. A message that can't be used turns into a request without
 * items, so the loops have nothing to do. endRequest then finishes the request without an answer,
 * after a flush if there are unsaved changes.
 */
#include "base/text.h"
#include "matter/server/handlers.h"

// Writes and commands to a group. They run on each of the group's endpoints, whichever endpoint the
// sender named. Nobody gets an answer, so failures are only logged.
namespace tarnwel::server {

namespace {

// Holds references to the frame, the message and the request, so it must not outlive the call of
// handleGroup.
class groupRequest {
public:
    groupRequest(const frame& around, const transport::Message& message, request& by)
        : around(around), message(message), by(by) {
        // Group IDs belong to a fabric, so the same number can mean other endpoints in another
        // one. Without this function the list stays empty and nothing runs.
        if (const auto& find = around.config.GroupEndpoints) {
            endpoints = find(by.Subject.FabricIndex, message.Session->GroupID);
        }
    }

    void Write() {
        auto wanted = parse<im::WriteRequest>("write");
        for (auto& one : wanted.WriteRequests) {
            // An item that leaves cluster or attribute open is passed over without a log line.
            if (!one.Path.Cluster || !one.Path.Attribute) continue;
            for (const uint16_t endpoint : endpoints) {
                // Overwrites the path in place instead of copying the item. With endpoints 1 and
                // 3, the first item runs on 1, then on 3, before the second item begins.
                one.Path.Endpoint = endpoint;
                note("write", endpoint, writeOne(around, by, one));
            }
        }
    }

    void Invoke() {
        auto wanted = parse<im::InvokeRequest>("invoke");
        for (auto& one : wanted.InvokeRequests) {
            for (const uint16_t endpoint : endpoints) {
                one.Path.Endpoint = endpoint;
                const auto result = invokeOne(around, by, one);
                // Only a status can be noted; other results are dropped, as nobody would receive
                // them.
                if (result.Status) note("invoke", endpoint, result.Status->Status);
            }
        }
    }

private:
    // Gives a request without items in place of an invalid one.
    template <class Request>
    Request parse(const char* what) const {
        auto wanted = Request::Unmarshal(message.Payload);
        if (wanted && !wanted->TimedRequest) return *std::move(wanted);
        // "timed true" means that the payload was readable but asked for a timed interaction; with
        // "timed false" it couldn't be parsed, and the error follows.
        around.log(*message.Session,
                   Format("bad group {} (timed {}): {}", what, wanted.has_value(),
                          wanted ? "a group has no timed interactions" : wanted.error().Text()));
        return {};
    }

    void note(const char* what, uint16_t endpoint, im::StatusIB result) const {
        if (result.Status == im::Status::Success) return;
        around.log(*message.Session, Format("group {} on endpoint {}: {:#x}", what, endpoint,
                                            static_cast<uint8_t>(result.Status)));
    }

    const frame& around;
    const transport::Message& message;
    request& by;
    std::vector<uint16_t> endpoints;
};

}  // namespace

void handleGroup(frame& around, const transport::Message& message) {
    // Shared, because endRequest may hold on to it until after a flush, when this call has long
    // returned.
    const auto by = std::make_shared<request>(message.Session);
    groupRequest all(around, message, *by);
    if (isOpcode(message, im::Opcode::WriteRequest)) {
        all.Write();
    } else if (isOpcode(message, im::Opcode::InvokeRequest)) {
        all.Invoke();
    } else {
        return around.log(*message.Session,
                          Format("IM opcode {:#x} can't be sent to a group", message.Opcode));
    }
    endRequest(around, conversation(around, message), by, {});
}

}  // namespace tarnwel::server
