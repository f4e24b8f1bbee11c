#pragma once

#include <array>
#include <concepts>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"

// The HomeKit Data Stream is an encrypted connection from a home hub to a camera. This is the
// format of its values: a tag octet for the kind and often the size, then the content, the low
// octet first.
namespace tarnwel::hds {

inline constexpr ErrorKind ErrValueCutShort{"hds: value cut short"};
// Limits for reading: the nesting of arrays and dictionaries, and the number of all values in a
// message.
inline constexpr int MaxDepth = 32;
inline constexpr size_t MaxValues = 10'000;

struct Int64 {  // always written with eight octets; read back as a plain integer
    int64_t Number;
};
struct Date {  // only read
    double Seconds;
};
using UUID = std::array<uint8_t, 16>;  // only read

class Value;
using Array = std::vector<Value>;
// The keys are texts, in any order. If a key is repeated, the last counts.
using Dictionary = std::vector<std::pair<Value, Value>>;

// Immutable. Copies share their content, so a back-reference costs no memory.
class Value {
public:
    Value() = default;                  // null
    Value(bool truth) : held(truth) {}  // NOLINT
    template <std::integral T>
    requires(std::signed_integral<T> || sizeof(T) < 8) Value(T number)
        : held(int64_t{number}) {}                              // NOLINT
    Value(uint64_t number) : held(number) {}                    // NOLINT
    Value(Int64 number) : held(number) {}                       // NOLINT
    Value(float number) : held(number) {}                       // NOLINT: read back as a double
    Value(double number) : held(number) {}                      // NOLINT
    Value(Date date) : held(date) {}                            // NOLINT
    Value(UUID id) : held(id) {}                                // NOLINT
    Value(const char* text) : Value(std::string_view(text)) {}  // NOLINT
    Value(std::string_view text);                               // NOLINT
    Value(Bytes data);                                          // NOLINT
    Value(Array elements);                                      // NOLINT
    Value(Dictionary entries);                                  // NOLINT

    bool IsNull() const { return held.index() == 0; }
    std::string_view Kind() const;  // "int64", "text", …

    // The content when it is a T, else nullptr.
    template <class T>
    const T* As() const {
        if constexpr (std::is_trivially_copyable_v<T>) {
            return std::get_if<T>(&held);
        } else {
            const auto* content = std::get_if<shared<T>>(&held);
            return content ? content->get() : nullptr;
        }
    }

    // For another kind, or a missing key, these return 0, "" and null.
    int64_t Integer() const;
    std::string_view Text() const;
    const Value& operator[](std::string_view key) const;

private:
    template <class T>
    using shared = std::shared_ptr<const T>;

    std::variant<std::monostate, bool, int64_t, uint64_t, Int64, float, double, Date, UUID,
                 shared<std::string>, shared<Bytes>, shared<Array>, shared<Dictionary>>
        held;
};

// The same value always gives the same octets: keys are sorted, and back-references are never
// written.
Result<Bytes> Marshal(const Value& value);
// Reads exactly one value, which must fill the input.
Result<Value> Unmarshal(ByteView octets);

}  // namespace tarnwel::hds
