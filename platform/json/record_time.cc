/*
 * Converts times to and from JSON texts, for the WallTime members of records.
 */
#include "base/time_text.h"
#include "platform/json/record.h"

namespace tarnwel::json {

Result<void> readPlain(const Value& from, WallTime& to) {
    if (!ParseTime(from.Text(), to)) return Error("not a time");
    return {};
}

Value writePlain(WallTime from) { return TimeText(from); }

}  // namespace tarnwel::json
