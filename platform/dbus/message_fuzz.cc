#include <cstdlib>

#include "platform/dbus/message.h"
#include "platform/dbus/wire.h"

namespace tarnwel::dbus {

// Any octets are read or refused. A message that was read and written reads back as the same.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    (void)decoder({data, size}, false).decode("v");  // the short way to every type
    const auto message = Decode({data, size});
    if (!message) return 0;
    const auto written = Encode(*message);
    if (!written) return 0;  // descriptors can only be read
    const auto again = Decode(*written);
    if (!again || *Encode(*again) != *written) abort();
    return 0;
}

}  // namespace tarnwel::dbus
