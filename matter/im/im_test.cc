/*
 * Checks the messages against literal octets in both directions: hex goes through Unmarshal and
 * the fields are compared, and built messages go through Marshal or Encode and are compared as
 * hex. The refusal helpers wrap a block in an otherwise acceptable message and return the error's
 * text, so that one table covers many cases. The last test follows a status through Result and
 * Error. In the octets 15, 16 and 17 open an untagged structure, array and list, 35, 36 and 37 do
 * so with a one-byte tag, and 18 closes the innermost one.
 */
#include <gtest/gtest.h>

#include "matter/im/message.h"
#include "tests/kit/octets.h"

namespace tarnwel::im {
namespace {

using kit::FromHex;
using kit::Show;

// A controller's requests to read the node's vendor and to switch a plug on, and the answer.
constexpr const char* readMaker = "15 36 00 17 24 02 00 24 03 28 24 04 00 18 18 28 03 24 ff 0c 18";
// Endpoint 0x66, cluster 6, command 1. The 35 01 18 after the path is an empty structure of
// fields.
constexpr const char* switchOn =
    "15 28 00 28 01 36 02 15 37 00 24 00 66 24 01 06 24 02 01 18 35 01 18 18 18 24 ff 0c 18";
// The 35 01 after the array's 15 selects the status half of the response, and 24 00 00 is its
// status, success.
constexpr const char* switchedOn =
    "15 28 00 36 01 15 35 01 37 00 24 00 66 24 01 06 24 02 01 18 35 01 24 00 00 18 18 18 18"
    "24 ff 0c 18";

TEST(Message, Read) {
    const auto request = ReadRequest::Unmarshal(FromHex(readMaker));
    ASSERT_TRUE(request) << request.error();
    ASSERT_EQ(request->AttributeRequests.size(), 1U);
    EXPECT_EQ(request->AttributeRequests[0].String(), "0x0/0x28/0x0");
    EXPECT_TRUE(request->EventRequests.empty());
    EXPECT_FALSE(request->FabricFiltered);
}

TEST(Message, Invoke) {
    const auto request = InvokeRequest::Unmarshal(FromHex(switchOn));
    ASSERT_TRUE(request) << request.error();
    ASSERT_EQ(request->InvokeRequests.size(), 1U);
    const auto& command = request->InvokeRequests[0];
    EXPECT_EQ(command.Path.String(), "0x66/0x6/0x1");
    // The fields arrived as 35 01 18 and lost their tag on decoding.
    EXPECT_EQ(Show(command.Fields), "1518");

    InvokeResponseMessage response;
    response.InvokeResponses.push_back({.Status = CommandStatus{.Path = command.Path}});
    // The expected text goes through FromHex and Hex to drop its spaces, since Show prints none.
    EXPECT_EQ(Show(response.Marshal()), Hex(FromHex(switchedOn)));
}

TEST(Message, Subscribe) {
    // Everything of endpoint 1 and its urgent events, from event 9 on; tag 6 means nothing.
    const auto request = SubscribeRequest::Unmarshal(
        FromHex("15 29 00 24 01 02 25 02 2c01 36 03 17 24 02 01 18 18 36 04 17 24 01 01 29 04 18 18"
                "36 05 15 24 01 09 18 18 24 06 07 29 07 36 08 15 37 00 24 01 01 24 02 06 18"
                "24 01 05 18 18 18"));
    ASSERT_TRUE(request) << request.error();
    EXPECT_TRUE(request->KeepSubscriptions);
    // Multi-byte numbers are little-endian: 2c01 is 0x012c, which is 300.
    EXPECT_EQ(request->MinIntervalFloor, 2);
    EXPECT_EQ(request->MaxIntervalCeiling, 300);
    EXPECT_EQ(request->AttributeRequests.at(0).String(), "0x1/*/*");
    EXPECT_EQ(request->EventRequests.at(0).IsUrgent, true);
    EXPECT_EQ(request->EventFilters.at(0).EventMin, 9U);
    EXPECT_TRUE(request->FabricFiltered);
    EXPECT_EQ(request->DataVersionFilters.at(0).Path.Cluster, 6U);
    EXPECT_EQ(request->DataVersionFilters.at(0).DataVersion, 5U);

    EXPECT_EQ(Show(SubscribeResponse{.SubscriptionID = 7, .MaxInterval = 300}.Marshal()),
              "152400072502"
              "2c0124ff0c18");
}

TEST(Message, Write) {
    const auto request = WriteRequest::Unmarshal(FromHex(
        "15 28 01 36 02 15 24 00 05 37 01 24 02 00 24 03 1f 24 04 00 34 05 18 24 02 2a 18 18 18"));
    ASSERT_TRUE(request) << request.error();
    // The request has no member at tag 0, so the flag takes its default instead of being refused.
    EXPECT_FALSE(request->SuppressResponse);
    const auto& item = request->WriteRequests.at(0);
    // The 34 05 in the path is a null list index, which means append.
    EXPECT_EQ(item.Path.String(), "0x0/0x1f/0x0[append]");
    EXPECT_EQ(item.DataVersion, 5U);
    EXPECT_EQ(Show(item.Data), "042a");

    WriteResponse response;
    // The array at tag 0 is written even without entries, unlike the arrays of an empty
    // ReportData.
    EXPECT_EQ(Show(response.Marshal()), "1536001824ff0c18");
    response.WriteResponses.push_back(
        {.Path = item.Path, .Status = {Status::ConstraintError, uint8_t{3}}});
    EXPECT_EQ(Show(response.Marshal()),
              "1536001537002402002403"
              "1f24040034051835012400872401031818"
              "1824ff0c18");
}

TEST(Message, Report) {
    EXPECT_EQ(Show(ReportData{}.Marshal()), "1524ff0c18");

    AttributePath path{.Endpoint = uint16_t{1}, .Cluster = 6U, .Attribute = 0U};
    const AttributeReport attribute{
        .Data = AttributeData{.DataVersion = 9U, .Path = path, .Data = FromHex("09")}};
    const EventReport event{.Data = EventData{.Path = {.Endpoint = uint16_t{1}},
                                              .EventNumber = 3,
                                              .Priority = 1,
                                              .EpochTimestamp = uint64_t{4},
                                              .Data = FromHex("1518")}};
    ReportData report{.SubscriptionID = 5U, .MoreChunkedMessages = true};
    // Reports are held already encoded, so Encode's result is dereferenced here and a failed
    // encoding has to be caught before this point.
    report.AttributeReports.push_back(*Encode(attribute));
    report.EventReports.push_back(*Encode(event));
    EXPECT_EQ(Show(report.Marshal()),
              "15240005"
              "360115350124000937012402012403062404001829021818"
              "18"
              "360215350137002401011824010324020124030435071818"
              "1818"
              "290324ff0c18");

    // Opens the stored bytes again to show that they stand alone as a whole element.
    const auto again = AttributeReport::Decode(*tlv::Decode(report.AttributeReports[0]));
    ASSERT_TRUE(again && again->Data) << "our own report";
    EXPECT_EQ(again->Data->Path.String(), "0x1/0x6/0x0");
}

TEST(Message, ClusterValueMustBeOneElement) {
    // The value 0909 is two elements, and 15 opens a structure without closing it. Write can't
    // report either, so the failure must come out of Encode.
    for (const auto* value : {"", "0909", "15"}) {
        EXPECT_FALSE(Encode(AttributeReport{.Data = AttributeData{.Data = FromHex(value)}}))
            << value;
    }
}

// Returns "accepted" or the error's text, and checks on the way that the error is of kind
// ErrMalformed. EXPECT is used because ASSERT returns without a value and works only in void
// functions.
template <class Message>
std::string refusal(std::string_view octets) {
    const auto message = Message::Unmarshal(FromHex(octets));
    if (message) return "accepted";
    EXPECT_TRUE(Is(message.error(), ErrMalformed));
    return message.error().Text();
}

// Puts one path into AttributeRequests and then closes the array and adds the required fabric
// flag, so the path alone decides the outcome.
std::string refusedPath(const std::string& path) {
    return refusal<ReadRequest>("15 36 00" + path + "18 28 03 18");
}

std::string refusedCommand(const std::string& command) {
    return refusal<InvokeRequest>("15 28 00 28 01 36 02" + command + "18 18");
}

TEST(Message, Refusals) {
    const std::pair<std::string, const char*> cases[] = {
        {refusal<ReadRequest>("15 28 03 18 14"), "tlv: malformed message: data after the element"},
        {refusal<ReadRequest>("16 18"), "tlv: malformed message: not an anonymous structure"},
        {refusal<ReadRequest>("15 28 03 25 ff 0001 18"), "InteractionModelRevision"},
        {refusal<ReadRequest>("15 18"), "IsFabricFiltered missing"},
        {refusal<ReadRequest>("15 37 00 18 28 03 18"), "AttributeRequests is a list, not a array"},
        {refusal<SubscribeRequest>("15 28 00 18"), "MinIntervalFloor missing"},
        {refusal<WriteRequest>("15 28 01 18"), "WriteRequests missing"},
        {refusal<InvokeRequest>("15 28 01 36 02 18 18"), "SuppressResponse missing"},
        {refusal<InvokeRequest>("15 28 00 28 01 18"), "InvokeRequests missing"},
        {refusal<TimedRequest>("15 26 00 00000100 18"), "TimeoutMs"},
        {refusedPath("15 18"), "AttributePathIB is a struct, not a list"},
        {refusedPath("17 20 02 01 18"), "AttributePathIB.Endpoint"},
        {refusedPath("17 26 02 00000100 18"), "AttributePathIB.Endpoint"},
        {refusedCommand("15 37 00 24 02 01 18 18"), "CommandPathIB.Cluster missing"},
        {refusedCommand("15 37 00 24 01 06 24 02 01 18 37 01 18 18"),
         "CommandDataIB.Fields is a list, not a struct"},
        {refusedCommand("15 18"), "CommandDataIB.Path missing"},
    };
    // Errors from the TLV layer carry the same prefix, in front of their own, so the table lists
    // only what follows it.
    for (const auto& [refused, want] : cases) {
        EXPECT_EQ(refused, std::string("im: malformed message: ") + want);
    }
    // An empty WriteRequests array is accepted, while the table above shows that an absent one is
    // refused.
    EXPECT_EQ(refusal<WriteRequest>("15 28 01 36 02 18 18"), "accepted");
    // Unknown members, and a repeated one.
    EXPECT_EQ(refusedPath("17 24 02 01 20 02 01 04 07 24 63 01 18"), "accepted");
}

TEST(Status, ConvertsToAnError) {
    // The lambda returns a bare Status or a StatusIB, and both convert to a failed Result. The
    // limit is 254, so 255 is the first level refused for being too high.
    const auto change = [](int level) -> Result<int> {
        if (level > 254) return Status::ConstraintError;
        if (level < 0) return StatusIB{Status::Failure, uint8_t{2}};
        return level;
    };
    EXPECT_EQ(StatusOf(change(1)), StatusIB{});
    EXPECT_EQ(StatusOf(change(255)), StatusIB{Status::ConstraintError});
    // Wrapping an error in more context must keep its status and cluster code. The extra
    // parentheses stop the macro from splitting its argument at the comma inside the braces.
    EXPECT_EQ(StatusOf(Wrap("lamp", change(-1).error())), (StatusIB{Status::Failure, uint8_t{2}}));
    // An error that carries no status is reported as a general failure.
    EXPECT_EQ(StatusOf(Error("anything")), StatusIB{Status::Failure});
    EXPECT_EQ(change(255).error().Text(), "im: CONSTRAINT_ERROR");
    EXPECT_EQ(AsError(static_cast<Status>(2)).Text(), "im: status 0x02");
}

}  // namespace
}  // namespace tarnwel::im
