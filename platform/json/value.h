#pragma once

#include <concepts>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/result.h"

namespace tarnwel::json {

enum class Kind : uint8_t { Null, Truth, Number, Text, List, Object };

struct Member;

template <class T>
concept wholeNumber = std::integral<T> && !std::same_as<T, bool>;

// Any JSON value. An object keeps the order of its members, and a number its original digits.
//
// All questions are safe for every kind: a value of another kind answers with empty, zero or null.
// So `answer["device"]["name"].Text()` needs no checks on the way.
class Value {
public:
    Value();  // null
    template <wholeNumber T>
    Value(T value) : Value(whole(value)) {}  // NOLINT: `Set("port", 80)` is the point
    template <std::same_as<bool> T>
    Value(T value) : Value(value ? truth::Yes : truth::No) {}  // NOLINT
    Value(double value);                                       // NOLINT; null for infinity and NaN
    Value(const char* text);                                   // NOLINT
    Value(std::string_view text);                              // NOLINT
    Value(std::string text);                                   // NOLINT
    Value(const Value&);
    Value(Value&&) noexcept;
    Value& operator=(const Value&);
    Value& operator=(Value&&) noexcept;
    ~Value();

    static Value Number(std::string digits);  // written as given; null when they are no number
    static Value List();
    static Value List(std::vector<Value> items);
    static Value Object();
    static Value Object(std::vector<Member> members);

    Kind Is() const { return static_cast<Kind>(held.index()); }
    bool IsNull() const { return Is() == Kind::Null; }

    bool Truth() const;
    const std::string& Text() const;
    const std::string& Digits() const;     // a number's own text
    std::optional<int64_t> Whole() const;  // only for numbers without fraction and exponent
    std::optional<uint64_t> Unsigned() const;
    std::optional<double> Real() const;  // for any number
    const std::vector<Value>& Items() const;
    const std::vector<Member>& Members() const;

    // If a member comes twice, the last counts.
    const Value* Find(std::string_view name) const;
    const Value& operator[](std::string_view name) const;
    const Value& operator[](size_t item) const;

    // These turn the value into an object or a list if it is none yet.
    Value& Set(std::string_view name, Value value);  // keeps the old place, or adds it at the end
    void Remove(std::string_view name);
    Value& Add(Value item);
    std::vector<Value>& MakeList();
    std::vector<Member>& MakeObject();

    // Members are compared in their order, numbers by their digits.
    bool operator==(const Value& other) const;

private:
    struct number {
        std::string Digits;
    };

    enum class truth : uint8_t { No, Yes };

    explicit Value(truth value);
    explicit Value(number value);
    static number whole(int64_t value);
    static number whole(uint64_t value);
    template <wholeNumber T>
    static number whole(T value) {
        using Widest = std::conditional_t<std::signed_integral<T>, int64_t, uint64_t>;
        return whole(static_cast<Widest>(value));
    }

    // In the order of Kind.
    std::variant<std::monostate, bool, number, std::string, std::vector<Value>, std::vector<Member>>
        held;
};

struct Member {
    std::string Name;
    json::Value Value;
    bool operator==(const Member& other) const;
};

inline constexpr ErrorKind ErrSyntax{"json: malformed text"};

struct Rules {
    // For reading a record (see record.h):
    bool RefuseUnknown = false;  // members that the record doesn't list
    bool AnyCase = false;        // names match whatever the case of their ASCII letters
    // For the text:
    bool FirstOnly = false;  // ignores everything after the first value
    size_t MaxValues = 1'000'000;
};
inline constexpr Rules Lenient{};
inline constexpr Rules Strict{.RefuseUnknown = true};

// Parses strict JSON, nested up to 100 deep. Octets that are not UTF-8 become U+FFFD, and so do
// halves of surrogate pairs: one badly named device must not make a whole answer unreadable.
// Failures are ErrSyntax and name the line and column, but never quote the text: files hold
// secrets.
Result<Value> Parse(std::string_view text, const Rules& rules = Lenient);

// Parses large documents of which little is needed. The whole text is checked, but only members
// that `shape` has too are kept. The first item of a list in `shape` is the shape of all items.
// With
//
//     {"cameras": [{"id": null}]}
//
// each camera keeps its id, and the rest is never built. The shape's values don't matter, so an
// example of a record (json::Write) will do.
Result<Value> ParseSparse(std::string_view text, const Value& shape, const Rules& rules = Lenient);

enum class Layout : uint8_t { Compact, Indented };  // Indented: by two spaces, no final line end
// Escaped: <, > and & become \u003c, \u003e and \u0026, so that the text can be part of a page.
enum class Markup : uint8_t { Escaped, Plain };

std::string Encode(const Value& value, Layout layout = Layout::Compact,
                   Markup markup = Markup::Escaped);

inline constexpr Layout Compact = Layout::Compact;
inline constexpr Layout Indented = Layout::Indented;

}  // namespace tarnwel::json
