/*
 * Checks the live view, its packet reader and the snapshots, the latter two against exact expected
 * text. The MediaReader tests feed octets straight in, with no connection. The Video tests sign in
 * to a fake camera, start a view and push messages at it; the view's own thread turns them into
 * packets, which the callback writes to `got` as text. That text is compared only after `awaitEnd`
 * has destroyed the view and so joined the thread. The CameraPicture tests script the fake
 * camera's replies to one request and compare what Snapshot returns.
 */
#include "internal/drivers/reolink/protocol/live.h"

#include "internal/drivers/reolink/protocol/fake_camera_test.h"
#include "tests/kit/eventually.h"

namespace tarnwel::reolink::protocol {
namespace {

using namespace std::chrono_literals;
using kit::FromHex;
using kit::Show;

// One packet of each kind. The key frame has an extra header of 3 octets, which doesn't count for
// the padding.
const Bytes packets = FromHex(
    "31303032 20000000 000a0000 a0050000 00 19 0000000000000000000000000000"
    "30306463 48323635 0d000000 03000000 40420f00 00000000 aaaaaa 0102030405060708090a0b0c0d 000000"
    "30357762 0300 0300 fff150 0000000000"
    "30317762 0600 0600 0001 0100 7788 0000"
    "39316463 48323634 08000000 00000000 01000000 00000000 1112131415161718");
// What `show` makes of `packets`. The extra header aaaaaa, the padding and the four octets before
// the ADPCM sound must not appear. The time stamp 40420f00 is little-endian 0x000f4240, hence
// 1000000.
constexpr std::string_view shown =
    "2560x1440@25 key H265 1000000 0102030405060708090a0b0c0d aac fff150 adpcm 7788 "
    "frame H264 1 1112131415161718 ";

// Ends each packet with a space, so that the texts of successive calls can simply be joined and
// compared with `shown`.
std::string show(const Media& media) {
    switch (media.Kind) {
        case MediaKind::Info: return Format("{}x{}@{} ", media.Width, media.Height, media.FPS);
        case MediaKind::Aac: return Format("aac {} ", Hex(media.Data));
        case MediaKind::Adpcm: return Format("adpcm {} ", Hex(media.Data));
        default:
            return Format("{} {} {} {} ", media.Kind == MediaKind::KeyFrame ? "key" : "frame",
                          media.Codec, media.Micros, Hex(media.Data));
    }
}

// Puts each kind of damage in front of good packets. The reader must find all five packets again,
// wherever the pieces happen to be cut.
TEST(MediaReader, CutsPacketsOutOfPiecesOfAnySizeAndSkipsDamage) {
    const std::string_view damages[] = {
        "",
        "0102030405",
        "30317762 0600 0600 0100",              // ADPCM with the wrong tag
        "30317762 0300 0300 0001",              // shorter than its own prefix
        "31303031 21000000",                    // information of another size
        "30306463 56503039 08000000 00000000",  // VP09
        "30306463 48323634 01008000 00000000",  // a frame that is one octet too large
        "30306463 48323634 08000000 01040000",  // an extra header that is one octet too large
    };
    for (const auto damage : damages) {
        auto stream = FromHex(damage);
        Append(stream, packets);
        // Runs from single octets up to the whole stream at once, so a cut falls at every
        // position, also inside markers, headers and padding.
        for (size_t size = 1; size <= stream.size(); size++) {
            MediaReader reader;
            std::string got;
            for (size_t at = 0; at < stream.size(); at += size) {
                ASSERT_TRUE(
                    reader.Add(ByteView(stream).subspan(at, std::min(size, stream.size() - at)),
                               [&](const Media& media) { got += show(media); }));
            }
            ASSERT_EQ(got, shown) << damage << " in pieces of " << size;
            // The reader skips octet by octet until a packet fits, so exactly the damage is
            // counted: 5 for 0102030405, and 0 for the empty one.
            ASSERT_EQ(reader.Skipped(), stream.size() - packets.size());
            ASSERT_EQ(reader.Held(), 0U);
        }
    }
}

// The first frame announces 0x00800000 octets, the most allowed, and arrives in full. The second
// also announces 1024 octets of extra header, so it is still incomplete when 24 + 8388608 + 41
// octets are held. That is one more than the reader keeps, and it gives up.
TEST(MediaReader, HoldsTheLargestFrameAndNoMore) {
    size_t size = 0;
    const OnMedia note = [&](const Media& media) { size = media.Data.size(); };
    MediaReader reader;
    EXPECT_TRUE(reader.Add(FromHex("30306463 48323634 00008000 00000000 00000000 00000000"), note));
    EXPECT_TRUE(reader.Add(Bytes(8 << 20), note));
    EXPECT_EQ(size, 8U << 20);
    EXPECT_TRUE(reader.Add(FromHex("30306463 48323634 00008000 00040000 00000000 00000000"), note));
    EXPECT_EQ(Show(reader.Add(Bytes((8 << 20) + 41), note)),
              "reolink: media stream lost its framing");
}

class Video : public CameraTest {
protected:
    Video() {
        camera.WhileSilent = nullptr;
        camera.Answer(command::StartLive, 200, "<Preview/>");
    }

    // Destroys the previous view before clearing `got`, because that view's thread may still be
    // writing to it. The callback can run before `view` is assigned, so an `onMedia` that uses
    // `view` needs its packets sent after this returns.
    void start(std::string_view stream = MainStream) {
        view.reset();
        got.clear();
        conn = camera.SignIn(context);
        conn->Trace = trace;
        auto started = Live(context, std::move(conn), stream, [this](const Media& media) {
            got += show(media);
            if (onMedia) onMedia();
        });
        ASSERT_TRUE(started) << started.error();
        view = *std::move(started);
    }
    // Without a payload, `first` is the body's only part and can itself be the video data. With
    // one, it is the extension in front of the data.
    void send(ByteView first, ByteView payload = {}) {
        camera.Send(command::StartLive, 0, 200, first, payload);
    }
    // Reads the reason before it destroys the view. The destructor waits for the reader thread, so
    // afterwards a test can read `got` and its own variables without a lock.
    std::string awaitEnd() {
        EXPECT_TRUE(kit::Eventually([&] { return view->Done().Ended(); }));
        const auto why = view->Err();
        view.reset();
        return why ? why->Text() : "closed";
    }

    // The order matters: `view` is declared last and therefore destroyed first, while the `got`
    // and `onMedia` that its thread uses still exist.
    Logf trace;
    std::function<void()> onMedia;
    std::string got;
    std::unique_ptr<LiveView> view;
};

// Sends the same packets in every way that binaryData has to tell apart, each in a view of its
// own, since the choice is kept for the length of a view.
TEST_F(Video, MayBePlainPartlyOrFullyEnciphered) {
    const auto extension = [](std::string_view content) {
        return FakeCamera::Sealed(
            Format("{}<Extension>{}</Extension>", FakeCamera::Declaration, content));
    };
    const std::pair<const char*, std::function<void(ByteView)>> ways[] = {
        {"plain", [&](ByteView part) { send(part); }},
        {"plain behind an extension", [&](ByteView part) { send(extension(""), part); }},
        {"enciphered", [&](ByteView part) { send(FakeCamera::Sealed(AsText(part))); }},
        {"enciphered in the older class",
         [&](ByteView part) {
             // A legacy message has no offset field, so the enciphered data is its whole body.
             auto message = EncodeMessage(command::StartLive, 0, Class::LegacyReply, {},
                                          FakeCamera::Sealed(AsText(part)));
             // Octets 16 and 17 hold the cipher marker in this class. They become 0xDD02, which is
             // neither the marker for no cipher nor the one for XOR, and so counts as AES.
             message[16] = 0x02;
             message[17] = 0xDD;
             camera.SendOctets(message);
         }},
        {"first 20 octets",
         [&](ByteView part) {
             // Only the first 20 octets of each message are enciphered and the rest follows as it
             // is, so the length has to be applied to each message anew.
             auto mixed = FakeCamera::Sealed(AsText(part.first(20)));
             Append(mixed, part.subspan(20));
             send(extension("<encryptLen>20</encryptLen>"), mixed);
         }},
        {"more than there are",
         [&](ByteView part) {
             // The number is 2^32 + 1. Cut to 32 bits it would be 1 and leave nearly all the data
             // enciphered; it must be limited to the size of the part instead.
             send(extension("<encryptLen>4294967297</encryptLen>"),
                  FakeCamera::Sealed(AsText(part)));
         }},
    };
    for (const auto& [name, sendPart] : ways) {
        start();
        // Doesn't begin with a packet's marker, so it mustn't settle whether the data is plain
        // before the first real packet comes.
        send(AsBytes("settles nothing"));
        // Cuts the key frame: 32 octets of information, 24 + 3 of headers, then 3 of its 13 data
        // octets. The next part therefore begins without a marker and can only be read by what was
        // settled here or by its own encryptLen.
        sendPart(ByteView(packets).first(62));
        camera.Send(command::KeepAlive, 1, 0, {});
        send(extension("<binaryData>1</binaryData>"));  // doesn't belong to the frame around it
        sendPart(ByteView(packets).subspan(62));
        camera.Send(command::StartLive, 0, 500, {});
        EXPECT_EQ(awaitEnd(), "reolink: the camera ended the video (500)");
        EXPECT_EQ(got, shown) << name;
    }
}

// Closing from the view's own thread must not wait for that thread, or it would wait for itself.
// Closing again later changes nothing.
TEST_F(Video, CanBeClosedFromItsOwnCallback) {
    onMedia = [&] { view->Close(); };
    start(SubStream);
    send(packets);
    EXPECT_TRUE(kit::Eventually([&] { return view->Done().Ended(); }));
    view->Close();
    EXPECT_EQ(awaitEnd(), "closed");
    // All five packets came in one message, but none is delivered after the call that closed the
    // view.
    EXPECT_EQ(got, "2560x1440@25 ");
    const auto preview =
        "<body><Preview version=\"1.1\"><channelId>0</channelId><handle>256</handle>"
        "<streamType>subStream</streamType></Preview></body>";
    EXPECT_EQ(camera.Heard(command::StartLive), preview);
    EXPECT_EQ(camera.Heard(command::StopLive), preview);
}

// Close sends its request while the reader is busy with 200 keep-alives. The camera must hear a
// single stop, although the destructor in `awaitEnd` closes the view once more.
TEST_F(Video, IsClosedWhileItsReaderAnswersKeepAlives) {
    start();
    for (int i = 0; i < 200; i++) camera.Send(command::KeepAlive, 1, 0, {});
    view->Close();
    EXPECT_EQ(awaitEnd(), "closed");
    EXPECT_EQ(camera.Requests(command::StopLive).size(), 1U);
}

// Cancelling the context after the start leaves the view running, as it only limits the start.
// Silence then ends it at 9 + 1 = 10 s and not before.
TEST_F(Video, OutlivesItsStartButNotTenSecondsOfSilence) {
    std::vector<std::string> lines;
    trace = [&](const std::string& line) { lines.push_back(line); };
    camera.On[command::StartLive] = [&](const Request& request) {
        camera.Send(request.Command, request.ID, 200, AsBytes("??00dc"));
    };
    start();
    context.Cancel();
    // Waits until the reader has set its timer. If the clock moved earlier, the timer would start
    // late and the ten seconds wouldn't add up.
    clock.AwaitTimer(10s);
    clock.Advance(9s);
    EXPECT_FALSE(view->Done().Ended());
    clock.Advance(1s);
    EXPECT_EQ(awaitEnd(), "time limit exceeded");
    ASSERT_EQ(lines.size(), 3U);
    EXPECT_EQ(lines[1],
              "data aes=false skipped=0: cmd 3 id 00030000 status 200 class 0000 body 6 payload 0 "
              "raw 6 data 6 3f 3f 30 30 64 63");
    EXPECT_EQ(lines[2], "live view: 1 messages, 2 bytes skipped, 4 held");
}

// Live closes the connection when it fails, so each attempt signs in anew. The callback can be
// null because no attempt gets as far as a packet.
TEST_F(Video, SaysWhyItDidNotStart) {
    const auto refusal = [&](std::string_view stream) {
        return Live(context, camera.SignIn(context), stream, nullptr).error().Text();
    };
    EXPECT_EQ(refusal("main"), "reolink: no stream \"main\"");
    camera.Answer(command::StartLive, 401);
    EXPECT_EQ(refusal(MainStream), "reolink: the camera refused the password");
    camera.Answer(command::StartLive, 421);
    EXPECT_EQ(refusal(MainStream), "reolink: the camera turned the video down (421)");
    camera.On[command::StartLive] = [&](const Request&) { camera.HangUp(); };
    EXPECT_EQ(refusal(MainStream), "reolink: no video from the camera: end of input");
}

using CameraPicture = CameraTest;

TEST_F(CameraPicture, IsAssembledAndChecked) {
    using part = std::pair<uint16_t, Bytes>;
    const auto sealed = [](const char* hex) { return FakeCamera::Sealed(AsText(FromHex(hex))); };
    // The first case sends 3 + 4 octets for a picture of 5, and the last two are dropped. Status
    // 201 ends a picture early: with 3 octets there it is accepted as it is, with none it is an
    // error. The size 8388609 is one octet above 8 MiB.
    const struct {
        const char* size;
        std::vector<part> parts;
        const char* want;
    } cases[] = {
        {"5", {{200, FromHex("ffd801")}, {200, FromHex("0203 0000")}}, "ffd8010203"},
        {"5", {{200, sealed("ffd801")}, {200, sealed("0203")}}, "ffd8010203"},
        {"5", {{0, sealed("ffd801")}, {0, sealed("0203")}}, "ffd8010203"},
        {"5", {{200, FromHex("ffd801")}, {201, {}}}, "ffd801"},
        {"5", {{201, {}}}, "reolink: the picture didn't all come"},
        {"5", {{200, FromHex("89504e47")}}, "reolink: the camera's picture isn't a JPEG"},
        {"5", {{200, FromHex("ffd8")}, {500, {}}}, "reolink: the camera sent no picture (500)"},
        {"5", {{200, FromHex("ffd8")}}, "reolink: no picture from the camera: time limit exceeded"},
        {"0", {}, "reolink: a picture of \"0\" bytes"},
        {"8388609", {}, "reolink: a picture of \"8388609\" bytes"},
    };
    for (const auto& c : cases) {
        camera.On[command::Snapshot] = [&](const Request& request) {
            camera.Send(request.Command, 0, 200, FromHex("ffd8eeeeee"));  // of an earlier request
            camera.Reply(request, 200,
                         Format("<Snap><pictureSize>{}</pictureSize></Snap>", c.size));
            // Looks like a picture but belongs to another command, so it mustn't be taken for a
            // part.
            camera.Send(command::Alarm, 0, 200, FromHex("ffd8eeeeee"));
            for (const auto& [code, data] : c.parts) camera.Send(request.Command, 0, code, data);
        };
        EXPECT_EQ(Show(Snapshot(context, *conn)), c.want);
    }
}

// One octet arrives for each second that passes, while 99 are announced. A limit that began again
// with every message would let this go on; the limit has to cover the whole picture.
TEST_F(CameraPicture, HasATimeoutEvenIfDataKeepsComing) {
    camera.On[command::Snapshot] = [&](const Request& request) {
        camera.Send(request.Command, request.ID, 200,
                    FakeCamera::Sealed(FakeCamera::Document("<pictureSize>99</pictureSize>")),
                    FromHex("ffd8"));
    };
    camera.WhileSilent = [&] {
        clock.Advance(1s);
        camera.Send(command::Snapshot, 0, 200, FromHex("00"));
    };
    EXPECT_EQ(Show(Snapshot(context, *conn, Picture::Sub)), "reolink: the picture didn't all come");
    EXPECT_EQ(camera.Heard(command::Snapshot),
              "<body><Snap version=\"1.1\"><channelId>0</channelId><logicChannel>0</logicChannel>"
              "<time>0</time><fullFrame>0</fullFrame><streamType>sub</streamType></Snap></body>");
}

}  // namespace
}  // namespace tarnwel::reolink::protocol
