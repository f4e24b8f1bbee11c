/*
 * Converts colours between hue and saturation, CIE x and y, and colour temperature, and computes
 * where a moving colour value is at a given time. A Color holds the fields of all three modes, and
 * Mode says which are the source: XY, HueSat and Temperature read those and convert, mostly by way
 * of x and y. In switches to another mode, while Fill keeps the mode and derives the other fields.
 * Brightness is left out throughout, so RGB values are scaled until the strongest channel is 1.
 */
#include "matter/cluster/color.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace tarnwel::cluster {

namespace {

using std::chrono::milliseconds;

constexpr double steps = 65536;  // the range of a hue and of x and y

struct rgb {
    double r;
    double g;
    double b;
};

// The remainder on a circle, which is never negative.
double around(double value, double circle) {
    const double rest = std::fmod(value, circle);
    return rest < 0 ? rest + circle : rest;
}

// At full brightness.
rgb fromHueSat(double degrees, double saturation) {
    // For 90 degrees and a saturation of 0.5, the sector is 1.5, c is 0.5, x is 0.25 and m is 0.5,
    // which gives 0.75, 1, 0.5.
    const double sector = around(degrees, 360) / 60;
    const double c = std::clamp(saturation, 0.0, 1.0);
    const double x = c * (1 - std::fabs(std::fmod(sector, 2) - 1));
    const double m = 1 - c;
    const std::array<rgb, 6> sectors = {rgb{c, x, 0}, {x, c, 0}, {0, c, x},
                                        {0, x, c},    {x, 0, c}, {c, 0, x}};
    // A tiny negative angle plus 360 can round to 360 itself and give sector 6, one past the
    // table.
    const rgb pure = sectors[std::min<size_t>(static_cast<size_t>(sector), 5)];
    return {pure.r + m, pure.g + m, pure.b + m};
}

Color::Shade toHueSat(const rgb& color) {
    const auto [r, g, b] = color;
    const double max = std::max({r, g, b});
    const double spread = max - std::min({r, g, b});
    // Black and greys have no hue, and the divisions below would be by zero.
    if (max <= 0 || spread <= 0) return {0, 0};
    double hue = 0;
    if (max == r) {
        hue = 60 * std::fmod((g - b) / spread, 6);
    } else if (max == g) {
        hue = 60 * (2 + (b - r) / spread);
    } else {
        hue = 60 * (4 + (r - g) / spread);
    }
    // Between red and blue the hue comes out negative: 1, 0, 0.5 gives -30, which is 330 degrees.
    return {hue < 0 ? hue + 360 : hue, spread / max};
}

// The sRGB curve and its way back.
double linear(double c) { return c <= 0.04045 ? c / 12.92 : std::pow((c + 0.055) / 1.055, 2.4); }
double curved(double c) {
    return c <= 0.0031308 ? 12.92 * c : 1.055 * std::pow(c, 0.4166666666666667) - 0.055;
}

uint16_t toSteps(double part) {
    return static_cast<uint16_t>(std::clamp<double>(std::round(steps * part), 0, maxXY));
}

uint8_t toSat(double percent) {
    return static_cast<uint8_t>(std::round(std::clamp(percent, 0.0, 100.0) * maxSat / 100));
}

}  // namespace

uint16_t hue16(double degrees) {
    // An angle just below 360 can round up to 65536, which the cast turns into 0. That is the same
    // place on the circle.
    return static_cast<uint16_t>(std::lround(around(degrees, 360) * steps / 360));
}

Color HueSatColor(double degrees, double percent) {
    Color color;
    // Mode is left at its default. The saturation is in percent here, but from 0 to 1 in
    // HueSatToXY and XYToHueSat.
    color.Hue = hue16(degrees);
    color.Sat = toSat(percent);
    return color;
}

Color::Point HueSatToXY(double degrees, double saturation) {
    const rgb color = fromHueSat(degrees, saturation);
    const double r = linear(color.r);
    const double g = linear(color.g);
    const double b = linear(color.b);
    const double x = 0.4124 * r + 0.3576 * g + 0.1805 * b;
    const double y = 0.2126 * r + 0.7152 * g + 0.0722 * b;
    const double z = 0.0193 * r + 0.1192 * g + 0.9505 * b;
    const double sum = x + y + z;  // above 0: one channel is always full
    return {x / sum, y / sum};
}

Color::Shade XYToHueSat(double x, double y) {
    // Keeps the divisions below finite when y is 0.
    y = std::max(y, 1e-6);
    const double bigX = x / y;
    const double bigZ = (1 - x - y) / y;
    // Y is taken as 1, so only the proportions of the channels count. Colours outside sRGB give
    // negative channels, which are cut to 0.
    const double r = std::max(3.2406255 * bigX - 1.537208 - 0.4986286 * bigZ, 0.0);
    const double g = std::max(-0.9689307 * bigX + 1.8757561 + 0.0415175 * bigZ, 0.0);
    const double b = std::max(0.0557101 * bigX - 0.2040211 + 1.0569959 * bigZ, 0.0);
    const double max = std::max({r, g, b});
    // Written so that a NaN ends here too; such a point counts as white.
    if (!(max > 0) || !std::isfinite(max)) return {0, 0};
    return toHueSat({curved(r / max), curved(g / max), curved(b / max)});
}

// Kim's approximation of the colours of a glowing body.
Color::Point MiredsToXY(double mireds) {
    // 250 mireds are 4000 K. The formula holds from 1667 to 25000 K, and 0 mireds stands for the
    // hottest end.
    const double t = mireds > 0 ? std::clamp(1e6 / mireds, 1667.0, 25000.0) : 25000;
    const double t2 = t * t;
    const double t3 = t2 * t;
    const double x = t <= 4000 ? -0.2661239e9 / t3 - 0.2343589e6 / t2 + 0.8776956e3 / t + 0.179910
                               : -3.0258469e9 / t3 + 2.1070379e6 / t2 + 0.2226347e3 / t + 0.240390;
    const double x2 = x * x;
    const double x3 = x2 * x;
    if (t <= 2222) return {x, -1.1063814 * x3 - 1.34811020 * x2 + 2.18555832 * x - 0.20219683};
    if (t <= 4000) return {x, -0.9549476 * x3 - 1.37418593 * x2 + 2.09137015 * x - 0.16748867};
    return {x, 3.0817580 * x3 - 5.87338670 * x2 + 3.75112997 * x - 0.37001483};
}

Color::Point Color::XY() const {
    switch (Mode) {
        case ColorMode::XY: return {X / steps, Y / steps};
        case ColorMode::Temperature: return MiredsToXY(Mireds);
        // A Hue of 16384 is a quarter of the circle, 90 degrees.
        default: return HueSatToXY(360 * Hue / steps, static_cast<double>(Sat) / maxSat);
    }
}

Color::Shade Color::HueSat() const {
    if (Mode == ColorMode::HueSat) return {360 * Hue / steps, 100.0 * Sat / maxSat};
    const auto point = XY();
    const auto shade = XYToHueSat(point.X, point.Y);
    // XYToHueSat gives a saturation from 0 to 1, while this method returns percent in every mode.
    return {shade.Hue, 100 * shade.Sat};
}

// McCamy's approximation.
double Color::Temperature() const {
    if (Mode == ColorMode::Temperature) return Mireds;
    const auto [x, y] = XY();
    const double d = 0.1858 - y;
    // The division would blow up here; 40 mireds are 25000 K, the upper end of the range below.
    if (std::fabs(d) < 1e-9) return 40;
    const double n = (x - 0.332) / d;
    const double kelvins = 449 * n * n * n + 3525 * n * n + 6823.3 * n + 5520.33;
    return 1e6 / (std::isnan(kelvins) ? 6500 : std::clamp(kelvins, 1667.0, 25000.0));
}

Color Color::In(ColorMode mode, uint16_t min, uint16_t max) const {
    Color color = *this;
    // A colour that is already in this mode comes back untouched, so `min` and `max` don't apply
    // to its temperature.
    if (mode == Mode) return color;
    color.Mode = mode;
    if (mode == ColorMode::XY) {
        const auto point = XY();
        color.X = toSteps(point.X);
        color.Y = toSteps(point.Y);
    } else if (mode == ColorMode::HueSat) {
        const auto shade = HueSat();
        color.Hue = hue16(shade.Hue);
        color.Sat = toSat(shade.Sat);
    } else {
        // `min` must not be above `max`, or std::clamp has no defined result.
        color.Mireds =
            static_cast<uint16_t>(std::clamp<double>(std::round(Temperature()), min, max));
    }
    return color;
}

Color Color::Fill(uint16_t min, uint16_t max) const {
    // Each conversion starts from the original colour, so rounding errors don't add up, and the
    // fields of its own mode come back exactly as they were.
    const Color xy = In(ColorMode::XY, min, max);
    const Color shade = In(ColorMode::HueSat, min, max);
    Color color = *this;
    color.X = xy.X;
    color.Y = xy.Y;
    color.Hue = shade.Hue;
    color.Sat = shade.Sat;
    color.Mireds = In(ColorMode::Temperature, min, max).Mireds;
    return color;
}

colorAxis::place colorAxis::at(MonoTime now) const {
    const Duration gone = now - start;
    const int64_t ms = gone / milliseconds(1);
    // With `rate` set, `delta` is the change in a second and the move has no end: from 100 with a
    // delta of 50, it is at 225 after 2500 ms.
    if (rate) return {from + ms * delta / 1000, false};
    // At the end the value is exactly `from + delta`, with no rounding. Halfway through a `total`
    // of 400 ms, a delta of 100 has added 50.
    if (gone >= total) return {from + delta, true};
    // A total below a millisecond counts as one: it can't be a divisor.
    return {from + ms * delta / std::max<int64_t>(total / milliseconds(1), 1), false};
}

}  // namespace tarnwel::cluster
