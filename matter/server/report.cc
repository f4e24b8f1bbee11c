// Reports: blocks of values, statuses and events, packed into messages that fit.

#include "matter/server/report.h"

#include <iterator>
#include <utility>

#include "base/text.h"
#include "matter/server/conversation.h"

namespace tarnwel::server {

namespace {

constexpr size_t around = 21;  // octets of a report besides its blocks
const im::Value emptyArray = {0x16, 0x18};

}  // namespace

Server::item Server::item::Of(const im::AttributeReport& report) {
    item made;
    made.kind = report.Data ? Kind::Value : Kind::Status;
    made.block = im::Encode(report).value_or(im::Value());
    return made;
}

Server::item Server::item::Of(const im::EventReport& report) {
    item made;
    made.kind = Kind::Event;
    made.block = im::Encode(report).value_or(im::Value());
    return made;
}

Server::item Server::item::Failed(const dm::Path& path, im::StatusIB status) {
    return Of(im::AttributeReport{im::AttributeStatus{concrete(path), status}, {}});
}

// A list as its empty form and one block for each entry, which the reader appends.
std::vector<Server::item> Server::item::Split() const {
    const auto refused = [&] {
        std::vector<item> one;
        one.push_back(Failed(path, {im::Status::Failure, {}}));
        return one;
    };
    const auto node = tlv::Decode(block);
    if (!node) return refused();
    const auto report = im::AttributeReport::Decode(*node);
    if (!report || !report->Data) return refused();
    const auto list = tlv::Decode(report->Data->Data);
    if (!list) return refused();

    std::vector<item> parts;
    im::AttributeData part{report->Data->DataVersion, report->Data->Path, emptyArray};
    const auto add = [&] {
        parts.push_back(Of(im::AttributeReport{{}, part}));
        parts.back().path = path;
    };
    add();
    part.Path.ListAppend = true;
    for (const tlv::Node& entry : list->Kids()) {
        tlv::Writer to;
        entry.Write(to, tlv::Anonymous);
        part.Data = to.Finish().value_or(im::Value());
        add();
    }
    return parts;
}

void Server::add(report& to, item one) const {
    const auto fits = [&] { return to.used + one.block.size() <= config.MaxPayload - around; };
    if (one.list && !fits()) {
        // Its first entries fill the rest of this message.
        for (auto& part : one.Split()) add(to, std::move(part));
        return;
    }
    if (!fits() && to.used > 0) {
        to.messages.emplace_back();
        to.used = 0;
    }
    if (!fits() && one.kind == item::Kind::Value) {
        one = item::Failed(one.path, {im::Status::ResourceExhausted, {}});
    }
    if (!fits()) {
        log(Format("server: dropping a report IB of {} bytes", one.block.size()));
        return;
    }
    to.used += one.block.size();
    auto& last = to.messages.back();
    (one.kind == item::Kind::Event ? last.EventReports : last.AttributeReports)
        .push_back(std::move(one.block));
}

Result<void> Server::sendReport(const Context& context, const exchange& on,
                                std::vector<im::ReportData> messages,
                                std::optional<uint32_t> subscription) const {
    for (auto& message : messages) {
        const bool last = &message == &messages.back();
        message.SubscriptionID = subscription;
        message.MoreChunkedMessages = !last;
        message.SuppressResponse = last && !subscription;
        TRY(const auto payload, message.Marshal());
        TRY(sendOn(*on, im::Opcode::ReportData, payload));
        if (!message.SuppressResponse) TRY(awaitStatus(context, on));
        message = {};  // a slow reader needs no memory for what he has
    }
    return {};
}

}  // namespace tarnwel::server
