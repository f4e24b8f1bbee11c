#include "base/options.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "base/text.h"
#include "base/time_text.h"

namespace tarnwel {

namespace {

bool parseValue(std::string_view text, std::string& into) {
    into = text;
    return true;
}

template <class T>
bool take(const std::optional<T>& read, T& into) {
    if (read) into = *read;
    return read.has_value();
}

template <class Number>
bool parseValue(std::string_view text, Number& into) {
    return take(ParseNumber<Number>(text), into);
}
bool parseValue(std::string_view text, Duration& into) { return take(ParseDuration(text), into); }

bool parseValue(std::string_view text, bool& into) {
    const auto is = [&](std::string_view word) { return SameIgnoringCase(text, word); };
    into = is("true") || is("t") || is("1");
    return into || is("false") || is("f") || is("0");
}

const char* kindOf(const std::string&) { return "text"; }
const char* kindOf(int) { return "number"; }
const char* kindOf(unsigned) { return "number"; }
const char* kindOf(Duration) { return "time"; }
const char* kindOf(bool) { return ""; }

// How the usage shows a default. An empty one isn't shown.
std::string shown(const std::string& value) { return value.empty() ? "" : Quote(value); }
std::string shown(int value) { return value == 0 ? "" : Format("{}", value); }
std::string shown(unsigned value) { return value == 0 ? "" : Format("{}", value); }
std::string shown(Duration value) { return value == Duration::zero() ? "" : DurationText(value); }
std::string shown(bool value) { return value ? "true" : ""; }

std::string describe(const Option& option) {
    return std::visit(
        [&](const auto* value) {
            const std::string kind = kindOf(*value);
            const std::string preset = shown(*value);
            return Format("  -{}{}{}\n        {}{}\n", option.Name, kind.empty() ? "" : " ", kind,
                          option.Help, preset.empty() ? "" : " (default " + preset + ")");
        },
        option.Value);
}

std::string usageOf(const std::string& command, const std::vector<Option>& table) {
    std::string text = "Options of " + command + ":\n";
    for (const auto& option : table) text += describe(option);
    return text;
}

}  // namespace

Options::Options(const std::string& command, std::vector<Option> table)
    : table(std::move(table)), usage(usageOf(command, this->table)) {}

Result<void> Options::Parse(const std::vector<std::string>& arguments, const Print& print) {
    auto parsed = parse(arguments);
    if (!parsed && Is(parsed.error(), ErrHelp)) print(usage);
    return parsed;
}

Result<void> Options::parse(const std::vector<std::string>& arguments) {
    given.clear();
    rest.clear();
    size_t next = 0;
    while (next < arguments.size()) {
        std::string_view word = arguments[next];
        if (word.size() < 2 || word[0] != '-') break;
        next++;
        if (word == "--") break;
        word.remove_prefix(word[1] == '-' ? 2 : 1);

        const size_t equals = word.find('=');
        const auto name = word.substr(0, equals);
        const auto option = std::find_if(table.begin(), table.end(),
                                         [&](const auto& known) { return known.Name == name; });
        if (option == table.end()) {
            if (name == "h" || name == "help") return ErrHelp;
            return Error("unknown option " + arguments[next - 1]);
        }
        std::string_view value = "true";
        if (equals != word.npos) {
            value = word.substr(equals + 1);
        } else if (!std::holds_alternative<bool*>(option->Value)) {
            if (next == arguments.size()) return Errorf("-{} needs a value", name);
            value = arguments[next++];
        }
        if (!std::visit([&](auto* into) { return parseValue(value, *into); }, option->Value)) {
            return Errorf("-{} can't be {}", name, Quote(value));
        }
        given.insert(option->Name);
    }
    rest.assign(arguments.begin() + static_cast<std::ptrdiff_t>(next), arguments.end());
    return {};
}

}  // namespace tarnwel
