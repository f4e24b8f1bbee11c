#pragma once

#include "platform/json/value.h"

namespace tarnwel::json {

// Parses large documents of which little is needed. The whole text is checked, but only members
// that `shape` has too are kept. The first item of a list in `shape` is the shape of all items.
// With
//
//     {"cameras": [{"id": null}]}
//
// each camera keeps its id, and the rest is never built. The shape's values don't matter, so an
// example of a record (json::Write) will do.
Result<Value> ParseSparse(std::string_view text, const Value& shape, const Rules& rules = Lenient);

}  // namespace tarnwel::json
