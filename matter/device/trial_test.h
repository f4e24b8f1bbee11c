#pragma once

#include <cstdlib>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/text.h"
#include "matter/cluster/toolkit.h"
#include "matter/device/core.h"
#include "tests/kit/clock.h"
#include "tests/kit/fabric/administrator.h"
#include "tests/kit/octets.h"
#include "tests/matter/cluster_probe.h"
#include "tests/matter/fields.h"

// For tests: a device, and commissioners who use its clusters just as through the server.
namespace tarnwel::device {

using matter::Fields;
using matter::KeyOf;
using matter::OctetsOf;
using matter::With;

inline const Bytes Nonce(32, 7);
inline const Bytes IPK(16, 9);

// Someone who controls the device or wants to.
struct Person final : dm::Session {
    explicit Person(dm::Subject who = {}) : Subject(std::move(who)) {}
    static Person OfFabric(uint8_t index, uint64_t node = 1) {
        return Person({.AuthMode = dm::AuthMode::CASE, .FabricIndex = index, .NodeID = node});
    }

    Bytes AttestationChallenge() const override { return Bytes(16, 5); }
    void BindFabric(uint8_t fabric) override {
        if (Subject.AuthMode == dm::AuthMode::PASE) Subject.FabricIndex = fabric;
    }

    dm::Subject Subject;
};

class Trial {
public:
    explicit Trial(const State& saved = {}) {
        Config config{.Attestation = *attest::BuiltIn()};
        config.Start =
            Window{*spake2p::NewVerifier(20202021, Bytes(16, 1), 1000), Bytes(16, 1), 1000, 3840};
        config.OnState = [this](const State& state) {
            Kept = state;
            note("state");
        };
        config.OnWindow = [this](const std::optional<Window>& window) -> Result<void> {
            if (TransportGone) return ErrClosed;
            note(window ? Format("window {}", window->Discriminator) : "no window");
            return {};
        };
        config.ClosePASE = [this] { note("PASE ends"); };
        config.OnFabrics = [this] { note("fabrics"); };
        config.OnFabricRemoved = [this](uint8_t fabric) { note(Format("removed {}", fabric)); };
        config.OnCommissioned = [this](uint8_t fabric) { note(Format("joined {}", fabric)); };
        config.OnFailSafeExpired = [this] { note("undone"); };
        auto made = Device::Create(std::move(config), Clock, saved);
        if (!made) std::abort();
        Own = *std::move(made);
        for (const auto& cluster : Own->Clusters()) {
            clusters.push_back(std::make_unique<matter::ClusterProbe>(cluster, Clock));
            ids.push_back(cluster->Info().ID);
        }
    }

    matter::ClusterProbe& Cluster(uint32_t id) {
        for (size_t i = 0; i < ids.size(); i++) {
            if (ids[i] == id) return *clusters[i];
        }
        std::abort();
    }

    std::string Read(const Person& by, uint32_t cluster, uint32_t attribute,
                     bool fabricFiltered = false) {
        auto& probe = Cluster(cluster);
        probe.Ctx.Subject = by.Subject;
        probe.Ctx.FabricFiltered = fabricFiltered;
        return probe.Read(attribute);
    }

    std::string Write(const Person& by, uint32_t cluster, uint32_t attribute,
                      const tlv::Node& value, bool append = false) {
        Cluster(cluster).Ctx.Subject = by.Subject;
        return Cluster(cluster).Write(attribute, value, append);
    }

    // Runs one request; `items` makes its writes or commands. State is saved before the answer
    // leaves, and sessions end after it: Happened shows both.
    void Request(Person& by, uint32_t cluster,
                 const std::function<void(matter::ClusterProbe& to)>& items) {
        std::vector<dm::RequestEnd> after;
        auto& ctx = Cluster(cluster).Ctx;
        ctx.Subject = by.Subject;
        ctx.Session = &by;
        ctx.After = [&](dm::RequestEnd work) { after.push_back(std::move(work)); };
        items(Cluster(cluster));
        note("|");
        for (const auto& work : after) work(true);
        ctx.After = nullptr;
        ctx.Session = nullptr;
    }

    std::string Ask(Person& by, uint32_t cluster, uint32_t command, const Fields& fields = {}) {
        std::string answer;
        Request(by, cluster, [&](auto& to) { answer = to.Invoke(command, fields); });
        return answer;
    }

    // Everything that the owner was told since the last call; "|" stands for an answer.
    std::string Happened() { return std::exchange(happened, ""); }

    kit::FakeClock Clock;
    bool TransportGone = false;
    State Kept;
    std::shared_ptr<Device> Own;

private:
    // It asks the device, as the node's hooks do. So it would hang in a hook that is called under a
    // lock.
    void note(const std::string& what) {
        if (Own) static_cast<void>(Own->Window());
        happened += happened.empty() ? what : ", " + what;
    }

    std::vector<uint32_t> ids;
    std::vector<std::unique_ptr<matter::ClusterProbe>> clusters;
    std::string happened;
};

// Clusters for commissioning.
constexpr uint32_t General = generalCommissioningID;
constexpr uint32_t Admin = adminCommissioningID;
constexpr uint32_t Credentials = operationalCredentialsID;

// Commands of these clusters.
constexpr uint32_t ArmFailSafe = 0x00;
constexpr uint32_t SetRegulatoryConfig = 0x02;
constexpr uint32_t CommissioningComplete = 0x04;
constexpr uint32_t AttestationRequest = 0x00;
constexpr uint32_t CertificateChainRequest = 0x02;
constexpr uint32_t CSRRequest = 0x04;
constexpr uint32_t AddNOC = 0x06;
constexpr uint32_t UpdateNOC = 0x07;
constexpr uint32_t UpdateFabricLabel = 0x09;
constexpr uint32_t RemoveFabric = 0x0A;
constexpr uint32_t AddTrustedRootCertificate = 0x0B;

// A key and its start time.
using KeySlot = std::pair<std::optional<Bytes>, std::optional<uint64_t>>;

// A set of keys as a controller writes it.
inline Fields KeySetOf(int id, const std::vector<KeySlot>& slots, int policy = 0) {
    return [=](tlv::Writer& to) {
        to.StartStruct(0);
        With(id, policy)(to);
        uint8_t tag = 2;
        for (const auto& [key, time] : slots) {
            if (key) {
                to.OctetString(tag++, *key);
            } else {
                to.Null(tag++);
            }
            cluster::WriteNullable(to, tag++, time);
        }
        to.End();
    };
}

// A home's controller. It founds a fabric and adds devices to it.
struct Controller {
    explicit Controller(uint64_t fabric, bool withIntermediate = false)
        : Authority(fabric, withIntermediate) {}

    // Does everything up to the device's certificate. Gives the answer to that.
    std::string Admit(Trial& home, Person& by, uint64_t node = 0x11) const {
        home.Ask(by, generalCommissioningID, ArmFailSafe, With(60, 1));
        home.Ask(by, operationalCredentialsID, AddTrustedRootCertificate, With(Authority.Root()));
        const auto key = KeyOf(home.Ask(by, operationalCredentialsID, CSRRequest, With(Nonce)));
        return home.Ask(
            by, operationalCredentialsID, AddNOC,
            With(Authority.Admit(node, key), Authority.Intermediate(), IPK, 0xAB, 0xFFF1));
    }

    // Commissions the device completely, through an open window.
    Person Join(Trial& home, uint8_t index) const {
        Person commissioner;
        home.Own->AdmitCommissioner();
        Admit(home, commissioner);
        auto admin = Person::OfFabric(index, 0xAB);
        home.Ask(admin, generalCommissioningID, CommissioningComplete);
        return admin;
    }

    kit::Administrator Authority;
};

}  // namespace tarnwel::device
