#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "platform/xml/xml.h"

// Inside this package only: writing, reading and patching the cameras' XML documents.
namespace tarnwel::reolink::protocol {

inline constexpr std::string_view declaration = "<?xml version=\"1.0\" encoding=\"UTF-8\" ?>\n";

// Ours have an element on each line:
//
//     body(record("PtzControl", field("channelId", 0) + field("command", "Stop")))
std::string body(std::string_view records);                          // a whole document
std::string record(std::string_view name, std::string_view fields);  // with a version
std::string group(std::string_view name, std::string_view fields);   // without
std::string field(std::string_view name, std::string_view text);     // which it escapes
std::string field(std::string_view name, int64_t number);

// The elements of this name at any depth that are sound, up to where the document no longer is.
std::vector<xml::Element> elementsNamed(std::string_view document, std::string_view name);
// The trimmed text of the first; "" if there is none.
std::string xmlText(std::string_view document, std::string_view name);

// A decimal number with an optional sign, and nothing around it.
std::optional<int64_t> wideNumber(std::string_view text);
std::optional<int32_t> number(std::string_view text);
// The number in a child of an element; 0 if that is absent or empty.
Result<int64_t> numberOf(const xml::Element& element, std::string_view name);

// A path such as "VideoInput/bright" names the first such element below the root "body". It is a
// leaf if it has a start and an end tag with no other tag between them.
std::optional<std::string> xmlGet(std::string_view document, std::string_view path);  // trimmed
// Replaces the texts of leaves, by path. A camera expects back whatever else it wrote, so every
// other octet stays.
Result<std::string> xmlSet(std::string_view document,
                           const std::map<std::string_view, std::string>& changes);

}  // namespace tarnwel::reolink::protocol
