#include "internal/bridge/children.h"

#include <algorithm>
#include <map>
#include <set>

#include "base/join.h"
#include "base/text.h"
#include "internal/bridge/names.h"
#include "platform/files/files.h"
#include "platform/json/record.h"

namespace tarnwel::bridge {

namespace {

constexpr const char* fileName = "bridges.json";

std::string safeName(std::string_view name) { return LowerCase(plainName(name)); }

template <class... T>
Error wrong(FormatPattern<sizeof...(T)> pattern, const T&... values) {
    return Error(Format("{}: ", fileName) + Format(pattern, values...));
}

// What earlier bridges of the file have taken.
struct taken {
    std::set<std::string> folders;  // names that differ only in case have the same
    std::set<int> ports;
    std::map<std::string, std::string> drivers;  // and whose they are
};

Result<void> claimDrivers(const Child& child, const std::vector<std::string>& known,
                          taken& earlier) {
    if (child.Drivers.empty()) return wrong("{}: no drivers", child.Name);
    for (const auto& driver : child.Drivers) {
        if (std::find(known.begin(), known.end(), driver) == known.end()) {
            return wrong("{}: no driver {} (have {})", child.Name, Quote(driver),
                         JoinTexts(known, ", "));
        }
        const auto [entry, isNew] = earlier.drivers.emplace(driver, child.Name);
        if (!isNew) return wrong("{} is on both {} and {}", driver, entry->second, child.Name);
    }
    return {};
}

Result<void> check(Child& child, size_t number, const std::vector<std::string>& known,
                   taken& earlier) {
    child.Name = Trim(child.Name);
    if (child.Name.empty() || child.Name.size() > 64) {
        return wrong("bridge {}: name is empty or over 64 characters", number);
    }
    if (!earlier.folders.insert(safeName(child.Name)).second) {
        return wrong("two bridges named {}", Quote(child.Name));
    }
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

}  // namespace

void Describe(json::Fields& fields, Child& child) {
    fields("name", child.Name);
    fields("port", child.Port, json::OmitEmpty);
    fields("drivers", child.Drivers);
}

void Describe(json::Fields& fields, Children& children) { fields("bridges", children.Bridges); }

Result<Children> ParseChildren(std::string_view text, const std::vector<std::string>& known) {
    auto children = json::Decode<Children>(text, json::Strict);
    if (!children) return Wrap(fileName, children.error());
    taken earlier;
    size_t number = 0;
    for (auto& child : children->Bridges) TRY(check(child, ++number, known, earlier));
    return children;
}

Result<std::optional<Children>> LoadChildren(const std::string& folder,
                                             const std::vector<std::string>& known) {
    const auto text = files::Read(files::Join(folder, fileName));
    if (!text && Is(text.error(), system::ErrNotFound)) return std::optional<Children>();
    if (!text) return text.error();
    TRY(auto children, ParseChildren(AsText(*text), known));
    return std::optional(std::move(children));
}

std::string ChildDir(std::string_view folder, std::string_view name) {
    return files::Join(files::Join(folder, "bridges"), safeName(name));
}

}  // namespace tarnwel::bridge
