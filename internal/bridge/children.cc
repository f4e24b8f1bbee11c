/*
 * Reads "bridges.json" and settles where each child bridge keeps its files. ParseChildren decodes
 * the text, then runs check over the bridges in file order with one shared record of names, ports
 * and drivers, so a second claim to any of them is an error. LoadChildren then replaces the bare
 * folder name left by check with a full path from folderOf. The first error ends the work, and no
 * bridges are returned.
 */
#include "internal/bridge/children.h"

#include <algorithm>
#include <map>
#include <set>

#include "base/join.h"
#include "base/text.h"
#include "base/utf8.h"
#include "internal/bridge/bridge.h"
#include "platform/crypto/hash.h"
#include "platform/files/files.h"
#include "platform/jsonfile/jsonfile.h"

namespace tarnwel::bridge {

namespace {

constexpr const char* fileName = "bridges.json";

template <class... T>
Error wrong(FormatPattern<sizeof...(T)> pattern, const T&... values) {
    return Error(Format("{}: ", fileName) + Format(pattern, values...));
}

// Taken by the bridges that stand before this one in the file.
struct taken {
    std::set<std::string> names;  // in small letters
    std::set<int> ports;
    std::map<std::string, std::string> drivers;  // with the bridge that has each
};

Result<void> claimDrivers(const Child& child, const std::vector<std::string>& known,
                          taken& earlier) {
    if (child.Drivers.empty()) return wrong("{}: no drivers", child.Name);
    for (const auto& driver : child.Drivers) {
        if (std::find(known.begin(), known.end(), driver) == known.end()) {
            return wrong("{}: no driver {} (have {})", child.Name, Quote(driver),
                         JoinTexts(known, ", "));
        }
        // emplace leaves an earlier entry alone, so entry->second is the bridge that came first. A
        // driver listed twice in one bridge fails here too, as "lamp is on both A and A".
        const auto [entry, isNew] = earlier.drivers.emplace(driver, child.Name);
        if (!isNew) return wrong("{} is on both {} and {}", driver, entry->second, child.Name);
    }
    return {};
}

Result<void> check(Child& child, size_t number, const std::vector<std::string>& known,
                   taken& earlier) {
    // The folder is made from this text and not from the result of TrimUtf8. Using the other one
    // could move an existing bridge to a new folder.
    const std::string typed(Trim(child.Name));
    child.Name = TrimUtf8(typed);
    child.Folder = LowerCase(plainName(typed));
    if (child.Name.empty() || CountCharacters(child.Name) > 64) {
        return wrong("bridge {}: name is empty or over 64 characters", number);
    }
    if (!earlier.names.insert(LowerCaseUtf8(child.Name)).second) {
        return wrong("two bridges named {}", Quote(child.Name));
    }
    // Port 0 never enters the set, so several bridges may ask for any free port.
    if (child.Port != 0) {
        if (child.Port < 1024 || child.Port > 65535) {
            return wrong("{}: port {} isn't 1024 to 65535 (or 0 for any)", child.Name, child.Port);
        }
        if (!earlier.ports.insert(child.Port).second) {
            return wrong("two bridges on port {}", child.Port);
        }
    }
    return claimDrivers(child, known, earlier);
}

// Several names may give the same plain name. The first of them gets the folder of that name; the
// folders of the others end in a digest.
std::string folderOf(const Child& child, const std::string& folder,
                     const std::set<std::string>& taken) {
    const auto plain = files::Join(files::Join(folder, "bridges"), child.Folder);
    // The digest is of the name in small letters, so "Attic" and "ATTIC" lead to the same folder.
    // Four bytes of it add eight hex digits.
    const auto digest = crypto::Sha256(AsBytes(LowerCaseUtf8(child.Name)));
    auto own = Format("{}-{}", plain, Hex(ByteView(digest).first(4)));
    // "A B" and "A-B" both give "a-b". A bridge that already has a digest folder stays there, even
    // if the plain one is free by now.
    if (files::Exists(own) || taken.contains(plain)) return own;
    const auto owner = OwnerOf(plain);
    return owner.empty() || SameIgnoringCaseUtf8(owner, child.Name) ? plain : own;
}

}  // namespace

void Describe(json::Fields& fields, Child& child) {
    fields("name", child.Name);
    fields("port", child.Port, json::OmitEmpty);
    fields("drivers", child.Drivers);
}

void Describe(json::Fields& fields, Children& children) { fields("bridges", children.Bridges); }

Result<Children> ParseChildren(std::string_view text, const std::vector<std::string>& known) {
    Children children;
    const auto read = jsonfile::DecodeInto(text, children, json::Strict);
    if (!read) return Wrap(fileName, read.error());
    taken earlier;
    size_t number = 0;
    for (auto& child : children.Bridges) TRY(check(child, ++number, known, earlier));
    return children;
}

Result<std::optional<Children>> LoadChildren(const std::string& folder,
                                             const std::vector<std::string>& known) {
    const auto text = files::Read(files::Join(folder, fileName));
    if (!text && Is(text.error(), system::ErrNotFound)) return std::optional<Children>();
    if (!text) return text.error();
    TRY(auto children, ParseChildren(AsText(*text), known));
    std::set<std::string> taken;
    for (auto& child : children.Bridges) {
        // `taken` must grow within the loop: two new bridges have no owner on disk yet, and both
        // would get the same plain folder.
        child.Folder = folderOf(child, folder, taken);
        taken.insert(child.Folder);
    }
    return std::optional(std::move(children));
}

}  // namespace tarnwel::bridge
