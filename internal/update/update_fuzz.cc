#include <cstdlib>

#include "internal/update/release.h"

namespace update = tarnwel::update;

// The small files of a release site: the first line is a version, the rest are checksums and
// signatures. None of them is signed.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const auto text = tarnwel::AsText({data, size});
    const auto line = text.substr(0, text.find('\n'));
    if (update::Newer("0.0.0", line) && !update::Parse(line)) abort();
    update::Checksum(text, "tarnwel-server-1.0.360-linux-arm.tar.gz");
    // The key whose identifier is 139e3940e64b5491.
    const auto keys = update::ParseKeys({"O2onvM62pC1io6jQKm8Nc2UyFXcd4kOmOsBIoYtZ2ik="});
    if (update::Verify(text, text, *keys)) abort();
    return 0;
}
