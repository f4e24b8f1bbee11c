/*
 * Writes the SOAP requests and turns the players' XML into plain structures. Answers become a flat
 * map of leaves, from which callers pick values by name, while descriptions and groups are read by
 * their paths. The parsers share one entry that rejects blank documents and names the document in
 * its errors.
 */
#include "internal/drivers/sonos/document.h"

#include "base/text.h"
#include "base/utf8.h"
#include "platform/http/url.h"
#include "platform/net/neighbors.h"
#include "platform/xml/xml.h"

namespace tarnwel::sonos {
namespace {

constexpr std::string_view idPrefix = "RINCON_";

Result<xml::Element> parse(std::string_view what, std::string_view document) {
    auto root = Trim(document).empty() ? Result<xml::Element>(ErrEnd) : xml::Parse(document);
    if (!root) return Wrap(Format("sonos: {}", what), root.error());
    return root;
}

// Goes through the elements in document order, so a later leaf overwrites an earlier one of the
// same name.
void collect(const xml::Element& element, Leaves& leaves) {
    if (element.Children.empty()) leaves[element.Name] = element.Text;
    for (const auto& child : element.Children) collect(child, leaves);
}

Member memberOf(const xml::Element& element) {
    const auto location = http::ParseUrl(element.Attribute("Location"));
    return {
        .ID = element.Attribute("UUID"),
        .Host = location ? location->Host : "",
        .Room = OneLine(element.Attribute("ZoneName")),
        .Hidden = element.Attribute("Invisible") == "1" || element.Attribute("IsZoneBridge") == "1",
    };
}

}  // namespace

// Only the values are escaped. Names, service and action go into the XML as they are, so they must
// be valid there.
std::string Envelope(std::string_view service, std::string_view action,
                     const Arguments& arguments) {
    std::string inside;
    for (const auto& [name, value] : arguments) {
        inside += Format("<{}>{}</{}>", name, xml::Escape(value), name);
    }
    return Format(R"(<?xml version="1.0" encoding="utf-8"?>)"
                  R"(<s:Envelope xmlns:s="http://schemas.xmlsoap.org/soap/envelope/" )"
                  R"(s:encodingStyle="http://schemas.xmlsoap.org/soap/encoding/">)"
                  R"(<s:Body><u:{} xmlns:u="{}">{}</u:{}></s:Body></s:Envelope>)",
                  action, service, inside, action);
}

Result<Leaves> ParseAnswer(std::string_view body) {
    Leaves leaves;
    // An action without results may be answered with an empty body, which gives no leaves rather
    // than an error.
    if (Trim(body).empty()) return leaves;
    TRY(const auto root, parse("bad reply", body));
    collect(root, leaves);
    return leaves;
}

std::optional<int64_t> FaultCode(std::string_view body) {
    std::string text;
    if (auto leaves = ParseAnswer(body)) {
        text = (*leaves)["errorCode"];
    } else if (constexpr std::string_view tag = "errorCode>"; body.find(tag) != body.npos) {
        // The body isn't whole XML, so the code is cut out as text: "errorCode>402</" gives 402.
        // Without the "</" the digits may be incomplete, and the text stays empty.
        body.remove_prefix(body.find(tag) + tag.size());
        if (const auto end = body.find("</"); end != body.npos) text = body.substr(0, end);
    }
    return ParseNumber(text);
}

Result<Description> ParseDescription(std::string_view document) {
    constexpr std::string_view scheme = "uuid:";
    TRY(const auto root, parse("device description", document));
    Description said{.ID = root.TextOf("device/UDN"),
                     .Room = OneLine(root.TextOf("device/roomName")),
                     .Model = OneLine(root.TextOf("device/displayName")),
                     .Firmware = root.TextOf("device/softwareVersion")};
    // The id comes as "uuid:RINCON_...", but the rest of the driver compares it without the
    // scheme.
    if (said.ID.starts_with(scheme)) said.ID.erase(0, scheme.size());
    if (!said.ID.starts_with(idPrefix)) return Error("sonos: not a Sonos player");
    if (said.Model.empty()) said.Model = OneLine(root.TextOf("device/modelName"));
    return said;
}

std::string MACOf(std::string_view playerID) {
    constexpr size_t digits = 12;
    // The 12 digits after the prefix are the address: "RINCON_000E58A0B1C201400" gives
    // "00:0e:58:a0:b1:c2". The check of the prefix comes first, as substr throws if it starts past
    // the end.
    return playerID.starts_with(idPrefix) ? net::MAC(playerID.substr(idPrefix.size(), digits)) : "";
}

Result<std::vector<Group>> ParseGroups(std::string_view document) {
    TRY(const auto root, parse("zone groups", document));
    // Paths start below the root, so this finds groups only if ZoneGroups has a wrapper around it.
    // If ZoneGroups is itself the root, the second search finds them. A document without groups
    // gives an empty list, not an error.
    auto elements = root.All("ZoneGroups/ZoneGroup");
    if (elements.empty()) elements = root.All("ZoneGroup");  // older firmware

    std::vector<Group> groups;
    for (const auto* element : elements) {
        auto& group = groups.emplace_back();
        group.Coordinator = element->Attribute("Coordinator");
        for (const auto* member : element->All("ZoneGroupMember")) {
            group.Members.push_back(memberOf(*member));
        }
    }
    return groups;
}

}  // namespace tarnwel::sonos
