#pragma once

#include <array>
#include <limits>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "base/bytes.h"
#include "base/clock.h"
#include "platform/json/value.h"

namespace tarnwel::json {

// Records as JSON. Each lists its members once, in a function beside it, and that list serves
// reading and writing:
//
//     struct Setup {
//         uint32_t Passcode = 0;
//         std::string UniqueID;
//     };
//     inline void Describe(json::Fields& fields, Setup& setup) {
//         fields("passcode", setup.Passcode);
//         fields("uniqueID", setup.UniqueID, json::OmitEmpty);
//     }
//
//     TRY(const auto setup, json::Decode<Setup>(text));
//     const auto text = json::Encode(setup, json::Indented);
//
// Members can be truth values, numbers, enumerations (as numbers), texts, Bytes (as padded base64),
// WallTime (RFC 3339), other records, json::Value (kept as it is), and std::vector, std::array,
// std::map and std::optional of them. A type with a form of its own has, beside it,
// `json::Value ToJson(const T&)` and `Result<void> FromJson(const json::Value&, T&)`.
//
// Null counts as absent, and what is absent keeps the value that it had. An std::optional is empty
// then; where absent and null differ, std::optional<std::optional<T>> tells them apart.

// How a member is written that is zero, false, empty or absent.
enum class WhenEmpty : uint8_t { Written, Omitted, Null };
inline constexpr WhenEmpty OmitEmpty = WhenEmpty::Omitted;
inline constexpr WhenEmpty NullEmpty = WhenEmpty::Null;

// The same steps from and to a Value.
template <class T>
Result<void> Read(const Value& from, T& to, const Rules& rules = Lenient);
template <class T>
Value Write(const T& from);

struct memberType;

// What a record's Describe is given: one object, being read or written.
class Fields {
public:
    template <class T>
    void operator()(std::string_view name, T& member, WhenEmpty empty = WhenEmpty::Written);

    // An inner record whose members stand in this object.
    template <class T>
    void Embed(T& record) {
        Describe(*this, record);
    }

private:
    template <class T>
    friend Result<void> Read(const Value& from, T& to, const Rules& rules);
    template <class T>
    friend Value Write(const T& from);

    Fields() = default;                               // writes
    Fields(const Value& object, const Rules& rules);  // reads
    void add(std::string_view name, void* member, const memberType& type, WhenEmpty empty);
    bool same(std::string_view a, std::string_view b) const;
    bool listed(std::string_view name) const;
    Result<void> end();  // of reading

    const Value* from = nullptr;
    Rules rules;
    std::vector<std::string_view> names;
    std::optional<Error> fault;  // the first
    std::vector<Member> written;
};

// The record of a JSON text.
template <class T>
Result<T> Decode(std::string_view text, const Rules& rules = Lenient);
// The same into a record that has values already. It returns the first failure, but reads all that
// is sound, at any depth. What is mistyped counts as absent; in a list it leaves an empty item.
template <class T>
Result<void> DecodeInto(std::string_view text, T& record, const Rules& rules = Lenient);
template <class T>
std::string Encode(const T& record, Layout layout = Compact, Markup markup = Markup::Escaped);

}  // namespace tarnwel::json

#include "platform/json/record_types.h"  // the templates
