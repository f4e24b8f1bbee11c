/*
 * Moves the counters in restored files past both the restored and the earlier values, and keeps
 * ids that were given out in between. continueNumbers picks a function by path, parses both
 * versions of the file, lets the function change the restored one and writes it back. holdsNumbers
 * uses the same choice, so it is true for just the paths that have such a function. stopTimers
 * works apart from this, on state.json alone.
 */
#include "internal/snapshot/numbers.h"

#include <algorithm>

#include "base/text.h"

namespace tarnwel::snapshot {
namespace {

constexpr std::string_view endpointsFile = "bridge/matter-ids.json";

// A file that is missing or doesn't parse gives a default value and no error, so a damaged earlier
// file doesn't stop the others from being continued.
json::Value parsed(const std::map<std::string, Bytes>& files, const std::string& path) {
    const auto file = files.find(path);
    if (file == files.end()) return {};
    return json::Parse(AsText(file->second)).value_or(json::Value());
}

uint64_t larger(const json::Value& one, const json::Value& other, std::string_view counter) {
    return std::max(one[counter].Unsigned().value_or(0), other[counter].Unsigned().value_or(0));
}

// Adds names from `earlier` if their numbers are free.
void addGivenOut(json::Value& numbers, const json::Value& earlier) {
    for (const auto& [name, number] : earlier.Members()) {
        // The restored entries win. With {"lamp":2} restored and {"freezer":3,"hob":2} earlier,
        // freezer is added, but hob is left out because lamp has 2.
        const bool taken = std::ranges::count(numbers.Members(), number, &json::Member::Value) > 0;
        if (!taken && numbers.Find(name) == nullptr) numbers.Set(name, number);
    }
}

void continueBridge(json::Value& bridge, const json::Value& earlier, crypto::Random& random) {
    constexpr uint64_t minGap = 1000;
    constexpr uint64_t gaps = uint64_t{1} << 30;
    // The ids of another bridge's devices don't matter here.
    if (bridge["code"] == earlier["code"] && bridge["setupID"] == earlier["setupID"]) {
        auto devices = bridge["aids"];
        addGivenOut(devices, earlier["aids"]);
        bridge.Set("aids", std::move(devices));
        auto blocks = bridge["blocks"];
        for (const auto& [device, parts] : earlier["blocks"].Members()) {
            // Numbers are compared within one device, so two devices may both have a part 1. A
            // device that only `earlier` has starts without parts and gets them from there.
            auto known = blocks[device];
            addGivenOut(known, parts);
            blocks.Set(device, std::move(known));
        }
        bridge.Set("blocks", std::move(blocks));
    }
    // This also runs for another bridge, unlike the merging above. If the larger counter is 4, the
    // new one is at least 1004.
    bridge.Set("nextAID", larger(bridge, earlier, "nextAID") + minGap + random.Below(gaps));
}

// The version of the accessory list, from 1 to 65535 and then from 1 again. A controller reads the
// list only if this number differs from the last one that it saw.
void continueList(json::Value& server, const json::Value& earlier, crypto::Random& random) {
    constexpr uint64_t last = 65535;
    constexpr uint64_t minGap = 1000;
    constexpr uint64_t gaps = last / 4;
    const auto number = larger(server, earlier, "config") + minGap + random.Below(gaps);
    // Subtracting 1 before the remainder and adding it afterwards leaves out 0: 65535 stays, and
    // 65536 becomes 1. From 65535 with a random part of 0, 66535 becomes 1000.
    server.Set("config", (number - 1) % last + 1);
}

// There are only 64535 numbers, so the gap is a share of the remaining ones.
void continueEndpoints(json::Value& endpoints, const json::Value& earlier, crypto::Random& random) {
    constexpr uint64_t first = 1000;
    constexpr uint64_t end = 65535;
    constexpr uint64_t share = 16;
    // The lower bound serves a file without a counter, and the upper one keeps `end - next` from
    // wrapping around.
    const auto next = std::clamp(larger(endpoints, earlier, "next"), first, end);
    const auto gaps = (end - next) / share;
    // From 1300, gaps is 64235 / 16 = 4014, so the counter rises by at least 4014 / 16 = 250. The
    // + 1 keeps the argument above zero when fewer than 16 numbers remain.
    endpoints.Set("next", next + gaps / share + random.Below(gaps + 1));
}

void continueState(json::Value& state, const json::Value& earlier, crypto::Random&) {
    for (const std::string_view counter : {"RebootCount", "NextEvent"}) {
        // A counter that is absent or 0 in both files isn't written.
        if (const auto number = larger(state, earlier, counter)) state.Set(counter, number);
    }
    // Else a -reset that still stands in the service's options would forget the restored homes.
    if (const auto& line = earlier["ResetBy"]; !line.IsNull()) state.Set("ResetBy", line);
}

using function = void (*)(json::Value& restored, const json::Value& earlier, crypto::Random&);

function continuationOf(std::string_view path) {
    if (path == "state.json") return continueState;
    if (path == endpointsFile) return continueEndpoints;
    if (!path.starts_with("bridge/")) return nullptr;
    if (path.ends_with("/bridge.json")) return continueBridge;
    return path.ends_with("/hap.json") ? continueList : nullptr;
}

}  // namespace

bool holdsNumbers(std::string_view path) { return continuationOf(path) != nullptr; }

void continueNumbers(Snapshot& restored, const std::map<std::string, Bytes>& earlier,
                     crypto::Random& random) {
    // The homes may know endpoints that were first shown after the snapshot.
    if (restored.Files.contains("bridge/bridge.json")) {
        restored.Files.try_emplace(std::string(endpointsFile), Copy(AsBytes("{}")));
    }
    for (auto& [path, content] : restored.Files) {
        const auto continueFile = continuationOf(path);
        auto value = parsed(restored.Files, path);
        // Content that isn't an object keeps its exact octets.
        if (continueFile == nullptr || value.Is() != json::Kind::Object) continue;
        continueFile(value, parsed(earlier, path), random);
        content = Copy(AsBytes(json::Encode(value, json::Indented) + '\n'));
    }
}

void stopTimers(Snapshot& restored) {
    auto state = parsed(restored.Files, "state.json");
    auto helper = state["Helper"];
    auto timers = helper["timers"];
    // Returning here keeps the assignment at the end from creating a state.json that the snapshot
    // doesn't have.
    if (timers.Members().empty()) return;
    for (auto& [number, timer] : timers.MakeObject()) {
        if (timer["deadline"].IsNull()) continue;
        timer.Remove("deadline");
        timer.Set("stopped", true);
    }
    helper.Set("timers", std::move(timers));
    state.Set("Helper", std::move(helper));
    restored.Files["state.json"] = Copy(AsBytes(json::Encode(state, json::Indented) + '\n'));
}

}  // namespace tarnwel::snapshot
