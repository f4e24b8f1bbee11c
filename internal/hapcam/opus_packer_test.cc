/*
 * Checks the parser and the packer with tables of packets in hexadecimal. The first test compares
 * the frame sizes that opusFrames finds, the second the packets and timestamps that opusPacker
 * emits.
 */
#include "internal/hapcam/opus_packer.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "tests/kit/octets.h"

namespace tarnwel::hapcam {
namespace {

using namespace std::chrono_literals;

// Gives hexadecimal text, two digits for each octet, so octets(301) is 301 octets of ee.
std::string octets(size_t count) { return std::string(2 * count, 'e'); }

// The TOC octets: f8 to fb are 20 ms, 80 is 2.5 ms, 18 is 60 ms.
TEST(Opus, Frames) {
    // In "variable, with long padding", c2 announces two frames with lengths and padding, ff01 is
    // 255 octets of padding and 01 the length of the first frame. "140 ms" is 7 * 20 ms, and "49
    // frames" of 2.5 ms make 122.5 ms, just over the limit.
    const struct {
        const char* name;
        std::string packet;
        const char* sizes;  // null: refused
    } cases[] = {
        {"one", "f8 0102", "2"},
        {"one of nothing", "f8", "0"},
        {"two equal", "f9 01020304", "2 2"},
        {"two different", "fa 01 aa bbcc", "1 2"},
        {"a long length", "fa fc0c" + octets(301), "300 1"},
        {"counted and padded", "fb 42 02 aabb 0000", "1 1"},
        {"variable, with long padding", "fb c2 ff01 01 aa bbcc" + octets(255), "1 2"},
        {"empty", "", nullptr},
        {"odd", "f9 010203", nullptr},
        {"no length", "fa", nullptr},
        {"half a length", "fa fc", nullptr},
        {"length past the end", "fa 02 aa", nullptr},
        {"no frames", "fb 00", nullptr},
        {"140 ms", "fb 07", nullptr},
        {"49 frames", "83 31", nullptr},
        {"doesn't divide", "fb 02 aabbcc", nullptr},
        {"padding past the end", "fb 41 02 aa", nullptr},
        {"endless padding", "fb 41 ffff", nullptr},
        {"a frame too long to regroup", "f8" + octets(1276), nullptr},
    };
    for (const auto& c : cases) {
        const auto packet = kit::FromHex(c.packet);
        const auto contents = opusFrames(packet);
        std::string sizes;
        for (size_t i = 0; contents && i < contents->count; i++) {
            sizes += Format("{} ", contents->frames[i].size());
        }
        // A refused packet leaves the text empty, while a frame without content gives "0", so the
        // two can't be confused.
        EXPECT_EQ(Trim(sizes), c.sizes != nullptr ? c.sizes : "") << c.name;
    }
}

TEST(Opus, Regrouping) {
    // No case flushes at the end, so frames still pending don't appear in the output: dd in "equal
    // frames" and cc in "120 ms at most".
    const struct {
        const char* name;
        Duration packetTime;
        std::vector<std::string> in;  // timestamps start at 0
        std::string out;
    } cases[] = {
        {"long enough", 20ms, {"f8aa", "f9bbcc"}, "0:f8aa 1:f9bbcc "},
        {"no wish", 0ms, {"80aa"}, "0:80aa "},
        {"equal frames", 60ms, {"f8aa", "f9bbcc", "f8dd"}, "0:fb03aabbcc "},
        {"different frames",
         40ms,
         {"f8" + octets(301), "f8aa"},
         "0:fb82fd0c" + octets(301) + "aa "},
        {"another configuration", 60ms, {"f8aa", "18bb"}, "0:f8aa 1:18bb "},
        {"120 ms at most", 200ms, {"18aa", "18bb", "18cc"}, "0:1b02aabb "},
        {"not Opus", 60ms, {"f8aa", "fb00"}, "0:f8aa 1:fb00 "},
    };
    for (const auto& c : cases) {
        std::string out;
        opusPacker packer(c.packetTime, [&](ByteView packet, uint32_t timestamp) {
            out += Format("{}:{} ", timestamp, Hex(packet));
        });
        uint32_t timestamp = 0;
        // The timestamp is the packet's index, so the output shows which packet began a group. The
        // octets live only during the call, so the packer must have copied what it keeps.
        for (const auto& packet : c.in) packer.push(kit::FromHex(packet), timestamp++);
        EXPECT_EQ(out, c.out) << c.name;
    }
}

}  // namespace
}  // namespace tarnwel::hapcam
