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

std::vector<Server::chunk> Server::pack(std::vector<item> items) const {
    const size_t budget = config.MaxPayload - around;
    std::vector<chunk> chunks(1);
    size_t used = 0;
    const auto fits = [&](const item& one) { return used + one.block.size() <= budget; };
    const auto add = [&](item&& one) {
        if (!fits(one) && !chunks.back().empty()) {
            chunks.emplace_back();
            used = 0;
        }
        if (!fits(one) && one.kind == item::Kind::Value) {
            one = item::Failed(one.path, {im::Status::ResourceExhausted, {}});
        }
        if (!fits(one)) {
            log(Format("server: dropping a report IB of {} bytes", one.block.size()));
            return;
        }
        used += one.block.size();
        chunks.back().push_back(std::move(one));
    };
    for (auto& one : items) {
        // A list that doesn't fit fills the rest of this message with its first entries.
        if (one.list && !fits(one)) {
            for (auto& part : one.Split()) add(std::move(part));
        } else {
            add(std::move(one));
        }
    }
    return chunks;
}

Result<Bytes> Server::marshal(chunk&& items, std::optional<uint32_t> subscription, bool more,
                              bool suppressResponse) {
    im::ReportData report;
    report.SubscriptionID = subscription;
    report.MoreChunkedMessages = more;
    report.SuppressResponse = suppressResponse;
    for (auto& one : items) {
        const bool event = one.kind == item::Kind::Event;
        (event ? report.EventReports : report.AttributeReports).push_back(std::move(one.block));
    }
    return report.Marshal();
}

Result<void> Server::sendReport(const Context& context, const exchange& on,
                                std::vector<chunk> chunks,
                                std::optional<uint32_t> subscription) const {
    for (size_t i = 0; i < chunks.size(); i++) {
        const bool last = i + 1 == chunks.size();
        const bool unanswered = last && !subscription;
        TRY(const auto payload, marshal(std::move(chunks[i]), subscription, !last, unanswered));
        TRY(sendOn(*on, im::Opcode::ReportData, payload));
        if (!unanswered) TRY(awaitStatus(context, on));
    }
    return {};
}

}  // namespace tarnwel::server
