#include "internal/drivers/rainbird/schedule.h"

#include <algorithm>
#include <map>

#include "base/join.h"
#include "base/text.h"
#include "base/time_text.h"
#include "platform/files/files.h"
#include "platform/system/error.h"

// Program A is stored in three pages: days, run times and starts. They can only be written one by
// one. The controller may stop answering after any of them, or carry out a write whose reply is
// lost. It must never water with new days and old run times, so every change has this order:
//
//     starts off, days, run times, starts
//
// Each page is read back before the next is written. The undo writes the old pages in the same
// order. It also begins with the starts off, because a failed last write may have set them.
// Wherever a change or an undo stops, the controller has the old program, the new one, or no start.
// The next check repairs that.
namespace tarnwel::rainbird {
namespace {

using namespace std::chrono_literals;
using irrigation::Program;

constexpr uint16_t verifiedModel = 0x0005;
constexpr auto undoTimeout = 45s;
constexpr int maxRainDelay = 14;
constexpr int minZones = 4;  // the smallest module of the verified model

// A page is stored as the whole reply to its read command; offsets count from the reply's start.
using Pages = std::map<uint8_t, Bytes>;
constexpr size_t pageHeadSize = 3;  // A0 00 number

namespace page {
// Layout: days, two octets that we keep, 1, water budget in percent, 0.
constexpr uint8_t daysA = 0x10, daysB = 0x11, daysC = 0x12;
// Four starts in minutes after midnight; FFFF is none.
constexpr uint8_t startsA = 0x60, startsB = 0x61, startsC = 0x62;
// One zone's minutes in the programs A, B and C, then the next zone's. The following pages contain
// the zones from 3 on, two in each.
constexpr uint8_t zones1And2 = 0x80;
}  // namespace page

constexpr size_t daysSize = 9, startsSize = 11, zonesSize = 15;
constexpr size_t dayMaskAt = 3, dayRuleAt = 6, budgetAt = 7, dayFlagsAt = 8;
constexpr size_t firstStartAt = 3, secondStartAt = 5;
constexpr size_t zone1At = 3, zone2At = 9;
constexpr uint8_t noStart = 0xFF;
constexpr uint8_t forbiddenDays = 0b1000'0001;

void putWord(Bytes& page, size_t offset, int value) {
    page[offset] = static_cast<uint8_t>(value >> 8);
    page[offset + 1] = static_cast<uint8_t>(value);
}

bool holdsOnly(const Bytes& page, uint8_t value) {
    return std::all_of(page.begin() + pageHeadSize, page.end(),
                       [&](uint8_t octet) { return octet == value; });
}

Bytes withoutStarts(Bytes starts) {
    std::fill(starts.begin() + pageHeadSize, starts.end(), noStart);
    return starts;
}

Bytes withRunTime(Bytes zones, int minutes) {
    putWord(zones, zone1At, minutes);
    putWord(zones, zone2At, minutes);
    return zones;
}

Pages withProgram(Pages pages, const Program& program) {
    auto& days = pages[page::daysA];
    days[dayMaskAt] = program.Days;
    days[dayRuleAt] = 1;
    days[budgetAt] = 100;
    days[dayFlagsAt] = 0;

    auto& starts = pages[page::startsA];
    starts = withoutStarts(starts);
    putWord(starts, firstStartAt, program.Start);
    if (program.Evening != 0) putWord(starts, secondStartAt, program.Evening);

    pages[page::zones1And2] = withRunTime(pages[page::zones1And2], program.Minutes);
    return pages;
}

Result<void> checkProgram(const Program& program) {
    if (program.Minutes < 1 || program.Minutes > irrigation::MaxMinutes ||
        !irrigation::IsMorningStart(program.Start) || program.Days == 0 ||
        (program.Days & forbiddenDays) != 0) {
        return Errorf(
            "rainbird: program {{Days:{} Minutes:{} Start:{} Evening:{}}} is out of bounds",
            program.Days, program.Minutes, program.Start, program.Evening);
    }
    if (!irrigation::IsEveningStartOrNone(program.Evening)) {
        return Error("rainbird: the evening start must be 19:00 to 21:00, or none");
    }
    return {};
}

// Refuses a schedule with anything more in it: a person made it, for other plans.
Result<void> checkPages(const Pages& pages) {
    const auto isMisshapen = [](const auto& one) {
        return one.first >= page::zones1And2 && one.second.size() != zonesSize;
    };
    if (pages.at(page::daysA).size() != daysSize || pages.at(page::startsA).size() != startsSize ||
        std::ranges::any_of(pages, isMisshapen)) {
        return Error("rainbird: the schedule pages aren't the ESP-TM2 shape this was checked on");
    }
    for (const uint8_t number : {page::startsB, page::startsC}) {
        const auto& starts = pages.at(number);
        if (starts.size() != startsSize) {
            return Errorf("rainbird: start page {:02X} has {} bytes", number, starts.size());
        }
        if (!holdsOnly(starts, noStart)) {
            return Error("rainbird: program B or C has a start; check the controller by hand");
        }
    }
    for (const auto& [number, content] : pages) {
        if (number < page::zones1And2) continue;
        const bool isFirst = number == page::zones1And2;
        if (holdsOnly(isFirst ? withRunTime(content, 0) : content, 0)) continue;
        return Error(
            "rainbird: another zone or program has run times; check the controller by hand");
    }
    return {};
}

std::string targetText(const Program& program) {
    const auto clock = [](int minute) { return Format("{:02}:{:02}", minute / 60, minute % 60); };
    return Format(
        "days {:02X}, start {}, {}, zones 1 and 2 {} min each, budget 100%", program.Days,
        clock(program.Start),
        program.Evening == 0 ? "no evening start" : "evening start " + clock(program.Evening),
        program.Minutes);
}

Result<void> checkModel(const Client& client) {
    TRY(const auto model, client.ReadModel());
    if (model.ID == verifiedModel) return {};
    return Errorf("rainbird: schedule work is only verified on the ESP-TM2 model 0005, not {:04X}",
                  model.ID);
}

Result<Pages> readPages(const Client& client) {
    TRY(checkModel(client));
    TRY(const auto zones, client.ReadZones());
    std::vector<uint8_t> numbers{page::daysA,   page::daysB,   page::daysC,
                                 page::startsA, page::startsB, page::startsC};
    if (zones.empty()) return Error("rainbird: the controller tells no zones");
    for (int zone = 1; zone <= std::max(zones.back(), minZones); zone += 2) {
        numbers.push_back(static_cast<uint8_t>(page::zones1And2 + zone / 2));
    }
    Pages pages;
    for (const uint8_t number : numbers) {
        TRY(auto reply, client.Ask({sip::Page, 0, number}));
        if (reply[1] != 0 || reply[2] != number) {
            return Errorf("rainbird: asked for schedule page {:02X}, got {}", number,
                          SpacedHex(ByteView(reply).first(pageHeadSize)));
        }
        pages[number] = std::move(reply);
    }
    return pages;
}

// An existing backup holds the schedule from before our first change and is never overwritten.
Result<void> saveBackup(const std::string& path, const Pages& pages) {
    if (path.empty()) return Error("rainbird: no backup path");
    if (files::Exists(path)) return {};
    const auto members = JoinTexts(pages, ",", [](const auto& numbered) {
        return Format(R"("{:02x}":"{}")", numbered.first, Hex(numbered.second));
    });
    TRY(files::MakeFolders(std::string(files::ParentOf(path))));
    const auto saved = files::Publish(path, AsBytes('{' + members + "}\n"));
    return saved || Is(saved.error(), system::ErrExists) ? Result<void>() : saved;
}

Result<void> writePage(const Client& client, const Bytes& content) {
    const uint8_t number = content[2];
    auto command = content;
    command[0] = sip::SetPage;
    TRY(client.Command(command));
    TRY(const auto read, client.Ask({sip::Page, 0, number}));
    if (read == content) return {};
    return Errorf("rainbird: schedule page {:02X} reads back different", number);
}

Result<void> turnStartsOff(const Client& client, const Pages& pages) {
    return writePage(client, withoutStarts(pages.at(page::startsA)));
}

// The starts must be off.
Result<void> writeProgram(const Client& client, const Pages& pages) {
    for (const uint8_t number : {page::daysA, page::zones1And2, page::startsA}) {
        TRY(writePage(client, pages.at(number)));
    }
    return {};
}

Result<void> replaceProgram(Link& link, const Context& context, const Pages& old,
                            const Pages& wanted, const std::string& backup) {
    const Client client(link, context);
    const auto off = turnStartsOff(client, old);
    const auto written = off ? writeProgram(client, wanted) : off;
    if (written) return {};

    const Scope undoing(context.Detached(), undoTimeout);
    const Client undo(link, undoing);
    if (!off) {
        const auto back = writePage(undo, old.at(page::startsA));
        if (back) {
            return Wrap("rainbird: turning the starts off failed and the old starts are back",
                        off.error());
        }
        return Error(Format("rainbird: turning the starts off failed ({}) and putting them back "
                            "failed ({}); the old pages are in {}",
                            off.error(), back.error(), backup),
                     irrigation::ErrHalfWritten);
    }
    auto back = turnStartsOff(undo, old);
    if (back) back = writeProgram(undo, old);
    if (back) {
        return Wrap("rainbird: the schedule write failed and the old schedule is back",
                    written.error());
    }
    return Error(Format("rainbird: the schedule write failed ({}) and putting it back failed ({}); "
                        "the old pages are in {}",
                        written.error(), back.error(), backup),
                 irrigation::ErrHalfWritten);
}

// The controller has no time zone, so times are compared as local seconds since 1970. A month or
// day out of range carries over.
std::chrono::seconds dayStart(int year, int month, int day) {
    using namespace std::chrono;
    const sys_days first = (std::chrono::year(year) / January + months(month - 1)) / 1;
    return first.time_since_epoch() + days(day - 1);
}

std::chrono::seconds timeOfDay(int hour, int minute, int second) {
    return hour * 1h + minute * 1min + second * 1s;
}

Result<std::chrono::seconds> readTimeOfDay(const Client& client) {
    TRY(const auto reply, client.Ask({sip::Time}));
    if (reply[1] > 23 || reply[2] > 59 || reply[3] > 59) {
        return Error("rainbird: clock reply " + SpacedHex(reply));
    }
    return timeOfDay(reply[1], reply[2], reply[3]);
}

// A date is one octet for the day, then four bits for the month and twelve for the year.
Result<std::chrono::seconds> readClock(const Client& client) {
    TRY(const auto time, readTimeOfDay(client));
    TRY(const auto date, client.Ask({sip::Date}));
    return dayStart((date[2] & 0x0F) << 8 | date[3], date[2] >> 4, date[1]) + time;
}

Result<void> setClock(const Client& client, const zone::Civil& to) {
    const auto octet = [](int value) { return static_cast<uint8_t>(value); };
    TRY(client.Command(
        {sip::SetDate, octet(to.Day), octet(to.Month << 4 | to.Year >> 8), octet(to.Year)}));
    TRY(client.Command({sip::SetTime, octet(to.Hour), octet(to.Minute), octet(to.Second)}));

    TRY(const auto read, readTimeOfDay(client));
    auto ahead = read - timeOfDay(to.Hour, to.Minute, to.Second);
    if (ahead < -12h) ahead += 24h;  // midnight has passed
    if (ahead < 0s || ahead > 60s) return Error("rainbird: the clock reads back different");
    return {};
}

}  // namespace

Result<void> CheckIdle(const Client& client) {
    TRY(const int zone, client.ReadActiveZone());
    if (zone != 0) return irrigation::ErrZoneBusy;
    return {};
}

Result<void> Schedule::Configure(const Context& context, const Program& program,
                                 const std::string& backup, bool apply, const Logf& logf) {
    const Client client(link, context);
    TRY(checkProgram(program));
    TRY(const auto old, readPages(client));
    TRY(checkPages(old));
    const auto wanted = withProgram(old, program);
    if (wanted == old) {
        logf("irrigation: the schedule already matches");
        return {};
    }
    logf("irrigation: program A target: " + targetText(program));
    if (!apply) return {};

    TRY(CheckIdle(client));
    TRY(saveBackup(backup, old));
    TRY(replaceProgram(link, context, old, wanted, backup));
    TRY(const auto written, readPages(client));
    for (const auto& [number, content] : wanted) {
        if (written.at(number) == content) continue;
        return Errorf("rainbird: schedule page {:02X} differs after the write", number);
    }
    logf("irrigation: program A written and read back");
    return {};
}

Result<void> Schedule::SyncClock(const Context& context, WallTime time, const zone::Zone& zone,
                                 bool apply, const Logf& logf) {
    constexpr auto tolerance = 120s;
    constexpr auto maxShown = std::chrono::floor<std::chrono::seconds>(Duration::max());
    const Client client(link, context);
    TRY(checkModel(client));
    TRY(const auto shown, readClock(client));
    const auto civil = zone.At(time);
    const auto behind = dayStart(civil.Year, civil.Month, civil.Day) +
                        timeOfDay(civil.Hour, civil.Minute, civil.Second) - shown;
    if (std::chrono::abs(behind) < tolerance) return {};

    logf("irrigation: the controller's clock is {} off; setting it to {}",
         DurationText(std::clamp(behind, -maxShown, maxShown)),
         TimeText(std::chrono::floor<std::chrono::seconds>(time), zone.OffsetAt(time)));
    if (!apply) return {};
    TRY(setClock(client, civil));
    logf("irrigation: controller clock set and read back");
    return {};
}

Result<int> Schedule::RainDelay(const Context& context) {
    return Client(link, context).ReadRainDelay();
}

Result<void> Schedule::SetRainDelay(const Context& context, int days) {
    if (days < 0 || days > maxRainDelay) return Error("rainbird: a rain delay is 0 to 14 days");
    const Client client(link, context);
    TRY(checkModel(client));
    TRY(client.Command({sip::SetRainDelay, 0, static_cast<uint8_t>(days)}));
    TRY(const int read, client.ReadRainDelay());
    if (read == days) return {};
    return Errorf("rainbird: rain delay reads back {}, not {}", read, days);
}

}  // namespace tarnwel::rainbird
