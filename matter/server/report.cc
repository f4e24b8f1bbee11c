/*
 * Packs attribute and event blocks into messages and sends them in order. The Add methods encode a
 * block and pass it to place, which closes the current message when the block doesn't fit and
 * begins the next. Send uses up the report and tells the caller how far the events are confirmed.
 */
#include "matter/server/report.h"

#include <utility>

#include "base/text.h"

namespace tarnwel::server {

namespace {

constexpr size_t wrapping = 21;  // the most octets of a message besides its blocks

im::AttributePath concrete(const dm::Path& path) {
    return {.Endpoint = path.Endpoint, .Cluster = path.Cluster, .Attribute = path.Attribute};
}

Result<im::Value> blockOf(const im::AttributeData& data) {
    return im::Encode(im::AttributeReport{.Data = data});
}

}  // namespace

// MaxPayload must be larger than `wrapping`, since the subtraction is unsigned. A payload of 1200
// leaves room for 1179 octets.
report::report(const sharedState& shared, std::optional<uint32_t> subscription)
    : shared(shared),
      room(shared.config.MaxPayload - wrapping),
      last{.SubscriptionID = subscription} {}

void report::Add(const dm::Path& path, uint32_t version, im::Value value) {
    im::AttributeData data{version, concrete(path), std::move(value)};
    auto block = blockOf(data);
    // A list starts with the same octet as the empty array. With room for 1179 octets and 1000
    // used, a list block of 300 is split, while another value of that size moves whole to the next
    // message.
    if (block && used + block->size() > room && data.Data.front() == im::EmptyArray.front()) {
        addEntries(path, std::move(data));
    } else {
        addWhole(path, std::move(block));
    }
}

// Splits a list into an empty list and one block for each entry, which the reader appends. The
// first blocks fill the rest of the current message.
void report::addEntries(const dm::Path& path, im::AttributeData list) {
    const auto entries = tlv::Decode(std::exchange(list.Data, Copy(im::EmptyArray)));
    if (!entries) return Add(path, {im::Status::Failure});
    // The empty list must go first: it clears what the reader holds before the entries are
    // appended.
    addWhole(path, blockOf(list));
    list.Path.ListAppend = true;
    for (const tlv::Node& entry : entries->Kids()) {
        list.Data = Copy(entry.Raw());
        addWhole(path, blockOf(list));
    }
}

// An invalid value is replaced by a status; the report goes on.
void report::addWhole(const dm::Path& path, Result<im::Value> block) {
    if (!block) {
        shared.log(Format("read {}: {}", path.String(), block.error()));
        Add(path, {im::Status::Failure});
    } else if (block->size() > room) {
        Add(path, {im::Status::ResourceExhausted});
    } else {
        place(&im::ReportData::AttributeReports, std::move(block));
    }
}

void report::Add(const dm::Path& path, im::StatusIB status) {
    place(&im::ReportData::AttributeReports,
          im::Encode(im::AttributeReport{.Status = im::AttributeStatus{concrete(path), status}}));
}

void report::Add(const im::EventReport& event) {
    place(&im::ReportData::EventReports, im::Encode(event));
    // Set after place(), so a message that this event pushes out keeps the earlier number. If 5
    // and 6 fill a message and 7 opens the next, the first is stored with 7, the first event it
    // doesn't confirm.
    if (event.Data) nextEvent = event.Data->EventNumber + 1;
}

void report::place(std::vector<im::Value> im::ReportData::*among, Result<im::Value> block) {
    if (!block || block->size() > room) {
        return shared.log(Format("dropping a report IB of {} bytes", block ? block->size() : 0));
    }
    if (used + block->size() > room) {
        last.MoreChunkedMessages = true;
        full.push_back({last.Marshal(), nextEvent});
        if (auto& octets = full.back().octets) octets->shrink_to_fit();
        // The new message must carry the subscription's ID too, as Send decides by it whether the
        // peer has to answer.
        last = {.SubscriptionID = last.SubscriptionID};
        used = 0;
    }
    used += block->size();
    (last.*among).push_back(*std::move(block));
}

Result<void> report::Send(const Context& context, const conversation& on,
                          const std::function<void(uint64_t nextEvent)>& confirmed) && {
    // A failure leaves the loop before `confirmed` is called, so unconfirmed events aren't counted
    // as delivered.
    for (; !full.empty(); full.pop_front()) {
        TRY(on.Send(im::Opcode::ReportData, full.front().octets));
        TRY(on.AwaitStatus(context));
        confirmed(full.front().nextEvent);
    }
    last.SuppressResponse = !last.SubscriptionID;
    TRY(on.Send(im::Opcode::ReportData, last.Marshal()));
    if (last.SuppressResponse) return {};
    TRY(on.AwaitStatus(context));
    confirmed(nextEvent);
    return {};
}

}  // namespace tarnwel::server
