#include "media/rtp/nal.h"

namespace tarnwel::rtp {

std::vector<ByteView> SplitAnnexB(ByteView stream) {
    std::vector<ByteView> units;
    // No unit ends in a zero: such zeros belong to a start code of four octets, or are padding.
    const auto add = [&](ByteView unit) {
        while (!unit.empty() && unit.back() == 0) unit = unit.first(unit.size() - 1);
        if (!unit.empty()) units.push_back(unit);
    };
    // Searches for the 01, which is much rarer in video than the zeros.
    const auto text = AsText(stream);
    size_t begin = 0;
    for (size_t one = text.find('\1', 2); one != text.npos; one = text.find('\1', one + 1)) {
        if (text[one - 1] != 0 || text[one - 2] != 0) continue;
        if (begin != 0) add(stream.subspan(begin, one - begin));
        begin = one + 1;
    }
    add(stream.subspan(begin));
    return units;
}

}  // namespace tarnwel::rtp
