// Commands, and messages to groups.

#include <algorithm>
#include <set>
#include <tuple>
#include <utility>

#include "base/text.h"
#include "matter/server/conversation.h"
#include "matter/server/report.h"
#include "matter/server/request.h"
#include "matter/server/shape.h"

namespace tarnwel::server {

namespace {

const im::Value emptyStruct = {0x15, 0x18};

// Several commands in one message must be told apart by their references and differ in their paths.
bool isSound(const std::vector<im::CommandData>& commands) {
    if (commands.size() == 1) return true;
    std::set<uint16_t> references;
    std::set<std::tuple<uint16_t, uint32_t, uint32_t>> paths;
    return !commands.empty() &&
           std::all_of(commands.begin(), commands.end(), [&](const im::CommandData& one) {
               return one.Ref && references.insert(*one.Ref).second && one.Path.Endpoint &&
                      paths.emplace(*one.Path.Endpoint, one.Path.Cluster, one.Path.Command).second;
           });
}

}  // namespace

void Server::handleInvoke(const send& answer, const transport::Message& message, bool timed) {
    const std::string session = message.Session->String();
    const auto refuse = [&](im::Status status) {
        const auto payload = im::StatusResponse{status}.Marshal();
        if (payload) static_cast<void>(answer(im::Opcode::StatusResponse, *payload));
    };
    const auto wanted = im::InvokeRequest::Unmarshal(message.Payload);
    if (!wanted || !isSound(wanted->InvokeRequests)) {
        log(Format("server: {}: bad invoke request: {}", session,
                   wanted ? "commands without order" : wanted.error().Text()));
        refuse(im::Status::InvalidAction);
        return;
    }
    if (wanted->TimedRequest != timed) {
        refuse(im::Status::TimedRequestMismatch);
        return;
    }
    request by(message.Session, timed);
    im::InvokeResponseMessage answers;
    for (const auto& one : wanted->InvokeRequests) {
        answers.InvokeResponses.push_back(invokeOne(by, one));
    }
    if (config.Commit) config.Commit();
    if (!wanted->SuppressResponse) {
        const auto sent = [&]() -> Result<void> {
            TRY(const auto payload, answers.Marshal());
            return answer(im::Opcode::InvokeResponse, payload);
        }();
        if (!sent) log(Format("server: {}: invoke response: {}", session, sent.error()));
    }
    finish(by);
}

// Rights come before existence: who has none learns nothing.
Result<std::shared_ptr<dm::Cluster>> Server::checkInvoke(const request& by,
                                                         const im::CommandData& wanted,
                                                         tlv::Node& fields) const {
    const auto& path = wanted.Path;
    if (!path.Endpoint) return im::Status::InvalidAction;
    const auto endpoint = config.Node->Endpoint(*path.Endpoint);
    if (!endpoint) return im::Status::UnsupportedEndpoint;
    auto* cluster = endpoint->Cluster(path.Cluster);
    if (cluster == nullptr) return im::Status::UnsupportedCluster;
    const auto entry = cluster->Info().Cmd(path.Command);
    const bool own = entry && entry->Privilege != dm::Privilege::None;
    if (!allowed(by.subject, *path.Endpoint, path.Cluster,
                 own ? entry->Privilege : dm::Privilege::Operate)) {
        return im::Status::UnsupportedAccess;
    }
    if (!entry) return im::Status::UnsupportedCommand;
    if (entry->Timed && !by.timed) return im::Status::NeedsTimedInteraction;
    if (entry->FabricScoped && by.subject.FabricIndex == 0) return im::Status::UnsupportedAccess;
    const auto decoded = tlv::Decode(wanted.Fields.empty() ? emptyStruct : wanted.Fields);
    if (!decoded || (*decoded)->Type != tlv::Type::Struct) return im::Status::InvalidCommand;
    fields = *decoded;
    return std::shared_ptr<dm::Cluster>(endpoint, cluster);  // lives as long as its endpoint
}

im::InvokeResponse Server::invokeOne(request& by, const im::CommandData& wanted) const {
    const auto& path = wanted.Path;
    const auto ended = [&](im::StatusIB status) {
        return im::InvokeResponse{{}, im::CommandStatus{path, status, wanted.Ref}};
    };
    tlv::Node fields;
    const auto cluster = checkInvoke(by, wanted, fields);
    if (!cluster) return ended(im::StatusOf(cluster.error()));

    const auto response = (*cluster)->Invoke(by.At(*path.Endpoint), path.Command, fields);
    if (!response) {
        const auto status = im::StatusOf(response.error());
        std::string line = Format("server: invoke {}/{:#x}/{:#x}: {}", *path.Endpoint, path.Cluster,
                                  path.Command, response.error());
        if (status.Status == im::Status::InvalidCommand) line += "; fields " + Shape(fields);
        log(line);
        return ended(status);
    }
    if (!response->Fields) return ended({});
    tlv::Writer to;
    response->Fields(to, tlv::Anonymous);
    auto encoded = to.Finish();
    if (!encoded) return ended({im::Status::Failure, {}});
    im::CommandData data;
    data.Path = {path.Endpoint, path.Cluster, response->Command};
    data.Fields = std::move(*encoded);
    data.Ref = wanted.Ref;
    return {std::move(data), {}};
}

// The same on every endpoint of the group. Nobody is answered.
void Server::handleGroup(const transport::Message& message) {
    const auto& session = *message.Session;
    const auto endpoints = config.GroupEndpoints
                               ? config.GroupEndpoints(session.FabricIndex(), session.GroupID)
                               : std::vector<uint16_t>();
    const auto bad = [&](const char* what, bool timed, const std::string& why) {
        log(Format("server: {}: bad group {} (timed {}): {}", session.String(), what, timed, why));
    };
    const auto failed = [&](const char* what, uint16_t endpoint, im::Status status) {
        if (status == im::Status::Success) return;
        log(Format("server: {}: group {} on endpoint {}: {:#x}", session.String(), what, endpoint,
                   static_cast<uint8_t>(status)));
    };
    request by(message.Session, false);
    if (message.Opcode == static_cast<uint8_t>(im::Opcode::WriteRequest)) {
        const auto wanted = im::WriteRequest::Unmarshal(message.Payload);
        if (!wanted || wanted->TimedRequest) {
            bad("write", wanted && wanted->TimedRequest, wanted ? "" : wanted.error().Text());
            return;
        }
        for (auto one : wanted->WriteRequests) {
            if (!one.Path.Cluster || !one.Path.Attribute) continue;
            for (const uint16_t endpoint : endpoints) {
                one.Path.Endpoint = endpoint;
                failed("write", endpoint, writeOne(by, one).Status);
            }
        }
    } else if (message.Opcode == static_cast<uint8_t>(im::Opcode::InvokeRequest)) {
        const auto wanted = im::InvokeRequest::Unmarshal(message.Payload);
        if (!wanted || wanted->TimedRequest) {
            bad("invoke", wanted && wanted->TimedRequest, wanted ? "" : wanted.error().Text());
            return;
        }
        for (auto one : wanted->InvokeRequests) {
            for (const uint16_t endpoint : endpoints) {
                one.Path.Endpoint = endpoint;
                const auto result = invokeOne(by, one);
                if (result.Status) failed("invoke", endpoint, result.Status->Status.Status);
            }
        }
    } else {
        log(Format("server: {}: IM opcode {:#x} can't be sent to a group", session.String(),
                   message.Opcode));
        return;
    }
    if (config.Commit) config.Commit();
    finish(by);
}

}  // namespace tarnwel::server
