/*
 * Checks the client's requests and its reading of the players' documents without a player. A fake
 * web client gives the prepared replies and records the requests, and Show turns values and errors
 * into text that a table can hold. Only the event test opens a real connection, over which it
 * delivers events to the client's callback.
 */
#include "internal/drivers/sonos/client.h"

#include <gtest/gtest.h>

#include "platform/http/url.h"
#include "platform/http/wire.h"
#include "platform/net/tcp.h"
#include "platform/xml/xml.h"
#include "tests/kit/clock.h"
#include "tests/kit/http.h"
#include "tests/kit/octets.h"

namespace tarnwel::sonos {
namespace {

using kit::Reply;
using kit::Show;

// The order of the members matters: the context needs the clock and the client keeps a reference
// to the web client, so each is built after what it uses.
class SonosClient : public testing::Test {
protected:
    kit::FakeClock clock;
    const Context context = Context::Root(clock);
    kit::FakeClient web;
    const Client client{web, "fe80::1"};
};

TEST_F(SonosClient, ARequestOnTheWire) {
    web.Answer("http://", Reply(""));
    // 120 is out of range and the body below carries 100, so the client limits the level before it
    // sends it. The empty answer counts as success.
    EXPECT_EQ(Show(client.SetVolume(context, 120)), "ok");
    const auto request = web.Requests().at(0);
    EXPECT_EQ(request.Method + ' ' + request.Url,
              "POST http://[fe80::1]:1400/MediaRenderer/RenderingControl/Control");
    EXPECT_EQ(request.Headers.Get("SOAPACTION"),
              "\"urn:schemas-upnp-org:service:RenderingControl:1#SetVolume\"");
    EXPECT_EQ(request.Body,
              R"(<?xml version="1.0" encoding="utf-8"?><s:Envelope )"
              R"(xmlns:s="http://schemas.xmlsoap.org/soap/envelope/" )"
              R"(s:encodingStyle="http://schemas.xmlsoap.org/soap/encoding/"><s:Body>)"
              R"(<u:SetVolume xmlns:u="urn:schemas-upnp-org:service:RenderingControl:1">)"
              R"(<InstanceID>0</InstanceID><Channel>Master</Channel>)"
              R"(<DesiredVolume>100</DesiredVolume></u:SetVolume></s:Body></s:Envelope>)");
}

TEST_F(SonosClient, Answers) {
    // 120 and -3 are brought into 0 to 100, and the last of two volumes counts, whatever its
    // prefix. A volume with a child isn't a leaf, so its text is missing. A fault cut off after
    // the code still gives 402, but 40 without an end tag may be incomplete, so the HTTP status is
    // reported instead.
    const std::tuple<int, const char*, const char*> cases[] = {
        {200, "<s:a><u:b><CurrentVolume>120</CurrentVolume></u:b></s:a>", "100"},
        {200, "<a><CurrentVolume>5</CurrentVolume><x:CurrentVolume>-3</x:CurrentVolume></a>", "0"},
        {200, "<CurrentVolume>5<b/></CurrentVolume>", "sonos: volume \"\""},
        {200, "<CurrentVolume>loud</CurrentVolume>", "sonos: volume \"loud\""},
        {200, "<a><CurrentVolume>5</CurrentVolume>", "sonos: bad reply: "},
        {500, "<a><errorCode>402</errorCode></a>", "sonos: upnp error 402"},
        {500, "<a><errorCode>402</errorCode><cut", "sonos: upnp error 402"},
        {500, "<a><errorCode>40", "sonos: GetVolume: 500 Internal Server Error"},
    };
    for (const auto& [status, body, want] : cases) {
        web.Answer("http://", Reply(body, status));
        const auto got = Show(client.Volume(context));
        // Drops the XML parser's own message, so that the rows don't depend on its wording. Other
        // texts stay whole.
        EXPECT_EQ(got.substr(0, got.find("xml: ")), want) << body;
    }
}

// A soundbar tells for ever that it plays the television. It refuses to pause that, and a speaker
// with nothing to play refuses, too.
TEST_F(SonosClient, OnlyWhatPlaysNeedsAPause) {
    const struct {
        const char *state, *source, *playing, *paused;
    } cases[] = {
        {"PLAYING", "x-sonos-htastream:RINCON_48A6B8B1EC5101400:spdif", "false", "ok"},
        {"PLAYING", "x-sonos-http:song.mp4?sid=204", "true", "sonos: upnp error 701"},
        {"PLAYING", "", "true", "sonos: upnp error 701"},
        {"STOPPED", "", "false", "ok"},
    };
    for (const auto& c : cases) {
        // One body answers the queries for state and source, as each finds its own leaf in it.
        // Other actions fail with 701, so an "ok" from Pause means that the client saw nothing to
        // pause.
        web.Handle("http://", [&](const Context&, const http::ClientRequest& request) {
            const auto body = request.Body;
            if (body.find("u:Get") == body.npos) return Reply("<errorCode>701</errorCode>", 500);
            return Reply(
                Format("<a><CurrentTransportState>{}</CurrentTransportState>"
                       "<TrackURI>{}</TrackURI></a>",
                       c.state, c.source));
        });
        EXPECT_EQ(Show(client.Playing(context)), c.playing) << c.source;
        EXPECT_EQ(Show(client.Pause(context)), c.paused) << c.source;
    }
}

// Sends an event whose group has the subscription as its coordinator, and waits for the answer.
void notify(const Context& context, const std::string& callback, const std::string& subscription) {
    // The coordinator shows in the parsed groups which of the events the client has used.
    const auto groups =
        Format(R"(<ZoneGroups><ZoneGroup Coordinator="{}"/></ZoneGroups>)", subscription);
    const auto body = Format(
        "<e:propertyset><e:property><ZoneGroupState>{}</ZoneGroupState></e:property></"
        "e:propertyset>",
        xml::Escape(groups));
    const http::Request event{.Method = "NOTIFY",
                              .Headers = {{"Host", "box"},
                                          {"SID", subscription},
                                          {"Content-Length", std::to_string(body.size())}},
                              .Body = body};
    const auto url = http::ParseUrl(callback);
    const auto link = net::ConnectTcp(context, url->Host, url->Port).value();
    ASSERT_TRUE(link->Write(context, AsBytes(http::MessageText(event))));
    http::ReadBuffer buffer;
    EXPECT_EQ(http::ReadResponse(context, *link, buffer)->Status, 200);
}

TEST_F(SonosClient, TheGroupsOfAVeryLargeHouseholdComeAsAnEvent) {
    // Fault 501 to the plain query makes the client fall back to a subscription.
    web.Answer("http://", Reply("<a><errorCode>501</errorCode></a>", 500));
    web.Handle("http://127.0.0.1:1400/ZoneGroupTopology/Event",
               [](const Context& context, const http::ClientRequest& request) {
                   auto answer = Reply("");
                   answer.Headers.Add("SID", "uuid:own");
                   if (request.Method != "SUBSCRIBE") return answer;
                   const auto callback = request.Headers.Get("CALLBACK");
                   // Both events arrive before the answer to SUBSCRIBE has told the client its
                   // SID, and the foreign one comes first. The client must therefore not settle
                   // for the first event it gets.
                   for (const auto* subscription : {"uuid:other", "uuid:own"}) {
                       // The header holds the address in angle brackets, which are cut off here.
                       notify(context, callback.substr(1, callback.size() - 2), subscription);
                   }
                   return answer;
               });
    const auto groups = Client(web, "127.0.0.1").Groups(context);
    ASSERT_TRUE(groups) << groups.error();
    EXPECT_EQ(groups->at(0).Coordinator, "uuid:own");
    const auto last = web.Requests().back();
    EXPECT_EQ(last.Method + ' ' + last.Headers.Get("SID"), "UNSUBSCRIBE uuid:own");
}

TEST(Document, GroupsWithAndWithoutTheirWrapper) {
    // The host of A comes out without brackets and port, and the line break in its name becomes a
    // space. The location of B is no URL, so its host is empty, and as a bridge it is hidden.
    const std::string groups =
        R"(<ZoneGroups><ZoneGroup Coordinator="B">)"
        R"(<ZoneGroupMember UUID="A" Location="http://[fd00::7]:1400/x" ZoneName="My&#10;Den"/>)"
        R"(<ZoneGroupMember UUID="B" Location="::" IsZoneBridge="1"/></ZoneGroup></ZoneGroups>)";
    // ZoneGroups is the root of one document and a child of the root in the other, so both
    // searches of ParseGroups are used.
    for (const auto& document : {groups, "<ZoneGroupState>" + groups + "</ZoneGroupState>"}) {
        const auto group = ParseGroups(document).value().at(0);
        std::string text = group.Coordinator;
        for (const auto& one : group.Members) {
            text += Format(" [{},{},{},{}]", one.ID, one.Host, one.Room, one.Hidden);
        }
        EXPECT_EQ(text, "B [A,fd00::7,My Den,false] [B,,,true]");
    }
    EXPECT_EQ(ParseGroups("").error().Text(), "sonos: zone groups: end of input");
}

}  // namespace
}  // namespace tarnwel::sonos
