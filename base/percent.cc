/*
 * Copies the octets that may stay and writes the others as a percent sign and two capital hex
 * digits. The percent sign is itself encoded unless `keep` has it, so encoding twice turns "%20"
 * into "%2520".
 */
#include "base/percent.h"

#include "base/text.h"

namespace tarnwel {
namespace {

bool isUnreserved(char octet) {
    return (octet >= 'a' && octet <= 'z') || (octet >= 'A' && octet <= 'Z') ||
           (octet >= '0' && octet <= '9') || octet == '-' || octet == '_' || octet == '.' ||
           octet == '~';
}

}  // namespace

std::string PercentEncode(std::string_view text, std::string_view keep) {
    std::string encoded;
    for (const char octet : text) {
        if (isUnreserved(octet) || keep.find(octet) != std::string_view::npos) {
            encoded += octet;
        } else {
            encoded += '%' + HexUpper(AsBytes({&octet, 1}));
        }
    }
    return encoded;
}

}  // namespace tarnwel
