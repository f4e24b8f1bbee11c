/*
 * Searches one interface by SSDP and multicast DNS at the same time, so that a scan takes one
 * listening time and not two. SSDP() sends a single search and collects what ParseSSDP() accepts
 * until the time is up, while the browser runs on the caller's thread. Listen() joins the two
 * results and decides which failures count.
 */
#include "internal/discover/scan.h"

#include <algorithm>

#include "base/text.h"
#include "base/thread.h"
#include "platform/http/message.h"
#include "platform/net/interfaces.h"
#include "platform/net/udp.h"

namespace tarnwel::discover {
namespace {

constexpr uint8_t ssdpGroup[] = {239, 255, 255, 250};
constexpr uint16_t ssdpPort = 1900;
constexpr int thisLinkOnly = 1;  // hop limit
// Devices spread their answers over up to MX seconds, here 2, so listening for less would miss
// some. The blank line at the end is part of the request.
constexpr std::string_view search =
    "M-SEARCH * HTTP/1.1\r\n"
    "HOST: 239.255.255.250:1900\r\n"
    "MAN: \"ssdp:discover\"\r\n"
    "MX: 2\r\n"
    "ST: ssdp:all\r\n"
    "\r\n";

constexpr size_t maxAnswerSize = 4096;
constexpr size_t maxAnswers = 1024;  // anybody can fake a sender's address

bool isSuccess(std::string_view statusLine) {
    const auto words = Words(statusLine);
    // The reason phrase may be missing, as in "HTTP/1.0 200".
    return words.size() >= 2 && words[0].starts_with("HTTP/1.") && words[1] == "200";
}

std::vector<mdns::Name> typesToBrowse(const Hints& hints) {
    std::vector<mdns::Name> types;
    for (const auto& type : hints.Services()) {
        // Each type has two labels, since Hints ignores others: "_hap._tcp" becomes "_hap",
        // "_tcp", "local".
        const auto labels = Split(type, '.');
        types.push_back({std::string(labels[0]), std::string(labels[1]), "local"});
    }
    return types;
}

}  // namespace

std::optional<Answer> ParseSSDP(std::string_view datagram, const net::Address& from) {
    auto lines = Split(datagram, '\n');
    // For an empty datagram this leaves no lines at all. A last line without its line end is
    // dropped too.
    lines.pop_back();  // the empty text after the last line end
    if (lines.empty() || !isSuccess(lines[0])) return {};
    http::HeaderList headers;
    for (const auto line : std::span(lines).subspan(1)) {
        // Only a blank line completes the answer, and a body after it is ignored. A datagram that
        // was cut off runs out of lines and gives nothing. Trim also removes the '\r', so both
        // kinds of line end work.
        if (Trim(line).empty()) {
            return Answer{from, headers.Get("Server"), headers.Get("ST"), headers.Get("USN")};
        }
        const auto colon = line.find(':');
        if (colon == std::string_view::npos) return {};
        headers.Add(line.substr(0, colon), std::string(Trim(line.substr(colon + 1))));
    }
    return {};
}

Result<std::vector<Answer>> SSDP(const Context& context, const std::string& interface,
                                 Duration time) {
    // Port 0 lets the system choose. Devices send their answers to the port that the search came
    // from.
    TRY(const auto socket, net::UdpSocket::Open({.Bind = {net::Address::Any4(), 0}}));
    TRY(socket->SetMulticast(net::InterfaceIndex(interface), thisLinkOnly));
    TRY(socket->Send(AsBytes(search), {net::Address::FromOctets(ssdpGroup), ssdpPort}));

    const Scope listening(context, time);
    std::vector<Answer> answers;
    Bytes buffer(maxAnswerSize);
    while (answers.size() < maxAnswers) {
        const auto datagram = socket->Receive(listening, buffer);
        // The usual way out: the listening time is over. Another failure ends the loop too, and
        // what was heard until then is kept.
        if (!datagram) break;
        const auto& from = datagram->From.Host;
        // Only senders of usable answers are in the list, so one that began with an unusable
        // datagram can still get in.
        if (std::ranges::find(answers, from, &Answer::From) != answers.end()) continue;
        if (auto answer = ParseSSDP(AsText(buffer).substr(0, datagram->Length), from)) {
            answers.push_back(*std::move(answer));
        }
    }
    return answers;
}

Result<Scan> Listen(const Context& context, const std::string& interface, Duration time,
                    const Hints& hints) {
    Result<std::vector<Answer>> answers;
    Thread searcher("ssdp", [&] { answers = SSDP(context, interface, time); });
    auto instances = mdns::Browser{interface}.Browse(context, time, typesToBrowse(hints));
    // The thread writes to `answers` and refers to the arguments, so no return may come before
    // this.
    searcher.Join();

    if (!instances) return instances.error();
    // A failed SSDP search counts only if multicast DNS has heard nothing either. With one
    // instance found, the scan succeeds with an empty SSDP list.
    if (!answers && instances->empty()) return answers.error();
    return Scan{*std::move(instances), std::move(answers).value_or(std::vector<Answer>()),
                net::ARP()};
}

}  // namespace tarnwel::discover
