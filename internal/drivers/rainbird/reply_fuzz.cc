#include "internal/drivers/rainbird/tunnel.h"

using namespace tarnwel;
using namespace tarnwel::rainbird;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* octets, size_t size) {
    const ByteView reply{octets, size};
    (void)Open("secret", reply);
    (void)ReadAnswer(AsText(reply));
    (void)CheckAck(reply, sip::Stop);
    (void)DecodeModel(reply);
    (void)DecodeSerial(reply);
    (void)DecodeFirmware(reply);
    (void)DecodeZones(reply);
    (void)DecodeActive(reply);
    (void)DecodeSupport(reply, sip::Queue);
    (void)DecodeState(reply);
    (void)DecodeQueue(reply);
    return 0;
}
