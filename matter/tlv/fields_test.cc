/*
 * Runs the getters of Fields against one structure and compares both the value, as text, and the
 * remembered fault. Every case gets a fresh Fields, so no fault leaks into the next. Two more
 * reads follow each case, a valid and an invalid one, to show that a fault is neither cleared nor
 * replaced.
 */
#include "matter/tlv/fields.h"

#include <gtest/gtest.h>

#include <functional>

#include "tests/kit/octets.h"

namespace tarnwel::tlv {
namespace {

using kit::FromHex;
using kit::Show;

// Keeps an empty optional apart from a zero one: after a fault the optional can still hold a
// value, such as 0 for NullableUint on the missing field 9.
template <class T>
std::string show(const std::optional<T>& value) {
    return value ? Show(*value) : "none";
}

template <class T>
std::string read(Fields& from, uint8_t field) {
    // Starts zeroed because a failed Read copies nothing into an array: asking for three octets of
    // field 3, which has two, shows 000000.
    T value{};
    from.Read(field, value);
    // Arrays have a size and are shown in hex; numbers and truth values have none.
    if constexpr (requires { value.size(); }) {
        return Hex(value);
    } else {
        return Show(value);
    }
}

template <class T>
std::string readOptional(Fields& from, uint8_t field) {
    // Stays empty when the field is absent. A field of the wrong type still fills it: field 0 read
    // as bool gives false and a fault.
    std::optional<T> value;
    from.Read(field, value);
    return show(value);
}

// In the octets, 25 00 0001 is a two-octet unsigned number with context tag 0: 256, low octet
// first. Tag 0 comes again with 7 to show that the first one wins. 44 09 00 01 has a profile tag,
// so a lookup of context tag 9 finds nothing.
TEST(Fields, GivesValuesAndRemembersTheFirstFault) {
    // {0: 256, 1: null, 2: 5, 3: abcd, 4: "on", 5: true, 6: 2^63, 7: -5, 0: 7, (common) 9: 1}
    const auto structure =
        *Decode(FromHex("15 25 00 0001 34 01 24 02 05 30 03 02 abcd 2c 04 02 6f6e 29 05"
                        "27 06 0000000000000080 20 07 fb 24 00 07 44 09 00 01 18"));
    // Field 6 holds 2^63, one more than INT64_MAX, so Int refuses it even with its widest range.
    const struct {
        std::function<std::string(Fields&)> read;
        const char* want;
        const char* fault = "";
    } cases[] = {
        {[](Fields& f) { return Show(f.Uint(0, 256)); }, "256"},  // the first of two
        {[](Fields& f) { return Show(f.Uint(0, 255)); }, "0",
         "field 0 is not an unsigned integer up to 255"},
        {[](Fields& f) { return Show(f.Uint<uint8_t>(0)); }, "0",
         "field 0 is not an unsigned integer up to 255"},
        {[](Fields& f) { return Show(f.Uint<uint8_t>(7)); }, "0",
         "field 7 is not an unsigned integer up to 255"},
        {[](Fields& f) { return Show(f.Uint(9)); }, "0", "field 9 missing"},
        {[](Fields& f) { return show(f.NullableUint<uint16_t>(1)); }, "none"},
        {[](Fields& f) { return show(f.NullableUint<uint16_t>(0)); }, "256"},
        {[](Fields& f) { return show(f.NullableUint<uint16_t>(9)); }, "0", "field 9 missing"},
        {[](Fields& f) { return Show(f.Int(2, -10, 10)); }, "5"},
        {[](Fields& f) { return Show(f.Int(7, -10, 10)); }, "-5"},
        {[](Fields& f) { return Show(f.Int(2, -10, 4)); }, "0",
         "field 2 is not an integer from -10 to 4"},
        {[](Fields& f) { return Show(f.Int(7, -4, 10)); }, "0",
         "field 7 is not an integer from -4 to 10"},
        {[](Fields& f) { return Show(f.Int(6, INT64_MIN, INT64_MAX)); }, "0",
         "field 6 is not an integer from -9223372036854775808 to 9223372036854775807"},
        {[](Fields& f) { return Show(f.Octets(3, 2, 2)); }, "abcd"},
        {[](Fields& f) { return Show(f.Octets(3, 3, 9)); }, "",
         "field 3 is not a 3- to 9-byte octet string"},
        {[](Fields& f) { return Show(f.Octets(3, 0, 1)); }, "",
         "field 3 is not a 0- to 1-byte octet string"},
        {[](Fields& f) { return show(f.OptOctets(9, 1, 2)); }, "none"},
        {[](Fields& f) { return show(f.OptOctets(4, 2, 2)); }, "",
         "field 4 is not a 2-byte octet string"},
        {[](Fields& f) { return show(f.NullableOctets(1, 2, 2)); }, "none"},
        {[](Fields& f) { return f.Str(4, 2); }, "on"},
        {[](Fields& f) { return f.Str(4, 1); }, "", "field 4 is not a 0- to 1-byte text string"},
        {[](Fields& f) { return Show(f.OptBool(5)); }, "true"},
        {[](Fields& f) { return Show(f.OptBool(9)); }, "false"},
        {[](Fields& f) { return Show(f.OptBool(4)); }, "false", "field 4 is not a boolean"},
        {[](Fields& f) { return Show(f.Bool(9)); }, "false", "field 9 is not a boolean"},
        {[](Fields& f) { return read<uint16_t>(f, 0); }, "256"},
        {[](Fields& f) { return read<bool>(f, 5); }, "true"},
        {[](Fields& f) { return read<std::array<uint8_t, 2>>(f, 3); }, "abcd"},
        {[](Fields& f) { return read<std::array<uint8_t, 3>>(f, 3); }, "000000",
         "field 3 is not a 3-byte octet string"},
        {[](Fields& f) { return readOptional<uint16_t>(f, 0); }, "256"},
        {[](Fields& f) { return readOptional<uint16_t>(f, 9); }, "none"},
        {[](Fields& f) { return readOptional<bool>(f, 0); }, "false", "field 0 is not a boolean"},
    };
    for (const auto& c : cases) {
        Fields fields(structure);
        EXPECT_EQ(c.read(fields), c.want) << c.fault;
        EXPECT_EQ(fields.Fault(), c.fault);
        const bool failed = fields.Failed();
        fields.Uint(0);  // a valid field doesn't clear the fault
        EXPECT_EQ(fields.Failed(), failed);
        // Field 1 is null, so this read fails, but it sets the fault only if the case left none.
        fields.Uint(1);
        EXPECT_EQ(fields.Fault(), failed ? c.fault
                                         : "field 1 is not an unsigned integer up to "
                                           "18446744073709551615");
    }
}

}  // namespace
}  // namespace tarnwel::tlv
