#pragma once

#include <cstdint>

#include "base/clock.h"

namespace tarnwel::cluster {

// The form that defines a colour.
enum class ColorMode : uint8_t { HueSat = 0, XY = 1, Temperature = 2 };

// A colour in Matter's three forms. Only the fields of its own mode count until Fill has worked out
// the others.
struct Color {
    ColorMode Mode = ColorMode::HueSat;
    uint16_t Hue = 0;  // 65536 steps around the circle
    uint8_t Sat = 0;   // 0 to 254
    uint16_t X = 0;    // CIE 1931, times 65536; up to 65279
    uint16_t Y = 0;
    uint16_t Mireds = 0;  // a million divided by kelvins

    struct Point {
        double X;
        double Y;
    };
    struct Shade {
        double Hue;  // degrees
        double Sat;  // percent
    };

    bool operator==(const Color&) const = default;

    Point XY() const;
    Shade HueSat() const;
    double Temperature() const;  // mireds

    // The same colour with the other forms worked out. A computed temperature stays within these
    // limits.
    Color Fill(uint16_t min, uint16_t max) const;
    // The same colour in another mode. Only the fields of that mode are worked out.
    Color In(ColorMode mode, uint16_t min, uint16_t max) const;
};

inline constexpr uint8_t maxHue = 254;  // as controllers count it: in 256ths of the circle
inline constexpr uint8_t maxSat = 254;
inline constexpr uint16_t maxXY = 65279;
inline constexpr uint16_t maxMireds = 65279;

Color HueSatColor(double degrees, double percent);

uint16_t hue16(double degrees);
Color::Point HueSatToXY(double degrees, double saturation);  // 0 to 1, as below
Color::Shade XYToHueSat(double x, double y);
Color::Point MiredsToXY(double mireds);

// A timed change of one part of a colour.
struct colorAxis {
    bool on = false;
    bool rate = false;  // without end: `delta` is the change in a second
    int64_t from = 0;
    int64_t delta = 0;  // otherwise the total change
    MonoTime start;
    Duration total{};

    struct place {
        int64_t value;
        bool done;
    };
    place at(MonoTime now) const;
};

}  // namespace tarnwel::cluster
