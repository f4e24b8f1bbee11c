#include "base/text.h"
#include "matter/server/handlers.h"

namespace tarnwel::server {

namespace {

// Checks one item. The order of the checks decides the status that is reported.
Result<std::shared_ptr<dm::Cluster>> checkWrite(const frame& around, const request& by,
                                                const dm::Path& at,
                                                const im::AttributeData& wanted) {
    TRY(auto cluster, around.find(at.Endpoint, at.Cluster));
    const bool first = !by.Written.contains(at);
    const auto entry = cluster->Info().Attr(at.Attribute);
    const auto needed = neededFor(entry, &dm::Attr::Write, dm::Privilege::Operate);
    if (first && !around.allowed(by.Subject, at.Endpoint, at.Cluster, needed)) {
        return im::Status::UnsupportedAccess;
    }
    if (!entry) return im::Status::UnsupportedAttribute;
    if (entry->Write == dm::Privilege::None) return im::Status::UnsupportedWrite;
    if (entry->Timed && !by.Timed) return im::Status::NeedsTimedInteraction;
    if (entry->FabricScoped && by.Subject.FabricIndex == 0) return im::Status::UnsupportedAccess;
    if (wanted.Path.ListIndex || (wanted.Path.ListAppend && !entry->List)) {
        return im::Status::InvalidAction;
    }
    if (first && wanted.DataVersion &&
        *wanted.DataVersion != around.config.Node->Version(at.Endpoint, at.Cluster)) {
        return im::Status::DataVersionMismatch;
    }
    return cluster;
}

im::WriteResponse applyWrites(const frame& around, request& by, const im::WriteRequest& wanted) {
    im::WriteResponse answer;
    for (const auto& one : wanted.WriteRequests) {
        auto path = one.Path;
        path.ListIndex.reset();
        path.ListAppend = false;
        answer.WriteResponses.push_back({path, writeOne(around, by, one)});
    }
    by.Unfinished = wanted.MoreChunkedMessages;
    return answer;
}

// Gives the next message of a write, or the status for an invalid one.
Result<im::WriteRequest> chunkOf(const transport::Message& message, bool timed) {
    if (!isOpcode(message, im::Opcode::WriteRequest)) return im::Status::InvalidAction;
    auto wanted = im::WriteRequest::Unmarshal(message.Payload);
    if (!wanted) return im::Status::InvalidAction;
    if (wanted->TimedRequest != timed) return im::Status::TimedRequestMismatch;
    return wanted;
}

// Answers each message and carries out the next, up to the last.
Result<void> writeChunks(const frame& around, const Context& context, const conversation& on,
                         request& by, im::WriteResponse answer) {
    for (;;) {
        if (std::exchange(by.Unsaved, false)) around.flush();
        TRY(on.Send(im::Opcode::WriteResponse, answer.Marshal()));
        if (!by.Unfinished) return {};
        TRY(const auto message, on.Receive(context));
        const auto wanted = chunkOf(message, by.Timed);
        if (!wanted) return on.SendStatus(im::StatusOf(wanted).Status);
        answer = applyWrites(around, by, *wanted);
    }
}

}  // namespace

im::StatusIB writeOne(const frame& around, request& by, const im::AttributeData& wanted) {
    if (!wanted.Path.Concrete()) return {im::Status::InvalidAction};
    const dm::Path at{*wanted.Path.Endpoint, *wanted.Path.Cluster, *wanted.Path.Attribute};
    const auto cluster = checkWrite(around, by, at, wanted);
    if (!cluster) return im::StatusOf(cluster);
    const auto value = tlv::Decode(wanted.Data);
    if (!value) return {im::Status::InvalidDataType};

    const auto written =
        (*cluster)->Write(by.At(at.Endpoint), at.Attribute, {*value, wanted.Path.ListAppend});
    if (written) {
        by.Written.insert(at);
    } else {
        around.log(Format("write {}: {}", at.String(), written.error()));
    }
    return im::StatusOf(written);
}

void handleWrite(frame& around, conversation on, ByteView payload, bool timed) {
    const auto wanted = im::WriteRequest::Unmarshal(payload);
    if (!wanted) {
        on.Log(Format("bad write request: {}", wanted.error()));
        return on.Refuse(im::Status::InvalidAction);
    }
    if (wanted->TimedRequest != timed) return on.Refuse(im::Status::TimedRequestMismatch);

    const auto by = std::make_shared<request>(on.Session(), timed);
    const auto answer = applyWrites(around, *by, *wanted);
    if (!by->Unfinished) {
        return endRequest(around, std::move(on), by,
                          response{im::Opcode::WriteResponse, answer.Marshal()});
    }
    const bool kept = on.Keep().has_value();
    const auto rest = [&around, on, by, answer](const Context& context) {
        const auto served = writeChunks(around, context, on, *by, answer);
        if (!served) on.Log(Format("chunked write: {}", served.error()));
        on.Close();
        by->Finish();
    };
    if (kept && around.goOn(*on.Session(), "matter write", rest)) return;
    on.Close();
    by->Finish();
}

}  // namespace tarnwel::server
