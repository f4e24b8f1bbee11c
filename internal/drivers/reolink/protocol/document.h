#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "platform/xml/xml.h"

// For this package only: writes, reads and patches the cameras' XML documents.
namespace tarnwel::reolink::protocol {

inline constexpr std::string_view declaration = "<?xml version=\"1.0\" encoding=\"UTF-8\" ?>\n";

// Our documents have one element per line:
//
//     body(record("PtzControl", field("channelId", 0) + field("command", "Stop")))
std::string body(std::string_view records);                          // a whole document
std::string record(std::string_view name, std::string_view fields);  // with a version attribute
std::string group(std::string_view name, std::string_view fields);   // without one
std::string field(std::string_view name, std::string_view text);     // escapes the text
std::string field(std::string_view name, int64_t number);

// Returns the valid elements of this name at any depth, up to the first error in the document.
std::vector<xml::Element> elementsNamed(std::string_view document, std::string_view name);
// Returns the first element's trimmed text; "" if there is none.
std::string xmlText(std::string_view document, std::string_view name);

// Parses a decimal number with an optional sign and no other characters.
std::optional<int64_t> wideNumber(std::string_view text);
std::optional<int32_t> number(std::string_view text);
// The number in a child of an element; 0 if that is absent or empty.
Result<int64_t> numberOf(const xml::Element& element, std::string_view name);

// A path such as "VideoInput/bright" names the first such element below the root "body". It is a
// leaf if it has a start and an end tag with no other tag between them.
std::optional<std::string> xmlGet(std::string_view document, std::string_view path);  // trimmed
// Replaces the texts of leaves, by path. All other octets stay the same, because a camera expects
// its own document back.
Result<std::string> xmlSet(std::string_view document,
                           const std::map<std::string_view, std::string>& changes);

}  // namespace tarnwel::reolink::protocol
