/*
 * Feeds arbitrary bytes to Parse and counts the fabrics of accepted snapshots.
 */
#include "internal/snapshot/snapshot.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const auto snapshot = tarnwel::snapshot::Parse({data, size});
    if (snapshot) (void)snapshot->Fabrics();
    return 0;
}
