/*
 * Takes the messages of the interaction model and answers reads, writes, commands and timed
 * requests; subscriptions go to their table. Server::Handle picks a handler by opcode, or
 * handleGroup for a group session, which gets no answer. Writes and commands share a request
 * object that collects unsaved changes and deferred work, and endRequest or the chunked write
 * finishes it after the answer. Whatever has to wait for the peer runs on a thread started with
 * goOn, and its exchange must be kept before that. Server::Close ends those threads before it
 * clears the table they may use.
 */
#include "matter/server/server.h"

#include <set>
#include <tuple>
#include <utility>

#include "base/text.h"
#include "matter/server/query.h"
#include "matter/server/shape.h"
#include "matter/server/subscriptions.h"

namespace tarnwel::server {

namespace {

// The payload may hold the error of a failed Marshal. It is passed on to Send, so that the failure
// is logged in one place.
struct response {
    im::Opcode Opcode;
    Result<Bytes> Payload;
};

// Sends the answer to writes or commands, if there is one, and ends the request. It waits until
// their changes are on the disk, if need be.
void endRequest(sharedState& shared, conversation on, const std::shared_ptr<request>& by,
                std::optional<response> answer) {
    // Otherwise the exchange would end when the transport's handler returns.
    if (answer && by->Unsaved) static_cast<void>(on.Keep());
    // Captures everything by value, because after a flush it runs when the handler has long
    // returned. The shared pointer keeps the request alive until its deferred work is done.
    const auto end = [on, by, answer = std::move(answer)] {
        if (answer) {
            const auto sent = on.Send(answer->Opcode, answer->Payload);
            if (!sent) on.Log(Format("response: {}", sent.error()));
        }
        on.Close();
        by->Finish();
    };
    if (by->Unsaved) return shared.afterFlush(end);
    end();
}

// Checks one item. The order of the checks decides the status that is reported.
Result<std::shared_ptr<dm::Cluster>> checkWrite(const sharedState& shared, const request& by,
                                                const dm::Path& at,
                                                const im::AttributeData& wanted) {
    TRY(auto cluster, shared.find(at.Endpoint, at.Cluster));
    // Later items for an attribute already written skip two checks. If the first write moves the
    // cluster from version 7 to 8, an append that still names 7 must pass.
    const bool first = !by.Written.contains(at);
    const auto entry = cluster->Info().Attr(at.Attribute);
    const auto needed = neededFor(entry, &dm::Attr::Write, dm::Privilege::Operate);
    if (first && !shared.allowed(by.Subject, at.Endpoint, at.Cluster, needed)) {
        return im::Status::UnsupportedAccess;
    }
    if (!entry) return im::Status::UnsupportedAttribute;
    if (entry->Write == dm::Privilege::None) return im::Status::UnsupportedWrite;
    if (entry->Timed && !by.Timed) return im::Status::NeedsTimedInteraction;
    if (entry->FabricScoped && by.Subject.FabricIndex == 0) return im::Status::UnsupportedAccess;
    // Single list entries can't be replaced or removed by index; the one change allowed within a
    // list is to append to it.
    if (wanted.Path.ListIndex || (wanted.Path.ListAppend && !entry->List)) {
        return im::Status::InvalidAction;
    }
    if (first && wanted.DataVersion &&
        *wanted.DataVersion != shared.config.Node->Version(at.Endpoint, at.Cluster)) {
        return im::Status::DataVersionMismatch;
    }
    return cluster;
}

im::StatusIB writeOne(const sharedState& shared, request& by, const im::AttributeData& wanted) {
    // Has to come first, since the next line reads all three parts of the path without a check.
    if (!wanted.Path.Concrete()) return {im::Status::InvalidAction};
    const dm::Path at{*wanted.Path.Endpoint, *wanted.Path.Cluster, *wanted.Path.Attribute};
    const auto cluster = checkWrite(shared, by, at, wanted);
    if (!cluster) return im::StatusOf(cluster);
    const auto value = tlv::Decode(wanted.Data);
    if (!value) return {im::Status::InvalidDataType};

    const auto written =
        (*cluster)->Write(by.At(at.Endpoint), at.Attribute, {*value, wanted.Path.ListAppend});
    // Only a successful write is noted. After a failed one, the next item for the attribute goes
    // through all checks again.
    if (written) {
        by.Written.insert(at);
    } else {
        shared.log(Format("write {}: {}", at.String(), written.error()));
    }
    return im::StatusOf(written);
}

im::WriteResponse applyWrites(const sharedState& shared, request& by,
                              const im::WriteRequest& wanted) {
    im::WriteResponse answer;
    // Items are carried out in their order, and a failed one doesn't stop the rest. Each gets its
    // own status, so a list written as "empty, then two entries" gives three statuses for the same
    // path.
    for (const auto& one : wanted.WriteRequests) {
        auto path = one.Path;
        // The status names the attribute as a whole, without the marks for a list entry.
        path.ListIndex.reset();
        path.ListAppend = false;
        answer.WriteResponses.push_back({path, writeOne(shared, by, one)});
    }
    by.Unfinished = wanted.MoreChunkedMessages;
    return answer;
}

// Gives the next message of a write, or the status for an invalid one.
Result<im::WriteRequest> chunkOf(const transport::Message& message, bool timed) {
    if (!isOpcode(message, im::Opcode::WriteRequest)) return im::Status::InvalidAction;
    auto wanted = im::WriteRequest::Unmarshal(message.Payload);
    if (!wanted) return im::Status::InvalidAction;
    // Each message of a write must repeat the choice of the first, or a timed write could go on as
    // an untimed one.
    if (wanted->TimedRequest != timed) return im::Status::TimedRequestMismatch;
    return wanted;
}

// Answers each message and carries out the next, up to the last.
Result<void> writeChunks(const sharedState& shared, const Context& context, const conversation& on,
                         request& by, im::WriteResponse answer) {
    for (;;) {
        // Changes must be on the disk before their answer leaves. The exchange resets the mark, so
        // a later message without such changes causes no flush. This may block, so the loop needs
        // its own thread.
        if (std::exchange(by.Unsaved, false)) shared.flush();
        TRY(on.Send(im::Opcode::WriteResponse, answer.Marshal()));
        // applyWrites sets this from the message just carried out, so the last message is answered
        // too before the loop ends.
        if (!by.Unfinished) return {};
        TRY(const auto message, on.Receive(context));
        const auto wanted = chunkOf(message, by.Timed);
        // Earlier messages stay applied. Unfinished is still true here, so the deferred work
        // learns from Finish that the write wasn't completed.
        if (!wanted) return on.SendStatus(im::StatusOf(wanted).Status);
        answer = applyWrites(shared, by, *wanted);
    }
}

// Several commands in one message must have different references and different paths.
Result<im::InvokeRequest> parseInvoke(ByteView payload) {
    TRY(auto wanted, im::InvokeRequest::Unmarshal(payload));
    if (wanted.InvokeRequests.empty()) return Error("no commands");
    if (wanted.InvokeRequests.size() == 1) return wanted;
    std::set<uint16_t> references;
    std::set<std::tuple<uint16_t, uint32_t, uint32_t>> paths;
    for (const auto& [path, fields, reference] : wanted.InvokeRequests) {
        // Two commands with references 1 and 2 but the same endpoint, cluster and command are
        // refused, and so are two different commands that share a reference. A missing reference
        // or endpoint is refused as well, since there is nothing to compare.
        if (!reference || !references.insert(*reference).second || !path.Endpoint ||
            !paths.emplace(*path.Endpoint, path.Cluster, path.Command).second) {
            return Error("commands that can't be told apart");
        }
    }
    return wanted;
}

// Checks one command. The order of the checks decides the status that is reported.
Result<std::shared_ptr<dm::Cluster>> checkInvoke(const sharedState& shared, const request& by,
                                                 const im::CommandPath& path) {
    // A command must name its endpoint. For a group, groupRequest has filled it in by now.
    if (!path.Endpoint) return im::Status::InvalidAction;
    TRY(auto cluster, shared.find(*path.Endpoint, path.Cluster));
    const auto entry = cluster->Info().Cmd(path.Command);
    const auto needed = neededFor(entry, &dm::Cmd::Privilege, dm::Privilege::Operate);
    if (!shared.allowed(by.Subject, *path.Endpoint, path.Cluster, needed)) {
        return im::Status::UnsupportedAccess;
    }
    if (!entry) return im::Status::UnsupportedCommand;
    // These two checks need the entry, so they follow the test for its existence. A peer without a
    // fabric can't use a command that acts on the caller's fabric.
    if (entry->Timed && !by.Timed) return im::Status::NeedsTimedInteraction;
    if (entry->FabricScoped && by.Subject.FabricIndex == 0) return im::Status::UnsupportedAccess;
    return cluster;
}

Result<dm::Response> run(const sharedState& shared, request& by, const im::CommandData& wanted) {
    const auto& path = wanted.Path;
    TRY(const auto cluster, checkInvoke(shared, by, path));
    const auto fields =
        tlv::DecodeStruct(wanted.Fields.empty() ? ByteView(im::EmptyStruct) : wanted.Fields);
    // Fields that can't be decoded as a struct end here, before the cluster is called and without
    // a log line.
    if (!fields) return im::Status::InvalidCommand;

    auto response = cluster->Invoke(by.At(*path.Endpoint), path.Command, *fields);
    if (!response) {
        const bool malformed = im::StatusOf(response) == im::StatusIB{im::Status::InvalidCommand};
        shared.log(Format("invoke {}/{:#x}/{:#x}: {}{}", *path.Endpoint, path.Cluster, path.Command,
                          response.error(), malformed ? "; fields " + Shape(*fields) : ""));
    }
    return response;
}

im::InvokeResponse invokeOne(const sharedState& shared, request& by,
                             const im::CommandData& wanted) {
    const auto ended = [&](im::StatusIB status) {
        return im::InvokeResponse{.Status = im::CommandStatus{wanted.Path, status, wanted.Ref}};
    };
    const auto response = run(shared, by, wanted);
    // A command without data to return ends with a status, as a failed one does. The test of
    // `response` must stay first, as the second reads its value.
    if (!response || !response->Fields) return ended(im::StatusOf(response));

    tlv::Writer to;
    response->Fields(to, tlv::Anonymous);
    auto fields = to.Finish();
    // The command has been carried out by now. The peer gets Failure only because its result
    // couldn't be encoded.
    if (!fields) return ended({im::Status::Failure});
    // The ID of the response command takes the place of the requested one, while endpoint, cluster
    // and reference stay those of the request.
    const im::CommandPath path{wanted.Path.Endpoint, wanted.Path.Cluster, response->Command};
    return {.Command = im::CommandData{path, *std::move(fields), wanted.Ref}};
}

Result<im::ReadRequest> parseRead(ByteView payload) {
    TRY(auto wanted, im::ReadRequest::Unmarshal(payload));
    // The paths are checked before any are dropped, so a path that isn't allowed fails the request
    // even if another one covers it.
    TRY(checkPaths(wanted));
    dropCovered(wanted);
    return wanted;
}

// One function handles each kind of request. They are called on the transport's delivery thread,
// where they must not wait for a peer or the disk. With `timed` they run on a thread of
// handleTimed, and the conversation is kept.

// All values are read before the first message leaves.
void handleRead(sharedState& shared, conversation on, ByteView payload) {
    const auto wanted = parseRead(payload);
    if (!wanted) {
        on.Log(Format("bad read request: {}", wanted.error()));
        return on.Refuse(im::Status::InvalidAction);
    }
    // Shared, because the job below may outlive this call and needs the same report.
    const auto answer = std::make_shared<report>(shared);
    collect(shared, on.Session(), *wanted, *answer);
    if (!answer->Chunked()) {
        // A report in one message leaves without waiting: for a read, Send asks for no status
        // after the last message. So this may run on the delivery thread.
        const auto sent = std::move(*answer).Send(shared.life, on);
        if (!sent) on.Log(Format("read: {}", sent.error()));
        return;
    }
    if (!on.Keep()) return;
    shared.goOn(*on.Session(), "matter read", [on, answer](const Context& context) {
        const auto sent = std::move(*answer).Send(context, on);
        if (!sent) on.Log(Format("chunked read: {}", sent.error()));
        on.Close();
    });
}

void handleWrite(sharedState& shared, conversation on, ByteView payload, bool timed) {
    const auto wanted = im::WriteRequest::Unmarshal(payload);
    if (!wanted) {
        on.Log(Format("bad write request: {}", wanted.error()));
        return on.Refuse(im::Status::InvalidAction);
    }
    if (wanted->TimedRequest != timed) return on.Refuse(im::Status::TimedRequestMismatch);

    const auto by = std::make_shared<request>(on.Session(), timed);
    const auto answer = applyWrites(shared, *by, *wanted);
    // A write in one message is answered from here. A longer one needs a thread, since the peer
    // sends its next message only after an answer.
    if (!by->Unfinished) {
        return endRequest(shared, std::move(on), by,
                          response{im::Opcode::WriteResponse, answer.Marshal()});
    }
    // The result is only noted, because the first items are already written and the request must
    // be finished either way.
    const bool kept = on.Keep().has_value();
    // Copies the conversation, the request and the first answer, as the thread may start after
    // this function has returned. Closing comes before Finish, because deferred work may close the
    // session.
    const auto rest = [&shared, on, by, answer](const Context& context) {
        const auto served = writeChunks(shared, context, on, *by, answer);
        if (!served) on.Log(Format("chunked write: {}", served.error()));
        on.Close();
        by->Finish();
    };
    // If the exchange wasn't kept or no thread was started, `rest` hasn't run. The lines below
    // then do its last two steps, and the deferred work learns that the write is incomplete.
    if (kept && shared.goOn(*on.Session(), "matter write", rest)) return;
    on.Close();
    by->Finish();
}

void handleInvoke(sharedState& shared, conversation on, ByteView payload, bool timed) {
    const auto wanted = parseInvoke(payload);
    if (!wanted) {
        on.Log(Format("bad invoke request: {}", wanted.error()));
        return on.Refuse(im::Status::InvalidAction);
    }
    if (wanted->TimedRequest != timed) return on.Refuse(im::Status::TimedRequestMismatch);

    const auto by = std::make_shared<request>(on.Session(), timed);
    im::InvokeResponseMessage answer;
    // Commands run one after the other, so a later one sees the effects of those before it. A
    // failure fills its own response and doesn't end the loop.
    for (const auto& one : wanted->InvokeRequests) {
        answer.InvokeResponses.push_back(invokeOne(shared, *by, one));
    }
    // The peer asked for no answer, but the deferred work still has to run, after a flush if
    // something is unsaved.
    if (wanted->SuppressResponse) return endRequest(shared, std::move(on), by, {});
    endRequest(shared, std::move(on), by, response{im::Opcode::InvokeResponse, answer.Marshal()});
}

// Handles the one write or command that the timed request announced. It waits a little longer than
// the deadline, so that a late one gets an answer.
void followUp(sharedState& shared, const Context& context, const conversation& on,
              MonoTime deadline) {
    const auto message = on.Receive(context, deadline - shared.clock.Now().Mono);
    // Without a message, or with one of another protocol, there is nothing to answer in this
    // model, so the exchange is just closed.
    if (!message || message->ProtocolID != interactionModel) {
        on.Close();
    } else if (shared.clock.Now().Mono > deadline) {
        // The time is compared after the message has arrived. One that comes in after the deadline
        // is refused and its changes aren't made.
        on.Refuse(im::Status::Timeout);
    } else if (isOpcode(*message, im::Opcode::WriteRequest)) {
        // `true` stands for the timed request that came before. The handler compares it with the
        // flag in the message and refuses a mismatch.
        handleWrite(shared, on, message->Payload, true);
    } else if (isOpcode(*message, im::Opcode::InvokeRequest)) {
        handleInvoke(shared, on, message->Payload, true);
    } else {
        on.Refuse(im::Status::InvalidAction);
    }
}

void handleTimed(sharedState& shared, conversation on, ByteView payload) {
    const auto wanted = im::TimedRequest::Unmarshal(payload);
    if (!wanted) return on.Refuse(im::Status::InvalidAction);
    if (!on.Keep()) return;
    // The deadline is set before the status leaves, so the time for sending it counts. With a
    // timeout of 500 ms and 80 ms gone when the thread starts, followUp has 420 ms left to wait.
    const auto deadline = shared.clock.Now().Mono + std::chrono::milliseconds(wanted->TimeoutMs);
    // The peer waits for this status before it sends its write or command, so without it there is
    // nothing to follow up.
    if (!on.SendStatus(im::Status::Success)) return;
    // `shared` may be held by reference here, because Server::Close joins the threads before the
    // state goes away.
    shared.goOn(*on.Session(), "matter timed", [&shared, on, deadline](const Context& context) {
        followUp(shared, context, on, deadline);
    });
}

// Writes and commands to a group. They run on each of the group's endpoints, whichever endpoint the
// sender named. Nobody gets an answer, so failures are only logged.
class groupRequest {
public:
    groupRequest(const sharedState& shared, const transport::Message& message, request& by)
        : shared(shared), message(message), by(by) {
        // Without this function in the config the list stays empty, and the loops below do
        // nothing.
        if (const auto& find = shared.config.GroupEndpoints) {
            endpoints = find(by.Subject.FabricIndex, message.Session->GroupID);
        }
    }

    void Write() {
        auto wanted = parse<im::WriteRequest>("write");
        for (auto& one : wanted.WriteRequests) {
            // Such an item would fail on each endpoint, so it is left out once, before the loop.
            if (!one.Path.Cluster || !one.Path.Attribute) continue;
            for (const uint16_t endpoint : endpoints) {
                // Overwrites the endpoint in the item itself. In a group with endpoints 1 and 3,
                // an item that names 7 is written to 1 and then to 3.
                one.Path.Endpoint = endpoint;
                note("write", endpoint, writeOne(shared, by, one));
            }
        }
    }

    void Invoke() {
        auto wanted = parse<im::InvokeRequest>("invoke");
        for (auto& one : wanted.InvokeRequests) {
            for (const uint16_t endpoint : endpoints) {
                one.Path.Endpoint = endpoint;
                const auto result = invokeOne(shared, by, one);
                // A result with data has no status. It is dropped, as nobody waits for it.
                if (result.Status) note("invoke", endpoint, result.Status->Status);
            }
        }
    }

private:
    // Gives a request without items in place of an invalid one.
    template <class Request>
    Request parse(const char* what) const {
        auto wanted = Request::Unmarshal(message.Payload);
        // A timed request needs an exchange of messages, which a group doesn't have, so a request
        // that claims to be timed is treated as invalid.
        if (wanted && !wanted->TimedRequest) return *std::move(wanted);
        shared.log(*message.Session,
                   Format("bad group {} (timed {}): {}", what, wanted.has_value(),
                          wanted ? "a group has no timed interactions" : wanted.error().Text()));
        // The empty request lets the loops in Write and Invoke end at once, without a check there.
        return {};
    }

    void note(const char* what, uint16_t endpoint, im::StatusIB result) const {
        if (result.Status == im::Status::Success) return;
        shared.log(*message.Session, Format("group {} on endpoint {}: {:#x}", what, endpoint,
                                            static_cast<uint8_t>(result.Status)));
    }

    const sharedState& shared;
    const transport::Message& message;
    request& by;
    std::vector<uint16_t> endpoints;
};

void handleGroup(sharedState& shared, const transport::Message& message) {
    const auto by = std::make_shared<request>(message.Session);
    // Holds references to the message and the request, so it must not outlast this call.
    groupRequest all(shared, message, *by);
    if (isOpcode(message, im::Opcode::WriteRequest)) {
        all.Write();
    } else if (isOpcode(message, im::Opcode::InvokeRequest)) {
        all.Invoke();
    } else {
        return shared.log(*message.Session,
                          Format("IM opcode {:#x} can't be sent to a group", message.Opcode));
    }
    // Passes no answer, but the deferred work still runs, after a flush if changes are unsaved.
    endRequest(shared, conversation(shared, message), by, {});
}

// Whether such a request can begin a conversation that waits for the peer.
bool mayLast(im::Opcode opcode) {
    // A plain invoke isn't among them, since it is answered in one message without waiting for the
    // peer. It therefore passes even while the session is busy.
    return opcode == im::Opcode::ReadRequest || opcode == im::Opcode::WriteRequest ||
           opcode == im::Opcode::TimedRequest;
}

}  // namespace

// The table refers to the shared state, so that member must be declared, and thereby built, first.
Server::Server(Config config, Clock& clock)
    : shared(std::make_unique<sharedState>(std::move(config), clock)),
      table(std::make_unique<subscriptions>(*shared)) {}

// Runs Close once more if the owner has already called it, so each step there must bear being
// repeated.
Server::~Server() { Close(); }

void Server::Close() {
    // The order matters: first nothing new is started, then the cancelled context wakes the
    // threads that wait for peers, and Join waits for them. The table is cleared after that, as a
    // thread may still use it.
    table->StopWatching();
    shared->life.Cancel();
    shared->threads.Join();
    table->Clear();
    shared->finishAnswers();
}

void Server::Handle(const transport::Message& message) {
    // Messages of other protocols or vendors are dropped without an answer.
    if (message.ProtocolID != interactionModel || message.VendorID != 0) return;
    // After Close has cancelled the context, messages are ignored, so none of them can start a new
    // thread.
    if (shared->life.Ended()) return;
    // Must come before the conversation is used below, since a group member may not answer, not
    // even with Busy.
    if (message.Session->Group) return handleGroup(*shared, message);

    const conversation on(*shared, message);
    const auto opcode = static_cast<im::Opcode>(message.Opcode);
    // Keeps a session from holding several threads at once. Requests that don't wait for the peer
    // pass.
    if (mayLast(opcode) && shared->busy(*message.Session)) return on.Refuse(im::Status::Busy);
    switch (opcode) {
        case im::Opcode::ReadRequest: return handleRead(*shared, on, message.Payload);
        case im::Opcode::SubscribeRequest: return table->HandleSubscribe(on, message.Payload);
        // `false` says that no timed request came before. A message that claims otherwise gets
        // TimedRequestMismatch.
        case im::Opcode::WriteRequest: return handleWrite(*shared, on, message.Payload, false);
        case im::Opcode::InvokeRequest: return handleInvoke(*shared, on, message.Payload, false);
        case im::Opcode::TimedRequest: return handleTimed(*shared, on, message.Payload);
        default:
            on.Log(Format("unexpected IM opcode {:#x}", message.Opcode));
            return on.Refuse(im::Status::InvalidAction);
    }
}

size_t Server::Subscriptions() { return table->Count(); }

std::vector<Saved> Server::Pending() { return table->Pending(); }

void Server::Drop(uint32_t id) { table->Drop(id); }

Result<void> Server::Resume(const std::shared_ptr<transport::Session>& session,
                            const Saved& saved) {
    return table->Resume(session, saved);
}

}  // namespace tarnwel::server
