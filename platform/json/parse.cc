#include <algorithm>
#include <nlohmann/json.hpp>

#include "base/text.h"
#include "platform/json/value.h"

namespace tarnwel::json {

namespace {

constexpr size_t maxDepth = 100;

// Builds a value from the parser's events. An event that returns false ends the parsing.
class builder final : public nlohmann::json_sax<nlohmann::json> {
public:
    explicit builder(size_t maxValues) : left(maxValues) {}

    bool null() override { return add(Value()) != nullptr; }
    bool boolean(bool value) override { return add(value) != nullptr; }
    bool number_integer(int64_t value) override {
        // The parser calls this only for numbers with a minus sign.
        return add(value == 0 ? Value::Number("-0") : Value(value)) != nullptr;
    }
    bool number_unsigned(uint64_t value) override { return add(value) != nullptr; }
    bool number_float(double, const std::string& digits) override {
        return add(Value::Number(digits)) != nullptr;
    }
    bool string(std::string& text) override { return add(std::move(text)) != nullptr; }
    bool binary(nlohmann::json::binary_t&) override { return false; }  // none in texts

    bool start_object(size_t) override { return open(Value::Object()); }
    bool key(std::string& text) override {
        name = std::move(text);
        return true;
    }
    bool end_object() override { return close(); }
    bool start_array(size_t) override { return open(Value::List()); }
    bool end_array() override { return close(); }

    bool parse_error(size_t octets, const std::string&,
                     const nlohmann::json::exception& error) override {
        At = octets == 0 ? 0 : octets - 1;
        Reason = reasonOf(error);
        return false;
    }

    Value Top;
    size_t At = std::string::npos;  // where this builder stopped the parser
    std::string Reason;

private:
    Value* add(Value value) {
        if (left == 0) {
            Reason = "too many values";
            return nullptr;
        }
        left--;
        if (parents.empty()) return &(Top = std::move(value));
        auto& parent = *parents.back();
        if (parent.Is() == Kind::List) return &parent.Add(std::move(value));
        return &parent.MakeObject().emplace_back(Member{std::move(name), std::move(value)}).Value;
    }

    bool open(Value value) {
        if (parents.size() == maxDepth) {
            Reason = "nested too deeply";
            return false;
        }
        auto* added = add(std::move(value));
        if (added != nullptr) parents.push_back(added);
        return added != nullptr;
    }

    bool close() {
        parents.pop_back();
        return true;
    }

    // The parser's texts quote the input after "last read: ". The reason alone stands between " - "
    // and that.
    static std::string reasonOf(const nlohmann::json::exception& error) {
        if (error.id == 406) return "number out of range";
        std::string_view text = error.what();
        if (const auto start = text.find(" - "); start != text.npos) text.remove_prefix(start + 3);
        return std::string(text.substr(0, text.find("; last read: ")));
    }

    size_t left;
    std::vector<Value*> parents;  // each is the last part of the one before, so none moves
    std::string name;
};

// Passes on only the events of members that the shape has.
class sieve final : public nlohmann::json_sax<nlohmann::json> {
public:
    sieve(builder& to, const Value& shape) : to(to), next(&shape) {}

    bool null() override { return !wanted() || to.null(); }
    bool boolean(bool value) override { return !wanted() || to.boolean(value); }
    bool number_integer(int64_t value) override { return !wanted() || to.number_integer(value); }
    bool number_unsigned(uint64_t value) override { return !wanted() || to.number_unsigned(value); }
    bool number_float(double value, const std::string& digits) override {
        return !wanted() || to.number_float(value, digits);
    }
    bool string(std::string& text) override { return !wanted() || to.string(text); }
    bool binary(nlohmann::json::binary_t&) override { return false; }

    bool start_object(size_t size) override { return !open() || to.start_object(size); }
    bool key(std::string& text) override {
        if (skipped > 0) return true;
        next = shapes.back()->Find(text);
        return next == nullptr || to.key(text);
    }
    bool end_object() override { return !close() || to.end_object(); }
    bool start_array(size_t size) override {
        if (!open()) return true;
        next = itemShape();
        return to.start_array(size);
    }
    bool end_array() override { return !close() || to.end_array(); }

    bool parse_error(size_t octets, const std::string& token,
                     const nlohmann::json::exception& error) override {
        return to.parse_error(octets, token, error);
    }

private:
    bool wanted() const { return skipped == 0 && next != nullptr; }

    const Value* itemShape() const {
        return shapes.empty() || shapes.back()->Items().empty() ? nullptr
                                                                : shapes.back()->Items().data();
    }

    // Both return whether that object or list is wanted.
    bool open() {
        if (!wanted()) {
            skipped++;
            return false;
        }
        shapes.push_back(next);
        return true;
    }
    bool close() {
        if (skipped > 0) {
            skipped--;
            return false;
        }
        shapes.pop_back();
        next = itemShape();
        return true;
    }

    builder& to;
    const Value* next;                 // the shape of the coming value; null when it is unwanted
    std::vector<const Value*> shapes;  // shapes of the open objects and lists
    size_t skipped = 0;                // nesting depth inside an unwanted value
};

enum class half { None, High, Low };

// Which half of a surrogate pair is escaped at `at`.
half halfAt(std::string_view text, size_t at) {
    if (at + 6 > text.size() || text[at] != '\\' || text[at + 1] != 'u') return half::None;
    if (text[at + 2] != 'd' && text[at + 2] != 'D') return half::None;
    const auto octets = ParseHex(text.substr(at + 2, 4));
    if (!octets) return half::None;
    const int kind = octets->front() & 0xFC;
    return kind == 0xD8 ? half::High : kind == 0xDC ? half::Low : half::None;
}

// Finds the next escaped half of a surrogate pair without its other half. A text that was cut
// inside an emoji ends with one.
size_t findLoneHalf(std::string_view text, size_t at = 0) {
    while ((at = text.find('\\', at)) != text.npos) {
        const half first = halfAt(text, at);
        if (first == half::None) {
            at += 2;
        } else if (first == half::High && halfAt(text, at + 6) == half::Low) {
            at += 12;
        } else {
            break;
        }
    }
    return at;
}

Error syntaxError(std::string_view text, size_t at, const std::string& reason) {
    if (at == std::string::npos) return {"json: " + reason, ErrSyntax};
    const auto before = text.substr(0, at);
    const auto line = std::count(before.begin(), before.end(), '\n') + 1;
    const auto column = before.size() - (before.rfind('\n') + 1) + 1;  // npos + 1 is 0
    return {Format("json: line {}, column {}: {}", line, column, reason), ErrSyntax};
}

// `events` pass the parser's events to `builder`.
Result<Value> parse(std::string_view text, const Rules& rules,
                    nlohmann::json_sax<nlohmann::json>& events, builder& builder) {
    if (text.empty()) return syntaxError(text, 0, "unexpected end of input");
    std::string mended;  // a copy, made only if the text needs a correction
    if (!IsUtf8(text)) text = mended = ToUtf8(text);
    for (auto at = findLoneHalf(text); at != text.npos; at = findLoneHalf(text, at)) {
        if (mended.empty()) mended = text;
        text = mended.replace(at + 2, 4, "fffd");
    }
    const bool parsed = nlohmann::json::sax_parse(
        text.begin(), text.end(), &events, nlohmann::json::input_format_t::json, !rules.FirstOnly);
    if (!parsed) return syntaxError(text, builder.At, builder.Reason);
    // The parser treats a zero octet as the end.
    if (const auto zero = text.find('\0'); zero != text.npos && !rules.FirstOnly) {
        return syntaxError(text, zero, "invalid literal");
    }
    return std::move(builder.Top);
}

}  // namespace

Result<Value> Parse(std::string_view text, const Rules& rules) {
    builder builder(rules.MaxValues);
    return parse(text, rules, builder, builder);
}

Result<Value> ParseSparse(std::string_view text, const Value& shape, const Rules& rules) {
    builder builder(rules.MaxValues);
    sieve sieve(builder, shape);
    return parse(text, rules, sieve, builder);
}

}  // namespace tarnwel::json
