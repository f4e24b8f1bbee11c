#include "media/ice/candidate.h"

#include <algorithm>

#include "base/text.h"

namespace tarnwel::ice {
namespace {

struct typeRow {
    std::string_view name;
    uint32_t preference;
};

// In the order of CandidateType.
constexpr typeRow types[] = {{"host", 126}, {"prflx", 110}, {"srflx", 100}, {"relay", 0}};

}  // namespace

uint32_t PriorityOf(CandidateType type, size_t rank) {
    return types[static_cast<size_t>(type)].preference << 24 |
           static_cast<uint32_t>(UINT16_MAX - rank) << 8 | 255;
}

// No two of our candidates have the same priority, so it serves as the foundation too. The related
// address is only for people, and is left blank as browsers do.
std::string Candidate::Text() const {
    return Format("candidate:{} 1 udp {} {} {} typ {}{}", Priority, Priority, Address.Host.Text(),
                  Address.Port, types[static_cast<size_t>(Type)].name,
                  Type == CandidateType::Host ? "" : " raddr 0.0.0.0 rport 0");
}

Result<std::optional<Candidate>> ParseCandidate(std::string_view text) {
    enum : uint8_t { foundation, component, transport, priority, host, port, typ, type, count };
    const auto words = Words(text);
    if (words.size() < count || words[typ] != "typ") return ErrCandidate;
    const auto priorityValue = ParseNumber<uint32_t>(words[priority]);
    const auto portValue = ParseNumber<uint16_t>(words[port]);
    if (!priorityValue || !portValue) return ErrCandidate;
    const auto address = net::Address::Parse(words[host]);
    const auto* row = std::ranges::find(types, words[type], &typeRow::name);
    if (words[component] != "1" || !SameIgnoringCase(words[transport], "udp") || !address ||
        address->IsMulticast() || address->IsUnspecified() || *portValue == 0 ||
        row == std::end(types)) {
        return std::optional<Candidate>();
    }
    return std::optional(
        Candidate{static_cast<CandidateType>(row - types), {*address, *portValue}, *priorityValue});
}

}  // namespace tarnwel::ice
