#pragma once

#include <array>
#include <cstdint>

// Inside this package only: the first octet of every element.
//
//     form of the tag, 3 bits | code of the type, 5 bits

namespace tarnwel::tlv::control {

// Numbers and texts have four codes each: for 1, 2, 4 and 8 octets of value or length.
inline constexpr uint8_t Int = 0x00;
inline constexpr uint8_t Uint = 0x04;
inline constexpr uint8_t False = 0x08;
inline constexpr uint8_t True = 0x09;
inline constexpr uint8_t Float32 = 0x0A;
inline constexpr uint8_t Float64 = 0x0B;
inline constexpr uint8_t String = 0x0C;
inline constexpr uint8_t Octets = 0x10;
inline constexpr uint8_t Null = 0x14;
inline constexpr uint8_t Struct = 0x15;
inline constexpr uint8_t Array = 0x16;
inline constexpr uint8_t List = 0x17;
inline constexpr uint8_t End = 0x18;  // higher codes are reserved

// Each kind of profile tag has two forms: for numbers of 2 and of 4 octets.
inline constexpr uint8_t NoTag = 0;
inline constexpr uint8_t ContextTag = 1;
inline constexpr uint8_t CommonTag = 2;
inline constexpr uint8_t QualifiedTag = 6;  // includes vendor and profile; 4 and 5 imply them

constexpr uint8_t Code(uint8_t octet) { return octet & 0x1F; }
constexpr uint8_t Form(uint8_t octet) { return octet >> 5; }
constexpr uint8_t Make(int form, int code) { return static_cast<uint8_t>(form << 5 | code); }

constexpr uint8_t TagLength(uint8_t form) {
    constexpr std::array<uint8_t, 8> lengths{0, 1, 2, 4, 2, 4, 6, 8};
    return lengths[form];
}

}  // namespace tarnwel::tlv::control
