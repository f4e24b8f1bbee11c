#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "internal/home/snapshot.h"
#include "internal/ui/look/blocks.h"

// The Home tab as data: texts and graphs for the home that the companion app has sent.
namespace tarnwel::ui::homeview {

using look::Tone;

inline constexpr double LowBattery = 20;  // percent

// `unit` is always the home's temperature unit: "F", or anything else for Celsius.

// The line of a control.
struct Shown {
    std::string Label;
    std::string Text;
    homeview::Tone Tone = Tone::Plain;
    std::optional<double> Meter;  // how full a bar beside the text is, from 0 to 100
    std::string_view Icon;        // the accessory's, if this is its first control
};
// None for a control that isn't shown: it only sets another one, or its value has no meaning.
std::optional<Shown> Describe(const home::Control& control, std::string_view unit);

// How the history of a kind of control is drawn.
struct Graph {
    enum class Type : uint8_t { None, Spans, Line };

    Type Is = Type::None;
    // For spans:
    bool (*IsOn)(double value) = nullptr;
    std::string_view Word;  // what "on" means here: "Open"
    bool Alarm = false;
};
Graph GraphOf(std::string_view kind);

// How a line graph's numbers are written.
struct Scale {
    static Scale Degrees(std::string_view unit);
    static Scale Percent();

    double (*Convert)(double value);  // from the control's number
    std::string_view Unit;            // " °F", "%"

    std::string Text(double converted) const;  // "70.6 °F"
};

std::string Tenths(double value);  // rounded, halves away from zero: "21.5", "21"

}  // namespace tarnwel::ui::homeview
