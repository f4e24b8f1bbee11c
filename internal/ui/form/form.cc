/*
 * Translates between a JSON object and the inputs of a web form. Show turns the object into
 * inputs, each with the text that the page is to show; the posted form carries that text along, so
 * Apply can tell what was changed on the page from what has changed in the object since. ShowTyped
 * draws the form again with the typed texts and their problems. A row of a list is known by its
 * position alone, so lists are first compared with the present rows. DecodeObject and EncodeObject
 * convert the object from and to the file's text.
 */
#include "internal/ui/form/form.h"

#include <algorithm>
#include <map>
#include <optional>

#include "base/join.h"
#include "base/text.h"
#include "base/time_text.h"

namespace tarnwel::form {
namespace {

using cards::Field;
using cards::Kind;

// A member's new value; none removes the member.
using change = std::optional<json::Value>;

constexpr std::string_view topPrefix = "f.";

std::string rowPrefix(const cards::List& list, size_t row) {
    return Format("l.{}.{}.", list.Key, row);
}

std::string removeName(const std::string& prefix) { return prefix + "-remove"; }

std::string inputName(std::string_view prefix, const Field& field) {
    return std::string(prefix) + field.Key;
}

// Each ticked box posts a line of its own. Browsers may end lines with CR LF.
std::string textOf(const http::Form& typed, const std::string& name, const Field& field) {
    auto text = field.Choices ? JoinTexts(typed.All(name), "\n") : typed.Get(name);
    std::erase(text, '\r');
    return text;
}

bool isTouched(const http::Form& typed, const std::string& input, const Field& field) {
    const auto shown = ShownName(input);
    // Without the shown text nothing proves the input unchanged, so it counts as touched. For a
    // box that was and still is unticked, two empty texts are compared.
    return !typed.Has(shown) || textOf(typed, shown, field) != textOf(typed, input, field);
}

bool isTouched(const http::Form& typed, const cards::List& list) {
    for (size_t row = 0;; row++) {
        const auto prefix = rowPrefix(list, row);
        const auto name = [&](const Field& field) { return inputName(prefix, field); };
        // A row is recognised by the shown text of its first field, so the loop ends at the first
        // row without it. The list needs at least one field for this.
        if (!typed.Has(ShownName(name(list.Fields.front())))) return false;
        if (!typed.Get(removeName(prefix)).empty()) return true;
        const auto touched = [&](const Field& field) {
            return isTouched(typed, name(field), field);
        };
        if (std::ranges::any_of(list.Fields, touched)) return true;
    }
}

// A key such as "a.b" leads to the member b of the member a. The result points into the object and
// must not be used after that has changed.
const json::Value& lookup(const json::Value& object, std::string_view key) {
    const json::Value* at = &object;
    for (const auto name : Split(key, '.')) at = &(*at)[name];
    return *at;
}

void store(json::Value& object, std::string_view key, change value) {
    const auto dot = key.find('.');
    if (dot == std::string_view::npos) {
        if (value) {
            object.Set(key, *std::move(value));
        } else {
            object.Remove(key);
        }
        return;
    }
    const auto name = key.substr(0, dot);
    auto inner = object[name];
    // There is nothing to remove, and going on would set the outer member for no reason.
    if (!value && inner.Is() != json::Kind::Object) return;
    store(inner, key.substr(dot + 1), std::move(value));
    object.Set(name, std::move(inner));
}

std::string plainText(const json::Value& value) {
    if (value.IsNull() || value.Is() == json::Kind::Text) return value.Text();
    return json::Encode(value, json::Compact, json::Markup::Plain);
}

std::string linesText(const json::Value& list) {
    std::string text;
    for (const auto& item : list.Items()) text += plainText(item) + '\n';
    if (!text.empty()) text.pop_back();
    return text;
}

json::Value linesValue(std::string_view text) {
    auto list = json::Value::List();
    for (const auto line : Split(text, '\n')) {
        if (!Trim(line).empty()) list.Add(Trim(line));
    }
    return list;
}

// Parses a text that isn't empty.
Result<json::Value> parse(Kind kind, std::string_view text) {
    std::string digits(text);
    // A coordinate may be typed with a decimal comma: "52,5" is read as "52.5".
    if (kind == Kind::Coordinate) std::ranges::replace(digits, ',', '.');
    auto number = json::Value::Number(digits);  // null for ".5", "+5", "007", "NaN"
    switch (kind) {
        case Kind::Int:
            if (number.Whole()) return number;
            return Error(Quote(text) + " isn't a whole number");
        case Kind::Number:
        case Kind::Coordinate:
            if (number.Real()) return number;
            return Error(Quote(text) + " isn't a number");
        case Kind::Duration:
            if (ParseDuration(text)) return json::Value(text);
            return Error(Quote(text) + " isn't a duration such as 30m or 1h30m");
        case Kind::Lines: return linesValue(text);
        default: return json::Value(text);
    }
}

Result<void> set(json::Value& object, const Field& field, std::string_view typed) {
    const auto text = Trim(typed);
    if (field.Kind == Kind::Bool) {
        const bool checked = !typed.empty();
        // A value equal to the default isn't saved: with On true, a ticked box removes the member
        // and an unticked one stores false.
        store(object, field.Key, checked == field.On ? change() : change(checked));
    } else if (!text.empty()) {
        TRY(auto value, parse(field.Kind, text));
        store(object, field.Key, std::move(value));
    } else if (field.Kind != Kind::Secret) {
        // An emptied input removes its member. A secret is left out of this, since its input
        // starts empty even if one is saved.
        store(object, field.Key, std::nullopt);
    }
    return {};
}

// Whether the file has a text where the form writes none, such as "port": "80". It looks right in
// the form, so nobody would change it there.
bool isMistyped(const json::Value& object, const Field& field) {
    constexpr Kind others[] = {Kind::Bool, Kind::Int, Kind::Number, Kind::Coordinate};
    return lookup(object, field.Key).Is() == json::Kind::Text &&
           std::ranges::count(others, field.Kind) > 0;
}

Result<void> setAll(json::Value& object, const std::vector<Field>& fields, std::string_view prefix,
                    const http::Form& typed) {
    object.MakeObject();
    for (const auto& field : fields) {
        const auto name = inputName(prefix, field);
        // A mistyped member is written even if it is untouched: the text "80" becomes the number
        // 80.
        if (!isTouched(typed, name, field) && !isMistyped(object, field)) continue;
        const auto done = set(object, field, textOf(typed, name, field));
        // Earlier fields are already changed at this point. Apply works on its own copy, so its
        // caller sees none of that.
        if (!done) return Wrap(field.Label, done.error());
    }
    return {};
}

// A ticked box alone adds no row, since some are ticked from the start.
bool filledIn(const cards::List& list, const std::string& prefix, const http::Form& typed) {
    return std::ranges::any_of(list.Fields, [&](const Field& field) {
        return field.Kind != Kind::Bool && !Trim(typed.Get(inputName(prefix, field))).empty();
    });
}

Result<void> setRows(json::Value& object, const cards::List& list, const http::Form& typed) {
    // This points into `object`, which therefore must not change before the rows have been copied
    // to `kept`.
    const auto& stored = object[list.Key];
    const size_t newRow = stored.Items().size();
    std::vector<json::Value> kept;
    // With two stored rows, 0 and 1 are those and 2 is the new one. The names follow the stored
    // positions, so leaving out row 0 doesn't shift the inputs of the others.
    for (size_t i = 0; i <= newRow; i++) {
        const auto prefix = rowPrefix(list, i);
        if (!typed.Get(removeName(prefix)).empty()) continue;
        if (i == newRow && !filledIn(list, prefix, typed)) continue;
        const auto done = setAll(kept.emplace_back(stored[i]), list.Fields, prefix, typed);
        if (!done) return Wrap(Format("{} {}", list.Item, i + 1), done.error());
    }
    if (kept.empty()) {
        object.Remove(list.Key);
    } else {
        object.Set(list.Key, json::Value::List(std::move(kept)));
    }
    return {};
}

// The inputs point to the fields, so the form's description must outlive the view.
std::vector<Input> showAll(const std::vector<Field>& fields, std::string_view prefix,
                           const json::Value& object) {
    std::vector<Input> inputs;
    for (const auto& field : fields) {
        const auto& value = lookup(object, field.Key);
        Input input{.Field = &field, .Name = inputName(prefix, field)};
        switch (field.Kind) {
            case Kind::Bool: input.Checked = value.IsNull() ? field.On : value.Truth(); break;
            // The secret itself stays out: the input just says whether there is one. Its shown
            // text is empty, so a secret typed there counts as a change and an input left empty
            // doesn't.
            case Kind::Secret: input.Saved = !value.Text().empty(); break;
            case Kind::Lines: input.Value = linesText(value); break;
            default: input.Value = plainText(value);
        }
        // A ticked box is compared as "1", so it counts as untouched if the page posts that for
        // it.
        input.Shown = input.Checked ? "1" : input.Value;
        inputs.push_back(std::move(input));
    }
    return inputs;
}

Rows showRows(const cards::List& list, const json::Value& stored) {
    Rows rows{.List = &list};
    for (size_t i = 0; i <= stored.Items().size(); i++) {
        const auto prefix = rowPrefix(list, i);
        rows.Items.push_back({.Inputs = showAll(list.Fields, prefix, stored[i]),
                              .RemoveName = removeName(prefix),
                              .New = i == stored.Items().size()});
    }
    return rows;
}

// Whether the page that posted this showed other rows than those of `now`.
bool isOutdated(const Rows& now, const http::Form& typed) {
    const auto differs = [&](const Input& input) {
        const auto shown = ShownName(input.Name);
        return typed.Has(shown) && textOf(typed, shown, *input.Field) != input.Shown;
    };
    // Two stored rows make three with the new one, numbered 0 to 2, so a posted row 3 means that
    // the page had more rows. If it had fewer, its empty new row is compared with a stored one.
    const auto beyond = rowPrefix(*now.List, now.Items.size());
    return typed.Has(ShownName(inputName(beyond, now.List->Fields.front()))) ||
           std::ranges::any_of(
               now.Items, [&](const Row& row) { return std::ranges::any_of(row.Inputs, differs); });
}

void putBack(std::vector<Input>& inputs, const http::Form& typed) {
    for (auto& input : inputs) {
        if (!isTouched(typed, input.Name, *input.Field)) continue;
        const auto text = textOf(typed, input.Name, *input.Field);
        if (input.Field->Kind == Kind::Bool) {
            input.Checked = !text.empty();
        } else if (input.Field->Kind != Kind::Secret) {
            input.Value = text;
            json::Value unused;
            // Tries the text on a value that is thrown away, so problems are found by the same
            // rules as in Apply.
            if (const auto done = set(unused, *input.Field, text); !done) {
                input.Problem = done.error().Text();
            }
        }
    }
}

// If several members have the same name, only the last stays. Readers use that one too.
void sortMembers(json::Value& value) {
    if (value.Is() == json::Kind::List) {
        for (auto& item : value.MakeList()) sortMembers(item);
    } else if (value.Is() == json::Kind::Object) {
        auto& members = value.MakeObject();
        std::map<std::string, json::Value> sorted;
        // The map yields the names in order, so the order in which members were stored doesn't
        // show in the encoded text.
        for (auto& member : members) sorted[member.Name] = std::move(member.Value);
        members.clear();
        for (auto& [name, inner] : sorted) {
            sortMembers(inner);
            members.push_back({name, std::move(inner)});
        }
    }
}

}  // namespace

View Show(const cards::Form& form, const json::Value& object) {
    View view{.Inputs = showAll(form.Fields, topPrefix, object)};
    for (const auto& list : form.Lists) view.Lists.push_back(showRows(list, object[list.Key]));
    return view;
}

View ShowTyped(const cards::Form& form, const json::Value& object, const http::Form& typed) {
    auto view = Show(form, object);
    putBack(view.Inputs, typed);
    for (auto& rows : view.Lists) {
        // The typed rows could land on other items by now, so the stored ones are shown instead.
        if (isOutdated(rows, typed)) continue;
        for (auto& row : rows.Items) {
            putBack(row.Inputs, typed);
            row.Remove = !typed.Get(row.RemoveName).empty();
        }
    }
    return view;
}

Result<json::Value> Apply(const cards::Form& form, json::Value object, const http::Form& typed) {
    TRY(setAll(object, form.Fields, topPrefix, typed));
    for (const auto& list : form.Lists) {
        // The comparison comes before setRows changes the list. An outdated list is left alone if
        // none of its rows were touched; otherwise the positions no longer tell which items were
        // meant, and the whole form fails.
        if (!isOutdated(showRows(list, object[list.Key]), typed)) {
            TRY(setRows(object, list, typed));
        } else if (isTouched(typed, list)) {
            return Wrap(list.Title, ErrOutdated);
        }
    }
    return object;
}

Result<json::Value> DecodeObject(std::string_view content) {
    // Empty text counts as an object without members, so a form can start from a file that doesn't
    // exist yet, which File::ReadRaw gives as empty.
    if (Trim(content).empty()) return json::Value::Object();
    TRY(auto value, json::Parse(content, {.FirstOnly = true}));
    if (value.IsNull()) return json::Value::Object();
    if (value.Is() != json::Kind::Object) return Error("not a JSON object");
    return value;
}

std::string EncodeObject(json::Value object) {
    sortMembers(object);
    return json::Encode(object, json::Indented, json::Markup::Plain);
}

}  // namespace tarnwel::form
