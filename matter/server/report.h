#pragma once

#include <deque>
#include <functional>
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
    void SkipEventsTo(uint64_t number) { nextEvent = number; }  // the peer may not have them

    bool Chunked() const { return !full.empty(); }

    // Waits for the peer's status after each message, except after the last one of a read. After
    // each status, it passes the number of the first event that isn't confirmed yet to `confirmed`.
    Result<void> Send(
        const Context& context, const conversation& on,
        const std::function<void(uint64_t nextEvent)>& confirmed = [](uint64_t) {}) &&;

private:
    struct message {
        Result<Bytes> octets;
        uint64_t nextEvent;
    };

    void addEntries(const dm::Path& path, im::AttributeData list);
    void addWhole(const dm::Path& path, Result<im::Value> block);
    void place(std::vector<im::Value> im::ReportData::*among, Result<im::Value> block);

    const sharedState& shared;
    const size_t room;  // for the blocks of one message
    std::deque<message> full;
    im::ReportData last;
    size_t used = 0;  // by the blocks of the last message
    uint64_t nextEvent = 0;
};

}  // namespace tarnwel::server
