/*
 * Drives the server with messages from simulated peers and compares what they hear, rendered as
 * text: the opcode, then the fields by number, so "1 {0: 128, 255: 12}" is a status response with
 * status 128. Ask sends one request and returns one answer; longer conversations keep the exchange
 * that Say returns and go on with Hear, Confirm and send. The tests steer the server through state
 * shared with it: the odd cluster's hooks, the rights that the access control grants, the flush
 * hook and a clock that moves when a test advances it. Several checks wait with `until`, because
 * server threads may still be at work after an answer has arrived.
 */
#include "matter/server/shape.h"
#include "matter/server/trial_test.h"

namespace tarnwel::server {
namespace {

// Collects the status codes of a report in order, each followed by a space. It looks for the end
// of a path and the start of its status, ten characters in all, and copies up to the next comma or
// brace: "[9, 6, 0], 1: {0: 127}" gives "127 ". Reports that carry data don't match, so a read
// that succeeds gives "".
std::string statuses(const std::string& report) {
    std::string all;
    for (size_t at = 0; (at = report.find("], 1: {0: ", at)) != std::string::npos; at++) {
        all += report.substr(at + 10, report.find_first_of(",}", at + 10) - at - 10) + " ";
    }
    return all;
}

size_t count(const std::string& text, const std::string& part) {
    size_t times = 0;
    // The search goes on one character after each match, so overlapping matches count too.
    for (size_t at = 0; (at = text.find(part, at)) != std::string::npos; at++) times++;
    return times;
}

void send(const Peer::Exchange& on, Opcode opcode, const Bytes& payload) {
    on->Send(static_cast<uint8_t>(opcode), payload);
}

// A path that names endpoint, cluster and attribute is answered with a status when it fails, while
// a path with gaps silently leaves out what it can't read. The stranger gets 126 for attribute 99
// where others get 134: a peer without rights doesn't learn whether an attribute exists.
TEST_F(ServerTest, StatusesOfConcretePaths) {
    const struct {
        Peer& by;
        im::AttributePath path;
        const char* status;  // decimal, as the report shows it
    } cases[] = {
        {*admin, Attribute(9, 6, 0), "127 "},
        {*admin, Attribute(1, 7, 0), "195 "},
        {*admin, Attribute(1, 6, 99), "134 "},
        {*admin, Attribute(1, oddID, odd::Hidden), "143 "},
        {*admin, Attribute(1, oddID, odd::Broken), "156 "},
        {*admin, Attribute(1, oddID, odd::Own), "1 "},
        {*stranger, Attribute(1, 6, 0), "126 "},
        {*stranger, Attribute(1, 6, 99), "126 "},
        {*commissioner, Attribute(1, 6, 99), "134 "},
        {*admin, Attribute(9), ""},
        {*stranger, Attribute({}), ""},
    };
    for (const auto& c : cases) {
        const auto report =
            c.by.Ask(Opcode::ReadRequest, matter::ReadRequest({.Attributes = {c.path}}));
        EXPECT_EQ(statuses(report), c.status) << c.path.String() << report;
    }
    // A read that asks for nothing is refused as a whole, with a status response in place of a
    // report.
    EXPECT_EQ(admin->Ask(Opcode::ReadRequest, matter::ReadRequest({})), "1 {0: 128, 255: 12}");
    // Only what all clusters have can be asked of all.
    for (const auto& [attribute, answer] : {std::pair{0U, "1 {0: 128"}, {0xFFFDU, "5 {1: ["}}) {
        const matter::Asked everywhere{.Attributes = {Attribute(1, {}, attribute)}};
        const auto read = admin->Ask(Opcode::ReadRequest, matter::ReadRequest(everywhere));
        EXPECT_TRUE(read.starts_with(answer)) << read;
    }
    // A report is something that the server sends itself, so as a request it is refused and
    // logged.
    EXPECT_EQ(admin->Ask(Opcode::ReportData, {}), "1 {0: 128, 255: 12}");
    EXPECT_NE(log.Last().find("unexpected IM opcode 0x5"), std::string::npos);
    server->Close();
    // After Close the server drops messages without an answer, not even an error.
    EXPECT_EQ(admin->Ask(Opcode::ReadRequest, {}), "nothing");
}

TEST_F(ServerTest, ReadsEachAttributeOnceAndOnlyWhatIsNew) {
    // Taken before the reads, which must leave it as it is: the first answer has to carry this
    // very number.
    const uint32_t version = node->Version(1, 6);
    const auto read = [&](const matter::Asked& what) {
        return admin->Ask(Opcode::ReadRequest, matter::ReadRequest(what));
    };
    EXPECT_EQ(
        read({.Attributes = {Attribute(1, 6, 0), Attribute(1, 6, 0)}}),
        Format("5 {{1: [{{1: {{0: {}, 1: [1, 6, 0], 2: false}}}}], 4: true, 255: 12}}", version));
    // The reader names the version that it has already seen. While that is the current one, the
    // whole cluster is left out of the report; a change of the light raises the version, and the
    // same request brings the data again.
    const matter::Asked known{.Attributes = {Attribute(1, 6)}, .Versions = {{{1, 6, 0}, version}}};
    EXPECT_EQ(read(known), "5 {4: true, 255: 12}");
    light->Set(true);
    EXPECT_NE(read(known).find("2: true"), std::string::npos);
}

TEST_F(ServerTest, LongListsTravelInPieces) {
    // The 40 entries have 2000 characters together, more than the default MaxPayload of 1024, but
    // each fits a message by itself. The entry of 1100 and the text of 1200 can't fit even alone,
    // so each ends as status 137 and the read goes on after it.
    for (int i = 0; i < 40; i++) oddCluster->entries.push_back(std::string(50, 'a'));
    oddCluster->entries.push_back(std::string(1100, 'b'));
    oddCluster->textLength = 1200;
    int reads = 0;
    oddCluster->onRead = [&] { reads++; };
    const auto on = admin->Say(
        Opcode::ReadRequest, matter::ReadRequest({.Attributes = {Attribute(1, oddID, odd::List),
                                                                 Attribute(1, oddID, odd::Text)}}));
    std::string all;
    int messages = 0;
    // Field 3 says that more messages follow. The server sends the next one only after a
    // confirmation, so the loop confirms each message but the last.
    for (;;) {
        const auto chunk = admin->Hear(on);
        ASSERT_NE(chunk, "nothing");
        all += chunk;
        messages++;
        if (chunk.find("3: true") == std::string::npos) break;
        Peer::Confirm(on);
    }
    EXPECT_GT(messages, 2);
    EXPECT_EQ(statuses(all), "137 137 ") << "the long entry and the long text";
    EXPECT_EQ(count(all, "\"aaaa"), 40U);
    // One read for the list and one for the text.
    EXPECT_EQ(reads, 2) << "splitting a list does not read it again";
}

// Finds the text length at which both attributes just fill one message, then shows that a single
// octet more forces a second one.
TEST_F(ServerTest, MessagesAreFilledToTheLastOctet) {
    const Scope patience(Context::Root(clock));
    const auto first = [&](size_t text) {
        oddCluster->textLength = text;
        const Bytes both = matter::ReadRequest(
            {.Attributes = {Attribute(1, oddID, odd::Text), Attribute(1, oddID, odd::List)}});
        return *tlv::Decode(admin->Say(Opcode::ReadRequest, both)->Receive(patience)->Payload);
    };
    // Size of the reports in field 1, without the three octets that the array itself takes.
    const auto blocks = [](const tlv::Node& message) { return message.Field(1)->Raw().size() - 3; };
    oddCluster->entries = {"entry"};
    // From 300 characters on, each further character adds one octet. If the reports took 380
    // octets at 300, the longest text would have 300 + 1003 - 380 = 923. Starting below 256 would
    // spoil the sum, because the string's length field then takes one octet less.
    const size_t longest = 300 + 1003 - blocks(first(300));
    EXPECT_EQ(blocks(first(longest)), 1003U);
    EXPECT_FALSE(first(longest).Field(3));
    // The list begins in the rest of the message.
    const auto cut = matter::Show(first(longest + 1));
    // The list opens as an empty array; its only entry has to come in the next message, which "3:
    // true" announces.
    EXPECT_TRUE(cut.ends_with("[1, 4294048769, 0], 2: []}}], 3: true, 255: 12}")) << cut;
}

TEST_F(ServerTest, ALongReadEndsWhenItsReaderFallsSilent) {
    // Enough for more than one message, so that the server has to wait for its reader after the
    // first.
    oddCluster->entries.assign(40, std::string(50, 'a'));
    const struct {
        std::function<void(const Peer::Exchange&)> reader;
        const char* heard;
        std::string_view logged;
    } cases[] = {
        {[](const auto& on) { Peer::Confirm(on, Status::Busy); }, "nothing",
         "chunked read: server: peer answered with a failure status"},
        {[](const auto& on) { send(on, Opcode::InvokeRequest, {}); }, "1 {0: 128, 255: 12}",
         "chunked read: server: expected a status response"},
        {[&](const auto&) {
             // The clock may move only when the server's wait has begun. If it moved earlier, the
             // full 30 seconds of the default ResponseTimeout would still lie ahead and nothing
             // would expire.
             clock.AwaitTimer(30s);
             clock.Advance(30s);
         },
         "nothing", ErrTimeout.Text},
    };
    for (const auto& c : cases) {
        const auto on =
            admin->Say(Opcode::ReadRequest,
                       matter::ReadRequest({.Attributes = {Attribute(1, oddID, odd::List)}}));
        // Takes the first piece off the exchange, so that the next Hear shows the reaction to the
        // reader's behaviour.
        admin->Hear(on);
        c.reader(on);
        EXPECT_EQ(admin->Hear(on), c.heard);
        // The server logs on its own thread, possibly after the peer has heard the end.
        until([&] { return log.Last().ends_with(c.logged); });
    }
}

// If the new version came with the old value, the controller would never ask for the new value.
TEST_F(ServerTest, AChangeWhileReadingMakesTheVersionOld) {
    // Has to be fetched before the request, as the read itself triggers the change.
    const uint32_t before = node->Version(1, oddID);
    // The change strikes in the middle of the read. The report must still carry the version from
    // before it, so that a later read with that version as its filter brings the attribute again.
    oddCluster->onRead = [&] { oddCluster->notifier.Changed({odd::Text}); };
    const auto report = admin->Ask(
        Opcode::ReadRequest, matter::ReadRequest({.Attributes = {Attribute(1, oddID, odd::Text)}}));
    EXPECT_EQ(count(report, Format("{{0: {}, ", before)), 1U) << report;
}

TEST_F(ServerTest, Events) {
    const auto& notifier = oddCluster->notifier;
    // Events are numbered in sequence, so the three have the numbers first, first + 1 and first +
    // 2, shown below as #0, #1 and #2.
    const uint64_t first = notifier.Emit(0, dm::Priority::Info);
    notifier.Emit(1, dm::Priority::Info);              // only administrators may read it
    notifier.Emit(0, dm::Priority::Info, nullptr, 2);  // of another fabric
    const auto other = peer(77, true, 2);
    const auto all = matter::Event({});
    // An event is reported if its number isn't below FirstEvent, its fabric fits and the reader's
    // rights suffice. With FirstEvent = first + 1 the admin gets just #1: #0 is too old and #2
    // belongs to fabric 2. Among the wrong paths, the last one names only an endpoint and so
    // yields no status.
    const struct {
        const char* name;
        Peer& by;
        dm::Privilege held;
        matter::Asked asked;
        const char* want;  // the events in order, then the statuses
    } cases[] = {
        {"each once", *admin, dm::Privilege::Administer, {.Events = {all, all}}, "#0 #1 "},
        {"its own", *other, dm::Privilege::Administer, {.Events = {all}}, "#0 #1 #2 "},
        {"fewer rights", *admin, dm::Privilege::Manage, {.Events = {all}}, "#0 "},
        {"no rights", *stranger, dm::Privilege::Administer, {.Events = {all}}, ""},
        {"from a number",
         *admin,
         dm::Privilege::Administer,
         {.Events = {all}, .FirstEvent = first + 1},
         "#1 "},
        {"wrong paths",
         *admin,
         dm::Privilege::View,
         {.Events = {matter::Event(9, oddID, 0), matter::Event(1, 7, 0), matter::Event(1, oddID, 1),
                     matter::Event(1, oddID, 2), matter::Event(9)}},
         "127 195 126 199 "},
    };
    for (const auto& c : cases) {
        // Rights are looked up while the request is served, so they must be set before it. They
        // don't help the stranger, who gets nothing even with Administer.
        access->held = c.held;
        const auto report = c.by.Ask(Opcode::ReadRequest, matter::ReadRequest(c.asked));
        std::string heard;
        for (const uint64_t i : {0, 1, 2}) {
            const auto event = Format("1: {}, 2: 1, 3: 1792266108000, 7: {{}}", first + i);
            // Adds a mark for each occurrence, so an event reported twice would show as "#0 #0 "
            // and fail the case.
            for (size_t n = count(report, event); n > 0; n--) heard += Format("#{} ", i);
        }
        EXPECT_EQ(heard + statuses(report), c.want) << c.name << ": " << report;
    }
}

// Builds the write of one attribute. Without a version it applies to whatever state the cluster is
// in; with one it is refused, with status 146, unless the cluster still has that version.
im::AttributeData value(const im::AttributePath& path, const tlv::Node& node,
                        std::optional<uint32_t> version = {}) {
    return {version, path, Copy(node.Raw())};
}

TEST_F(ServerTest, Writes) {
    // This attribute holds a single number, so appending to it is refused with 128.
    auto append = Attribute(1, 6, 0x4001);
    append.ListAppend = true;
    auto indexed = Attribute(1, oddID, odd::List);
    // A write can replace a list or append to it, but not address one entry; that gives 128 too.
    indexed.ListIndex = 0;
    const auto time = Attribute(1, 6, 0x4001);
    // The table is built before the first write runs. The wrong version is therefore 9 ahead,
    // since that write may raise the version and could make a nearer number the right one.
    const struct {
        Peer& by;
        im::AttributeData write;
        const char* status;
    } cases[] = {
        {*admin, value(time, matter::Uint(1)), "0 "},
        {*admin, value(Attribute(1, 6), matter::Uint(1)), "128 "},
        {*admin, value(Attribute(1, 6, 0), matter::Uint(1)), "136 "},
        {*admin, value(Attribute(1, 6, 0xFFFD), matter::Uint(1)), "136 "},
        {*stranger, value(Attribute(1, 6, 0), matter::Uint(1)), "126 "},
        {*admin, value(append, matter::Uint(1)), "128 "},
        {*admin, value(time, matter::Uint(1), node->Version(1, 6) + 9), "146 "},
        {*admin, value(time, matter::Truth(true)), "141 "},
        {*admin, value(Attribute(1, oddID, odd::Timed), matter::Uint(1)), "198 "},
        {*admin, value(Attribute(1, 6, 99), matter::Uint(1)), "134 "},
        {*admin, value(indexed, matter::Uint(1)), "128 "},
        {*commissioner, value(Attribute(1, oddID, odd::Own), matter::Uint(1)), "126 "},
    };
    for (const auto& c : cases) {
        const auto answer = c.by.Ask(Opcode::WriteRequest, matter::WriteRequest({c.write}));
        EXPECT_EQ(statuses(answer), c.status) << answer;
    }
    // Claims to be timed though no timed request came before it on the exchange, which fails the
    // whole message and not just one path.
    EXPECT_EQ(admin->Ask(Opcode::WriteRequest,
                         matter::WriteRequest({value(time, matter::Uint(1))}, true)),
              "1 {0: 201, 255: 12}");
}

// Controllers rewrite the access list in this way: "empty, then append".
class ListTest : public ServerTest {
protected:
    // The entries are set directly, without telling the notifier. Each flush appends the list as
    // it stands, so `onDisk` shows both what was saved and how often.
    ListTest() {
        oddCluster->entries = {"old"};
        onFlush = [this] { onDisk += ListText(oddCluster->entries); };
    }

    // An empty array without ListAppend replaces the whole list.
    im::AttributeData empty() const {
        return {version, Attribute(1, oddID, odd::List), Copy(im::EmptyArray)};
    }
    im::AttributeData append(const char* entry) const {
        auto path = Attribute(1, oddID, odd::List);
        path.ListAppend = true;
        return value(path, matter::Text(entry), version);
    }

    // Read once, so later chunks still carry the version from before the rewrite, as a controller
    // would send them.
    const uint32_t version = node->Version(1, oddID);
    std::string onDisk;  // every saved state
};

TEST_F(ListTest, ARewriteKeepsItsRightsToTheEnd) {
    // The first entry written takes away the writer's rights and raises the version, as a new
    // access list may do. What follows in the same write must still pass both checks.
    oddCluster->onWrite = [&] {
        access->held = dm::Privilege::View;
        oddCluster->notifier.Changed({odd::List});
    };
    const auto on =
        admin->Say(Opcode::WriteRequest, matter::WriteRequest({empty(), append("a")}, false, true));
    EXPECT_EQ(statuses(admin->Hear(on)), "0 0 ");
    // Each chunk is flushed before its answer, so the state is on record by the time that the peer
    // hears of it.
    EXPECT_EQ(onDisk, "[a]");
    // Goes on in the same exchange, and so under the rights and version with which the write
    // began.
    send(on, Opcode::WriteRequest, matter::WriteRequest({append("b")}));
    EXPECT_EQ(statuses(admin->Hear(on)), "0 ");
    EXPECT_EQ(onDisk, "[a][a b]");
    // A new exchange is checked afresh. Access comes before the version: the version is out of
    // date too, yet the answer is 126 and not 146.
    EXPECT_EQ(statuses(admin->Ask(Opcode::WriteRequest, matter::WriteRequest({append("c")}))),
              "126 ");
}

TEST_F(ListTest, AWrongChunkEndsTheWrite) {
    const std::tuple<Opcode, Bytes, const char*> cases[] = {
        {Opcode::InvokeRequest, matter::WriteRequest({append("x")}), "1 {0: 128, 255: 12}"},
        {Opcode::WriteRequest, {}, "1 {0: 128, 255: 12}"},
        {Opcode::WriteRequest, matter::WriteRequest({append("x")}, true), "1 {0: 201, 255: 12}"},
    };
    for (const auto& [opcode, payload, want] : cases) {
        const auto on =
            admin->Say(Opcode::WriteRequest, matter::WriteRequest({append("a")}, false, true));
        // Takes the answer to the first chunk; the server now waits for the next one.
        admin->Hear(on);
        send(on, opcode, payload);
        EXPECT_EQ(admin->Hear(on), want);
        // The error closes the conversation, so nothing else comes on this exchange.
        EXPECT_EQ(admin->Hear(on), "nothing");
    }
    // A failed write isn't rolled back: the "a" of each first chunk stays, three in all, while no
    // "x" gets in.
    EXPECT_EQ(ListText(oddCluster->entries), "[old a a a]");
}

TEST_F(ServerTest, Commands) {
    // Atomic because server threads count up while the test polls it.
    std::atomic<int> deferred = 0;
    oddCluster->deferred = [&] { deferred++; };
    // Several commands in one message need references, so that the answers can be told apart, and
    // must have different paths. Otherwise the whole message is refused and none of them runs.
    const struct {
        const char* name;
        Peer& by;
        std::vector<im::CommandData> commands;
        const char* want;
    } cases[] = {
        {"data",
         *admin,
         {Command(1, oddID, 0, 4)},
         "9 {0: false, 1: [{0: {0: [1, 4294048769, 9], 1: {0: 7}, 2: 4}}], 255: 12}"},
        {"a cluster's own status",
         *admin,
         {Command(1, oddID, 2)},
         "9 {0: false, 1: [{1: {0: [1, 4294048769, 2], 1: {0: 1, 1: 3}}}], 255: 12}"},
        {"everywhere",
         *admin,
         {Command({}, 6, 1)},
         "9 {0: false, 1: [{1: {0: [6, 1], 1: {0: 128}}}], 255: 12}"},
        {"no rights",
         *stranger,
         {Command(1, 6, 77)},
         "9 {0: false, 1: [{1: {0: [1, 6, 77], 1: {0: 126}}}], 255: 12}"},
        {"not timed",
         *admin,
         {Command(1, oddID, 1)},
         "9 {0: false, 1: [{1: {0: [1, 4294048769, 1], 1: {0: 198}}}], 255: 12}"},
        {"no fabric yet",
         *commissioner,
         {Command(1, oddID, 2)},
         "9 {0: false, 1: [{1: {0: [1, 4294048769, 2], 1: {0: 126}}}], 255: 12}"},
        {"none", *admin, {}, "1 {0: 128, 255: 12}"},
        {"two without references",
         *admin,
         {Command(1, 6, 1), Command(1, 6, 0)},
         "1 {0: 128, 255: 12}"},
        {"the same twice",
         *admin,
         {Command(1, 6, 1, 1), Command(1, 6, 1, 2)},
         "1 {0: 128, 255: 12}"},
        {"two",
         *admin,
         {Command(1, 6, 1, 1), Command(1, 6, 0, 2)},
         "9 {0: false, 1: [{1: {0: [1, 6, 1], 1: {0: 0}, 2: 1}}, {1: {0: [1, 6, 0], 1: {0: 0}, 2: "
         "2}}], 255: 12}"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(c.by.Ask(Opcode::InvokeRequest, matter::InvokeRequest(c.commands)), c.want)
            << c.name;
    }
    // Of the table, only "data" and "a cluster's own status" reach the odd cluster; the others are
    // refused first or go elsewhere. Deferred work thus also runs after a command that returns a
    // failure of its own.
    until([&] { return deferred == 2; });
    admin->Say(Opcode::InvokeRequest, matter::InvokeRequest({Command(1, oddID, 0)}, false, true));
    until([&] { return deferred == 3; });  // also without an answer
}

TEST_F(ServerTest, TimedInteractions) {
    // Opens the time window and returns its exchange. The request that it is meant for must come
    // on that same exchange.
    const auto begin = [&](uint16_t milliseconds) {
        const auto on = admin->Say(Opcode::TimedRequest, matter::TimedRequest(milliseconds));
        EXPECT_EQ(admin->Hear(on), "1 {0: 0, 255: 12}");
        return on;
    };
    const Bytes command = matter::InvokeRequest({Command(1, oddID, 1)}, true);
    auto on = begin(5000);
    // The limit itself still counts as in time: 5000 ms pass, while 5001 ms give status 148 below.
    clock.Advance(5000ms);
    send(on, Opcode::InvokeRequest, command);
    EXPECT_NE(admin->Hear(on).find("1: {0: 7}"), std::string::npos);

    on = begin(5000);
    send(on, Opcode::WriteRequest,
         matter::WriteRequest({value(Attribute(1, oddID, odd::Timed), matter::Uint(1))}, true));
    EXPECT_EQ(statuses(admin->Hear(on)), "0 ");

    on = begin(5000);
    send(on, Opcode::InvokeRequest, matter::InvokeRequest({Command(1, oddID, 1)}));
    EXPECT_EQ(admin->Hear(on), "1 {0: 201, 255: 12}") << "must say that it is timed";

    on = begin(5000);
    clock.Advance(5001ms);
    send(on, Opcode::InvokeRequest, command);
    EXPECT_EQ(admin->Hear(on), "1 {0: 148, 255: 12}");

    on = begin(5000);
    // Only a write or an invoke may follow a timed request.
    send(on, Opcode::ReadRequest, {});
    EXPECT_EQ(admin->Hear(on), "1 {0: 128, 255: 12}");
}

// Deferred work may close the session. After that only a closed exchange still repeats its last
// message until it arrives.
TEST_F(ServerTest, AnAnswerIsKeptThenSentAndItsExchangeClosedBeforeDeferredWork) {
    const auto on = admin->Say(Opcode::TimedRequest, matter::TimedRequest(5000));
    admin->Hear(on);
    SystemClock real;
    // Tells the state of the exchange: a message has come, the exchange has ended, or neither
    // within the given time. It waits on the real clock, because the test clock stands still here.
    const auto next = [&](Duration patience) {
        const auto message = on->Receive(Scope(Context::Root(real), patience));
        if (message) return "answer ";
        return Is(message.error(), ErrEnd) ? "closed " : "open ";
    };
    std::string seen;
    Signal done;
    // Runs during the flush, when the answer must still be held back. No message is expected, so
    // this wait lasts its full 20 ms and is kept short.
    onFlush = [&] { seen += next(20ms); };
    oddCluster->deferred = [&] {
        // The first look must find the answer already sent, the second the exchange closed.
        for (int i = 0; i < 2; i++) seen += next(kit::Patience);
        done.Set();
    };
    send(on, Opcode::InvokeRequest, matter::InvokeRequest({Command(1, oddID, 1)}, true));
    EXPECT_TRUE(done.Wait(Scope(Context::Root(real), kit::Patience)));
    // Waits for the server's threads, so that none of them still uses the local variables when the
    // test returns.
    server->Close();
    EXPECT_EQ(seen, "open answer closed ");
}

TEST_F(ServerTest, AnswersShareAFlushAndHoldNobodyUp) {
    Signal began;
    Signal goOn;
    const Scope patience(Context::Root(clock));
    std::atomic<int> flushes = 0;
    onFlush = [&] {
        // Only the first flush is held up; later ones return at once.
        if (++flushes > 1) return;
        began.Set();
        EXPECT_TRUE(goOn.Wait(patience));
    };
    const Bytes write =
        matter::WriteRequest({value(Attribute(1, oddID, odd::List), matter::Text("x"))});
    std::vector<Peer::Exchange> writers{admin->Say(Opcode::WriteRequest, write)};
    // The other writes may start only when the first flush is under way. Those made earlier could
    // share it, and the count below would no longer be certain.
    ASSERT_TRUE(began.Wait(patience));
    for (int i = 0; i < 9; i++) writers.push_back(admin->Say(Opcode::WriteRequest, write));

    const Bytes on = matter::InvokeRequest({Command(1, 6, 1)});
    EXPECT_NE(admin->Ask(Opcode::InvokeRequest, on), "nothing") << "it saves nothing";
    SystemClock real;
    // The first writer must still be without an answer, as its flush hasn't returned.
    EXPECT_FALSE(writers.front()->Receive(Scope(Context::Root(real), 20ms)));
    goOn.Set();
    for (const auto& writer : writers) EXPECT_EQ(statuses(admin->Hear(writer)), "0 ");
    // Ten writes take two flushes: one for the first write, and one shared by the nine that were
    // made while it ran.
    EXPECT_EQ(flushes, 2);
}

TEST_F(ServerTest, LimitsWaitingConversations) {
    const Bytes timed = matter::TimedRequest(1000);
    std::vector<Peer::Exchange> waiting;
    // One peer fills all 32 places. Its next request is turned away with 156, but a peer that
    // holds none still gets in, at the cost of one of these.
    for (int i = 0; i < 32; i++) waiting.push_back(stranger->Say(Opcode::TimedRequest, timed));
    EXPECT_EQ(stranger->Hear(waiting.front()), "1 {0: 0, 255: 12}");
    EXPECT_EQ(stranger->Ask(Opcode::TimedRequest, timed), "1 {0: 156, 255: 12}");
    EXPECT_EQ(admin->Ask(Opcode::TimedRequest, timed), "1 {0: 0, 255: 12}")
        << "it replaces another";
    EXPECT_EQ(stranger->Hear(waiting.front()), "nothing");
    until([&] {
        // 31 seconds exceed both the 1000 ms window and the default ResponseTimeout of 30 seconds.
        // The clock moves again in each round, because the server's threads need real time to give
        // up their places.
        clock.Advance(31s);
        return stranger->Ask(Opcode::TimedRequest, timed) == "1 {0: 0, 255: 12}";
    });
}

// Group messages get no answer, so the light, the log and a counter show what happened. The checks
// don't wait, so a group message must be finished when Say returns.
TEST_F(ServerTest, Groups) {
    transport::SessionInfo info{.Group = true, .FirstFabricIndex = 1, .GroupID = 5};
    Peer group([this](const auto& message) { server->Handle(message); }, info, clock);
    access->node = 5;
    group.Say(Opcode::InvokeRequest, matter::InvokeRequest({Command(99, 6, 1)}));
    EXPECT_TRUE(light->On()) << "the endpoint of the sender is not used";
    // A group message can't have had a timed request before it, so this "off" is dropped and the
    // light stays on.
    group.Say(Opcode::InvokeRequest, matter::InvokeRequest({Command(1, 6, 0)}, true));
    EXPECT_TRUE(light->On());
    EXPECT_EQ(count(log.Last(), "bad group invoke (timed true)"), 1U);
    const Bytes write =
        matter::WriteRequest({value(Attribute({}, oddID, odd::Hidden), matter::Text("x"))});
    int writes = 0;
    oddCluster->onWrite = [&] { writes++; };
    group.Say(Opcode::WriteRequest, write);
    // The access control now expects another subject than group 5. The second write is refused
    // with 0x7e, the 126 of the other tests, and the counter stays at 1.
    access->node = 6;
    group.Say(Opcode::WriteRequest, write);
    EXPECT_EQ(writes, 1);
    EXPECT_TRUE(log.Last().ends_with("group write on endpoint 1: 0x7e")) << log.Last();
    group.Say(Opcode::ReadRequest, {});
    EXPECT_NE(log.Last().find("IM opcode 0x2 can't be sent to a group"), std::string::npos);
}

// Clusters outlive the server. One may be reporting a change while the server is destroyed.
TEST_F(ServerTest, CanBeDestroyedWhileAClusterChanges) {
    // The fixture's server goes first, so that the watcher below is registered before the new
    // server's and is told of a change before it.
    server.reset();
    Signal arrived;
    Scope held(Context::Root(clock));
    const auto stop = node->Watch([&](const dm::Change&) {
        arrived.Set();
        // Holds the notification until the scope is cancelled; the test clock doesn't move, so the
        // hour doesn't pass.
        EXPECT_FALSE(Sleep(held, 1h));
    });
    start({});  // is told about changes after the one above
    const Thread driver("driver", [&] { light->Set(true); });
    ASSERT_TRUE(arrived.Wait(held));
    // Must return while the notification is still held up. If the destructor waited for it, the
    // test would hang, since the cancellation comes only afterwards.
    server.reset();
    // Lets the notification go on to the watchers after this one, when the server is already gone.
    held.Cancel();
}

TEST(Shape, HidesContents) {
    const auto node = matter::Value([](tlv::Writer& to) {
        to.StartStruct();
        to.Uint(0, 1);
        to.String(1, "abc");
        to.StartArray(2);
        to.Null(tlv::Anonymous);
        to.Bool(tlv::Anonymous, true);
        to.End();
        to.End();
    });
    // Numbers and truth values are shown, but of a string only the length: "abc" becomes
    // string[3].
    EXPECT_EQ(Shape(node), "{0:uint(0x1) 1:string[3] 2:[null bool(true)]}");
}

}  // namespace
}  // namespace tarnwel::server
