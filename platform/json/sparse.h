#pragma once

#include "platform/json/value.h"

namespace tarnwel::json {

// For large documents of which little is needed. The whole text is checked, but only the members
// that `shape` has too are kept; the first item of a list there is the shape of all items. With
//
//     {"cameras": [{"id": null}]}
//
// each camera keeps its id, and the rest never becomes a tree. What the shape's values are doesn't
// matter, so an example of a record (json::Write) will do.
Result<Value> ParseSparse(std::string_view text, const Value& shape, const Rules& rules = Lenient);

}  // namespace tarnwel::json
