#pragma once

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

// For tests: a helper on a node, in a home whose clock the test moves.
namespace tarnwel::helper {

using namespace std::chrono_literals;  // NOLINT

inline constexpr uint32_t onOffCluster = 0x0006;
inline constexpr uint32_t levelCluster = 0x0008;
inline constexpr uint32_t booleanStateCluster = 0x0045;
inline constexpr uint32_t temperatureCluster = 0x0402;

class Trial {
public:
    // `change` may set more of the configuration; `now` is what the wall clock shows.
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
            return std::make_shared<cluster::OccupancySensing>(false);  // stands in for Groups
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
            // A button is told by its second event, the release.
            if (change.Event != nullptr && change.Path.Cluster == 0x003B && change.Event->ID == 3) {
                Note(Format("{} pressed", change.Path.Endpoint));
            }
            if (change.Event == nullptr && change.Path.Cluster == settingsCluster) {
                Note(Format("{}:{}", change.Path.Endpoint, change.Path.Attribute));
            }
        });
    }
    ~Trial() { stopWatching(); }

    // Passes time, with a tick every second in which Run would make one.
    void Advance(Duration time) {
        for (; time > 0s; time -= 1s) {
            Clock.Advance(std::min<Duration>(time, 1s));
            if (!Own->Idle()) Own->Tick(Clock.Now());
        }
    }

    // What a controller does. Answers are the value, "ok" or "im: CONSTRAINT_ERROR".
    std::string Read(uint16_t endpoint, uint32_t attribute, uint32_t cluster = settingsCluster) {
        tlv::Writer to;
        const auto read = dm::ReadAttribute(clusterOf(endpoint, cluster), {.Endpoint = endpoint},
                                            attribute, to, tlv::Anonymous);
        return read ? matter::Show(*tlv::Decode(*to.Finish())) : read.error().Text();
    }
    std::string Write(uint16_t endpoint, uint32_t attribute, const tlv::Node& value,
                      uint32_t cluster = settingsCluster) {
        return kit::Show(
            clusterOf(endpoint, cluster).Write({.Endpoint = endpoint}, attribute, {.Data = value}));
    }
    void Invoke(uint16_t endpoint, uint32_t cluster, uint32_t command,
                const std::function<void(tlv::Writer& to)>& fields = {}) {
        const auto members = matter::Value([&](tlv::Writer& to) {
            to.StartStruct();
            if (fields) fields(to);
            to.End();
        });
        if (!clusterOf(endpoint, cluster).Invoke({.Endpoint = endpoint}, command, members)) {
            std::abort();
        }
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

    // Since the last call: what was logged, saved, pressed ("103 pressed") and told about settings
    // ("102:5"), in this order.
    std::string Happened() {
        const MutexLock lock(mutex);
        return std::exchange(happened, "");
    }
    void Note(const std::string& what) {
        const MutexLock lock(mutex);
        happened += happened.empty() ? what : ", " + what;
    }

    kit::FakeClock Clock;
    std::string Saved;  // the last state, in JSON
    std::unique_ptr<Helper> Own;
    // Of the endpoints that can be in groups, in their order: whether they identify themselves.
    std::vector<std::function<bool()>> Grouped;
    // Told within each change of a cluster: a test can act in the middle of what the helper does.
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
