/*
 * Keeps a JSON value of whatever kind in one variant, `held`, whose index is its Kind. Questions
 * look into it with get_if and fall back to a shared empty object through orEmpty, so a wrong kind
 * gives an answer too. Changes go through MakeList and MakeObject, which discard content of
 * another kind. Numbers stay text and are converted only when somebody asks.
 */
#include "platform/json/value.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "base/text.h"

namespace tarnwel::json {

namespace {

// The fallback is static, so a reference to it stays valid after the call, like one into the
// value.
template <class T>
const T& orEmpty(const T* held) {
    static const T empty{};
    return held != nullptr ? *held : empty;
}

// -?(0|[1-9][0-9]*)(.[0-9]+)?([eE][+-]?[0-9]+)?
bool isNumber(std::string_view text) {
    const auto digits = [&] {
        const size_t count = std::min(text.find_first_not_of("0123456789"), text.size());
        text.remove_prefix(count);
        return count;
    };
    const auto skip = [&](std::string_view any) {
        if (text.empty() || any.find(text.front()) == any.npos) return false;
        text.remove_prefix(1);
        return true;
    };
    skip("-");
    // A leading 0 takes no further digits, so "01" leaves "1" over and fails the last check.
    if (!skip("0") && digits() == 0) return false;
    if (skip(".") && digits() == 0) return false;
    if (skip("eE")) {
        skip("+-");
        if (digits() == 0) return false;
    }
    return text.empty();
}

std::string shortest(double value) {
    char digits[400];
    // Minus zero has size 0 and is written as -0, while 1e21 is the first to become scientific,
    // 1e+21. Without a precision, to_chars gives the fewest digits that read back as the same
    // double, so 5.0 becomes 5.
    const double size = std::fabs(value);
    const auto format = size == 0 || (size >= 1e-6 && size < 1e21) ? std::chars_format::fixed
                                                                   : std::chars_format::scientific;
    return {digits, std::to_chars(digits, digits + sizeof digits, value, format).ptr};
}

}  // namespace

// These are defaulted here because Member is still incomplete inside the class, and the variant
// needs it complete to copy or destroy its vector.
Value::Value() = default;
Value::Value(truth value) : held(value == truth::Yes) {}
Value::Value(number value) : held(std::move(value)) {}
Value::Value(double value) {
    if (std::isfinite(value)) held = number{shortest(value)};
}
Value::Value(const char* text) : held(std::string(text)) {}
Value::Value(std::string_view text) : held(std::string(text)) {}
Value::Value(std::string text) : held(std::move(text)) {}
Value::Value(const Value&) = default;
Value::Value(Value&&) noexcept = default;
Value::~Value() = default;

// `other` may be a part of this value: `answer = answer["result"]`.
Value& Value::operator=(const Value& other) { return *this = Value(other); }
Value& Value::operator=(Value&& other) noexcept {
    // Moved out first, since assigning to `held` destroys the old content, and `other` with it if
    // it is nested there.
    auto taken = std::move(other.held);
    held = std::move(taken);
    return *this;
}

Value::number Value::whole(int64_t value) { return {std::to_string(value)}; }
Value::number Value::whole(uint64_t value) { return {std::to_string(value)}; }

Value Value::Number(std::string digits) {
    return isNumber(digits) ? Value(number{std::move(digits)}) : Value();
}

Value Value::List() { return List({}); }
Value Value::List(std::vector<Value> items) {
    Value list;
    list.held = std::move(items);
    return list;
}

Value Value::Object() { return Object({}); }
Value Value::Object(std::vector<Member> members) {
    Value object;
    object.held = std::move(members);
    return object;
}

bool Value::Truth() const { return orEmpty(std::get_if<bool>(&held)); }
const std::string& Value::Text() const { return orEmpty(std::get_if<std::string>(&held)); }
const std::string& Value::Digits() const { return orEmpty(std::get_if<number>(&held)).Digits; }
std::optional<int64_t> Value::Whole() const { return ParseNumber(Digits()); }
std::optional<uint64_t> Value::Unsigned() const { return ParseNumber<uint64_t>(Digits()); }
std::optional<double> Value::Real() const { return ParseReal(Digits()); }

const std::vector<Value>& Value::Items() const {
    return orEmpty(std::get_if<std::vector<Value>>(&held));
}
const std::vector<Member>& Value::Members() const {
    return orEmpty(std::get_if<std::vector<Member>>(&held));
}

const Value* Value::Find(std::string_view name) const {
    const auto& members = Members();
    // Searched from the end, so that the last of several members with the same name is found.
    const auto last = std::find_if(members.rbegin(), members.rend(),
                                   [&](const Member& member) { return member.Name == name; });
    return last == members.rend() ? nullptr : &last->Value;
}

const Value& Value::operator[](std::string_view name) const { return orEmpty(Find(name)); }

const Value& Value::operator[](size_t item) const {
    return orEmpty(item < Items().size() ? &Items()[item] : nullptr);
}

Value& Value::Set(std::string_view name, Value value) {
    auto& members = MakeObject();
    const auto named = [&](const Member& member) { return member.Name == name; };
    const auto first = std::find_if(members.begin(), members.end(), named);
    if (first == members.end()) {
        return members.emplace_back(Member{std::string(name), std::move(value)}).Value;
    }
    // Later duplicates have to go, or Find, which takes the last, would still return an old value.
    // Erasing behind `first` leaves that iterator valid.
    members.erase(std::remove_if(first + 1, members.end(), named), members.end());
    first->Value = std::move(value);
    return first->Value;
}

void Value::Remove(std::string_view name) {
    // MakeObject would turn a list or a text into an empty object, so other kinds are left alone
    // here.
    if (Is() != Kind::Object) return;
    std::erase_if(MakeObject(), [&](const Member& member) { return member.Name == name; });
}

// The item is taken by value, so it is complete before MakeList drops old content or the vector
// grows.
Value& Value::Add(Value item) { return MakeList().emplace_back(std::move(item)); }

std::vector<Value>& Value::MakeList() {
    if (Is() != Kind::List) held.emplace<std::vector<Value>>();
    return std::get<std::vector<Value>>(held);
}

std::vector<Member>& Value::MakeObject() {
    if (Is() != Kind::Object) held.emplace<std::vector<Member>>();
    return std::get<std::vector<Member>>(held);
}

bool Value::operator==(const Value& other) const {
    // Once the kinds match, the questions meant for other kinds compare empty with empty, so only
    // the one that fits can differ.
    return Is() == other.Is() && Truth() == other.Truth() && Digits() == other.Digits() &&
           Text() == other.Text() && Items() == other.Items() && Members() == other.Members();
}

bool Member::operator==(const Member& other) const {
    return Name == other.Name && Value == other.Value;
}

}  // namespace tarnwel::json
