#pragma once

#include <atomic>
#include <cstdlib>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/text.h"
#include "internal/helper/helper.h"
#include "internal/helper/settings.h"
#include "matter/cluster/sensors.h"
#include "tests/kit/clock.h"
#include "tests/kit/octets.h"
#include "tests/kit/random.h"
#include "tests/matter/cluster_probe.h"

// For tests: a helper on a node, in a home with a clock that the test moves.
namespace tarnwel::helper {

using namespace std::chrono_literals;  // NOLINT

inline constexpr uint32_t onOffCluster = 0x0006;
inline constexpr uint32_t levelCluster = 0x0008;
inline constexpr uint32_t booleanStateCluster = 0x0045;
inline constexpr uint32_t temperatureCluster = 0x0402;

class Trial {
public:
    // `change` may edit the configuration; `now` is the wall clock's time.
    explicit Trial(Counts counts, State saved = {},
                   const std::function<void(Config& config)>& change = {},
                   std::optional<WallTime> now = {}) {
        if (now) Clock.SetWall(*now);
        Config config;
        config.Counts = counts;
        config.Location = zone::Zone();
        config.UniqueID = "A1B2";
        config.Logf = [this](const std::string& line) { Note(line); };
        config.OnSave = [this](const State& state) {
            Saved = json::Encode(state);
            Note("saved");
        };
        config.Groups = [this](std::function<bool()> identifying) {
            Grouped.push_back(std::move(identifying));
            return std::make_shared<cluster::OccupancySensing>(false);  // replaces Groups
        };
        if (change) change(config);
        auto made = Helper::New(std::move(config), std::move(saved), Clock, random);
        if (!made) std::abort();
        Own = *std::move(made);
        node = std::make_unique<dm::Node>(Clock, random);
        const auto added = Own->Add(
            [this](dm::Endpoint endpoint) { return node->AddEndpoint(std::move(endpoint)); });
        if (!added) std::abort();
        stopWatching = node->Watch([this](const dm::Change& change) {
            if (const auto hear = OnChange) hear(change);
            // The release, a button's second event, counts as the press.
            if (change.Event != nullptr && change.Path.Cluster == 0x003B && change.Event->ID == 3) {
                Note(Format("{} pressed", change.Path.Endpoint));
            }
            if (change.Event == nullptr && change.Path.Cluster == settingsCluster) {
                Note(Format("{}:{}", change.Path.Endpoint, change.Path.Attribute));
            }
        });
    }
    ~Trial() { stopWatching(); }

    // Moves the clock, with a tick every second if Run would make one.
    void Advance(Duration time) {
        for (; time > 0s; time -= 1s) {
            Clock.Advance(std::min<Duration>(time, 1s));
            if (!Own->Idle()) Own->Tick(Clock.Now());
        }
    }

    // A controller's actions. They return the value, "ok" or "im: CONSTRAINT_ERROR".
    std::string Read(uint16_t endpoint, uint32_t attribute, uint32_t cluster = settingsCluster) {
        tlv::Writer to;
        const auto read = dm::ReadAttribute(clusterOf(endpoint, cluster), {.Endpoint = endpoint},
                                            attribute, to, tlv::Anonymous);
        return read ? matter::Show(*tlv::Decode(*to.Finish())) : read.error().Text();
    }
    std::string Write(uint16_t endpoint, uint32_t attribute, const tlv::Node& value,
                      uint32_t cluster = settingsCluster) {
        bool unsaved = false;
        const auto written =
            clusterOf(endpoint, cluster)
                .Write({.Endpoint = endpoint, .Unsaved = &unsaved}, attribute, {.Data = value});
        AwaitsDisk = unsaved;
        return kit::Show(written);
    }
    void Invoke(uint16_t endpoint, uint32_t cluster, uint32_t command,
                const std::function<void(tlv::Writer& to)>& fields = {}) {
        const auto members = matter::Value([&](tlv::Writer& to) {
            to.StartStruct();
            if (fields) fields(to);
            to.End();
        });
        bool unsaved = false;
        const dm::Ctx by{.Endpoint = endpoint, .Unsaved = &unsaved};
        if (!clusterOf(endpoint, cluster).Invoke(by, command, members)) std::abort();
        AwaitsDisk = unsaved;
    }
    void Switch(uint16_t endpoint, bool on) { Invoke(endpoint, onOffCluster, on ? 1 : 0); }
    // Also switches it on, as home apps do.
    void Dim(uint16_t endpoint, uint8_t level) {
        Invoke(endpoint, levelCluster, 4, [level](tlv::Writer& to) {
            to.Uint(0, level);
            to.Uint(1, 0);
            to.Uint(2, 0);
            to.Uint(3, 0);
        });
    }
    bool IsOn(uint16_t endpoint) { return Read(endpoint, 0, onOffCluster) == "true"; }
    bool IsClosed(uint16_t endpoint) { return Read(endpoint, 0, booleanStateCluster) == "true"; }

    // All endpoints: "102 < 1: 0x10a 0x13", with the parent and the device types.
    std::string Endpoints() const {
        std::string text;
        for (const auto& endpoint : node->Endpoints()) {
            text += Format("{} < {}:", endpoint->ID, endpoint->Parent);
            for (const auto& type : endpoint->DeviceTypes) text += Format(" {:#x}", type.ID);
            text += "\n";
        }
        return text;
    }

    // Everything since the last call, in order: log lines, saves, presses ("103 pressed") and
    // reports of settings ("102:5").
    std::string Happened() {
        const MutexLock lock(mutex);
        return std::exchange(happened, "");
    }
    void Note(const std::string& what) {
        const MutexLock lock(mutex);
        happened += happened.empty() ? what : ", " + what;
    }

    kit::FakeClock Clock;
    std::string Saved;                     // the last state, as JSON
    std::atomic<bool> AwaitsDisk = false;  // the answer to the last write or command
    std::unique_ptr<Helper> Own;
    // For each endpoint that can be in groups, in order: whether it is identifying itself.
    std::vector<std::function<bool()>> Grouped;
    // Called during each change of a cluster, so that a test can act in the middle of the helper's
    // work.
    std::function<void(const dm::Change& change)> OnChange;

private:
    dm::Cluster& clusterOf(uint16_t endpoint, uint32_t cluster) const {
        const auto found = node->Endpoint(endpoint);
        if (found == nullptr || found->Cluster(cluster) == nullptr) std::abort();
        return *found->Cluster(cluster);
    }

    kit::SeededRandom random{1};
    std::unique_ptr<dm::Node> node;
    std::function<void()> stopWatching;

    Mutex mutex;
    std::string happened GUARDED_BY(mutex);
};

}  // namespace tarnwel::helper
