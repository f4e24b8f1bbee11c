/*
 * Checks the parsers against tables of texts and the results expected of them. Each result is
 * turned into one line of text, so that a case is just a pair of strings and a failure prints the
 * input.
 */
#include <gtest/gtest.h>

#include "internal/drivers/harmony/client.h"

namespace tarnwel::harmony {
namespace {

// Gives "now 7" for a change, "3: " with the data or the error for an answer, and an empty text
// for an ignored message.
std::string text(const Message& message) {
    if (const auto* change = std::get_if<ActivityChanged>(&message)) return "now " + change->ID;
    const auto* answer = std::get_if<Answer>(&message);
    if (answer == nullptr) return "";
    return answer->ID + ": " +
           (answer->Data ? json::Encode(*answer->Data) : answer->Data.error().Text());
}

TEST(Message, AnswersAndNotifications) {
    // Has an id on purpose: the type must still make it a notification.
    const auto digest = [](const std::string& data) {
        return R"({"type":"connect.stateDigest?notify","id":1,"data":)" + data + "}";
    };
    // 299 is the last code that succeeds and 300 the first that fails. Missing data is encoded as
    // null.
    const std::pair<std::string, const char*> cases[] = {
        {R"({"id":3,"code":200,"data":[1]})", "3: [1]"},
        {R"({"id":3e0,"code":"299"})", "3: null"},
        {R"({"id":"3","code":401,"msg":"Unauthorized"})", "3: harmony: hub said 401 Unauthorized"},
        {R"({"id":"3","code":"300","msg":"No\nway"})", "3: harmony: hub said 300 No way"},
        {R"({"id":true,"code":200})", ""},
        {"[3]", ""},
        {digest(R"({"activityId":"7","activityStatus":0})"), "now -1"},
        {digest(R"({"activityId":"7","activityStatus":1})"), ""},
        {digest(R"({"activityId":7,"activityStatus":"2"})"), "now 7"},
        {digest(R"({"activityStatus":2})"), ""},
        {digest("7"), ""},
        {R"({"type":"harmony.engine?startActivityFinished","data":{"activityId":-1}})", "now -1"},
    };
    for (const auto& [said, want] : cases) EXPECT_EQ(text(ParseMessage(said)), want) << said;
}

TEST(Message, Provisioning) {
    // The port and path are cut from the domain, "::" is no URL and leaves it empty, and a large
    // number is written out in full.
    const std::pair<const char*, const char*> cases[] = {
        {R"({"data":{"activeRemoteId":12345678,"discoveryServer":"https://a.test:8/D"}})",
         "12345678 at a.test"},
        {R"({"data":{"activeRemoteId":1.2e21,"discoveryServer":"::"}})",
         "1200000000000000000000 at "},
        {R"({"code":417})", "harmony: the hub gave no remote ID"},
    };
    for (const auto& [body, want] : cases) {
        const auto hub = ParseProvision(body);
        EXPECT_EQ(hub ? hub->RemoteID + " at " + hub->Domain : hub.error().Text(), want);
    }
}

}  // namespace
}  // namespace tarnwel::harmony
