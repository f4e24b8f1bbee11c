/*
 * Picks octets out of answer texts: KeyOf takes field 0 of such a text through OctetsOf, decodes
 * it as TLV and searches the certificate request inside for the key. What isn't found comes back
 * as an empty or default value.
 */
#include "tests/matter/fields.h"

#include <algorithm>

#include "base/text.h"
#include "matter/tlv/fields.h"
#include "tests/kit/octets.h"

namespace tarnwel::matter {

Bytes OctetsOf(const std::string& answer, int field) {
    const auto name = Format("{}: ", field);
    const auto start = answer.find(name);
    if (start == std::string::npos) return {};
    const auto digits = std::string_view(answer).substr(start + name.size());
    return kit::FromHex(digits.substr(0, digits.find_first_not_of("0123456789abcdef")));
}

crypto::PointOctets KeyOf(const std::string& answer) {
    const auto elements = tlv::DecodeStruct(OctetsOf(answer, 0));
    if (!elements) return {};
    const auto request = tlv::Fields(*elements).Octets(1, 0, 1000);
    const auto bits = kit::FromHex("03 42 00 04");  // an uncompressed point in DER
    const auto found = std::search(request.begin(), request.end(), bits.begin(), bits.end());
    // Three octets of header, 03 42 00, and the 65 of the point, which begins with 04, make 68.
    // Copying therefore starts at found + 3.
    if (request.end() - found < 68) return {};
    crypto::PointOctets key;
    std::copy_n(found + 3, key.size(), key.begin());
    return key;
}

}  // namespace tarnwel::matter
