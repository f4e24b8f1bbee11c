#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/clock.h"
#include "base/mutex.h"

namespace tarnwel {

// What every part is given to log with: one line, without a line end. Any thread may call it.
using Logf = std::function<void(const std::string& line)>;

// Writes each line, with the local date and time in front, whole to every sink:
// "2026/10/17 19:41:48 timer 1: done\n". Control characters become blanks: much of what is logged
// are the words of devices and strangers, who could forge lines.
class Logger {
public:
    using Sink = std::function<void(std::string_view octets)>;

    // `clock` must outlive the logger.
    Logger(Clock& clock, std::vector<Sink> sinks);

    void Log(std::string_view line);
    Logf Print();  // for the parts; the logger must outlive them

private:
    Clock& clock;
    Mutex mutex;  // one line at a time
    const std::vector<Sink> sinks GUARDED_BY(mutex);
};

// A sink that writes to an open file descriptor; what can't be written is lost.
Logger::Sink ToDescriptor(int descriptor);

}  // namespace tarnwel
