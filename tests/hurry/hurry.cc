// Preload this into the program to make its timers run five times as fast, for trials that would
// mostly wait. (libfaketime doesn't support the call that timers use to wait.) CALENDAR_AT in the
// environment stops the calendar at that many seconds since 1970. CALENDAR_SHIFT names a file whose
// current content, an int32_t, is added to the calendar in seconds. HURRY_TCP also speeds up the
// timers that tell the kernel about a dead link.

#include <dlfcn.h>
#include <fcntl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <pthread.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cstdint>
#include <cstdlib>
#include <ctime>

namespace {

constexpr int64_t speed = 5;
constexpr int64_t second = 1'000'000'000;

int64_t nanoseconds(const timespec& time) { return time.tv_sec * second + time.tv_nsec; }

timespec timeOf(int64_t count) {
    return {static_cast<time_t>(count / second), static_cast<long>(count % second)};
}

template <class Function>
Function* original(const char* name) {
    return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

const volatile int32_t* mapShift() {
    const char* path = std::getenv("CALENDAR_SHIFT");
    if (path == nullptr) return nullptr;
    const int file = open(path, O_RDONLY | O_CLOEXEC);
    void* mapped = mmap(nullptr, sizeof(int32_t), PROT_READ, MAP_SHARED, file, 0);
    if (mapped == MAP_FAILED) std::abort();
    close(file);
    return static_cast<int32_t*>(mapped);
}

const volatile int32_t* const shift = mapShift();

}  // namespace

extern "C" int clock_gettime(clockid_t clock, timespec* now) noexcept {
    static const auto read = original<decltype(clock_gettime)>("clock_gettime");
    const int result = read(clock, now);
    if (clock == CLOCK_MONOTONIC) *now = timeOf(nanoseconds(*now) * speed);
    if (clock == CLOCK_REALTIME && shift != nullptr) now->tv_sec += *shift;
    const char* fixed = clock == CLOCK_REALTIME ? std::getenv("CALENDAR_AT") : nullptr;
    if (fixed != nullptr) *now = timeOf(std::strtoll(fixed, nullptr, 10) * second);
    return result;
}

extern "C" int pthread_cond_clockwait(pthread_cond_t* condition, pthread_mutex_t* mutex,
                                      clockid_t clock, const timespec* until) {
    static const auto wait = original<decltype(pthread_cond_clockwait)>("pthread_cond_clockwait");
    const auto end = clock == CLOCK_MONOTONIC ? timeOf(nanoseconds(*until) / speed + 1) : *until;
    return wait(condition, mutex, clock, &end);
}

extern "C" int setsockopt(int socket, int level, int name, const void* value,
                          socklen_t size) noexcept {
    static const auto set = original<decltype(setsockopt)>("setsockopt");
    static const bool wanted = std::getenv("HURRY_TCP") != nullptr;
    const bool isTime = name == TCP_KEEPIDLE || name == TCP_KEEPINTVL || name == TCP_USER_TIMEOUT;
    if (!wanted || level != IPPROTO_TCP || !isTime) return set(socket, level, name, value, size);
    const auto shorter = static_cast<int>((*static_cast<const int*>(value) + speed - 1) / speed);
    return set(socket, level, name, &shorter, size);
}
