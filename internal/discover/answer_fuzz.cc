/*
 * Feeds the same bytes to the parsers of neighbours, ARP, SSDP and service records, classifies
 * what they yield, and aborts if the table breaks its form.
 */
#include <cstdlib>

#include "base/text.h"
#include "internal/discover/scan.h"

namespace tarnwel {

// Whatever devices answer and the kernel lists, the table has one clean row for each entry.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string text(AsText({data, size}));
    discover::Scan scan{.Neighbors = net::ParseNeigh({data, size})};
    for (auto& neighbor : net::ParseARP(text)) scan.Neighbors.push_back(neighbor);
    // The fixed status line lets the input act as the headers of an answer.
    if (auto answer = discover::ParseSSDP("HTTP/1.1 200 OK\r\n" + text, net::Address::Any4())) {
        scan.SSDP.push_back(*answer);
    }
    const auto lines = Split(text, '\n');
    for (const auto* type : {"_hap", "_matter", "_matterc", "_googlecast"}) {
        scan.MDNS.push_back(
            {.Name = {std::string(lines[0])}, .Type = {type}, .TXT = {lines.begin(), lines.end()}});
    }
    const auto entries = discover::Classify(scan, {}, {});
    const auto table = discover::Table(entries);
    // Two more than the entries: the title row, and the empty piece after the last newline.
    if (!IsUtf8(table) || Split(table, '\n').size() != entries.size() + 2) abort();
    return 0;
}

}  // namespace tarnwel
