#pragma once

#include <concepts>
#include <functional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "base/clock.h"
#include "base/mutex.h"
#include "base/text.h"

namespace tarnwel {

// Logs one line, given without a line end. Every part of the program gets a Logf; any thread may
// call it.
//
//     logf("{}: left out {}", file, name);
class Logf {
public:
    Logf() = default;
    template <std::invocable<const std::string&> Write>
    requires(!std::same_as<std::remove_cvref_t<Write>, Logf>) Logf(Write&& write)
        : write(std::forward<Write>(write)) {}  // NOLINT

    void operator()(const std::string& line) const { write(line); }
    template <class... T>
    requires(sizeof...(T) > 0) void operator()(FormatPattern<sizeof...(T)> pattern,
                                               const T&... values) const {
        write(Format(pattern, values...));
    }

    explicit operator bool() const { return write != nullptr; }

private:
    std::function<void(const std::string& line)> write;
};

// Writes each line whole to every sink, with the local date and time in front:
// "2026/10/17 19:41:48 timer 1: done\n". Control characters become blanks, because much of the text
// comes from devices and strangers, who could forge lines.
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

// Limits lines that strangers on the network can cause: passes on 20 a minute, and logs that it
// leaves out the rest. `clock` must outlive the result.
Logf LimitLog(Clock& clock, Logf logf);

// Passes on one line an hour: for a fault that lasts and shows again and again.
Logf LogHourly(Clock& clock, Logf logf);

}  // namespace tarnwel
