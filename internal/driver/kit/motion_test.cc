/*
 * Plays reports to a motion sensor second by second on a fake clock, and compares the recorder's
 * calls and their times with the expected text.
 */
#include "internal/driver/kit/motion.h"

#include <gtest/gtest.h>

#include <map>

#include "base/text.h"
#include "tests/kit/accessory/accessory.h"
#include "tests/kit/clock.h"

namespace tarnwel::driver {
namespace {

using namespace std::chrono_literals;

TEST(MotionSensor, HoldsMotionAfterEachReport) {
    enum report : uint8_t { motion, still, close };
    const struct {
        const char* name;
        // Motion is held for 30 seconds and stillness cuts it to 5. So reports at 0 and 20 end at
        // 50, and stillness at 10 ends motion at 15, but at 28 it would mean 33 and the end stays
        // at 30.
        std::map<int, report> at;  // seconds
        const char* want;          // the calls of the recorder, with their times
    } cases[] = {
        {"extended", {{0, motion}, {20, motion}}, "0:true 20:true 50:false "},
        {"cut short", {{0, motion}, {10, still}}, "0:true 15:false "},
        {"never made longer by stillness", {{0, motion}, {28, still}}, "0:true 30:false "},
        {"stillness alone", {{0, still}}, ""},
        {"again", {{0, motion}, {1, still}, {9, motion}}, "0:true 6:false 9:true 39:false "},
        {"closed", {{0, motion}, {5, close}, {6, still}, {7, motion}}, "0:true "},
    };
    for (const auto& c : cases) {
        kit::FakeClock clock;
        kit::MemoryIDs ids;
        hap::Builder builder(ids, "camera:1", {});
        const auto start = clock.Now().Mono;
        std::string told;
        bool recording = false;
        MotionSensor sensor(builder, "Yard", clock, [&](bool moving) {
            told += Format("{}:{} ", (clock.Now().Mono - start) / 1s, moving);
            recording = moving;
        });
        const auto detected = sensor.Service->Char(hap::characteristic::MotionDetected);
        for (int second = 0; second < 90; second++, clock.Advance(1s)) {
            if (const auto due = c.at.find(second); due != c.at.end()) {
                if (due->second == motion) sensor.Detect(30s);
                if (due->second == still) sensor.Shorten(5s);
                if (due->second == close) sensor.Close();
            }
            // Home and the recorder must agree at every second. This holds after Close too, when
            // both keep their last value.
            ASSERT_EQ(detected->Value(), hap::Value(recording)) << c.name << " at " << second;
        }
        EXPECT_EQ(told, c.want) << c.name;
    }
}

}  // namespace
}  // namespace tarnwel::driver
