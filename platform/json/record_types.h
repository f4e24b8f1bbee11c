/*
 * Chooses at compile time how each type is read from and written to JSON. Decode parses a text and
 * hands the value to Read, which calls itself for the contents of optionals, lists and maps. For a
 * record, Describe names the members, and each one comes back to Read or Write through the
 * function pair in typeOf. The order of the branches matters, since a type can satisfy several of
 * the concepts. A fault inside a list, map or record does not stop the reading, and the first one
 * is returned.
 */
#pragma once

// Reads and writes each type of member, for record.h.

#include "base/text.h"
#include "platform/json/record.h"

namespace tarnwel::json {

// Lets Fields::add, which is no template, handle a member through a void pointer. The pointer must
// lead to the very type that typeOf was made for.
struct memberType {
    struct text {
        json::Value Value;
        bool Empty;
    };
    Result<void> (*Read)(const Value& from, void* to, const Rules& rules);
    text (*Write)(const void* from);
};

template <class T>
concept isRecord = requires(Fields& fields, T& record) {
    Describe(fields, record);
};
template <class T>
concept readsItself = requires(const Value& from, T& to) {
    FromJson(from, to);
};
template <class T>
concept writesItself = requires(const T& from) {
    ToJson(from);
};
template <class T>
concept isContainer = requires {
    typename T::value_type;
};
template <class T>
concept isMap = requires {
    typename T::mapped_type;
};

template <class T>
inline constexpr bool isOptional = false;
template <class T>
inline constexpr bool isOptional<std::optional<T>> = true;
template <class T>
inline constexpr bool isArray = false;
template <class T, size_t N>
inline constexpr bool isArray<std::array<T, N>> = true;

// For these types null is a value, not an absent member.
template <class T>
inline constexpr bool knowsNull = isOptional<T> || std::same_as<T, Value>;

Result<void> readPlain(const Value& from, bool& to);
Result<void> readPlain(const Value& from, double& to);
Result<void> readPlain(const Value& from, std::string& to);
Result<void> readPlain(const Value& from, Bytes& to);
Result<void> readPlain(const Value& from, WallTime& to);
Result<int64_t> readWhole(const Value& from, int64_t min, int64_t max);
Result<uint64_t> readWhole(const Value& from, uint64_t max);
Result<const std::vector<Value>*> itemsOf(const Value& from);
Result<const std::vector<Member>*> membersOf(const Value& from);
Error atItem(size_t index, const Error& error);
Error wrongLength(size_t wanted);
Error wrongKey(const std::string& name);

Value writePlain(ByteView from);
Value writePlain(WallTime from);
bool isEmpty(const Value& value);

// The limits of T are checked before the cast, so the cast loses nothing: 65536 for a uint16_t is
// refused, and `to` keeps its value.
template <class T>
Result<void> readNumber(const Value& from, T& to) {
    using Limits = std::numeric_limits<T>;
    if constexpr (std::signed_integral<T>) {
        TRY(const auto value, readWhole(from, Limits::min(), Limits::max()));
        to = static_cast<T>(value);
    } else {
        TRY(const auto value, readWhole(from, Limits::max()));
        to = static_cast<T>(value);
    }
    return {};
}

// Whether a value that failed to read as a T may still have given valid members or items.
template <class T>
bool isPartlyRead(const Value& from) {
    if constexpr (isOptional<T>) {
        // An optional is judged by what it holds, at any depth of optionals.
        return isPartlyRead<typename T::value_type>(from);
    } else if constexpr (readsItself<T> || std::same_as<T, std::string> || std::same_as<T, Bytes>) {
        return false;
    } else if constexpr (isRecord<T> || isMap<T>) {
        return from.Is() == Kind::Object;
    } else {
        return from.Is() == Kind::List && isContainer<T>;
    }
}

template <class T>
Result<void> readArray(const Value& from, T& to, const Rules& rules) {
    TRY(const auto* items, itemsOf(from));
    // Checked before any item is read, so a list of 2 leaves an array of 3 as it was.
    if (items->size() != to.size()) return wrongLength(to.size());
    Result<void> outcome;
    for (size_t i = 0; i < to.size(); i++) {
        // Reads into the items already there, so one of the wrong type keeps its old value:
        // [1,true,3] read into zeros gives [1,0,3].
        const auto read = Read((*items)[i], to[i], rules);
        if (!read && outcome) outcome = atItem(i, read.error());
    }
    return outcome;
}

template <class T>
Result<void> readList(const Value& from, T& to, const Rules& rules) {
    TRY(const auto* items, itemsOf(from));
    // Cleared only once `from` is known to be a list, so a value of another kind leaves the old
    // items.
    to.clear();
    Result<void> outcome;
    for (size_t i = 0; i < items->size(); i++) {
        typename T::value_type item{};
        const auto read = Read((*items)[i], item, rules);
        if (!read && outcome) outcome = atItem(i, read.error());
        // Added even after a fault, so that the later items keep their positions.
        to.push_back(std::move(item));
    }
    return outcome;
}

template <class T>
Result<void> readEntry(const Member& from, T& map, const Rules& rules) {
    typename T::key_type key{};
    if constexpr (std::integral<typename T::key_type>) {
        // Treats the name as the digits of a number, so keys follow the same range rules as
        // members: "256" is no key for a map with uint8_t keys.
        if (!readNumber(Value::Number(from.Name), key)) return wrongKey(from.Name);
    } else {
        key = from.Name;
    }
    typename T::mapped_type item{};
    const auto read = Read(from.Value, item, rules);
    // Entries have no position to keep, so one whose value could give nothing is left out. One
    // that was read in part goes in, and the last of several equal keys wins.
    if (read || isPartlyRead<typename T::mapped_type>(from.Value)) {
        map.insert_or_assign(std::move(key), std::move(item));
    }
    if (!read) return Wrap(from.Name, read.error());
    return {};
}

template <class T>
Result<void> readMap(const Value& from, T& to, const Rules& rules) {
    TRY(const auto* members, membersOf(from));
    to.clear();
    Result<void> outcome;
    for (const auto& member : *members) {
        const auto read = readEntry(member, to, rules);
        // Not wrapped here, as readEntry has already put the key into the error.
        if (!read && outcome) outcome = read;
    }
    return outcome;
}

template <class T>
Result<void> Read(const Value& from, T& to, const Rules& rules) {
    if constexpr (std::same_as<T, Value>) {
        to = from;
        return {};
    } else if constexpr (isOptional<T>) {
        // Emptied first, so that neither null nor an unreadable value leaves the old one behind.
        to.reset();
        // If the inner type knows null, null is passed on to it. A
        // std::optional<std::optional<int>> then holds an empty optional, whereas for an absent
        // member Read is not called at all.
        if (from.IsNull() && !knowsNull<typename T::value_type>) return {};
        typename T::value_type value{};
        auto read = Read(from, value, rules);
        if (read || isPartlyRead<T>(from)) to = std::move(value);
        return read;
    } else if constexpr (readsItself<T>) {
        // Stands before the test for null, so a FromJson also receives null and must decide what
        // it means.
        return FromJson(from, to);
    } else {
        if (from.IsNull()) return {};
        if constexpr (isRecord<T>) {
            TRY(membersOf(from));
            Fields fields(from, rules);
            Describe(fields, to);
            return fields.end();
        } else if constexpr (std::is_enum_v<T>) {
            // Only the range of the underlying type is checked, not whether an enumerator has this
            // number.
            std::underlying_type_t<T> number{};
            TRY(readNumber(from, number));
            to = static_cast<T>(number);
            return {};
        } else if constexpr (std::integral<T> && !std::same_as<T, bool>) {
            return readNumber(from, to);
        } else if constexpr (isArray<T>) {
            return readArray(from, to, rules);
        } else if constexpr (isMap<T>) {
            return readMap(from, to, rules);
        } else if constexpr (requires { readPlain(from, to); }) {
            // Must come before the list branch, because std::string has a value_type and would
            // pass for a container.
            return readPlain(from, to);
        } else {
            static_assert(isContainer<T>, "this type has no Describe(json::Fields&, T&) beside it");
            return readList(from, to, rules);
        }
    }
}

template <class T>
Value Write(const T& from) {
    if constexpr (writesItself<T>) {
        return ToJson(from);
    } else if constexpr (isOptional<T>) {
        // An empty optional and one that holds an empty optional both become null here. typeOf
        // tells them apart by has_value.
        return from ? Write(*from) : Value();
    } else if constexpr (isRecord<T>) {
        Fields fields;
        Describe(fields, const_cast<T&>(from));  // only reads it
        return Value::Object(std::move(fields.written));
    } else if constexpr (std::is_enum_v<T>) {
        return static_cast<std::underlying_type_t<T>>(from);
    } else if constexpr (isMap<T>) {
        std::vector<Member> members;
        for (const auto& [key, item] : from) {
            if constexpr (std::integral<typename T::key_type>) {
                members.push_back({std::to_string(key), Write(item)});
            } else {
                members.push_back({key, Write(item)});
            }
        }
        return Value::Object(std::move(members));
    } else if constexpr (std::same_as<T, Bytes> || std::same_as<T, WallTime>) {
        return writePlain(from);
    } else if constexpr (std::convertible_to<T, Value>) {
        // Covers Value itself and what converts to it, such as numbers and texts. It stands before
        // the list branch, or a std::string would be taken apart into its characters.
        return from;
    } else {
        static_assert(isContainer<T>, "this type has no Describe(json::Fields&, T&) beside it");
        std::vector<Value> items;
        for (const auto& item : from) items.push_back(Write(item));
        return Value::List(std::move(items));
    }
}

template <class T>
inline constexpr memberType typeOf = {
    [](const Value& from, void* to, const Rules& rules) {
        return Read(from, *static_cast<T*>(to), rules);
    },
    [](const void* from) -> memberType::text {
        const auto& member = *static_cast<const T*>(from);
        auto value = Write(member);
        // An optional counts as empty only without a value, so one that holds 0 is still written
        // under OmitEmpty.
        if constexpr (isOptional<T>) return {std::move(value), !member.has_value()};
        // A record whose members were all omitted gives {}, which isEmpty would call empty.
        // Records are exempt and so are written even then, as are arrays of length 0.
        const bool empty = !isRecord<T> && !isArray<T> && isEmpty(value);
        return {std::move(value), empty};
    },
};

template <class T>
void Fields::operator()(std::string_view name, T& member, WhenEmpty empty) {
    add(name, &member, typeOf<T>, empty);
}

template <class T>
Result<void> DecodeInto(std::string_view text, T& record, const Rules& rules) {
    // A text that does not parse ends the call here, before `record` is touched.
    TRY(const auto value, Parse(text, rules));
    return Read(value, record, rules);
}

template <class T>
Result<T> Decode(std::string_view text, const Rules& rules) {
    T record{};
    // Any fault discards the whole record. To keep what was read in part, callers use DecodeInto.
    TRY(DecodeInto(text, record, rules));
    return record;
}

template <class T>
std::string Encode(const T& record, Layout layout, Markup markup) {
    return Encode(Write(record), layout, markup);
}

}  // namespace tarnwel::json
