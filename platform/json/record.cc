/*
 * Holds the parts of reading and writing records that need no templates. A record's Describe leads
 * to one add call per member, which either looks the member up in an object or appends it to the
 * written ones. Faults do not interrupt Describe; they wait in Fields until end returns them. The
 * other functions convert single values or make the error texts that callers extend with names and
 * item numbers.
 */
#include "platform/json/record.h"

#include <algorithm>

#include "base/base64.h"
#include "base/time_text.h"

namespace tarnwel::json {

Fields::Fields(const Value& object, const Rules& rules) : from(&object), rules(rules) {}

void Fields::add(std::string_view name, void* member, const memberType& type, WhenEmpty empty) {
    if (from == nullptr) {
        auto [value, isEmpty] = type.Write(member);
        if (isEmpty && empty == WhenEmpty::Omitted) return;
        // Value() is null, so an empty list under NullEmpty is written as null instead of [].
        if (isEmpty && empty == WhenEmpty::Null) value = Value();
        written.push_back({std::string(name), std::move(value)});
        return;
    }
    // Kept for end, which refuses members that match none of these names. They are views, so the
    // names must outlive the reading, as literals do.
    names.push_back(name);
    const auto& members = from->Members();
    // The search runs from the back, so the last of several equal names counts: {"id":1,"id":2}
    // reads 2. With AnyCase, "ID" and "id" are equal too.
    const auto last = std::find_if(members.rbegin(), members.rend(), [&](const Member& candidate) {
        return same(candidate.Name, name);
    });
    if (last == members.rend()) return;
    const auto read = type.Read(last->Value, member, rules);
    if (!read && !fault) fault = Wrap(name, read.error());
}

bool Fields::same(std::string_view a, std::string_view b) const {
    return rules.AnyCase ? SameIgnoringCase(a, b) : a == b;
}

bool Fields::listed(std::string_view name) const {
    return std::any_of(names.begin(), names.end(),
                       [&](std::string_view listed) { return same(listed, name); });
}

// A fault in a member is reported ahead of an unknown name, whichever comes first in the text.
Result<void> Fields::end() {
    if (fault) return *fault;
    if (!rules.RefuseUnknown) return {};
    for (const auto& member : from->Members()) {
        if (!listed(member.Name)) return Error("unknown member " + Quote(member.Name));
    }
    return {};
}

namespace {

Error expected(const char* what, const Value& instead) {
    // Indexed by the value of Kind, so the order here must follow that enum.
    static constexpr const char* kinds[] = {"null",   "true or false", "a number",
                                            "a text", "a list",        "an object"};
    return Errorf("{} where {} belongs", kinds[static_cast<size_t>(instead.Is())], what);
}

// The error for a number that is not a whole number in the member's range.
Error unfit(const Value& number) {
    // Judged by the digits as written: 65536 is out of range for a uint16_t, while 1.0 and 1e2 are
    // refused as not whole although their values are.
    const bool whole = number.Digits().find_first_of(".eE") == std::string::npos;
    return Error(number.Digits() + (whole ? " is out of range" : " is not a whole number"));
}

}  // namespace

Result<void> readPlain(const Value& from, bool& to) {
    if (from.Is() != Kind::Truth) return expected("true or false", from);
    to = from.Truth();
    return {};
}

Result<void> readPlain(const Value& from, double& to) {
    const auto value = from.Real();
    if (!value) return expected("a number", from);
    to = *value;
    return {};
}

Result<void> readPlain(const Value& from, std::string& to) {
    if (from.Is() != Kind::Text) return expected("a text", from);
    to = from.Text();
    return {};
}

Result<void> readPlain(const Value& from, Bytes& to) {
    if (from.Is() != Kind::Text) return expected("a text", from);
    auto octets = DecodeBase64(from.Text());
    if (!octets) return Error("not base64");
    to = std::move(*octets);
    return {};
}

Result<void> readPlain(const Value& from, WallTime& to) {
    const auto time = ParseTime(from.Text());
    if (!time) return Error("not a time");
    to = *time;
    return {};
}

Result<int64_t> readWhole(const Value& from, int64_t min, int64_t max) {
    if (from.Is() != Kind::Number) return expected("a whole number", from);
    const auto value = from.Whole();
    if (!value || *value < min || *value > max) return unfit(from);
    return *value;
}

Result<uint64_t> readWhole(const Value& from, uint64_t max) {
    if (from.Is() != Kind::Number) return expected("a whole number", from);
    const auto value = from.Unsigned();
    if (!value || *value > max) return unfit(from);
    return *value;
}

Result<const std::vector<Value>*> itemsOf(const Value& from) {
    if (from.Is() != Kind::List) return expected("a list", from);
    return &from.Items();
}

Result<const std::vector<Member>*> membersOf(const Value& from) {
    if (from.Is() != Kind::Object) return expected("an object", from);
    return &from.Members();
}

// Messages count from one, so index 2 gives "item 3".
Error atItem(size_t index, const Error& error) { return Wrap(Format("item {}", index + 1), error); }

Error wrongLength(size_t wanted) { return Errorf("not a list of {}", wanted); }

Error wrongKey(const std::string& name) { return Error("unknown member " + Quote(name)); }

Value writePlain(ByteView from) { return EncodeBase64(from); }
Value writePlain(WallTime from) { return TimeText(from); }

bool isEmpty(const Value& value) {
    switch (value.Is()) {
        case Kind::Null: return true;
        case Kind::Truth: return !value.Truth();
        // Real returns an optional. Without a value it is unequal to 0.0, so such a number does
        // not count as empty.
        case Kind::Number: return value.Real() == 0.0;
        case Kind::Text: return value.Text().empty();
        case Kind::List: return value.Items().empty();
        case Kind::Object: return value.Members().empty();
    }
    return false;
}

}  // namespace tarnwel::json
