/*
 * Carries out the commands of an invoke request and sends their results. handleInvoke parses the
 * message, gives each command in turn to invokeOne and hands the collected responses to
 * endRequest. invokeOne goes through run, which checks a command with checkInvoke before the
 * cluster sees it. All commands of a message share one request object, so work that one of them
 * defers, or a change it marks as unsaved, counts for the whole answer.
 */
#include <set>
#include <tuple>
#include <utility>

#include "base/text.h"
#include "matter/server/handlers.h"
#include "matter/server/shape.h"

namespace tarnwel::server {

namespace {

// Several commands in one message must have different references and different paths.
Result<im::InvokeRequest> parse(ByteView payload) {
    TRY(auto wanted, im::InvokeRequest::Unmarshal(payload));
    if (wanted.InvokeRequests.empty()) return Error("no commands");
    // A lone command needs neither a reference nor a check for duplicates. A missing endpoint is
    // left to checkInvoke, which reports it as the status of that command.
    if (wanted.InvokeRequests.size() == 1) return wanted;
    std::set<uint16_t> references;
    std::set<std::tuple<uint16_t, uint32_t, uint32_t>> paths;
    for (const auto& [path, fields, reference] : wanted.InvokeRequests) {
        if (!reference || !references.insert(*reference).second || !path.Endpoint ||
            !paths.emplace(*path.Endpoint, path.Cluster, path.Command).second) {
            return Error("commands that can't be told apart");
        }
    }
    return wanted;
}

// Checks one command. The order of the checks decides the status that is reported.
Result<std::shared_ptr<dm::Cluster>> checkInvoke(const frame& around, const request& by,
                                                 const im::CommandPath& path) {
    if (!path.Endpoint) return im::Status::InvalidAction;
    TRY(auto cluster, around.find(*path.Endpoint, path.Cluster));
    const auto entry = cluster->Info().Cmd(path.Command);
    const auto needed = neededFor(entry, &dm::Cmd::Privilege, dm::Privilege::Operate);
    // The right is checked before the entry, so a peer without it gets UnsupportedAccess even for
    // a command that the cluster lacks.
    if (!around.allowed(by.Subject, *path.Endpoint, path.Cluster, needed)) {
        return im::Status::UnsupportedAccess;
    }
    if (!entry) return im::Status::UnsupportedCommand;
    if (entry->Timed && !by.Timed) return im::Status::NeedsTimedInteraction;
    if (entry->FabricScoped && by.Subject.FabricIndex == 0) return im::Status::UnsupportedAccess;
    return cluster;
}

Result<dm::Response> run(const frame& around, request& by, const im::CommandData& wanted) {
    const auto& path = wanted.Path;
    TRY(const auto cluster, checkInvoke(around, by, path));
    // A command may leave out its fields. They are then decoded as an empty struct, so the cluster
    // gets a struct in either case.
    const auto fields =
        tlv::DecodeStruct(wanted.Fields.empty() ? ByteView(im::EmptyStruct) : wanted.Fields);
    if (!fields) return im::Status::InvalidCommand;

    auto response = cluster->Invoke(by.At(*path.Endpoint), path.Command, *fields);
    if (!response) {
        // The shape of the fields is logged only when the cluster calls them invalid, as it says
        // nothing about other failures.
        const bool malformed = im::StatusOf(response) == im::StatusIB{im::Status::InvalidCommand};
        around.log(Format("invoke {}/{:#x}/{:#x}: {}{}", *path.Endpoint, path.Cluster, path.Command,
                          response.error(), malformed ? "; fields " + Shape(*fields) : ""));
    }
    return response;
}

}  // namespace

im::InvokeResponse invokeOne(const frame& around, request& by, const im::CommandData& wanted) {
    const auto ended = [&](im::StatusIB status) {
        return im::InvokeResponse{.Status = im::CommandStatus{wanted.Path, status, wanted.Ref}};
    };
    const auto response = run(around, by, wanted);
    // This covers a failed command and one that succeeded without data to return: both are
    // answered with a status.
    if (!response || !response->Fields) return ended(im::StatusOf(response));

    tlv::Writer to;
    response->Fields(to, tlv::Anonymous);
    auto fields = to.Finish();
    if (!fields) return ended({im::Status::Failure});
    // The response names its own command ID, not that of the request. The endpoint, the cluster
    // and the reference lead the peer back to its command.
    const im::CommandPath path{wanted.Path.Endpoint, wanted.Path.Cluster, response->Command};
    return {.Command = im::CommandData{path, *std::move(fields), wanted.Ref}};
}

void handleInvoke(frame& around, conversation on, ByteView payload, bool timed) {
    const auto wanted = parse(payload);
    if (!wanted) {
        on.Log(Format("bad invoke request: {}", wanted.error()));
        return on.Refuse(im::Status::InvalidAction);
    }
    if (wanted->TimedRequest != timed) return on.Refuse(im::Status::TimedRequestMismatch);

    const auto by = std::make_shared<request>(on.Session(), timed);
    im::InvokeResponseMessage answer;
    for (const auto& one : wanted->InvokeRequests) {
        answer.InvokeResponses.push_back(invokeOne(around, *by, one));
    }
    // Without an answer, endRequest still has to run, since it starts the deferred work of the
    // clusters.
    if (wanted->SuppressResponse) return endRequest(around, std::move(on), by, {});
    endRequest(around, std::move(on), by, response{im::Opcode::InvokeResponse, answer.Marshal()});
}

}  // namespace tarnwel::server
