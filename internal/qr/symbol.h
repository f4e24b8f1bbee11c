#pragma once

#include <vector>

#include "base/bytes.h"
#include "internal/qr/qr.h"

namespace tarnwel::qr {

// A symbol during drawing.
class symbol {
public:
    explicit symbol(int version);  // draws everything that doesn't depend on the text

    void Place(ByteView codewords);
    void FlipMask(int mask);  // a second call undoes it
    void WriteFormat(Level level, int mask);
    int Penalty() const;  // lower is easier to read

    int Size() const { return size; }
    const std::vector<bool>& Dark() const { return dark; }

private:
    size_t at(int row, int column) const { return static_cast<size_t>(row * size + column); }
    void setFunction(int row, int column, bool isDark);
    void drawFinder(int row, int column);
    void drawAlignment(int row, int column);
    void drawAlignments();
    void drawVersion();
    int penaltyOfLine(const std::vector<bool>& line) const;
    int penaltyOfSquares() const;

    const int version;
    const int size;
    std::vector<bool> dark;
    std::vector<bool> function;  // modules that hold no data and are never masked
};

}  // namespace tarnwel::qr
