// report-bench PROCESS: homes subscribe to everything on this host's server with this process
// number, while its time and memory are measured. bench/report/run starts both.

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <fstream>
#include <list>
#include <set>

#include "base/text.h"
#include "base/threads.h"
#include "tests/matter/hub.h"

namespace tarnwel {
namespace {

constexpr uint32_t passcode = 20202021;
constexpr int rounds = 7;

// Ends the process unless the text is exactly "ok". Any other text therefore reports a failure, as
// in check("refused").
void check(const std::string& answer) {
    if (answer == "ok") return;
    std::fprintf(stderr, "report-bench: %s\n", answer.c_str());
    std::exit(1);
}

template <class T>
T must(Result<T> result) {
    // check exits for an error, so the next line finds a value.
    if (!result) check(result.error().Text());
    return *std::move(result);
}

// The system's statistics of the server.
class watched {
public:
    explicit watched(const std::string& process) : folder("/proc/" + process) {
        // This call returns its error number instead of setting errno. The clock it yields counts
        // all threads of the other process.
        if (clock_getcpuclockid(std::stoi(process), &processor) != 0) check("no such process");
    }

    double ProcessorTime() const {  // milliseconds
        timespec used{};
        clock_gettime(processor, &used);
        return static_cast<double>(used.tv_sec) * 1e3 + static_cast<double>(used.tv_nsec) / 1e6;
    }
    double PeakMemory() const {  // megabytes, since ForgetPeak
        std::ifstream status(folder + "/status");
        for (std::string line; std::getline(status, line);) {
            // The kernel writes kilobytes. stod skips the blanks and stops at the unit, so "VmHWM:
            // 51200 kB" gives 50.
            if (line.starts_with("VmHWM:")) return std::stod(line.substr(6)) / 1024;
        }
        return 0;
    }
    // Writing 5 sets the peak back to the memory resident now. The temporary stream is flushed and
    // closed at the end of the statement.
    void ForgetPeak() const { std::ofstream(folder + "/clear_refs") << 5; }

private:
    const std::string folder;
    clockid_t processor{};
};

// Receives the messages of a first report without decoding them, so that the controllers use little
// time.
std::vector<Bytes> subscribe(const Context& context, const matter::Hub& hub) {
    const auto on = must(hub.Session()->NewExchange());
    const auto ask = [&](im::Opcode opcode, const Bytes& payload) {
        if (!on->Send(1, static_cast<uint8_t>(opcode), payload)) check("can't send");
        return must(on->Receive(context));
    };
    std::vector<Bytes> report;
    auto message = ask(im::Opcode::SubscribeRequest,
                       matter::SubscribeRequest({.Attributes = {matter::Attribute({})}}, 0, 3600));
    // A large report comes in several messages, and the server sends the next one only after a
    // status response. The last status is answered with the SubscribeResponse, which ends the
    // loop.
    while (message.Opcode == static_cast<uint8_t>(im::Opcode::ReportData)) {
        report.push_back(std::move(message.Payload));
        message = ask(im::Opcode::StatusResponse, must(im::StatusResponse{}.Marshal()));
    }
    if (message.Opcode != static_cast<uint8_t>(im::Opcode::SubscribeResponse)) check("refused");
    return report;
}

void describe(const std::vector<Bytes>& report) {
    std::set<dm::Path> attributes;
    size_t octets = 0;
    for (const auto& message : report) {
        octets += message.size();
        for (const auto& block : must(tlv::Decode(message)).Field(1)->Kids()) {
            const auto data = must(im::AttributeReport::Decode(block)).Data;
            if (!data) check("an attribute could not be read");
            const auto& path = data->Path;
            // A long list arrives as the attribute itself, followed by its entries one by one.
            // Counting those would report the same path twice.
            if (path.ListAppend) continue;
            const dm::Path at{*path.Endpoint, *path.Cluster, *path.Attribute};
            if (!attributes.insert(at).second) check("twice: " + at.String());
        }
    }
    std::printf("%zu attributes, each once, in %zu messages and %zu KB\n", attributes.size(),
                report.size(), octets / 1024);
}

// Times are the lowest of several rounds, since other programs use the machine too. Memory is the
// highest.
void measure(const watched& server, const std::list<matter::Hub>& homes, double memoryAtRest) {
    SystemClock clock;
    // One limit for all rounds together, not for each.
    const Scope patience(Context::Root(clock), std::chrono::minutes(5));
    double time = 1e9;
    double work = 1e9;
    std::vector<Bytes> report;
    // Forgotten once, before the first round, so the peak printed is the highest of all rounds.
    server.ForgetPeak();
    for (int round = 0; round < rounds; round++) {
        const auto begun = clock.Now().Mono;
        const double before = server.ProcessorTime();
        Threads all;
        for (const auto& hub : homes) {
            // hub is a reference, so the capture refers to the list's element and stays valid
            // after this turn of the loop.
            all.Start("home", [&] {
                auto own = subscribe(patience, hub);
                // Only the first home's thread writes here, so no lock is needed; the report is
                // read after Join.
                if (&hub == &homes.front()) report = std::move(own);
            });
        }
        all.Join();
        const std::chrono::duration<double, std::milli> took = clock.Now().Mono - begun;
        // The two minima are independent and may come from different rounds.
        time = std::min(time, took.count());
        work = std::min(work, server.ProcessorTime() - before);
    }
    // Decoding is left until the timing is over.
    if (homes.size() == 1) describe(report);
    std::printf(
        "%zu at once: %.0f ms, %.0f ms of the server's processor time, peak %.1f MB (%+.1f)\n",
        homes.size(), time, work, server.PeakMemory(), server.PeakMemory() - memoryAtRest);
}

void run(const watched& server) {
    const net::Endpoint address{net::Address::Loopback6(), 5540};
    // A list keeps each hub at its address while others are added.
    std::list<matter::Hub> homes;
    check(homes.emplace_back(1).Commission(address, passcode));
    // With the peak reset, PeakMemory returns what the server holds now, with one home and no
    // subscription from it.
    server.ForgetPeak();
    const double atRest = server.PeakMemory();
    measure(server, homes, atRest);
    for (const uint64_t fabric : {2, 3}) {
        // A further home can join only through a window that a present one opens, once for each
        // newcomer.
        check(homes.front().OpenWindow(passcode, 77));
        check(homes.emplace_back(fabric).Commission(address, passcode));
    }
    // Still compared with the rest of a single home, so the growth includes what the two new homes
    // hold.
    measure(server, homes, atRest);
}

}  // namespace
}  // namespace tarnwel

int main(int count, char** arguments) {
    // This exits too, so arguments[1] exists below.
    if (count != 2) tarnwel::check("report-bench PROCESS");
    tarnwel::run(tarnwel::watched(arguments[1]));
}
