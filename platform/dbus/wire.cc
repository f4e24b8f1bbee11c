/*
 * Converts between Value trees and octets in D-Bus's wire format, driven by a type signature.
 * splitTypes cuts a signature into complete types; encode and decode then choose by a type's first
 * code and call themselves for the parts of containers, with depth one higher. Padding depends on
 * the position, so the encoder's octets and the decoder's view both have to begin where the
 * alignment is counted from. The encoder appends as it goes and fills in an array's length
 * afterwards, while the decoder moves position through take, which checks it against the end.
 */
#include "platform/dbus/wire.h"

#include <algorithm>
#include <bit>

#include "base/text.h"

namespace tarnwel::dbus {
namespace {

// The outermost value has depth 0, so one 32 levels further in still passes and one at 33 fails.
// This also bounds the recursion for variants within variants, which need no longer signature to
// nest.
constexpr int maxDepth = 32;
// That is 67108864 octets, so a length that passes the check fits the wire's uint32_t.
constexpr size_t maxArraySize = 64 << 20;
constexpr size_t maxSignatureSize = 255;
// Limits memory: a value takes more memory than octets, and nested structs take no octets at all.
constexpr size_t maxValues = 1'000'000;
constexpr std::string_view basicCodes = "ybnqiuxtdsogh";

constexpr ErrorKind errTooDeep{"dbus: value nested too deep"};
constexpr ErrorKind errArrayTooLong{"dbus: array too long"};

bool isOneOf(char code, std::string_view codes) { return codes.find(code) != codes.npos; }

// What is left aligns to 4: the four-octet numbers, and a, s and o, which begin with a four-octet
// length. g and v begin with a length of one octet, so they need no padding.
size_t alignmentOf(char code) {
    if (isOneOf(code, "({dtx")) return 8;
    if (isOneOf(code, "nq")) return 2;
    return isOneOf(code, "gvy") ? 1 : 4;
}

// At position 13 an alignment of 8 gives (8 - 5) % 8 = 3. At 16 the outer remainder turns 8 into
// 0.
size_t paddingAt(size_t position, size_t alignment) {
    return (alignment - position % alignment) % alignment;
}

// Length of the complete type that `types` begins with; 0 if there is none.
size_t typeLength(std::string_view types) {
    if (types.empty()) return 0;
    const char code = types.front();
    if (code == 'v' || isOneOf(code, basicCodes)) return 1;
    if (code == 'a') {
        const size_t element = typeLength(types.substr(1));
        return element == 0 ? 0 : element + 1;
    }
    if (code != '(' && code != '{') return 0;
    // For {sv} the loop adds 1 for s and 1 for v and stops at the bracket, where typeLength gives
    // 0. The result is 3 + 1 = 4, and an a in front makes it 5.
    size_t length = 1;
    while (const size_t field = typeLength(types.substr(length))) length += field;
    const bool closed = types.substr(length).starts_with(code == '(' ? ')' : '}');
    // An empty struct is refused by length > 1, so a value takes at least one octet. The loop in
    // decoder::items relies on that to end.
    return closed && length > 1 ? length + 1 : 0;
}

// The field types of a struct or a dictionary's entry.
Result<std::vector<std::string_view>> fieldTypes(std::string_view type) {
    // Cuts off the first and last octet, so the type has to come with its brackets: (sv) is split
    // as sv.
    return splitTypes(type.substr(1, type.size() - 2));
}

Result<std::vector<std::string_view>> entryTypes(std::string_view type) {
    TRY(auto types, fieldTypes(type));
    // typeLength lets {s}, {sss} and {vs} through. They stop here, since an entry is one basic key
    // and one value.
    if (types.size() != 2 || !isOneOf(types[0].front(), basicCodes)) {
        return Error("dbus: bad dict " + Quote(type));
    }
    return types;
}

Result<void> checkVariantType(std::string_view signature) {
    // ss fails because its first type covers 1 of 2 octets. A lone {sv} passes here and is refused
    // by encode or decode.
    if (!signature.empty() && typeLength(signature) == signature.size()) return {};
    return Error("dbus: a variant holds one type, not " + Quote(signature));
}

Error wrongKind(std::string_view type, const Value& value) {
    return Errorf("dbus: can't write {} as {}", value.KindName(), Quote(type));
}

}  // namespace

Result<std::vector<std::string_view>> splitTypes(std::string_view signature) {
    if (signature.size() > maxSignatureSize) return Error("dbus: signature too long");
    std::vector<std::string_view> types;
    // The step runs after the push, so it drops the type just added. The results are views into
    // signature, whose text has to outlive them; an empty signature gives an empty list.
    for (auto rest = signature; !rest.empty(); rest.remove_prefix(types.back().size())) {
        if (rest == "a") return Error("dbus: empty signature");
        const size_t length = typeLength(rest);
        if (length == 0) return Error("dbus: bad signature " + Quote(signature));
        types.push_back(rest.substr(0, length));
    }
    return types;
}

// Appends one value to octets. Nothing is rolled back on failure, so octets may then end in the
// middle of a value.
Result<void> encoder::encode(std::string_view type, const Value& value, int depth) {
    if (depth > maxDepth) return errTooDeep;
    const char code = type.front();
    if (isOneOf(code, "h{")) return Error("dbus: can't write " + Quote(type));
    pad(alignmentOf(code));

    if (code == 'a') return array(type, value, depth);
    if (code == '(' && value.If<List>() != nullptr) return fields(type, value.Items(), depth);
    if (code == 'v' && value.If<Variant>() != nullptr) return variant(*value.If<Variant>(), depth);
    if (code == 'g' && (value.If<Signature>() != nullptr || value.If<std::string>() != nullptr)) {
        return signature(value.Text());
    }
    // A struct, variant or signature whose value has the wrong kind falls through to here. basic
    // knows none of their codes and returns false, which gives the same error as for a wrong
    // number.
    if (!basic(code, value)) return wrongKind(type, value);
    return {};
}

void encoder::pad(size_t alignment) {
    octets.resize(octets.size() + paddingAt(octets.size(), alignment));
}

// All Kinds are as wide as Bits, so any of them is written as it is.
template <class Bits, class... Kinds>
bool encoder::number(const Value& value) {
    const auto append = [&](const auto* held) {
        if (held != nullptr) AppendLittle(octets, std::bit_cast<Bits>(*held));
        return held != nullptr;
    };
    // Stops at the first kind that the value holds, so at most one number is written. An int16_t
    // of -2 for n gives fe ff.
    return append(value.If<Bits>()) || (append(value.If<Kinds>()) || ...);
}

// False for a value of the wrong kind.
bool encoder::basic(char code, const Value& value) {
    if (code == 'y') return number<uint8_t>(value);
    if (isOneOf(code, "nq")) return number<uint16_t, int16_t>(value);
    if (isOneOf(code, "iu")) return number<uint32_t, int32_t>(value);
    if (isOneOf(code, "xtd")) return number<uint64_t, int64_t, double>(value);
    if (code == 'b' && value.If<bool>() != nullptr) {
        AppendLittle<uint32_t>(octets, value.Or(false) ? 1 : 0);
        return true;
    }
    // A plain std::string will do for o as well, but an ObjectPath is refused for s.
    const bool isText = isOneOf(code, "so") && value.If<std::string>() != nullptr;
    if (!isText && (code != 'o' || value.If<ObjectPath>() == nullptr)) return false;
    string(value.Text());
    return true;
}

void encoder::string(std::string_view text) {
    // The length leaves out the final zero: hi becomes 02 00 00 00 68 69 00.
    AppendLittle(octets, static_cast<uint32_t>(text.size()));
    Append(octets, AsBytes(text));
    octets.push_back(0);
}

Result<void> encoder::signature(std::string_view text) {
    if (text.size() > maxSignatureSize) return Error("dbus: signature too long");
    octets.push_back(static_cast<uint8_t>(text.size()));
    Append(octets, AsBytes(text));
    octets.push_back(0);
    return {};
}

Result<void> encoder::variant(const Variant& value, int depth) {
    // Comes before the type check because it limits the text to 255 octets, and so the recursion
    // of typeLength over it.
    TRY(signature(value.Sig.Text));
    TRY(checkVariantType(value.Sig.Text));
    return encode(value.Sig.Text, *value.Content, depth + 1);
}

Result<void> encoder::fields(std::string_view type, const List& values, int depth) {
    TRY(const auto types, fieldTypes(type));
    if (types.size() != values.size()) {
        return Errorf("dbus: {} needs {} fields, not {}", Quote(type), types.size(), values.size());
    }
    for (size_t i = 0; i < types.size(); i++) TRY(encode(types[i], values[i], depth + 1));
    return {};
}

Result<void> encoder::array(std::string_view type, const Value& value, int depth) {
    const auto element = type.substr(1);
    // An index, not a pointer, because octets may move in memory as it grows. The length stays 0
    // until the elements are written.
    const size_t lengthAt = octets.size();
    AppendLittle<uint32_t>(octets, 0);
    pad(alignmentOf(element.front()));  // an empty array has it too; the length leaves it out
    const size_t start = octets.size();

    if (element == "y" && value.If<Bytes>() != nullptr) {
        Append(octets, *value.If<Bytes>());
    } else if (element.front() == '{' && value.If<Dict>() != nullptr) {
        TRY(entries(element, value.Entries(), depth));
    } else if (value.If<List>() != nullptr) {
        for (const auto& item : value.Items()) TRY(encode(element, item, depth + 1));
    } else {
        return wrongKind(type, value);
    }

    // For a{sv} at position 0, the length is at 0 to 3, the padding at 4 to 7, and start is 8. One
    // entry of 12 octets then gives the length 12, not 16.
    if (octets.size() - start > maxArraySize) return errArrayTooLong;
    Bytes length;
    AppendLittle(length, static_cast<uint32_t>(octets.size() - start));
    std::ranges::copy(length, &octets[lengthAt]);
    return {};
}

Result<void> encoder::entries(std::string_view type, const Dict& dict, int depth) {
    TRY(const auto types, entryTypes(type));
    // Sorting makes the octets independent of the order in dict as long as the key texts differ.
    // Equal ones keep their order and are all written. Pointers spare copying the entries.
    std::vector<const Entry*> sorted;
    for (const auto& entry : dict) sorted.push_back(&entry);
    std::ranges::stable_sort(
        sorted, [](const Entry* a, const Entry* b) { return a->Key.Text() < b->Key.Text(); });
    for (const auto* entry : sorted) {
        // encode refuses {, so entries are padded here. Before the first entry this adds nothing,
        // as array has padded already; between entries the padding counts in the array's length.
        pad(alignmentOf('{'));
        TRY(encode(types[0], entry->Key, depth + 1));
        TRY(encode(types[1], entry->Value, depth + 1));
    }
    return {};
}

Result<ByteView> decoder::take(uint64_t count) {
    // Subtracting from the size, instead of adding to position, keeps a huge count from wrapping
    // around. It needs position to be within octets, and a successful take keeps it there.
    if (count > octets.size() - position) return errTooShort;
    const auto taken = octets.subspan(position, static_cast<size_t>(count));
    position += taken.size();
    return taken;
}

Result<void> decoder::align(size_t alignment) {
    TRY(take(paddingAt(position, alignment)));
    return {};
}

template <class Number>
Result<Number> decoder::number() {
    // For these numbers the size is the alignment too, so a uint8_t skips nothing.
    TRY(align(sizeof(Number)));
    TRY(const auto taken, take(sizeof(Number)));
    const auto read = [&]<class Bits>(Bits) {
        return std::bit_cast<Number>(bigEndian ? ReadBig<Bits>(taken) : ReadLittle<Bits>(taken));
    };
    // make_unsigned_t has no meaning for a double, so its bits are read as a uint64_t.
    if constexpr (std::is_floating_point_v<Number>) {
        return read(uint64_t{});
    } else {
        return read(std::make_unsigned_t<Number>{});
    }
}

template <class Number>
Result<Value> decoder::numberValue() {
    TRY(const Number read, number<Number>());
    return Value(read);
}

template <class Length>
Result<std::string> decoder::text(std::string_view kind) {
    TRY(const uint64_t length, number<Length>());
    // length has 64 bits here, so 4294967295 from the wire plus 1 for the final zero doesn't wrap
    // to 0.
    TRY(const auto taken, take(length + 1));
    if (taken.back() != 0) return Errorf("dbus: {} not ended", kind);
    return std::string(AsText(taken.first(taken.size() - 1)));
}

Result<Value> decoder::decode(std::string_view type, int depth) {
    if (depth > maxDepth) return errTooDeep;
    // Counts containers and variants as well as what they hold. An array of y counts once, because
    // array copies it whole.
    if (++values > maxValues) return errTooLong;
    switch (type.front()) {
        case 'y': return numberValue<uint8_t>();
        case 'n': return numberValue<int16_t>();
        case 'q': return numberValue<uint16_t>();
        case 'i': return numberValue<int32_t>();
        // h gives its plain number as a uint32_t. The other direction doesn't exist, as encode
        // refuses h.
        case 'h':
        case 'u': return numberValue<uint32_t>();
        case 'x': return numberValue<int64_t>();
        case 't': return numberValue<uint64_t>();
        case 'd': return numberValue<double>();
        case 'b': return boolean();
        case 'v': return variant(depth);
        case '(': return fields(type, depth);
        case 'a': return array(type.substr(1), depth);
        case 's':
        case 'o': {
            TRY(auto read, text<uint32_t>("string"));
            return type == "s" ? Value(std::move(read)) : Value(ObjectPath{std::move(read)});
        }
        case 'g': {
            TRY(auto read, text<uint8_t>("signature"));
            return Value(Signature{std::move(read)});
        }
        default: return Error("dbus: can't read " + Quote(type));
    }
}

Result<Value> decoder::boolean() {
    TRY(const auto read, number<uint32_t>());
    if (read > 1) return Error("dbus: bad boolean");
    return Value(read == 1);
}

Result<Value> decoder::variant(int depth) {
    TRY(auto type, text<uint8_t>("signature"));
    TRY(checkVariantType(type));
    // decode reads type through a view, so the string may be moved away only afterwards.
    TRY(auto content, decode(type, depth + 1));
    return Value(Variant(Signature{std::move(type)}, std::move(content)));
}

Result<Value> decoder::fields(std::string_view type, int depth) {
    TRY(align(alignmentOf('(')));
    TRY(const auto types, fieldTypes(type));
    List list;
    for (const auto field : types) {
        TRY(auto value, decode(field, depth + 1));
        list.push_back(std::move(value));
    }
    return Value(std::move(list));
}

Result<Value> decoder::array(std::string_view element, int depth) {
    TRY(const size_t length, number<uint32_t>());
    if (length > maxArraySize) return errArrayTooLong;
    // An empty array at the very end may lack its padding.
    if (!align(alignmentOf(element.front())) && length > 0) return errTooShort;
    // With this check passed, end can't lie beyond octets, and the take below can't fail, which is
    // why its result is used unchecked.
    if (length > octets.size() - position) return errTooShort;
    if (element == "y") return Value(Copy(*take(length)));

    const size_t end = position + length;
    auto read = element.front() == '{' ? entries(element, end, depth) : items(element, end, depth);
    // The last item may run past end, though not past octets. With ai and a length of 6, the
    // second number ends 8 octets in, and that is caught here.
    if (read && position != end) return Error("dbus: array length wrong");
    return read;
}

Result<Value> decoder::items(std::string_view type, size_t end, int depth) {
    List list;
    while (position < end) {
        TRY(auto item, decode(type, depth + 1));
        list.push_back(std::move(item));
    }
    return Value(std::move(list));
}

Result<Value> decoder::entries(std::string_view type, size_t end, int depth) {
    TRY(const auto types, entryTypes(type));
    Dict dict;
    // Equal keys stay separate entries, in the order of the octets.
    while (position < end) {
        TRY(align(alignmentOf('{')));
        TRY(auto key, decode(types[0], depth + 1));
        TRY(auto value, decode(types[1], depth + 1));
        dict.push_back({std::move(key), std::move(value)});
    }
    return Value(std::move(dict));
}

}  // namespace tarnwel::dbus
