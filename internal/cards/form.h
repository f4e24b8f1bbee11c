#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

// Forms over JSON objects, and the files that the page may edit with them.
namespace tarnwel::cards {

// How a field is typed and stored. An empty field removes its member, unless it is a secret.
enum class Kind : uint8_t {
    Text,
    Bool,        // stored only if it differs from Field::On
    Secret,      // a string that is never shown; an empty field keeps it
    Int,         // a whole number
    Number,      // any number, with its digits as typed
    Coordinate,  // a Number that may also be typed with a comma for its point
    Duration,    // a string such as "1h30m"
    Lines,       // a list of strings, one per line
};

struct Option {
    std::string Value;
    std::string Label;
    bool Checked = false;  // only for Input::Checks
};

struct Field {
    std::string Key;  // "a.b" is the member b of the object a
    std::string Label;
    std::string Help;
    cards::Kind Kind = cards::Kind::Text;
    bool On = false;  // Kind::Bool: the value of a missing member
    // Kind::Lines: the strings to choose from, as boxes to tick. The list may have others, too.
    std::function<std::vector<Option>()> Choices = {};
};

// A member that holds a list of objects, edited as rows.
struct List {
    std::string Key;
    std::string Title;
    std::string Item;  // the word for one row: "bridge"
    std::string Help;
    std::vector<Field> Fields;
};

// Members without a field stay unchanged.
struct Form {
    std::vector<Field> Fields;
    std::vector<List> Lists;
};

// A JSON file of the bridge folder.
struct ConfigFile {
    std::string Name;  // "doorwatch.json"
    std::string Title;
    std::string About;
    std::string Warning;               // shown above the editor, if any
    std::vector<std::string> Secrets;  // members, at any depth, whose strings are never shown
    // Checks new content before it is saved. The page shows a failure. May be missing.
    std::function<Result<void>(std::string_view content)> Check;
    std::optional<cards::Form> Form;
    bool OnlyIfPresent = false;  // not offered while the file is missing
};

}  // namespace tarnwel::cards
