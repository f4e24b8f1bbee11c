// Writes, also in several messages, and the timed interactions that may go before them.

#include <utility>

#include "base/text.h"
#include "matter/server/conversation.h"
#include "matter/server/report.h"
#include "matter/server/request.h"

namespace tarnwel::server {

// The checks of one item, in the order that the answers depend on.
Result<Server::target> Server::checkWrite(const request& by,
                                          const im::AttributeData& wanted) const {
    const auto& path = wanted.Path;
    if (!path.Concrete()) return im::Status::InvalidAction;
    const dm::Path at{*path.Endpoint, *path.Cluster, *path.Attribute};
    const bool again = by.written.contains(at);
    // Whoever has written it before in this request may have changed his own rights with it.
    auto subject = by.subject;
    if (again) subject.AuthMode = dm::AuthMode::PASE;
    TRY(auto found, lookup(subject, at.Endpoint, at.Cluster, at.Attribute, true));
    const auto& attribute = found.attribute;
    if (attribute.Write == dm::Privilege::None) return im::Status::UnsupportedWrite;
    if (attribute.Timed && !by.timed) return im::Status::NeedsTimedInteraction;
    if (attribute.FabricScoped && by.subject.FabricIndex == 0) return im::Status::UnsupportedAccess;
    if (path.ListIndex || (path.ListAppend && !attribute.List)) return im::Status::InvalidAction;
    if (!again && wanted.DataVersion &&
        *wanted.DataVersion != config.Node->Version(at.Endpoint, at.Cluster)) {
        return im::Status::DataVersionMismatch;
    }
    return found;
}

im::StatusIB Server::writeOne(request& by, const im::AttributeData& wanted) const {
    const auto at = checkWrite(by, wanted);
    if (!at) return im::StatusOf(at.error());
    const auto value = tlv::Decode(wanted.Data);
    if (!value) return {im::Status::InvalidDataType, {}};
    const dm::Path path = at->Path();
    const auto written =
        at->cluster->Write(by.At(path.Endpoint), path.Attribute, {*value, wanted.Path.ListAppend});
    if (written) {
        by.written.insert(path);
    } else {
        log(Format("server: write {}/{:#x}/{:#x}: {}", path.Endpoint, path.Cluster, path.Attribute,
                   written.error()));
    }
    return im::StatusOf(written);
}

Bytes Server::applyWrites(request& by, const im::WriteRequest& wanted) const {
    im::WriteResponse answer;
    for (const auto& one : wanted.WriteRequests) {
        const auto status = writeOne(by, one);
        auto path = one.Path;
        path.ListIndex.reset();
        path.ListAppend = false;
        answer.WriteResponses.push_back({std::move(path), status});
    }
    if (config.Commit) config.Commit();
    auto payload = answer.Marshal();
    if (!payload) log(Format("server: write response: {}", payload.error()));
    return std::move(payload).value_or(Bytes());
}

void Server::finish(request& by) const {
    for (const auto& work : std::exchange(by.after, {})) work();
}

void Server::handleWrite(const transport::Message& message, const exchange& on, bool timed) {
    const std::string session = message.Session->String();
    const auto refuse = [&](im::Status status) {
        if (on) {
            static_cast<void>(sendStatus(*on, status));  // the exchange ends either way
            on->Close();
        } else {
            reply(message, status);
        }
    };
    const auto wanted = im::WriteRequest::Unmarshal(message.Payload);
    if (!wanted) {
        log(Format("server: {}: bad write request: {}", session, wanted.error()));
        refuse(im::Status::InvalidAction);
        return;
    }
    if (wanted->TimedRequest != timed) {
        refuse(im::Status::TimedRequestMismatch);
        return;
    }
    const auto by = std::make_shared<request>(message.Session, timed);
    auto answer = applyWrites(*by, *wanted);
    if (!wanted->MoreChunkedMessages) {
        const auto sent =
            on ? sendOn(*on, im::Opcode::WriteResponse, answer)
               : message.Reply(static_cast<uint8_t>(im::Opcode::WriteResponse), answer);
        if (!sent) log(Format("server: {}: write response: {}", session, sent.error()));
        finish(*by);
        if (on) on->Close();
        return;
    }
    if (on) {  // on a thread of the server already
        writeChunks(on, *by, timed, std::move(answer));
        return;
    }
    auto kept = message.Exchange();
    if (!kept) {
        finish(*by);
        return;
    }
    threads.Start("matter write",
                  [this, by, timed, kept = std::move(*kept), answer = std::move(answer)]() mutable {
                      writeChunks(kept, *by, timed, std::move(answer));
                  });
}

// Answers each message of the request and applies the next, to the last.
void Server::writeChunks(const exchange& on, request& by, bool timed, Bytes answer) {
    const auto serve = [&]() -> Result<void> {
        for (bool more = true;;) {
            TRY(sendOn(*on, im::Opcode::WriteResponse, answer));
            if (!more) return {};
            TRY(const auto message, receive(life, on, config.ResponseTimeout));
            if (!isOpcode(message, im::Opcode::WriteRequest)) {
                return sendStatus(*on, im::Status::InvalidAction);
            }
            const auto wanted = im::WriteRequest::Unmarshal(message.Payload);
            if (!wanted) return sendStatus(*on, im::Status::InvalidAction);
            if (wanted->TimedRequest != timed) {
                return sendStatus(*on, im::Status::TimedRequestMismatch);
            }
            answer = applyWrites(by, *wanted);
            more = wanted->MoreChunkedMessages;
        }
    };
    if (const auto served = serve(); !served) {
        log(Format("server: {}: chunked write: {}", by.session->String(), served.error()));
    }
    finish(by);
    on->Close();
}

void Server::handleTimed(const transport::Message& message) {
    const auto wanted = im::TimedRequest::Unmarshal(message.Payload);
    if (!wanted) {
        reply(message, im::Status::InvalidAction);
        return;
    }
    auto on = message.Exchange();
    if (!on) return;
    const MonoTime deadline = clock.Now().Mono + std::chrono::milliseconds(wanted->TimeoutMs);
    if (!sendStatus(**on, im::Status::Success)) {
        (*on)->Close();
        return;
    }
    threads.Start("matter timed",
                  [this, on = std::move(*on), deadline] { followUp(on, deadline); });
}

// The one write or command that the window was opened for. It is awaited longer than that, so that
// a late one can be told.
void Server::followUp(const exchange& on, MonoTime deadline) {
    const auto message = receive(life, on, deadline - clock.Now().Mono + config.ResponseTimeout);
    const bool late = clock.Now().Mono > deadline;
    if (message && !late && isOpcode(*message, im::Opcode::WriteRequest)) {
        handleWrite(*message, on, true);
        return;
    }
    if (message && !late && isOpcode(*message, im::Opcode::InvokeRequest)) {
        handleInvoke(
            [&](im::Opcode opcode, const Bytes& payload) { return sendOn(*on, opcode, payload); },
            *message, true);
    } else if (message && message->ProtocolID == interactionModel) {
        static_cast<void>(  // the exchange ends either way
            sendStatus(*on, late ? im::Status::Timeout : im::Status::InvalidAction));
    }
    on->Close();
}

}  // namespace tarnwel::server
