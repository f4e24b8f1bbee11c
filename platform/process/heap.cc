#include "platform/process/heap.h"

#include <malloc.h>

#include "base/wait.h"

namespace tarnwel::process {

namespace {

constexpr int maxHeaps = 2;
constexpr int largeBlock = 128 << 10;
constexpr auto trimEvery = std::chrono::seconds(30);

}  // namespace

void ConfigureHeap() {
    mallopt(M_ARENA_MAX, maxHeaps);
    mallopt(M_MMAP_THRESHOLD, largeBlock);  // left alone, it grows to the largest block freed
}

// Runs by the clock, since nothing reports that memory has become free.
void KeepHeapTrimmed(const Context& context) {
    while (Sleep(context, trimEvery)) malloc_trim(0);
}

}  // namespace tarnwel::process
