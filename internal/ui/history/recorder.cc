/*
 * Carries the data of the graphs over a restart and feeds the dashboard's history while the
 * program runs. Recorder::Run() samples at short intervals and saves at longer ones: both
 * histories go into a GraphsFile, which is encoded within the limits, compressed and written. The
 * constructor goes the opposite way and restores them. Too many points of the home are cut from
 * the oldest on, by thin() in parsed data and by thinned() in text. Loading and saving take their
 * present time from asOf().
 */
#include "internal/ui/history/recorder.h"

#include <algorithm>

#include "base/clock.h"
#include "base/text.h"
#include "base/wait.h"
#include "platform/archive/gzip.h"
#include "platform/files/files.h"
#include "platform/process/self.h"

namespace tarnwel::ui::history {
namespace {

constexpr size_t valuesOfAPoint = 3;  // a list of two numbers

size_t countValues(const json::Value& value) {
    size_t count = 1;
    for (const auto& item : value.Items()) count += countValues(item);
    for (const auto& member : value.Members()) count += countValues(member.Value);
    return count;
}

// Drops the oldest points of all controls until at most `max` are left, and returns how many are
// left.
size_t thin(home::Saved& home, size_t max) {
    std::vector<double> times;
    for (const auto& [accessory, controls] : home.Points) {
        for (const auto& [control, points] : controls) {
            for (const auto& point : points) times.push_back(point[0]);
        }
    }
    if (times.size() <= max) return times.size();
    // In sorted order, this place holds the newest time that has to go: with times 1 to 5 and a
    // `max` of 2 it is index 2, time 3. Points of the same time go together, so fewer than `max`
    // may be left.
    const auto newestDropped = times.end() - static_cast<ptrdiff_t>(max) - 1;
    std::nth_element(times.begin(), newestDropped, times.end());
    size_t left = times.size();
    for (auto& [accessory, controls] : home.Points) {
        for (auto& [control, points] : controls) {
            left -=
                std::erase_if(points, [&](const auto& old) { return old[0] <= *newestDropped; });
        }
        std::erase_if(controls, [](const auto& control) { return control.second.empty(); });
    }
    std::erase_if(home.Points, [](const auto& accessory) { return accessory.second.empty(); });
    return left;
}

// Calls `each` for the text of every point. Only points are at this depth:
// {"home": {"points": {accessory: {control: [[time, value]]}}}}.
template <class Each>
void forPoints(std::string_view text, Each each) {
    constexpr int depthOfPoints = 6;
    int depth = 0;
    size_t begin = 0;
    for (size_t at = 0; at < text.size(); at++) {
        const char c = text[at];
        // Strings are skipped together with their escapes, since brackets or quotes in a name
        // would upset the depth.
        if (c == '"') {
            while (++at < text.size() && text[at] != '"') at += text[at] == '\\' ? 1 : 0;
        } else if ((c == '{' || c == '[') && ++depth == depthOfPoints) {
            begin = at;
        } else if ((c == '}' || c == ']') && depth-- == depthOfPoints) {
            each(text.substr(begin, at + 1 - begin));
        }
    }
}

// Takes what is between the bracket and the comma, so "[9,1]" gives 9. What can't be read as a
// number counts as 0.
double timeOf(std::string_view point) {
    return ParseReal(Trim(point.substr(1, point.find(',') - 1))).value_or(0);
}

// Drops the oldest points before the text is parsed, since parsing takes many times their memory.
std::string thinned(std::string_view text, size_t maxPoints) {
    std::vector<double> times;
    forPoints(text, [&](std::string_view point) { times.push_back(timeOf(point)); });
    if (times.size() <= maxPoints) return std::string(text);
    const auto newestDropped = times.end() - static_cast<ptrdiff_t>(maxPoints) - 1;
    std::nth_element(times.begin(), newestDropped, times.end());

    std::string left;
    size_t copied = 0;
    // Copies what lies between the dropped points. If 1 has to go from [[9,1],[1,1]], the comma
    // before it goes too, which leaves [[9,1]]. Commas are looked for right next to the points,
    // where json::Encode puts them.
    forPoints(text, [&](std::string_view point) {
        if (timeOf(point) > *newestDropped) return;
        const auto begin = static_cast<size_t>(point.data() - text.data());
        left += text.substr(copied, begin - copied);
        copied = begin + point.size();
        // One comma goes with the point: the one after it or, for a list's last point, the one
        // before it.
        if (text.substr(copied).starts_with(',')) {
            copied++;
        } else if (left.ends_with(',')) {
            left.pop_back();
        }
    });
    return left += text.substr(copied);
}

constexpr std::string_view fileName = "graphs.json.gz";
constexpr std::chrono::seconds sampleInterval(5);
constexpr std::chrono::minutes saveInterval(10);
constexpr int demoCores = 4;  // so that it looks the same wherever it is made

int countCores() {
    const auto usage = process::OwnUsage();
    return usage ? usage->Processors : 1;
}

}  // namespace

// forPoints() counts its depth from here and relies on "home" being directly in the outermost
// object.
void Describe(json::Fields& fields, GraphsFile& file) {
    fields("version", file.Version);
    fields("saved", file.Saved);
    fields("dashboard", file.Dashboard, json::OmitEmpty);
    fields("home", file.Home, json::OmitEmpty);
}

std::string EncodeGraphs(GraphsFile file, const Limits& limits) {
    // Three values a point is just a first guess, as names' objects and the dashboard count too.
    // Each further round keeps three quarters: a limit of 1000 values tries 333 points, then 249.
    // If it is too much even without points, the whole home part goes, which ends the loop.
    for (size_t maxPoints = limits.MaxValues / valuesOfAPoint; file.Home;) {
        const size_t points = thin(*file.Home, maxPoints);
        if (const auto value = json::Write(file); countValues(value) <= limits.MaxValues) {
            if (auto text = json::Encode(value); text.size() <= limits.MaxSize) return text;
        }
        if (points == 0) file.Home.reset();
        maxPoints = points * 3 / 4;
    }
    return json::Encode(file);  // the dashboard's part is far below the limits
}

Result<GraphsFile> DecodeGraphs(std::string_view text, const Limits& limits) {
    if (text.size() > limits.MaxSize) return Error("too big");
    const json::Rules rules{.MaxValues = limits.MaxValues};
    // Any error leads to the second try, so a text that is broken in another way is parsed twice
    // and gives the second error.
    auto file = json::Decode<GraphsFile>(text, rules);
    // A quarter of the values as points, three values each, leaves enough for the dashboard's part.
    if (!file) file = json::Decode<GraphsFile>(thinned(text, limits.MaxValues / 4), rules);
    if (file && file->Version != GraphsVersion) {
        return Errorf("layout {}, not {}", file->Version, GraphsVersion);
    }
    return file;
}

Result<void> WriteGraphs(const std::string& path, GraphsFile file) {
    const auto text = EncodeGraphs(std::move(file));
    return files::Write(path, archive::Gzip(AsBytes(text)), files::Rights::Private);
}

Result<GraphsFile> ReadGraphs(const std::string& path) {
    TRY(const auto packed, files::Read(path));
    // The limit is applied while unpacking, because a small file can unpack to a huge text.
    const auto text = archive::Gunzip(packed, Limits().MaxSize);
    if (!text) return Is(text.error(), archive::ErrTooLarge) ? Error("too big") : text.error();
    return DecodeGraphs(AsText(*text));
}

Recorder::Recorder(const Config& config, home::State& home)
    : History(config.Running.History()),
      config(config),
      home(home),
      path(config.Demo || config.Dir.empty() ? "" : files::Join(config.Dir, fileName)),
      cores(config.Demo ? demoCores : countCores()) {
    // This comes before load(), so that the home's history has its window when it is restored.
    home.SetWindow(History.Window);
    if (!path.empty()) load();
}

void Recorder::load() {
    const auto file = ReadGraphs(path);
    if (!file) {
        if (Is(file.error(), system::ErrNotFound)) return;
        config.Logf("ui: {}: {}; the graphs start again", fileName, file.error());
        return;
    }
    // asOf() compares the clock with this time, so it has to be set first.
    fileSaved = file->Saved;
    const auto now = asOf();
    if (file->Dashboard) History.Restore(*file->Dashboard, now);
    if (!file->Home) return;
    // The app may have been unpaired while the program didn't run.
    const auto paired = config.Store.Senders();
    if (std::ranges::find(paired, file->Home->Sender, &Sender::ID) != paired.end()) {
        home.Restore(*file->Home, now);
    }
}

WallTime Recorder::asOf() const {
    const auto [now, mono] = config.Clock.Now();
    // Such a clock counts as not set yet, so the file's time holds however long that lasts.
    if (now < EarliestPresent) return std::max(now, fileSaved);
    // Measured on the monotonic clock, which doesn't jump when the time is set. If the file is
    // five days ahead, its time is used for the first ten minutes and the clock's after them.
    const bool isJustStarted = mono - config.Started.Mono < saveInterval;
    // If the clock is set and the file's time is this far ahead, the file's time is wrong.
    const bool isNear = fileSaved - now < std::chrono::days(366);
    return isJustStarted && isNear ? std::max(now, fileSaved) : now;
}

helper::Snapshot Recorder::Sample() {
    const MutexLock lock(sampling);
    auto snapshot = config.Helper ? config.Helper() : helper::Snapshot();
    if (config.Demo) return snapshot;
    // Kept in a variable because the sample refers to the lines by a span.
    const auto lines = config.Logs.Since(History.LastSeq()).Lines;
    // Without a helper the pointer is null, since the empty snapshot would state that no timer
    // runs.
    history::Sample sample{config.Now(), config.Helper ? &snapshot : nullptr, lines};
    if (const auto usage = process::OwnUsage()) {
        sample.Memory = usage->Memory;
        sample.Processor = usage->Processor;
    }
    History.Record(sample);
    return snapshot;
}

void Recorder::Save() {
    if (path.empty()) return;
    MutexLock one(saving);
    const auto now = asOf();
    const auto written = WriteGraphs(path, {GraphsVersion, now, History.Save(now), home.Save(now)});
    one.Unlock();

    // This is a lock of its own, so Unsaved() doesn't have to wait for the disk.
    MutexLock telling(lock);
    const bool wasFailing = !failure.empty();
    failure = written ? "" : written.error().Text();
    telling.Unlock();
    if (!written && !wasFailing) config.Logf("ui: couldn't save the graphs: {}", written.error());
    if (written && wasFailing) config.Logf("ui: the graphs are saved again");
}

std::string Recorder::Unsaved() const {
    const MutexLock telling(lock);
    return failure;
}

void Recorder::Run(const Context& context) {
    auto saved = config.Now();
    do {
        Sample();
        // If the clock goes back by a day, the interval alone would put off the next save by that
        // day. A failed save moves `saved` as well, so the next try comes an interval later.
        if (const auto now = config.Now(); now - saved >= saveInterval || now < saved) {
            Save();
            saved = now;
        }
    } while (Sleep(context, sampleInterval));
    Save();
}

}  // namespace tarnwel::ui::history
