/*
 * Checks the manifest's exact JSON and the requests that a controller can write to the bridge. The
 * manifest tests compare whole entries, since clients depend on the names, numbers and limits in
 * them. The bridge tests go through endpoint 1 by attribute number, as a controller would, and
 * compare the resulting status. They then look at what reached the callbacks and the log, so that
 * a refused request is known to have had no effect.
 */
#include "internal/helper/bridge.h"

#include <gtest/gtest.h>

#include "internal/helper/trial_test.h"

namespace tarnwel::helper {
namespace {

TEST(Manifest, DescribesTheBridge) {
    // Has no callbacks, so the entry lacks the host, the addresses and the growth limit, and
    // "home" is the only way to notify.
    Trial plain({}, {}, [](Config& config) { config.Version = "1.2"; });
    EXPECT_EQ(plain.Own->Manifest()[0],
              R"({"type":"bridge","protocol":2,"version":"1.2","notify":["home"],"timeZone":"UTC",)"
              R"("page":""})");

    const std::string fingerprint(64, 'a');
    // Goes over each limit: a host one byte too long, an empty address, one of 46 bytes, and five
    // good ones where four are allowed.
    Where where{.Host = std::string(64, 'h'),
                .Addresses = {"", "a", std::string(46, 'x'), "b", "c", "d", "e"},
                .WebPort = 8750,
                .WebCert = fingerprint};
    Trial home({}, {}, [&](Config& config) {
        config.Where = [&] { return where; };
        config.Notify = [](const Context&, const std::string&) { return Result<void>(); };
        config.OnGrow = [](const std::string&, int) { return Result<void>(); };
    });
    // Reads the entry anew each time. The callback refers to `where`, so the changes made to it
    // below show up in the next read.
    const auto entry = [&] { return *json::Parse(home.Own->Manifest()[0]); };
    EXPECT_EQ(json::Encode(entry()["notify"]), R"(["home","ntfy"])");
    EXPECT_EQ(entry()["host"].Text(), std::string(63, 'h'));
    EXPECT_EQ(json::Encode(entry()["addresses"]), R"(["a","b","c","d"])");
    EXPECT_EQ(entry()["grow"].Whole(), 16);
    EXPECT_EQ(entry()["webCert"].Text(), fingerprint);
    where.WebPort = 70000;
    // Joins both values, so the comparison fails if either the port or the certificate is still
    // there.
    EXPECT_EQ(entry()["webCert"].Text() + entry()["webPort"].Digits(), "");
    where.WebPort = 8750;
    where.WebCert = std::string(64, 'A');
    // The port is valid again, so it must be the upper case that removes the fingerprint.
    EXPECT_EQ(entry()["webCert"].Text(), "");
}

TEST(Manifest, DescribesEachKind) {
    // The hold of 2500 ms appears as 2 in the alert's entry, because the manifest gives whole
    // seconds and drops the rest. The 49 date ranges are the most that kind allows.
    Trial home({.Timers = 3, .Alerts = 1, .Dates = 49}, {},
               [](Config& config) { config.AlertHold = 2500ms; });
    const auto entries = home.Own->Manifest();
    // Endpoint and step say where each accessory is: timer n has its switch at 102 + 2 * (n - 1)
    // and its button one above, so timer 3 uses 106 and 107.
    EXPECT_EQ(
        entries[1],
        R"({"type":"kind","kind":"timer","model":"Tarnwel Timer","label":"Timers","count":3,)"
        R"("max":49,"flag":"-timers","endpoint":102,"step":2,)"
        R"("parts":[{"role":"start","offset":0,"characteristic":"power"},)"
        R"({"role":"done","offset":1,"characteristic":"button"}],)"
        R"("settings":[{"role":"seconds","attribute":0,"type":"uint","min":1,"max":604800,"unit":"s"},)"
        R"({"role":"label","attribute":4,"type":"string","maxBytes":64},)"
        R"({"role":"remaining","attribute":5,"type":"uint","max":604800,"unit":"s","readOnly":true},)"
        R"({"role":"random","attribute":6,"type":"uint","max":604800,"unit":"s"},)"
        R"({"role":"repeat","attribute":7,"type":"uint","max":1}]})");
    EXPECT_EQ(entries[2],
              R"({"type":"kind","kind":"alert","model":"Tarnwel Alert","label":"Alerts","count":1,)"
              R"("max":49,"flag":"-alerts","endpoint":202,"step":2,)"
              R"("parts":[{"role":"fire","offset":0,"characteristic":"power"},)"
              R"({"role":"showing","offset":1,"characteristic":"contact","active":"open"}],)"
              R"("settings":[{"role":"message","attribute":1,"type":"string","maxBytes":256}],)"
              R"("holdSeconds":2})");
    // A date range has a single part, so its endpoints follow each other without gaps: 301, 302
    // and so on.
    EXPECT_EQ(
        entries[3],
        R"({"type":"kind","kind":"dates","model":"Tarnwel Dates","label":"Date ranges","count":49,)"
        R"("max":49,"flag":"-dates","endpoint":301,"step":1,)"
        R"("parts":[{"role":"inRange","offset":0,"characteristic":"contact","active":"closed"}],)"
        R"("settings":[{"role":"from","attribute":2,"type":"day"},)"
        R"({"role":"until","attribute":3,"type":"day"}]})");
    // Controllers get each entry in one piece, which has to fit into a message.
    for (const auto& entry : entries) EXPECT_LE(entry.size(), 1003U) << entry;
}

TEST(Bridge, ServesTheManifest) {
    Trial home({});
    const auto entries = home.Read(1, 0x11);
    // The quotes are escaped because each entry is sent as a text that holds JSON, not as a
    // structure.
    EXPECT_EQ(entries.find(R"(["{\"type\":\"bridge\")"), 0U) << entries;
    EXPECT_EQ(home.Read(1, 0x10), "2");
    EXPECT_EQ(home.Read(1, 0x13), "im: UNSUPPORTED_ATTRIBUTE");
    EXPECT_EQ(home.Write(1, 0x10, matter::Uint(3)), "im: UNSUPPORTED_WRITE");
}

TEST(Bridge, TakesPairingCodesForTheWebPage) {
    // Has 16 bytes, the shortest length that is accepted.
    const auto code = matter::Text("0123456789abcdef");
    EXPECT_EQ(Trial({}).Write(1, 0x12, code), "im: UNSUPPORTED_WRITE");
    std::string taken;
    Trial home({}, {}, [&](Config& config) {
        config.OnPairCode = [&](const auto& code) { taken = code; };
    });
    // One byte too short, then one too long, then the wrong type, which gets a status of its own.
    EXPECT_EQ(home.Write(1, 0x12, matter::Text("0123456789abcde")), "im: CONSTRAINT_ERROR");
    EXPECT_EQ(home.Write(1, 0x12, matter::Text(std::string(65, 'x'))), "im: CONSTRAINT_ERROR");
    EXPECT_EQ(home.Write(1, 0x12, matter::Uint(1)), "im: INVALID_DATA_TYPE");
    // None of the refused codes may have reached the callback.
    EXPECT_EQ(taken, "");
    EXPECT_EQ(home.Write(1, 0x12, code), "ok");
    EXPECT_EQ(taken, "0123456789abcdef");
    // The log tells that a code came, but not which one.
    EXPECT_EQ(home.Happened(), "a home controller wrote a pairing code for the Home tab");
}

TEST(Bridge, Grows) {
    const auto request = matter::Text(R"({"kind":"timer","count":5})");
    // This home has no OnGrow, so even a request that could be met is refused.
    EXPECT_EQ(Trial({.Timers = 3}).Write(1, 0x24, request), "im: UNSUPPORTED_WRITE");

    // The result that OnGrow returns. It starts as a success, and the end of the test changes it
    // to try out errors.
    Result<void> saved;
    Trial home({.Timers = 3}, {}, [&](Config& config) {
        config.OnGrow = [&](const std::string& option, int count) {
            home.Note(Format("{} = {}", option, count));
            return saved;
        };
    });
    const std::string grown =
        "timers = 5, a home controller asked for 5 timers (now 3); restarting to add them";
    // The first case doesn't really add timers, so the count is still 3 in the later ones. Asking
    // for these 3 succeeds without a call to OnGrow. The last request is valid JSON, but its
    // padding takes it over the limit of 64 bytes.
    const struct {
        const char* request;
        const char* want;
        std::string happened;
    } cases[] = {
        {R"({"kind":"timer","count":5})", "ok", grown},
        {R"({"kind":"timer","count":3})", "ok", ""},
        {R"({"kind":"timer","count":20})", "im: CONSTRAINT_ERROR", ""},  // 17 more
        {R"({"kind":"timer","count":50})", "im: CONSTRAINT_ERROR", ""},
        {R"({"kind":"timer","count":-1})", "im: CONSTRAINT_ERROR", ""},
        {R"({"kind":"timers","count":5})", "im: CONSTRAINT_ERROR", ""},
        {R"({"kind":"timer","count":5,"x":1})", "im: CONSTRAINT_ERROR", ""},
        {R"({"kind":"timer","count":5}                                       )",
         "im: CONSTRAINT_ERROR", ""},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(home.Write(1, 0x24, matter::Text(c.request)), c.want) << c.request;
        EXPECT_EQ(home.Happened(), c.happened) << c.request;
    }
    saved = ErrCountGiven;
    EXPECT_EQ(home.Write(1, 0x24, request), "im: CONSTRAINT_ERROR");
    // OnGrow was called and noted its arguments, but this error isn't logged.
    EXPECT_EQ(home.Happened(), "timers = 5");
    saved = Error("disk full");
    EXPECT_EQ(home.Write(1, 0x24, request), "im: FAILURE");
    // An error that isn't the requester's fault is logged with its reason, while the controller
    // sees just a general failure.
    EXPECT_EQ(home.Happened(), "timers = 5, growing timer: disk full");
}

}  // namespace
}  // namespace tarnwel::helper
