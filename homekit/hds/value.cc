/*
 * Converts trees of Value to tagged octets and back. Marshal walks a tree by mutual recursion of
 * appendValue, appendArray and appendDictionary, picks the shortest form for plain integers and
 * lengths, and writes repeated values in full. Unmarshal runs a decoder over the input once; it
 * also accepts forms that Marshal doesn't write, such as back-references, dates and zero-ended
 * text. Both directions share the tag ranges, so a change to one affects what is written and what
 * is read. The decoder limits the depth and the number of values, and Unmarshal refuses leftover
 * octets.
 */
#include "homekit/hds/value.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <map>
#include <set>
#include <tuple>

#include "base/cursor.h"
#include "base/text.h"

namespace tarnwel::hds {

Value::Value(std::string_view text) : held(std::make_shared<const std::string>(text)) {}
Value::Value(Bytes data) : held(std::make_shared<const Bytes>(std::move(data))) {}
Value::Value(Array elements) : held(std::make_shared<const Array>(std::move(elements))) {}
Value::Value(Dictionary entries) : held(std::make_shared<const Dictionary>(std::move(entries))) {}

std::string_view Value::Kind() const {
    // In the order of the variant's alternatives. The assertion checks the number of names, not
    // their order, so a reordered variant needs the same change here.
    static constexpr std::string_view names[] = {
        "null", "bool", "int64", "uint64", "Int64", "float32",   "float64",
        "Date", "UUID", "text",  "data",   "array", "dictionary"};
    static_assert(std::size(names) == std::variant_size_v<decltype(held)>);
    return names[held.index()];
}

int64_t Value::Integer() const { return As<int64_t>() ? *As<int64_t>() : 0; }

std::string_view Value::Text() const {
    return As<std::string>() ? *As<std::string>() : std::string_view();
}

const Value& Value::operator[](std::string_view key) const {
    static const Value null;
    // The loop runs on after a match, so the last of several equal keys wins, as it does in
    // appendDictionary. A missing key or a value that isn't a dictionary gives the static null, so
    // lookups can be chained without checks.
    const Value* found = &null;
    if (const auto* entries = As<Dictionary>()) {
        for (const auto& [name, value] : *entries) {
            if (name.Text() == key) found = &value;
        }
    }
    return *found;
}

namespace {

// A range of tags for one kind. A tag's position in it is a number, a length or a width.
struct tagRange {
    uint8_t first;
    uint8_t last;

    bool has(uint8_t tag) const { return tag >= first && tag <= last; }
    size_t place(uint8_t tag) const { return size_t{tag} - first; }
    size_t max() const { return place(last); }
    uint8_t at(size_t place) const { return static_cast<uint8_t>(first + place); }
};

constexpr uint8_t tagTrue = 0x01;
constexpr uint8_t tagFalse = 0x02;
constexpr uint8_t tagTerminator = 0x03;
constexpr uint8_t tagNull = 0x04;
constexpr uint8_t tagUUID = 0x05;
constexpr uint8_t tagDate = 0x06;
constexpr uint8_t tagMinusOne = 0x07;
constexpr tagRange smallIntegers{0x08, 0x2F};
constexpr tagRange integers{0x30, 0x33};  // of 1, 2, 4 or 8 octets
constexpr uint8_t tagFloat32 = 0x35;
constexpr uint8_t tagFloat64 = 0x36;
constexpr tagRange shortTexts{0x40, 0x60};
constexpr tagRange longTexts{0x61, 0x64};  // with a length of 1, 2, 4 or 8 octets
constexpr uint8_t tagZeroEndedText = 0x6F;
constexpr tagRange shortData{0x70, 0x90};
constexpr tagRange longData{0x91, 0x94};
constexpr tagRange shortReferences{0xA0, 0xC0};
constexpr tagRange longReferences{0xC1, 0xC4};  // with an index of 1, 2, 3 or 4 octets
constexpr tagRange arrays{0xD0, 0xDF};          // the last tag: ended by a terminator
constexpr tagRange dictionaries{0xE0, 0xEF};    // likewise

// Longer ones are written with a terminator. When reading, both may have a count up to 14.
constexpr size_t maxCountedArray = 12;
constexpr size_t maxCountedDictionary = 14;

template <class Number>
void appendTagged(Bytes& to, uint8_t tag, Number number) {
    to.push_back(tag);
    AppendLittle(to, number);
}

// Takes the shortest form that reads back with the same sign: 39 is 2f, 40 is 30 28, and 200 is 31
// c8 00, since a single octet c8 would be read as -56.
void appendInt(Bytes& to, int64_t number) {
    if (number == -1) return to.push_back(tagMinusOne);
    if (number >= 0 && std::cmp_less_equal(number, smallIntegers.max())) {
        return to.push_back(smallIntegers.at(static_cast<size_t>(number)));
    }
    if (std::in_range<int8_t>(number))
        return appendTagged(to, integers.at(0), static_cast<uint8_t>(number));
    if (std::in_range<int16_t>(number))
        return appendTagged(to, integers.at(1), static_cast<uint16_t>(number));
    if (std::in_range<int32_t>(number))
        return appendTagged(to, integers.at(2), static_cast<uint32_t>(number));
    appendTagged(to, integers.at(3), number);
}

// A text of 32 octets still fits the short form, with tag 60; one of 33 begins with 61 21.
void appendSized(Bytes& to, tagRange shortForm, tagRange longForm, ByteView content) {
    const size_t size = content.size();
    if (size <= shortForm.max()) {
        to.push_back(shortForm.at(size));
    } else if (size <= UINT8_MAX) {
        appendTagged(to, longForm.at(0), static_cast<uint8_t>(size));
    } else if (size <= UINT16_MAX) {
        appendTagged(to, longForm.at(1), static_cast<uint16_t>(size));
    } else {
        appendTagged(to, longForm.at(2), static_cast<uint32_t>(size));
    }
    Append(to, content);
}

Result<void> appendValue(Bytes& to, const Value& value);

Result<void> appendArray(Bytes& to, const Array& elements) {
    const bool counted = elements.size() <= maxCountedArray;
    to.push_back(counted ? arrays.at(elements.size()) : arrays.last);
    for (const Value& element : elements) TRY(appendValue(to, element));
    if (!counted) to.push_back(tagTerminator);
    return {};
}

Result<void> appendDictionary(Bytes& to, const Dictionary& entries) {
    // Sorted by key, so the output doesn't depend on the order of the entries, and a repeated key
    // keeps its last value. The count must come from here: the keys a, a, b make two entries,
    // hence tag e2.
    std::map<std::string_view, const Value*> sorted;
    for (const auto& [key, value] : entries) {
        if (!key.As<std::string>()) return Errorf("hds: dictionary key {}", key.Kind());
        sorted[key.Text()] = &value;
    }
    const bool counted = sorted.size() <= maxCountedDictionary;
    to.push_back(counted ? dictionaries.at(sorted.size()) : dictionaries.last);
    for (const auto& [key, value] : sorted) {
        appendSized(to, shortTexts, longTexts, AsBytes(key));
        if (const auto done = appendValue(to, *value); !done) return Wrap(key, done.error());
    }
    if (!counted) to.push_back(tagTerminator);
    return {};
}

Result<void> appendValue(Bytes& to, const Value& value) {
    if (const auto* elements = value.As<Array>()) return appendArray(to, *elements);
    if (const auto* entries = value.As<Dictionary>()) return appendDictionary(to, *entries);
    if (value.IsNull()) {
        to.push_back(tagNull);
    } else if (const auto* truth = value.As<bool>()) {
        to.push_back(*truth ? tagTrue : tagFalse);
    } else if (const auto* number = value.As<int64_t>()) {
        appendInt(to, *number);
    } else if (const auto* large = value.As<uint64_t>()) {
        // The decoder reads integers as signed, so 2^63 would come back negative.
        if (!std::in_range<int64_t>(*large)) return Errorf("hds: {} is out of range", *large);
        appendInt(to, static_cast<int64_t>(*large));
    } else if (const auto* wide = value.As<Int64>()) {
        // An Int64 keeps its full width: 5 takes nine octets here, but the single octet 0d as an
        // int64_t.
        appendTagged(to, integers.last, wide->Number);
    } else if (const auto* single = value.As<float>()) {
        appendTagged(to, tagFloat32, std::bit_cast<uint32_t>(*single));
    } else if (const auto* real = value.As<double>()) {
        appendTagged(to, tagFloat64, std::bit_cast<uint64_t>(*real));
    } else if (const auto* text = value.As<std::string>()) {
        appendSized(to, shortTexts, longTexts, AsBytes(*text));
    } else if (const auto* data = value.As<Bytes>()) {
        appendSized(to, shortData, longData, *data);
    } else {
        // Reached by Date and UUID, so a decoded tree that contains one can't be encoded again.
        return Errorf("hds: can't encode {}", value.Kind());
    }
    return {};
}

// Each distinct number, text or data with octets after its tag is kept once, in the order of first
// appearance. A back-reference is an index into that list.
class decoder {
public:
    explicit decoder(ByteView octets) : in(octets) {}

    size_t left() const { return in.Left(); }

    // Keys, elements and references each count towards MaxValues; the terminators that
    // takeTerminator consumes don't. `depth` is the number of containers around a value, starting
    // from 0 in Unmarshal, so MaxDepth of them can be nested and the innermost can still hold
    // scalars.
    Result<Value> value(int depth) {
        const uint8_t tag = in.Octet();
        if (in.Failed()) return ErrValueCutShort;
        if (++count > MaxValues) return Error("hds: too many values");
        if (!arrays.has(tag) && !dictionaries.has(tag)) {
            auto read = scalar(tag);
            // Comes before any use of `read`: what scalar made of missing octets, be it a value or
            // an error, is meaningless.
            if (in.Failed()) return ErrValueCutShort;
            return read;
        }
        if (depth == MaxDepth) return Error("hds: value nested too deeply");
        return arrays.has(tag) ? array(tag, depth + 1) : dictionary(tag, depth + 1);
    }

private:
    // The result is invalid when the cursor has failed.
    Result<Value> scalar(uint8_t tag) {
        switch (tag) {
            case tagTrue: return Value(true);
            case tagFalse: return Value(false);
            // For instance after a dictionary key, where its value should be.
            case tagTerminator: return Error("hds: terminator out of place");
            case tagNull: return Value();
            case tagUUID: return uuid();
            case tagDate: return real<Date>(std::bit_cast<double>(in.Little<uint64_t>()));
            case tagMinusOne: return Value(-1);
            case tagFloat32:
                // Widened, so a 0.5 of either width is the same value and takes one place in the
                // list for back-references.
                return real<double>(double{std::bit_cast<float>(in.Little<uint32_t>())});
            case tagFloat64: return real<double>(std::bit_cast<double>(in.Little<uint64_t>()));
            case tagZeroEndedText: return zeroEndedText();
            default: break;
        }
        if (smallIntegers.has(tag)) return Value(static_cast<int>(smallIntegers.place(tag)));
        if (integers.has(tag)) return integer(width(integers, tag));
        if (shortTexts.has(tag)) return text(shortTexts.place(tag));
        if (longTexts.has(tag)) return text(uint(width(longTexts, tag)));
        if (shortData.has(tag)) return data(shortData.place(tag));
        if (longData.has(tag)) return data(uint(width(longData, tag)));
        if (shortReferences.has(tag)) return ref(shortReferences.place(tag));
        // Here the widths are 1, 2, 3 and 4, so width(), which doubles, doesn't apply.
        if (longReferences.has(tag)) return ref(uint(longReferences.place(tag) + 1));
        return Errorf("hds: unknown tag {:#x}", unsigned{tag});
    }

    Result<Value> array(uint8_t tag, int depth) {
        const bool counted = tag != arrays.last;
        Array elements;
        // A counted array ends by its number, d3 after three elements; the last tag sets no number
        // and ends at a terminator. If the input ends first, value() reports it, so the loop can't
        // run on.
        while (!counted || elements.size() < arrays.place(tag)) {
            if (takeTerminator()) {
                if (counted) return Error("hds: terminator in a counted array");
                break;
            }
            TRY(auto element, value(depth));
            elements.push_back(std::move(element));
        }
        return Value(std::move(elements));
    }

    Result<Value> dictionary(uint8_t tag, int depth) {
        const bool counted = tag != dictionaries.last;
        Dictionary entries;
        while (!counted || entries.size() < dictionaries.place(tag)) {
            if (takeTerminator()) {
                if (counted) return Error("hds: terminator in a counted dictionary");
                break;
            }
            // The key is read before its value, and this order fixes their places in the list for
            // back-references. A key may itself be a reference to an earlier text.
            TRY(auto key, value(depth));
            if (!key.As<std::string>()) return Errorf("hds: dictionary key {}", key.Kind());
            TRY(auto entry, value(depth));
            entries.emplace_back(std::move(key), std::move(entry));
        }
        return Value(std::move(entries));
    }

    bool takeTerminator() {
        if (in.AtEnd() || in.Rest().front() != tagTerminator) return false;
        in.Skip(1);
        return true;
    }

    static size_t width(tagRange range, uint8_t tag) { return size_t{1} << range.place(tag); }

    uint64_t uint(size_t octets) {
        uint64_t number = 0;
        for (size_t i = 0; i < octets; i++) number |= uint64_t{in.Octet()} << (8 * i);
        return number;
    }

    Value integer(size_t octets) {
        const size_t unused = 64 - 8 * octets;
        // Extends the sign: one octet fe is shifted up by 56 bits and back down arithmetically,
        // which gives -2. With 8 octets the shift is 0. The number is tracked without its width,
        // so 300 in two octets and 300 in four are one value.
        const int64_t number = static_cast<int64_t>(uint(octets) << unused) >> unused;
        return track(number, static_cast<uint64_t>(number), {});
    }

    // Compares as numbers do: the two zeros are equal, and NaN equals nothing.
    template <class Kind>
    Value real(double number) {
        if (std::isnan(number)) return tracked.emplace_back(Kind{number});
        return track(Kind{number}, number == 0 ? 0 : std::bit_cast<uint64_t>(number), {});
    }

    Value uuid() {
        UUID id{};
        const ByteView octets = in.Take(id.size());
        std::copy(octets.begin(), octets.end(), id.begin());
        return track(id, 0, AsText(octets));
    }

    Result<Value> text(uint64_t size) {
        const std::string_view content = in.Text(size);
        if (!IsUtf8(content)) return Error("hds: text isn't UTF-8");
        return track(content, 0, content);
    }

    Value zeroEndedText() {
        // Without a zero, find gives npos, more than any input holds, and the cursor fails.
        const std::string_view content = in.Text(AsText(in.Rest()).find('\0'));
        in.Skip(1);
        return track(content, 0, content);
    }

    Value data(uint64_t size) {
        const ByteView content = in.Take(size);
        return track(Copy(content), 0, AsText(content));
    }

    // A reference doesn't extend the list, and it can only point backwards. In d3 31 2c 01 42 61
    // 62 a1 the list is 300 and "ab" when a1 is read, so index 1 gives "ab" again.
    Result<Value> ref(uint64_t index) const {
        if (index < tracked.size()) return tracked[static_cast<size_t>(index)];
        return Errorf("hds: reference {} to {} values", index, tracked.size());
    }

    // Within its kind, `bits` or `octets` identify a value. `octets` point into the input.
    Value track(Value read, uint64_t bits, std::string_view octets) {
        // The kind is part of the key, so the text "ab" and the data 61 62 are two values. The
        // views point into the input, which must outlive the decoder.
        if (seen.emplace(read.Kind(), bits, octets).second) tracked.push_back(read);
        return read;
    }

    Cursor in;
    size_t count = 0;
    std::vector<Value> tracked;
    std::set<std::tuple<std::string_view, uint64_t, std::string_view>> seen;
};

}  // namespace

Result<Bytes> Marshal(const Value& value) {
    Bytes octets;
    TRY(appendValue(octets, value));
    return octets;
}

// Expects exactly one value; empty input fails as cut short. The result owns its content, so
// `octets` can go afterwards.
Result<Value> Unmarshal(ByteView octets) {
    decoder in(octets);
    TRY(auto value, in.value(0));
    if (in.left() > 0) return Errorf("hds: {} bytes left over", in.left());
    return value;
}

}  // namespace tarnwel::hds
