// Preload this into a program to make each of its flushes take 200 ms, as on a worn memory card.

#include <chrono>
#include <thread>

extern "C" int fsync(int) {
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    return 0;
}

extern "C" int fdatasync(int file) { return fsync(file); }
