/*
 * Tests the way from packets, pictures and sound to fragments. The Recording tests let ffmpeg make
 * the input, pass it through a muxer and compare checksums of the decoded frames, so these don't
 * depend on the layout of the file. Further checks look at exact octets of single boxes, sizes
 * read from headers, or the order of packets. A muxer keeps its timeline from one fragment to the
 * next, so a test that must begin at zero takes a new one.
 */
#include <gtest/gtest.h>

#include "base/text.h"
#include "media/fmp4/access_unit.h"
#include "media/fmp4/muxer.h"
#include "media/rtp/nal.h"
#include "tests/kit/ffmpeg/ffmpeg.h"
#include "tests/kit/octets.h"

namespace tarnwel::fmp4 {
namespace {

std::vector<SharedUnit> shared(std::span<const AccessUnit> units) {
    std::vector<SharedUnit> all;
    for (const auto& unit : units) all.push_back(std::make_shared<AccessUnit>(unit));
    return all;
}

using kit::FFmpeg;
using kit::FromHex;

constexpr uint32_t tick = 9000;  // time from one picture to the next

// Ten pictures in Annex B. Their size needs cropping.
Bytes encode(std::string_view codec) {
    // Neither side is a multiple of 16, so H.264 codes 112x80 and its SPS must carry a cropping.
    return FFmpeg(Format("-f lavfi -i testsrc=s=100x76:r=10:d=1 -threads 1 {}", codec));
}

// The checksums of the decoded frames of the first stream of this kind.
std::vector<std::string> checksums(ByteView file, char kind = 'v') {
    const Bytes listing = FFmpeg(Format("-threads 1 -i INPUT -map 0:{} -f framemd5", kind), file);
    std::vector<std::string> sums;
    for (const auto word : Words(AsText(listing))) {
        if (word.size() >= 32) sums.emplace_back(word.substr(0, 32));
    }
    return sums;
}

// Splits a stream before each delimiter, which begins with this octet.
std::vector<Bytes> pictures(ByteView stream, uint8_t delimiter) {
    std::vector<Bytes> all;
    for (const auto nal : rtp::SplitAnnexB(stream)) {
        if (nal[0] == delimiter || all.empty()) all.emplace_back();
        Append(all.back(), Bytes{0, 0, 1});
        Append(all.back(), nal);
    }
    return all;
}

// Needs more than four units: the first fragment gets the time of the fifth as its end, so the two
// join without a gap. This moves the muxer's timeline on.
Bytes record(Muxer& muxer, std::span<const AccessUnit> units,
             std::span<const SharedSound> sound = {}) {
    Bytes file = muxer.Init();
    const size_t half = sound.size() / 2;
    Append(file, muxer.Fragment(shared(units.first(4)), units[4].Time, sound.first(half), {}));
    Append(file, muxer.Fragment(shared(units.subspan(4)), {}, sound.subspan(half), {}));
    return file;
}

// The content of the last box of this type.
std::string contentOf(const Bytes& file, std::string_view type) {
    // Searches from the end, so in a fragment with both tracks this finds the box of the sound.
    const size_t at = AsText(file).rfind(type);
    if (at == std::string_view::npos) return "none";
    const ByteView box = ByteView(file).subspan(at - 4);
    return Hex(box.first(ReadBig<uint32_t>(box)).subspan(8));
}

std::string hex(std::string_view digits) { return Hex(FromHex(digits)); }

TEST(Recording, H264FromDisorderedRTPWithSound) {
    const Bytes video = encode("-pix_fmt yuv420p -c:v libx264 -bf 0 -g 4 -qp 5 -aud 1 -f h264");
    std::vector<Bytes> datagrams;
    rtp::Packetizer packetizer(rtp::Codec::H264, 96, 1, 65530);
    uint32_t time = 0xffffc000;
    for (const auto& picture : pictures(video, 0x09)) {
        time += 2 * tick;  // so a lost packet is given up before the end
        packetizer.Packetize(picture, time, [&](const rtp::Packet& packet) {
            rtp::Marshal(packet, datagrams.emplace_back());
        });
    }
    // Swaps 1 with 2, 4 with 5 and so on. Packet 0 stays in front because the first packet to
    // arrive sets where the numbering begins. Packet 3, which is lost later, keeps its place too.
    for (size_t i = 2; i < datagrams.size(); i += 3) std::swap(datagrams[i - 1], datagrams[i]);

    Depacketizer depacketizer;
    // Each call has its own Reorder, but the Depacketizer is shared and keeps the latest parameter
    // sets for the muxers below.
    const auto receive = [&](size_t lost) {
        Reorder reorder;
        std::vector<AccessUnit> units;
        for (size_t i = 0; i < 2 * datagrams.size(); i++) {  // each comes twice
            if (i / 2 == lost) continue;
            reorder.Push(*rtp::Parse(datagrams[i / 2]), [&](const rtp::Packet& packet) {
                if (auto unit = depacketizer.Push(packet)) units.push_back(*std::move(unit));
            });
        }
        return units;
    };
    const auto units = receive(datagrams.size());
    ASSERT_EQ(units.size(), 10U);
    auto muxer = Muxer::NewMuxer(depacketizer.SPS, depacketizer.PPS);
    ASSERT_TRUE(muxer);
    EXPECT_EQ(Format("{}x{}", muxer->Width(), muxer->Height()), "100x76");

    const Bytes sound = FFmpeg("-f lavfi -i sine=r=16000:d=1 -c:a aac -f adts");
    std::vector<SharedSound> aac;
    time = units.front().Time;
    // The step runs after the body, so back() is the frame just read. Its header has 7 octets, as
    // there is no CRC.
    for (ByteView rest = sound; !rest.empty(); rest = rest.subspan(7 + aac.back()->Raw.size())) {
        const auto frame = ParseADTS(rest);
        ASSERT_TRUE(frame);
        muxer->Audio = frame->Format;
        aac.push_back(std::make_shared<SoundFrame>(SoundFrame{time, Copy(frame->Payload)}));
        // A frame is 1024 samples: 1024 / 16000 s * 90000 = 5760 ticks.
        time += 5760;
    }
    const Bytes file = record(*muxer, units, aac);
    const auto want = checksums(video);
    ASSERT_EQ(want.size(), 10U);
    EXPECT_EQ(checksums(file), want);
    EXPECT_EQ(checksums(file, 'a'), checksums(sound, 'a'));

    // A fragment of the first picture is lost. From the next key frame on all is well again.
    const auto damaged = receive(3);
    ASSERT_EQ(damaged.size(), 10U);
    // The first picture still comes out, but without its IDR unit, and Key is set only when one is
    // added.
    EXPECT_FALSE(damaged[0].Key);
    ASSERT_TRUE(damaged[4].Key);
    auto second = Muxer::NewMuxer(depacketizer.SPS, depacketizer.PPS);
    EXPECT_EQ(checksums(record(*second, std::span(damaged).subspan(4))),
              std::vector(want.begin() + 4, want.end()));
}

TEST(Recording, H265) {
    const Bytes video = encode(
        "-pix_fmt yuv420p -c:v libx265 -x265-params "
        "log-level=none:pools=none:bframes=0:keyint=4:open-gop=0:aud=1 -f hevc");
    HEVCFrames frames;
    std::vector<AccessUnit> units;
    uint32_t time = 0;
    for (const auto& picture : pictures(video, 0x46)) {
        auto unit = frames.Unit(picture, time += tick);
        if (!unit.NALs.empty()) units.push_back(std::move(unit));
    }
    ASSERT_EQ(units.size(), 10U);
    EXPECT_TRUE(units[0].Key && !units[1].Key);
    auto muxer = Muxer::NewHEVCMuxer(frames.VPS, frames.SPS, frames.PPS);
    ASSERT_TRUE(muxer);
    EXPECT_EQ(Format("{}x{}", muxer->Width(), muxer->Height()), "100x76");
    // Copied before the recording, so its timeline still stands at zero.
    auto fresh = *muxer;
    EXPECT_EQ(checksums(record(*muxer, units)), checksums(video));

    // The first fragment, two seconds long, is complete at second 18 of 1970.
    const AccessUnit one[] = {{90'000, {}, true}};
    // From 90000 to 270000 are two seconds, so the fragment began at second 16. NTP counts from
    // 1900, which is 0x83aa7e80 seconds earlier, and 16 more make 0x83aa7e90.
    EXPECT_EQ(contentOf(fresh.Fragment(shared(one), 270'000, {}, FromUnix(18)), "prft"),
              hex("01000000 00000001 83aa7e90 00000000 0000000000000000"));
    // The clock goes on from the first fragment and ignores second 99: 16 + 2 = 18 gives
    // 0x83aa7e92. The media time 0x2bf20 is 180000 ticks.
    EXPECT_EQ(contentOf(fresh.Fragment(shared(one), {}, {}, FromUnix(99)), "prft"),
              hex("01000000 00000001 83aa7e92 00000000 000000000002bf20"));
    EXPECT_EQ(ParseHEVCSPS(ByteView(frames.SPS).first(20)).error().Text(), "fmp4: SPS cut short");
}

TEST(ParseSPS, SizesAndFailures) {
    const auto text = [](ByteView nal) {
        const auto sps = ParseSPS(nal);
        return sps ? Format("{}x{}", sps->Width, sps->Height) : sps.error().Text();
    };
    // Cropping counts differently in each: single pixels in 4:4:4, pairs only across in 4:2:2, and
    // rows of one field in the interlaced one.
    for (const auto* options : {"yuv444p", "yuv422p", "yuv420p -flags +ildct"}) {
        const Bytes video = encode(Format("-frames:v 1 -c:v libx264 -pix_fmt {} -f h264", options));
        EXPECT_EQ(text(rtp::SplitAnnexB(video)[0]), "100x76") << options;
    }
    // In the first, da 79 begins with the bits 1 1 011 010 0 1 1, which end in one column and one
    // row of macroblocks. In the fifth, removing the 03 leaves 32 zero bits in a row, one more
    // than a code may have.
    const std::pair<const char*, const char*> cases[] = {
        {"6742001e da 79", "16x16"},
        {"6764001e ad 84 40 5a 79", "16x16"},  // with a scaling list
        {"6742001e da", "fmp4: SPS cut short"},
        {"6742001e da 00 10 0b a0", "fmp4: not an SPS this reads"},  // 1026 macroblocks wide
        {"6742001e 00 00 03 00 00 80", "fmp4: not an SPS this reads"},
        {"6842001e da 79", "fmp4: not an SPS this reads"},
    };
    for (const auto& [nal, want] : cases) EXPECT_EQ(text(FromHex(nal)), want) << nal;
}

Muxer tinyMuxer() { return *Muxer::NewMuxer(FromHex("6742001eda79"), FromHex("68ce")); }

TEST(Muxer, Durations) {
    // A picture lasts until the next one or until `end`. Without an end the last one repeats the
    // length before it, 6006, or takes 3000 if it is alone. A step backwards, as from 50 to 40,
    // and a gap over 900000 ticks count as 3000 too. Differences wrap: from 0xffffffff to 9 is 10.
    const struct {
        std::vector<uint32_t> times;
        std::optional<uint32_t> end;
        uint64_t want;
    } cases[] = {
        {{7}, {}, 3000},      {{0, 6006}, {}, 12012}, {{0}, 900'000, 900'000}, {{0}, 900'001, 3000},
        {{50, 40}, 45, 3005}, {{0xffffffff}, 9, 10},  {{0xfffffff0}, 0, 16},
    };
    for (const auto& c : cases) {
        auto muxer = tinyMuxer();
        std::vector<AccessUnit> units;
        for (const auto time : c.times) units.push_back({time, {}, false});
        muxer.Fragment(shared(units), c.end, {}, {});
        // The second fragment starts where the first one ended, so its start shows the first one's
        // length.
        EXPECT_EQ(contentOf(muxer.Fragment(shared(units), {}, {}, {}), "tfdt"),
                  Format("01000000{:016x}", c.want));
    }
}

TEST(Muxer, Sound) {
    const AccessUnit units[] = {{0, {{0x65}}, true}};
    const auto at = [](uint32_t time) {
        return std::make_shared<SoundFrame>(SoundFrame{time, {0xaa}});
    };
    const SharedSound aac[] = {at(9000)};
    auto muxer = tinyMuxer();
    EXPECT_EQ(muxer.Init().size(), 630U + 6 + 2);
    const Bytes silent = muxer.Fragment(shared(units), {}, aac, {});
    // No sound format is set, so only the picture is written: its length in four octets, then 65.
    EXPECT_EQ(contentOf(silent, "mdat"), "0000000165");
    EXPECT_EQ(contentOf(silent, "trun"),
              hex("00000701 00000001 0000006c 00000bb8 00000005 02000000"));

    muxer = tinyMuxer();
    muxer.Audio = AAC{2, 3, 2};
    EXPECT_EQ(contentOf(muxer.Init(), "esds"),
              hex("00000000 0319 000200 0411 4015 000000 00000000 00000000 0502 1190 060102"));
    // 9000 ticks at 90 kHz are 4800 samples at 48 kHz, or 0x12c0.
    EXPECT_EQ(contentOf(muxer.Fragment(shared(units), {}, aac, {}), "tfdt"),
              "0100000000000000000012c0");
    // The first picture took 3000 ticks, which puts this frame at sample 6400. The gap is shorter
    // than a frame, so it is closed: 4800 + 1024 = 5824, or 0x16c0.
    EXPECT_EQ(contentOf(muxer.Fragment(shared(units), {}, aac, {}), "tfdt"),
              "0100000000000000000016c0");
}

// The start of a fragment's sound and the length of each frame, in samples: "0: 1024 1024".
std::string soundOf(const Bytes& fragment) {
    const Bytes begin = FromHex(contentOf(fragment, "tfdt")),
                run = FromHex(contentOf(fragment, "trun"));
    std::string text = Format("{}:", ReadBig<uint64_t>(ByteView(begin).subspan(4)));
    // The rows come after the flags, the count and the data offset. Each has a length and a size
    // of four octets.
    for (size_t row = 12; row < run.size(); row += 8) {
        text += Format(" {}", ReadBig<uint32_t>(ByteView(run).subspan(row)));
    }
    return text;
}

TEST(Muxer, SoundStaysWithItsPicturesAfterALoss) {
    // A millisecond is 48 samples. A gap shorter than a frame is ignored: 42 ms are 2016 samples,
    // yet the first frame keeps 1024. A longer one stretches the frame before it, so 64 ms give
    // 3072. When 20 s of pictures are missing, the first picture lasts 3000 ticks or 1600 samples,
    // and sound 100 ms after the second is due at 1600 + 4800 = 6400. In the last case it is due
    // at 1600 + 14400 = 16000, which is 13 * 1024 + 2688.
    const struct {
        const char* name;
        std::vector<uint32_t> pictures, sound;  // in milliseconds
        const char* want;
    } cases[] = {
        {"rounded times", {0}, {0, 21, 43, 64}, "0: 1024 1024 1024 1024"},
        {"a late frame", {0}, {0, 42}, "0: 1024 1024"},
        {"two frames lost", {0}, {0, 64}, "0: 3072 1024"},
        {"earlier than the pictures", {1000}, {0, 21}, "0: 1024 1024"},
        {"sound lost over two pictures", {0, 1000}, {100, 1500}, "4800: 67200 1024"},
        // The gap between such pictures is closed, and so is the gap in their sound.
        {"everything lost for 20 s", {0, 20'000}, {0, 20'100}, "0: 6400 1024"},
        // The gap is closed. Sound from within it would delay everything after it.
        {"pictures lost for 20 s",
         {0, 20'000, 20'400},
         {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 20'300},
         "0: 1024 1024 1024 1024 1024 1024 1024 1024 1024 1024 1024 1024 1024 2688 1024"},
    };
    for (const auto& c : cases) {
        auto muxer = tinyMuxer();
        muxer.Audio = AAC{2, 3, 2};
        std::vector<AccessUnit> units;
        for (const auto time : c.pictures) units.push_back({90 * time, {}, true});
        std::vector<SharedSound> sound;
        for (const auto time : c.sound) {
            sound.push_back(std::make_shared<SoundFrame>(SoundFrame{90 * time, {0xaa}}));
        }
        EXPECT_EQ(soundOf(muxer.Fragment(shared(units), {}, sound, {})), c.want) << c.name;
    }
}

TEST(ParseADTS, Frames) {
    // In the first, 01 5f holds a length of 10: a header of 9 with its CRC, and the octet aa. The
    // bb after it is not part of the frame.
    const std::pair<const char*, const char*> cases[] = {
        {"fff05040 015ffc 1234 aa bb", "aa"},  // with a CRC
        {"fff15040 013ffc aa", "refused"},     // longer than the input
        {"fff15040 00dffc aa", "refused"},     // shorter than its header
        {"fff15040 011ffd aa", "refused"},     // two blocks
        {"fff17440 011ffc aa", "refused"},     // no such rate
    };
    for (const auto& [digits, want] : cases) {
        const Bytes octets = FromHex(digits);
        const auto frame = ParseADTS(octets);
        EXPECT_EQ(frame ? Hex(frame->Payload) : "refused", want) << digits;
    }
}

// "1 3-5" is 1, 3, 4, 5.
std::vector<int> numbersOf(std::string_view text) {
    std::vector<int> numbers;
    for (const auto word : Split(text, ' ')) {
        const auto ends = Split(word, '-');
        const int last = std::stoi(std::string(ends.back()));
        for (int n = std::stoi(std::string(ends.front())); n <= last; n++) numbers.push_back(n);
    }
    return numbers;
}

TEST(Reorder, WaitsASecondForAMissingPacket) {
    constexpr int other = 0x10000;  // 65536 is packet 0 of another source
    constexpr int tenASecond = 9000;
    // From 3 to 13 are ten steps, exactly 90000 ticks, so packet 2 is still awaited; 14 makes it
    // 99000. By count, 3 to 2050 are 2048 packets, the most that may wait. Of 1 to 66 the first 64
    // are dropped as late, and 65 begins the new numbering.
    const struct {
        int ticks;  // from packet to packet
        const char *sent, *want;
    } cases[] = {
        {tenASecond, "65535 1 0 0", "65535 0 1"},
        {tenASecond, "1 3-13 2 14", "1-14"},
        {tenASecond, "1 3-14 2 15", "1 3-15"},
        {tenASecond, "1 3 5-13 2 14-16", "1-3 5-16"},
        {1, "1 3-2050 2", "1-2050"},  // its memory has a limit
        {1, "1 3-2051 2", "1 3-2051"},
        {1, "1000 1002 1-66", "1000 1002 65 66"},  // a new numbering
        {1, "1 3 4099 4100", "1 3 4099 4100"},
        {1, "5 7 65542", "5 6"},
    };
    for (const auto& c : cases) {
        Reorder reorder;
        std::vector<int> got;
        for (const int number : numbersOf(c.sent)) {
            rtp::Packet packet;
            packet.Sequence = static_cast<uint16_t>(number);
            // So 65542 is number 6 of source 1, and the change of source drops the waiting 7.
            packet.SSRC = static_cast<uint32_t>(number / other);
            packet.Timestamp = static_cast<uint32_t>(number * c.ticks);
            reorder.Push(packet, [&](const rtp::Packet& due) { got.push_back(due.Sequence); });
        }
        EXPECT_EQ(got, numbersOf(c.want)) << c.sent;
    }
}

TEST(Depacketizer, APictureCannotGrowWithoutEnd) {
    Depacketizer depacketizer;
    rtp::Packet packet;
    const auto push = [&](const Bytes& payload) {
        packet.Payload = payload;
        // A gap in the numbers would discard the fragments before the limit is reached.
        packet.Sequence++;
        return depacketizer.Push(packet);
    };
    Bytes middle(1 << 20, 0x05);
    middle[0] = 0x7c;
    push({0x7c, 0x85});
    // With the header octet, eight of these make 8388593 octets, just below the limit of 8388608.
    // The ninth goes over it and discards the unit, so the last fragment finds nothing to end.
    for (int i = 0; i < 9; i++) push(middle);
    push({0x7c, 0x45});
    for (size_t i = 0; i <= Depacketizer::MaxNALs; i++) push({0x41});
    packet.Timestamp++;
    // The new time ends the picture, and the empty payload adds nothing to the next.
    const auto unit = push({});
    ASSERT_TRUE(unit);
    EXPECT_FALSE(unit->Key);
    EXPECT_EQ(unit->NALs.size(), Depacketizer::MaxNALs);
}

}  // namespace
}  // namespace tarnwel::fmp4
