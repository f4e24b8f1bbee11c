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

// Reads and writes records as JSON. Each record lists its members once, in a function beside it:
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
// std::map and std::optional of them. A type with its own JSON form has beside it `json::Value
// ToJson(const T&)` and `Result<void> FromJson(const json::Value&, T&)`.
//
// Null counts as absent, and an absent member keeps its value. A std::optional becomes empty
// instead; where absent and null differ, std::optional<std::optional<T>> tells them apart.

// How a member is written if it is zero, false, empty or absent.
enum class WhenEmpty : uint8_t { Written, Omitted, Null };
inline constexpr WhenEmpty OmitEmpty = WhenEmpty::Omitted;
inline constexpr WhenEmpty NullEmpty = WhenEmpty::Null;

// The same with a Value in place of a text.
template <class T>
Result<void> Read(const Value& from, T& to, const Rules& rules = Lenient);
template <class T>
Value Write(const T& from);

struct memberType;

// Passed to a record's Describe. It stands for one object that is read or written.
class Fields {
public:
    template <class T>
    void operator()(std::string_view name, T& member, WhenEmpty empty = WhenEmpty::Written);

    // An inner record whose members belong to this object.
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
    Result<void> end();  // ends the reading

    const Value* from = nullptr;
    Rules rules;
    std::vector<std::string_view> names;
    std::optional<Error> fault;  // the first one
    std::vector<Member> written;
};

// Reads a record from a JSON text.
template <class T>
Result<T> Decode(std::string_view text, const Rules& rules = Lenient);
// Reads into a record that may have values already. Returns the first failure, but still reads all
// valid members at any depth. A member of the wrong type counts as absent; in a list it leaves an
// empty item.
template <class T>
Result<void> DecodeInto(std::string_view text, T& record, const Rules& rules = Lenient);
template <class T>
std::string Encode(const T& record, Layout layout = Compact, Markup markup = Markup::Escaped);

}  // namespace tarnwel::json

#include "platform/json/record_types.h"  // the templates
