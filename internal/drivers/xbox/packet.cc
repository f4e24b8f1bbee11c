/*
 * Builds and parses the console's datagrams in memory, without a socket. Both builders write the
 * payload first, because the header in front of it states its length. ParseDiscovery goes the
 * other way: it checks the header, then reads the fields within the stated length.
 */
#include "internal/drivers/xbox/packet.h"

#include "base/cursor.h"
#include "base/text.h"

namespace tarnwel::xbox {
namespace {

constexpr uint16_t discoveryRequest = 0xdd00;
constexpr uint16_t discoveryResponse = 0xdd01;
constexpr uint16_t powerOnRequest = 0xdd02;
constexpr uint16_t minVersion = 0;
constexpr uint16_t maxVersion = 2;
constexpr uint16_t clientType = 3;

constexpr ErrorKind errShort{"xbox: short discovery response"};

std::string readText(Cursor& in) {
    const auto text = in.Text(in.Big<uint16_t>());
    // The length doesn't count the closing zero, so it is skipped separately; an empty text still
    // takes three octets.
    in.Skip(1);
    return std::string(text);
}

}  // namespace

// type(2) length(2) version(2)   flags(4) client type(2) min version(2) max version(2)
Bytes DiscoveryRequest() {
    Bytes payload;
    AppendBig(payload, uint32_t{0});
    // The payload comes to 4 + 3 * 2 = 10 octets, which the header gives as 0x000a.
    for (const auto word : {clientType, minVersion, maxVersion}) AppendBig(payload, word);

    Bytes packet;
    const auto length = static_cast<uint16_t>(payload.size());
    for (const auto word : {discoveryRequest, length, minVersion}) AppendBig(packet, word);
    Append(packet, payload);
    return packet;
}

// type(2) length(2) version(2)   flags(4) unused(2) name UUID last error(4) length(2) certificate
Result<Discovery> ParseDiscovery(ByteView datagram) {
    Cursor header(datagram);
    const auto type = header.Big<uint16_t>();
    const auto length = header.Big<uint16_t>();
    const auto version = header.Big<uint16_t>();
    if (header.Failed()) return errShort;
    if (type != discoveryResponse) {
        return Errorf("xbox: message type {:#06x}, not a discovery response", type);
    }
    // Takes 0 and 2 but not 1, though the request names them as the ends of a range.
    if (version != minVersion && version != maxVersion) {
        return Errorf("xbox: discovery version {}", version);
    }

    Cursor in(header.Take(length));
    Discovery found;
    found.Flags = in.Big<uint32_t>();
    in.Skip(2);
    found.Name = readText(in);
    found.UUID = readText(in);
    found.LastError = in.Big<uint32_t>();
    in.Skip(in.Big<uint16_t>());
    // The reads above go unchecked and rely on a cursor that has failed once staying so.
    if (in.Failed()) return errShort;
    return found;
}

// type(2) length(2) version(2)   Live ID
Bytes PowerOnPacket(std::string_view liveID) {
    Bytes payload;
    // A Live ID of 16 characters gives 0x0010 here, and 0x0013 in the header, which also counts
    // these two octets and the zero.
    AppendBig(payload, static_cast<uint16_t>(liveID.size()));
    Append(payload, AsBytes(liveID));
    payload.push_back(0);

    Bytes packet;
    const auto length = static_cast<uint16_t>(payload.size());
    for (const auto word : {powerOnRequest, length, minVersion}) AppendBig(packet, word);
    Append(packet, payload);
    return packet;
}

}  // namespace tarnwel::xbox
