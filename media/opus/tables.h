#pragma once

#include <array>
#include <cstdint>

// The constants of CELT's mode for 48 kHz (RFC 6716, section 4.3) that wideband mono frames of 20
// ms need. Amounts of bits are in eighths, unless they are called whole.
namespace tarnwel::opus {

inline constexpr int bands = 17;   // up to 8 kHz
inline constexpr int frameLM = 3;  // a frame is 2.5 ms, doubled this many times
inline constexpr int oneBit = 8;
inline constexpr int maxFineBits = 8;  // whole bits, for a band's energy

template <class T>
using perBand = std::array<T, bands>;

// Where the bands begin, in lines of a frame of 2.5 ms.
inline constexpr std::array<int, bands + 1> eBands = {0,  1,  2,  3,  4,  5,  6,  7,  8,
                                                      10, 12, 14, 16, 20, 24, 28, 34, 40};
constexpr int widthOf(int band) { return eBands[band + 1] - eBands[band]; }
inline constexpr perBand<int> logN = {0, 0, 0, 0,  0,  0,  0,  0, 8,
                                      8, 8, 8, 16, 16, 16, 21, 21};  // logarithms of the widths

inline constexpr perBand<float> eMeans = {6.4375F, 6.25F,  5.75F,   5.3125F, 5.0625F, 4.8125F,
                                          4.5F,    4.375F, 4.875F,  4.6875F, 4.5625F, 4.4375F,
                                          4.875F,  4.625F, 4.3125F, 4.5F,    4.375F};

// How a band's energy is predicted: from the frame before (alpha) and the band below (beta). The
// rest is coded with Laplace's distribution: the probability of zero and the decay, in 256ths.
struct energyModel {
    float alpha;
    float beta;
    perBand<uint8_t> zero;
    perBand<uint8_t> decay;
};
inline constexpr energyModel interModel = {
    .alpha = 0.5F,
    .beta = 0.20001220703125F,
    .zero = {42, 96, 108, 111, 117, 123, 120, 119, 127, 134, 139, 147, 152, 158, 154, 166, 173},
    .decay = {121, 66, 43, 40, 44, 32, 36, 33, 33, 34, 21, 23, 20, 25, 26, 21, 16},
};
inline constexpr energyModel intraModel = {
    .alpha = 0.0F,
    .beta = 0.149993896484375F,
    .zero = {22, 63, 74, 84, 92, 103, 96, 96, 101, 107, 113, 118, 125, 118, 117, 135, 137},
    .decay = {178, 114, 82, 83, 82, 62, 72, 67, 73, 72, 55, 52, 52, 52, 55, 49, 39},
};

// Distributions. Each value is the rest of the total after that symbol.
inline constexpr uint8_t smallEnergyICDF[] = {2, 1, 0};                              // of 4
inline constexpr uint8_t spreadICDF[] = {25, 23, 2, 0};                              // of 32
inline constexpr uint8_t trimICDF[] = {126, 124, 119, 109, 87, 41, 19, 9, 4, 2, 0};  // of 128

// By quality and band, in 32nds of a bit for each line.
inline constexpr perBand<uint8_t> bandAllocation[] = {
    {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0},
    {90, 80, 75, 69, 63, 56, 49, 40, 34, 29, 20, 18, 10, 0, 0, 0, 0},
    {110, 100, 90, 84, 78, 71, 65, 58, 51, 45, 39, 32, 26, 20, 12, 0, 0},
    {118, 110, 103, 93, 86, 80, 75, 70, 65, 59, 53, 47, 40, 31, 23, 15, 4},
    {126, 119, 112, 104, 95, 89, 83, 78, 72, 66, 60, 54, 47, 39, 32, 25, 17},
    {134, 127, 120, 114, 103, 97, 91, 85, 78, 72, 66, 60, 54, 47, 41, 35, 29},
    {144, 137, 130, 124, 113, 107, 101, 95, 88, 82, 76, 70, 64, 57, 51, 45, 39},
    {152, 145, 138, 132, 123, 117, 111, 105, 98, 92, 86, 80, 74, 67, 61, 55, 49},
    {162, 155, 148, 142, 133, 127, 121, 115, 108, 102, 96, 90, 84, 77, 71, 65, 59},
    {172, 165, 158, 152, 143, 137, 131, 125, 118, 112, 106, 100, 94, 87, 81, 75, 69},
    {200, 200, 200, 200, 200, 200, 200, 200, 198, 193, 188, 183, 178, 173, 168, 163, 158},
};
// The most that a band can use, in the same unit, less 64.
inline constexpr perBand<uint8_t> cacheCaps = {193, 193, 193, 193, 193, 193, 193, 193, 193,
                                               193, 193, 193, 194, 194, 194, 184, 184};

// The cost of pulses in a band or a part of it. The index, by LM + 1 and band, leads to the number
// of steps. After that comes the cost of each step, less one.
inline constexpr perBand<int16_t> cacheIndex[] = {
    {-1, -1, -1, -1, -1, -1, -1, -1, 0, 0, 0, 0, 41, 41, 41, 82, 82},
    {0, 0, 0, 0, 0, 0, 0, 0, 41, 41, 41, 41, 123, 123, 123, 164, 164},
    {41, 41, 41, 41, 41, 41, 41, 41, 123, 123, 123, 123, 240, 240, 240, 266, 266},
    {123, 123, 123, 123, 123, 123, 123, 123, 240, 240, 240, 240, 305, 305, 305, 318, 318},
    {240, 240, 240, 240, 240, 240, 240, 240, 305, 305, 305, 305, 343, 343, 343, 351, 351},
};
inline constexpr uint8_t cacheBits[] = {
    40,  7,   7,   7,   7,   7,   7,   7,   7,   7,   7,   7,   7,   7,   7,   7,   7,   7,   7,
    7,   7,   7,   7,   7,   7,   7,   7,   7,   7,   7,   7,   7,   7,   7,   7,   7,   7,   7,
    7,   7,   7,   40,  15,  23,  28,  31,  34,  36,  38,  39,  41,  42,  43,  44,  45,  46,  47,
    47,  49,  50,  51,  52,  53,  54,  55,  55,  57,  58,  59,  60,  61,  62,  63,  63,  65,  66,
    67,  68,  69,  70,  71,  71,  40,  20,  33,  41,  48,  53,  57,  61,  64,  66,  69,  71,  73,
    75,  76,  78,  80,  82,  85,  87,  89,  91,  92,  94,  96,  98,  101, 103, 105, 107, 108, 110,
    112, 114, 117, 119, 121, 123, 124, 126, 128, 40,  23,  39,  51,  60,  67,  73,  79,  83,  87,
    91,  94,  97,  100, 102, 105, 107, 111, 115, 118, 121, 124, 126, 129, 131, 135, 139, 142, 145,
    148, 150, 153, 155, 159, 163, 166, 169, 172, 174, 177, 179, 35,  28,  49,  65,  78,  89,  99,
    107, 114, 120, 126, 132, 136, 141, 145, 149, 153, 159, 165, 171, 176, 180, 185, 189, 192, 199,
    205, 211, 216, 220, 225, 229, 232, 239, 245, 251, 21,  33,  58,  79,  97,  112, 125, 137, 148,
    157, 166, 174, 182, 189, 195, 201, 207, 217, 227, 235, 243, 251, 17,  35,  63,  86,  106, 123,
    139, 152, 165, 177, 187, 197, 206, 214, 222, 230, 237, 250, 25,  31,  55,  75,  91,  105, 117,
    128, 138, 146, 154, 161, 168, 174, 180, 185, 190, 200, 208, 215, 222, 229, 235, 240, 245, 255,
    16,  36,  65,  89,  110, 128, 144, 159, 173, 185, 196, 207, 217, 226, 234, 242, 250, 11,  41,
    74,  103, 128, 151, 172, 191, 209, 225, 241, 255, 9,   43,  79,  110, 138, 163, 186, 207, 227,
    246, 12,  39,  71,  99,  123, 144, 164, 182, 198, 214, 228, 241, 253, 9,   44,  81,  113, 142,
    168, 192, 214, 235, 255, 7,   49,  90,  127, 160, 191, 220, 247, 6,   51,  95,  134, 170, 203,
    234, 7,   47,  87,  123, 155, 184, 212, 237, 6,   52,  97,  137, 174, 208, 240, 5,   57,  106,
    151, 192, 231, 5,   59,  111, 158, 202, 243, 5,   55,  103, 147, 187, 224, 5,   60,  113, 161,
    206, 248, 4,   65,  122, 175, 224, 4,   67,  127, 182, 234};

inline constexpr int exp2Table8[] = {16384, 17866, 19483, 21247,
                                     23170, 25267, 27554, 30048};  // 2^(14 + i/8)

}  // namespace tarnwel::opus
