/*
 * Turns zone names into clock-change histories and converts between moments and what a calendar
 * and clock show. A name passes through spelled, readNamed and readFile to history::Parse; the
 * system's own setting may also end as a bare rule. The result sits in one constant, shared rules
 * object, so copies of a Zone share it and no method changes it. At and When both rest on looking
 * up the offset for a moment in UTC; Midnight chains the two.
 */
#include "platform/zone/zone.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <utility>

#include "base/text.h"
#include "platform/files/files.h"
#include "platform/zone/rules.h"

namespace tarnwel::zone {

struct Zone::rules {
    std::string name;
    history clocks;
};

// An empty history answers as UTC; Local relies on this too when the system's setting can't be
// read.
Zone::Zone() : Zone(std::make_shared<rules>(rules{"UTC", {}})) {}

Zone::Zone(std::shared_ptr<const rules> rules) : own(std::move(rules)) {}

namespace {

constexpr std::string_view database = "/usr/share/zoneinfo";

// A failed read and a file that doesn't parse both give nullopt, so callers can't tell them apart.
std::optional<history> readFile(const std::string& path) {
    const auto file = files::Read(path, size_t{1} << 20);
    return file ? history::Parse(*file) : std::nullopt;
}

// The database's own spelling of a name in any letter case; the name itself if it has no such file.
std::string spelled(std::string_view name) {
    std::string path;
    // Descends one folder per part: for "europe/berlin" it finds "Europe" in the database's root,
    // then "Berlin" in that folder.
    for (const auto part : Split(name, '/')) {
        const auto entries = files::List(files::Join(database, path));
        // Handing back the caller's spelling lets readNamed still look it up as a former name.
        if (!entries) return std::string(name);
        const auto found = std::ranges::find_if(
            *entries, [&](const auto& entry) { return SameIgnoringCase(entry.Name, part); });
        if (found == entries->end()) return std::string(name);
        path += (path.empty() ? "" : "/") + found->Name;
    }
    return path;
}

std::optional<history> readNamed(std::string_view name) {
    // The search for two dots covers the whole text, so a name with ".." inside a part is refused
    // as well.
    const bool leadsOut = name.empty() || name.starts_with('/') || name.find("..") != name.npos ||
                          name.find('\\') != name.npos || name.find('\0') != name.npos;
    if (leadsOut) return std::nullopt;
    if (auto found = readFile(files::Join(database, name))) return found;
    // Debian 13 has no files for former names.
    const auto all = files::Read(files::Join(database, "tzdata.zi"));
    // This is a view into the bytes of tzdata.zi, so they must stay alive until the file is read.
    // Only one link is followed.
    const auto present = all ? presentName(AsText(*all), name) : "";
    return present.empty() ? std::nullopt : readFile(files::Join(database, present));
}

// Uses the environment or the system's setting, as every program does.
std::optional<history> readLocal() {
    const char* chosen = std::getenv("TZ");
    if (chosen == nullptr) return readFile("/etc/localtime");
    std::string_view text = chosen;
    if (text.starts_with(':')) text.remove_prefix(1);
    if (text.starts_with('/')) return readFile(std::string(text));
    // A text like "EST5EDT" can be both a database name and a rule; the database is asked first.
    if (auto named = readNamed(text)) return named;
    auto forever = rule::Parse(text);
    if (!forever) return std::nullopt;
    history clocks;
    // With no recorded changes, the rule alone answers for all times.
    clocks.afterwards = std::move(forever);
    return clocks;
}

// "Europe/Berlin", or "Local" if the system doesn't say.
std::string localName() {
    std::string name;
    if (const char* chosen = std::getenv("TZ")) {
        name = *chosen == ':' ? chosen + 1 : chosen;
    } else {
        std::error_code failure;
        // If this isn't a symbolic link, the call sets the error code and the name stays empty,
        // which readNamed refuses, so the result is "Local".
        name = std::filesystem::read_symlink("/etc/localtime", failure).string();
    }
    constexpr std::string_view before = "zoneinfo/";
    if (const auto at = name.rfind(before); at != name.npos) name.erase(0, at + before.size());
    // Reads the zone just to see that the name exists. A rule such as "EST5EDT,M3.2.0,M11.1.0"
    // fails here and becomes "Local".
    return readNamed(name) ? name : "Local";
}

}  // namespace

std::string_view presentName(std::string_view tzdata, std::string_view former) {
    for (const auto line : Split(tzdata, '\n')) {
        if (!line.starts_with("L ")) continue;
        const auto names = Split(line.substr(2), ' ');
        // The present name comes first: "L Europe/Kyiv Europe/Kiev". The returned view points into
        // tzdata.
        if (names.size() == 2 && SameIgnoringCase(names[1], former)) return names[0];
    }
    return "";
}

std::vector<std::string> Names() {
    const auto table = files::Read(files::Join(database, "zone.tab"));
    if (!table) return {};
    std::vector<std::string> names{"UTC"};
    for (const auto line : Split(AsText(*table), '\n')) {
        const auto columns = Split(line, '\t');  // country, place, name, remarks
        if (!line.starts_with('#') && columns.size() > 2) names.emplace_back(columns[2]);
    }
    std::ranges::sort(names);
    return names;
}

Result<Zone> Zone::Load(std::string_view name) {
    const auto known = spelled(name);
    auto clocks = readNamed(known);
    if (!clocks && name == "UTC") return Zone();  // needs no database
    if (!clocks) return Error("unknown time zone " + std::string(name), ErrUnknown);
    // A former name keeps its own spelling: "US/Pacific" may carry the clocks of
    // America/Los_Angeles but still reports "US/Pacific".
    return Zone(std::make_shared<rules>(rules{known, *std::move(clocks)}));
}

Zone Zone::Local() {
    return Zone(std::make_shared<rules>(rules{localName(), readLocal().value_or(history())}));
}

const std::string& Zone::Name() const { return own->name; }

std::chrono::seconds Zone::OffsetAt(WallTime time) const {
    return std::chrono::seconds(own->clocks.at(UnixSeconds(time)).offset);
}

std::string Zone::AbbreviationAt(WallTime time) const {
    return own->clocks.at(UnixSeconds(time)).abbreviation;
}

Civil Zone::At(WallTime time) const {
    const int64_t seconds = UnixSeconds(time);
    // Adds the offset and then reads the sum as if it were UTC.
    const auto shown =
        std::chrono::sys_seconds(std::chrono::seconds(seconds + own->clocks.at(seconds).offset));
    // Rounds down, not towards zero, so one second before 1970 is 23:59:59 of the day before.
    const auto day = std::chrono::floor<std::chrono::days>(shown);
    const std::chrono::year_month_day date(day);
    const int ofDay = static_cast<int>((shown - day).count());
    constexpr int64_t second = 1'000'000'000;
    // Keeps the fraction from 0 to 999,999,999 before 1970 too: -1 becomes 999,999,999.
    const int64_t part = (time.time_since_epoch().count() % second + second) % second;
    return {static_cast<int>(date.year()),
            static_cast<int>(static_cast<unsigned>(date.month())),
            static_cast<int>(static_cast<unsigned>(date.day())),
            ofDay / 3600,
            ofDay / 60 % 60,
            ofDay % 60,
            static_cast<int>(part)};
}

WallTime Zone::When(const Civil& civil) const {
    // Reads the civil time as if it were UTC. The 64-bit factors keep large hours and minutes from
    // overflowing.
    const int64_t shown = daysFromCivil(civil.Year, civil.Month, civil.Day) * 86400 +
                          int64_t{civil.Hour} * 3600 + int64_t{civil.Minute} * 60 + civil.Second;
    // At most one change lies between these two: no zone is a whole day away from UTC.
    const int32_t before = own->clocks.at(shown - 86400).offset;
    const int32_t after = own->clocks.at(shown + 86400).offset;
    // Tells whether the moment that this offset leads to really has this offset.
    const auto shows = [&](int32_t offset) {
        return own->clocks.at(shown - offset).offset == offset;
    };
    // In Los Angeles, 1:30 on 2026-11-01 fits both offsets, so the earlier -7 h wins. 2:00 fits
    // only -8 h, so the later one is taken. 2:30 on 2026-03-08 fits neither; -8 h gives 10:30 UTC,
    // shown as 3:30.
    const int32_t offset = shows(before) || !shows(after) ? before : after;
    return FromUnix(shown - offset, civil.Nanosecond);
}

WallTime Zone::Midnight(WallTime time) const {
    const Civil shown = At(time);
    return When({shown.Year, shown.Month, shown.Day});
}

int Civil::Weekday() const {
    // Day 0, 1970-01-01, was a Thursday, hence 4. The second remainder handles earlier days: day
    // -5 gives -1, then 6, a Saturday.
    return static_cast<int>(((daysFromCivil(Year, Month, Day) + 4) % 7 + 7) % 7);
}

}  // namespace tarnwel::zone
