#pragma once

#include <deque>
#include <optional>

#include "matter/server/shared.h"

namespace tarnwel::server {

// A report to a reader or subscriber, packed into messages of limited size. Each block is encoded
// once and each message as soon as it is full, so a report takes little more memory than its
// octets.
class report {
public:
    explicit report(const sharedState& shared, std::optional<uint32_t> subscription = {});

    // Add attributes before events.
    void Add(const dm::Path& path, uint32_t version, im::Value value);
    void Add(const dm::Path& path, im::StatusIB status);
    void Add(const im::EventReport& event);

    bool Chunked() const { return !full.empty(); }

    // Waits for the peer's status after each message, except after the last one of a read.
    Result<void> Send(const Context& context, const conversation& on) &&;

private:
    void addEntries(const dm::Path& path, im::AttributeData list);
    void addWhole(const dm::Path& path, Result<im::Value> block);
    void place(std::vector<im::Value> im::ReportData::*among, Result<im::Value> block);

    const sharedState& shared;
    const size_t room;  // for the blocks of one message
    std::deque<Result<Bytes>> full;
    im::ReportData last;
    size_t used = 0;  // by the blocks of the last message
};

}  // namespace tarnwel::server
