#pragma once

#include "base/context.h"

// The C library keeps freed memory for later, in up to eight heaps for each core. So a single flood
// of connections would cost a small board tens of megabytes for good.
namespace tarnwel::process {

// Makes all threads share two heaps, and returns large blocks to the system when they are freed.
// Main must call it once, before the first thread.
void ConfigureHeap();

// Gives the heaps' free pages back to the system twice a minute, until the context ends.
void KeepHeapTrimmed(const Context& context);

}  // namespace tarnwel::process
