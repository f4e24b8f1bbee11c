/*
 * Lets a test play both ends of a camera: the source, whose streams, delays and failures it sets,
 * and the controller that writes to the finished accessory. Live records what was asked for and
 * makes the stream that Feed and EndStream then act on; snapshots wait for results that the test
 * queues. The driver's lock guards which stream is the latest and is held while a sink runs, so
 * once Close has returned, that stream's sink isn't called again. Make comes before any write,
 * since it builds the accessory.
 */
#pragma once

#include <gtest/gtest.h>

#include <atomic>

#include "base/base64.h"
#include "base/text.h"
#include "base/wait.h"
#include "homekit/hap/builder.h"
#include "homekit/tlv8/tlv8.h"
#include "internal/hapcam/camera.h"
#include "tests/kit/accessory/accessory.h"
#include "tests/kit/clock.h"
#include "tests/kit/eventually.h"
#include "tests/kit/log.h"
#include "tests/kit/octets.h"

// For tests: a camera between a fake driver and a controller that the test plays.
namespace tarnwel::hapcam::fake {

using namespace std::chrono_literals;

// Any thread may use it.
class Driver : public TimedSource {
public:
    explicit Driver(Clock& clock) : clock(clock) {}

    Result<std::unique_ptr<Stream>> Live(const Context& context, Sink sink) override {
        // Counted before the stall and the failure, so a test also sees attempts that never give a
        // stream.
        Starts++;
        // Nothing sets this signal, so the wait lasts until the context ends.
        if (Stalls) TRY(Signal().Wait(context));
        if (Fails) return Error("no route");
        return std::make_unique<stream>(*this, std::move(sink));
    }

    Result<TimedPicture> SnapshotAt(const Context& context) override {
        Fetches++;
        // TRY only unwraps the result of Pop. What was popped is itself a Result, so a test can
        // queue an error as the answer to a fetch.
        TRY(auto picture, Pictures.Pop(context));
        return picture;
    }

    // Calls the sink of the latest stream, unless the stream is closed.
    template <class Function, class... Values>
    void Feed(Function Sink::*function, const Values&... values) {
        // Held during the sink's call, so a sink must not close the stream from within it.
        const MutexLock lock(mutex);
        if (latest != nullptr) (latest->sink.*function)(values...);
    }

    void EndStream() {
        const MutexLock lock(mutex);
        // Ends the stream as the camera would. It stays the latest until its user closes it, so
        // Feed still reaches it. Call this only while a stream is open.
        latest->life.Cancel();
    }

    std::atomic<bool> Stalls = false, Fails = false;
    std::atomic<int> Starts = 0, Open = 0, KeyFrames = 0, Fetches = 0;
    Queue<std::string> Asked{16};  // "1280x720 299"
    Queue<std::pair<uint32_t, std::string>> Talked{16};
    Queue<Result<TimedPicture>> Pictures{16};  // each fetch waits for one

private:
    struct stream final : Stream {
        stream(Driver& driver, Sink given)
            : driver(driver), sink(std::move(given)), life(Context::Root(driver.clock)) {
            const MutexLock lock(driver.mutex);
            driver.latest = this;
            driver.Open++;
            driver.Asked.Offer(Format("{}x{} {}", sink.Width, sink.Height, sink.Kbps));
        }
        ~stream() override { Close(); }

        void Close() override {
            const MutexLock lock(driver.mutex);
            // An older stream may be closed after a newer one has taken its place, and must not
            // remove the newer one.
            if (driver.latest == this) driver.latest = nullptr;
            // The destructor closes again, so `closed` keeps Open from being lowered twice.
            if (!std::exchange(closed, true)) driver.Open--;
        }
        Context Done() const override { return life; }
        void KeyFrame() override { driver.KeyFrames++; }
        void Talk(const rtp::Packet& packet) override {
            driver.Talked.Offer({packet.Timestamp, std::string(AsText(packet.Payload))});
        }

        Driver& driver;
        const Sink sink;
        Scope life;
        bool closed = false;
    };

    Clock& clock;
    Mutex mutex;
    stream* latest GUARDED_BY(mutex) = nullptr;
};

inline tlv8::Item Nested(uint8_t type, const tlv8::Items& items) {
    return {type, tlv8::Encode(items)};
}

inline tlv8::Items Inside(const tlv8::Items& items, uint8_t type) {
    return tlv8::Decode(items.GetOrEmpty(type)).value();
}

struct Home : testing::Test {
    void Make(std::optional<Secure> secure = {}) {
        camera.reset();
        hap::Builder builder(ids, "cam:1", {.Name = "Door"});
        const Place place = [&](const auto& service, const auto& part) {
            builder.Add(part, service);
            parts.push_back(part);
        };
        camera = secure ? NewSecure(clock, driver, "Door", place, log.Print(), *secure)
                        : New(clock, driver, "Door", place, log.Print());
        accessory = builder.Build().value();
    }

    // "ok", or the status that the controller gets.
    std::string Write(const hap::ServicePtr& service, hap::TypeCode type, const hap::Value& value) {
        const auto done = hap::WriteAsController(*accessory, *service->Char(type), value, writer);
        return done ? "ok" : Format("{}", static_cast<int>(hap::StatusOf(done.error())));
    }

    static Bytes Octets(const hap::Value& value) { return DecodeBase64(value.TextOr()).value(); }

    // Writes to a control point, and returns its answer.
    tlv8::Items Ask(const hap::ServicePtr& service, hap::TypeCode type,
                    const tlv8::Items& request) {
        const auto answer = hap::WriteAsController(*accessory, *service->Char(type),
                                                   EncodeBase64(tlv8::Encode(request)), writer);
        return tlv8::Decode(Octets(answer.value())).value();
    }

    SystemClock realTime;
    // Runs on real time, so a wait under it ends after kit::Patience whatever the fake clock
    // shows.
    const Scope patient{Context::Root(realTime), kit::Patience};
    kit::FakeClock clock;
    kit::Log log;
    kit::MemoryIDs ids;
    Driver driver{clock};
    hap::Session writer;
    std::vector<std::string> parts;
    // Declared after the clock, the log and the driver, which it uses, and so destroyed before
    // them.
    std::unique_ptr<Camera> camera;
    hap::AccessoryPtr accessory;
};

}  // namespace tarnwel::hapcam::fake
