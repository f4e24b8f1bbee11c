#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "base/text.h"
#include "internal/cards/form.h"
#include "platform/http/form.h"
#include "platform/json/value.h"

// Converts between a JSON object and the inputs of a form. An input is named "f.KEY", or
// "l.LIST.ROW.KEY" in a list. Numbers keep their digits. A secret can be written into the object,
// but is never shown.
namespace tarnwel::form {

struct Input {
    const cards::Field* Field = nullptr;
    std::string Name;
    std::string Value;
    std::string Shown;  // what it posts if nobody changes it
    bool Checked = false;
    bool Saved = false;   // a secret has a value
    std::string Problem;  // why what was typed is refused
};

struct Row {
    std::vector<Input> Inputs;
    std::string RemoveName;  // the name of its box "remove"
    bool Remove = false;
    bool New = false;  // the empty one at the end
};

struct Rows {
    const cards::List* List = nullptr;
    std::vector<Row> Items;
};

// It points into the form that it was made from.
struct View {
    std::vector<Input> Inputs;
    std::vector<Rows> Lists;
};

// A page also posts what each input showed at first, under this name. So only what the person has
// changed is applied, and changes that others have made since then stay.
inline constexpr std::string_view ShownPrefix = "was:";
inline std::string ShownName(std::string_view input) { return Format("{}{}", ShownPrefix, input); }

inline constexpr ErrorKind ErrOutdated{
    "this has changed since the page was opened; here it is as it is now"};

View Show(const cards::Form& form, const json::Value& object);
// The form after a refusal: the rows of the stored object, with what was typed. The next post finds
// its rows by number, so no row may be added or removed before it is saved.
View ShowTyped(const cards::Form& form, const json::Value& object, const http::Form& typed);

// Returns the object with what was typed, or the problem of the first invalid field. Rows are
// matched by number, so it fails if the person changed a list that has other rows by now.
Result<json::Value> Apply(const cards::Form& form, json::Value object, const http::Form& typed);

// Parses a file's content. Blank text and null give an empty object.
Result<json::Value> DecodeObject(std::string_view content);
// Indented, with the members of every object sorted by name.
std::string EncodeObject(json::Value object);

}  // namespace tarnwel::form
