/*
 * Turns what a gateway serves, and the token it is given, into plain values without any network
 * access. Info comes from XML, a Reading from one of two JSON shapes, and RenewalTime reads the
 * dates inside a token. The functions share no state and need no order of calls; unusable gateway
 * text gives an Error, an unusable token nullopt.
 */
#include "internal/drivers/enphase/document.h"

#include <algorithm>

#include "base/base64.h"
#include "base/text.h"
#include "base/utf8.h"
#include "platform/json/record.h"
#include "platform/xml/xml.h"

namespace tarnwel::enphase {
namespace {

constexpr Duration maxRenewalLead = std::chrono::days(7);
constexpr int renewalPart = 4;  // of a token's life

struct meter : Meter {
    std::string type;
    std::string measurement;
    int64_t activeCount = 0;
};

struct meters {
    std::vector<meter> production;
    std::vector<meter> consumption;
};

void Describe(json::Fields& fields, meter& one) {
    fields("type", one.type);
    fields("measurementType", one.measurement);
    fields("activeCount", one.activeCount);
    fields("wNow", one.Watts);
    fields("whLifetime", one.LifetimeWh);
}

void Describe(json::Fields& fields, meters& all) {
    fields("production", all.production);
    fields("consumption", all.consumption);
}

}  // namespace

int64_t Info::Major() const {
    std::string_view text = Software;
    text.remove_prefix(std::min(text.size(), text.find_first_not_of("DRdr")));
    return ParseNumber(text.substr(0, text.find('.'))).value_or(0);
}

Result<Info> ParseInfo(std::string_view xml) {
    const auto root = xml::Parse(xml);
    if (!root) return Wrap("enphase: info.xml", root.error());
    Info info{OneLine(root->TextOf("device/sn")), OneLine(root->TextOf("device/software"))};
    // The serial is required, as it tells one gateway from another. The software text may be
    // empty; Major then gives 0.
    if (info.Serial.empty()) return Error("enphase: info.xml has no serial number");
    return info;
}

Result<Reading> ParseProduction(std::string_view json) {
    const auto all = json::Decode<meters>(json);
    if (!all) return Wrap("enphase: production.json", all.error());

    // A separate meter is more exact than the sum of the inverters' reports.
    std::optional<Meter> measured, reported;
    for (const auto& one : all->production) {
        if (one.type == "eim" && one.activeCount > 0) measured = one;
        if (one.type == "inverters") reported = one;
    }
    if (!measured && !reported) return Error("enphase: production.json has no production");

    Reading reading{.Production = measured ? *measured : *reported};
    reading.Production.Watts = std::max(reading.Production.Watts, 0.0);
    std::optional<Meter> net;
    for (const auto& one : all->consumption) {
        // An inactive meter is skipped, so a gateway with none active leaves Consumption empty
        // instead of at 0 W.
        if (one.activeCount == 0) continue;
        if (one.measurement == "total-consumption") reading.Consumption = one;
        if (one.measurement == "net-consumption") net = one;
    }
    // Firmware 8.3.5433 tells the net consumption as the total one too.
    if (reading.Consumption && net == reading.Consumption) {
        // Net plus production: -500 W and 2000 W give 1500 W. Entries that already differ are left
        // alone.
        reading.Consumption->Watts += reading.Production.Watts;
        reading.Consumption->LifetimeWh += reading.Production.LifetimeWh;
    }
    return reading;
}

Result<Reading> ParseSum(std::string_view json) {
    // Broken JSON becomes an empty value, which then fails for its missing watts. A missing
    // lifetime is no error and stays 0.
    const auto panels = json::Parse(json).value_or(json::Value());
    const auto watts = panels["wattsNow"].Real();
    if (!watts) return Error("enphase: api/v1/production has no watts");
    return Reading{.Production = {.Watts = std::max(*watts, 0.0),
                                  .LifetimeWh = panels["wattHoursLifetime"].Real().value_or(0)}};
}

std::optional<WallTime> RenewalTime(std::string_view token) {
    const auto parts = Split(token, '.');
    if (parts.size() != 3) return std::nullopt;
    // Strips the padding that some encoders add. For a part of nothing but '=', npos + 1 wraps to
    // 0 and leaves an empty text.
    const auto claims = DecodeBase64Url(parts[1].substr(0, parts[1].find_last_not_of('=') + 1));
    if (!claims) return std::nullopt;
    const auto told = json::Parse(AsText(*claims)).value_or(json::Value());
    const auto expiry = told["exp"].Whole().value_or(0);
    if (expiry <= 0) return std::nullopt;
    // Without iat the life counts from 1970, so the lead is the full week.
    const auto issued = std::max(FromUnix(told["iat"].Whole().value_or(0)), FromUnix(0));
    const auto end = FromUnix(expiry);
    return end - std::min(maxRenewalLead, (end - issued) / renewalPart);
}

}  // namespace tarnwel::enphase
