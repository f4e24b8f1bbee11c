/*
 * Implements a value that can be asked for anything: a question that doesn't fit its kind gets an
 * empty answer instead of an error. Lookups can therefore be chained through missing keys. The
 * table of kinds links the index of the held alternative to a name and a type code, from which
 * MakeVariant picks a signature.
 */
#include "platform/dbus/value.h"

#include <algorithm>
#include <utility>

namespace tarnwel::dbus {
namespace {

// In the order of Value's kinds.
constexpr struct {
    std::string_view name;
    std::string_view signature;
} kinds[] = {
    {"nothing", ""}, {"byte", "y"},           {"boolean", "b"},   {"int16", "n"},  {"uint16", "q"},
    {"int32", "i"},  {"uint32", "u"},         {"int64", "x"},     {"uint64", "t"}, {"double", "d"},
    {"string", "s"}, {"object path", "o"},    {"signature", "g"}, {"bytes", "ay"}, {"variant", "v"},
    {"list", "as"},  {"dictionary", "a{sv}"},
};

// The shared empty object is static, so callers may keep the reference even when there was no
// value.
template <class T>
const T& orEmpty(const T* value) {
    static const T empty;
    return value != nullptr ? *value : empty;
}

}  // namespace

// Copies of a variant share the content, which is const and so can't change under another copy.
Variant::Variant(Signature sig, Value content)
    : Sig(std::move(sig)), Content(std::make_shared<const Value>(std::move(content))) {}

// Defined here because Entry, which Dict holds, is still incomplete inside the class.
Value::Value() = default;
Value::Value(const char* text) : held(std::string(text)) {}
Value::Value(std::string text) : held(std::move(text)) {}
Value::Value(ObjectPath path) : held(std::move(path)) {}
Value::Value(Signature types) : held(std::move(types)) {}
Value::Value(Bytes octets) : held(std::move(octets)) {}
Value::Value(Variant variant) : held(std::move(variant)) {}
Value::Value(List items) : held(std::move(items)) {}
Value::Value(Dict entries) : held(std::move(entries)) {}
Value::Value(const Value&) = default;
Value::Value(Value&&) noexcept = default;
Value& Value::operator=(const Value&) = default;
Value& Value::operator=(Value&&) noexcept = default;
Value::~Value() = default;

const std::string& Value::Text() const {
    if (const auto* path = If<ObjectPath>()) return path->Text;
    if (const auto* types = If<Signature>()) return types->Text;
    return orEmpty(If<std::string>());
}

const List& Value::Items() const { return orEmpty(If<List>()); }
const Dict& Value::Entries() const { return orEmpty(If<Dict>()); }

const Value& Value::operator[](std::string_view key) const {
    // Goes through all entries, so the last of several equal keys is found.
    const Value* found = nullptr;
    for (const auto& entry : Entries()) {
        if (entry.Key.Text() == key) found = &entry.Value;
    }
    // A missing key gives an empty Value, on which a further lookup gives an empty one again. Only
    // one layer of variant is removed.
    const auto* variant = orEmpty(found).If<Variant>();
    return variant != nullptr ? *variant->Content : orEmpty(found);
}

std::string_view Value::KindName() const { return kinds[held.index()].name; }

Variant MakeVariant(Value content) {
    // Finds a match for every kind, since the name comes from the same table: a uint64 gives "t".
    // The names must stay distinct.
    const auto* kind = std::ranges::find_if(
        kinds, [&](const auto& each) { return each.name == content.KindName(); });
    return {Signature{std::string(kind->signature)}, std::move(content)};
}

}  // namespace tarnwel::dbus
