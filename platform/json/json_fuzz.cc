/*
 * Feeds arbitrary octets to the JSON parser and aborts when a round trip changes something. Input
 * that parses must survive encoding and parsing again in both layouts. It is then read into a
 * record that can hold records of its own type, so the nesting follows the input.
 */
#include <cstdlib>

#include "base/bytes.h"
#include "platform/json/record.h"

namespace json = tarnwel::json;

namespace {

// A record with a member of each kind.
struct record {
    int8_t Small = 0;
    uint64_t Large = 0;
    double Real = 0;
    tarnwel::Bytes Octets;
    tarnwel::WallTime Time;
    std::array<bool, 2> Pair{};
    std::optional<std::optional<std::string>> Text;
    std::map<int, std::vector<record>> Inner;
};

void Describe(json::Fields& fields, record& own) {
    fields("s", own.Small);
    fields("l", own.Large);
    fields("r", own.Real);
    fields("o", own.Octets);
    fields("w", own.Time);
    fields("p", own.Pair);
    fields("t", own.Text, json::OmitEmpty);
    fields("i", own.Inner);
}

}  // namespace

// What was read can be written, and reads back as the same.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const auto value = json::Parse(tarnwel::AsText({data, size}));
    if (!value) return 0;
    for (const auto layout : {json::Compact, json::Indented}) {
        const auto again = json::Parse(json::Encode(*value, layout));
        if (!again || !(*again == *value)) abort();
    }
    if (record own; json::Read(*value, own)) {
        // Strict applies here because a text made by Write must read back without a fault. The
        // records are compared through what Write makes of them, as record has no operator==.
        record again;
        const auto written = json::Write(own);
        if (!json::Read(written, again, json::Strict) || json::Write(again) != written) abort();
    }
    return 0;
}
