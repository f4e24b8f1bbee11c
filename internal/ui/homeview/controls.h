#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "internal/home/snapshot.h"
#include "internal/ui/look/blocks.h"

// The Home tab as data: what is said and drawn of the home that the companion app has told of.
namespace tarnwel::ui::homeview {

using look::Tone;

inline constexpr double LowBattery = 20;  // percent

// In all that follows, `unit` is the home's temperature unit: "F", or anything else for Celsius.

// What a control's line says.
struct Shown {
    std::string Label;
    std::string Text;
    homeview::Tone Tone = Tone::Plain;
    std::optional<double> Meter;  // how full a bar beside the text is, from 0 to 100
    std::string_view Icon;        // for an accessory of which this is the first control
};
// None for a control that is left out: it only steers another, or its value means nothing.
std::optional<Shown> Describe(const home::Control& control, std::string_view unit);

// How the history of a kind of control is drawn.
struct Graph {
    enum class Type : uint8_t { None, Spans, Line };

    Type Is = Type::None;
    // Of spans:
    bool (*IsOn)(double value) = nullptr;
    std::string_view Word;  // what "on" means here: "Open"
    bool Alarm = false;
};
Graph GraphOf(std::string_view kind);

// How the numbers of a line are said.
struct Scale {
    static Scale Degrees(std::string_view unit);
    static Scale Percent();

    double (*Convert)(double value);  // from the control's number
    std::string_view Unit;            // " °F", "%"

    std::string Text(double converted) const;  // "70.6 °F"
};

std::string Tenths(double value);  // rounded, halves away from zero: "21.5", "21"

}  // namespace tarnwel::ui::homeview
