#include "platform/archive/tar.h"

namespace archive = tarnwel::archive;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    archive::TarReader reader({data, size}, 100, 1 << 20);
    for (auto entry = reader.Next(); entry && *entry; entry = reader.Next()) {
        if ((*entry)->Kind == archive::Kind::File) (void)reader.Content(1 << 16);
    }
    return 0;
}
