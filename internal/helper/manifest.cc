/*
 * Names the JSON members of the manifest's records. The overload for a kind also covers its parts
 * and settings, which are written as nested lists through their own overloads. Members marked
 * OmitEmpty are left out when empty, zero or false, which keeps each entry short enough for a
 * message.
 */
#include "internal/helper/manifest.h"

namespace tarnwel::helper {

void Describe(json::Fields& fields, ManifestBridge& bridge) {
    fields("type", bridge.Type);
    fields("protocol", bridge.Protocol);
    fields("version", bridge.Version);
    fields("notify", bridge.Notify);
    fields("timeZone", bridge.TimeZone);
    fields("page", bridge.Page);
    fields("host", bridge.Host, json::OmitEmpty);
    fields("addresses", bridge.Addresses, json::OmitEmpty);
    fields("webPort", bridge.WebPort, json::OmitEmpty);
    fields("grow", bridge.Grow, json::OmitEmpty);
    fields("webCert", bridge.WebCert, json::OmitEmpty);
}

void Describe(json::Fields& fields, ManifestPart& part) {
    fields("role", part.Role);
    // Written even when 0, because that is the offset of every accessory's first part.
    fields("offset", part.Offset);
    fields("characteristic", part.Characteristic);
    fields("active", part.Active, json::OmitEmpty);
}

void Describe(json::Fields& fields, ManifestSetting& setting) {
    fields("role", setting.Role);
    fields("attribute", setting.Attribute);
    fields("type", setting.Type);
    // A minimum of 0 is left out too, so a reader has to take a missing "min" as 0. The setting
    // "op", for example, shows only its max of 2.
    fields("min", setting.Min, json::OmitEmpty);
    fields("max", setting.Max, json::OmitEmpty);
    fields("maxBytes", setting.MaxBytes, json::OmitEmpty);
    fields("unit", setting.Unit, json::OmitEmpty);
    // With a scale of 10000, a latitude of 525000 means 52.5. Without a scale the number stands as
    // it is.
    fields("scale", setting.Scale, json::OmitEmpty);
    fields("readOnly", setting.ReadOnly, json::OmitEmpty);
    fields("manage", setting.Manage, json::OmitEmpty);
}

void Describe(json::Fields& fields, ManifestKind& kind) {
    fields("type", kind.Type);
    fields("kind", kind.Kind);
    fields("model", kind.Model);
    fields("label", kind.Label);
    // Also written when 0, so that the app learns of a kind that has no accessories yet.
    fields("count", kind.Count);
    fields("max", kind.Max);
    fields("flag", kind.Flag);
    fields("endpoint", kind.Endpoint);
    fields("step", kind.Step);
    fields("parts", kind.Parts);
    fields("settings", kind.Settings);
    fields("holdSeconds", kind.HoldSeconds, json::OmitEmpty);
}

}  // namespace tarnwel::helper
