/*
 * Keeps one live view going over up to three calls. Start dials the first on the caller's thread,
 * so its failure reaches the caller; a thread then serves the current call and puts a new one in
 * its place when Ring closes it with code 8. The mutex guards only the pointer to the current
 * call, and users work on their own shared_ptr, so a replaced call lives until they are done with
 * it. Cancelling `life` stops dialling and the pause between calls.
 */
#include "internal/drivers/ring/live/view.h"

#include "base/text.h"
#include "base/thread.h"

namespace tarnwel::ring {
namespace {

constexpr int maxCalls = 3;
constexpr auto betweenCalls = std::chrono::seconds(2);
constexpr int cameraDidNotJoin = 8;

class view final : public hapcam::Stream {
public:
    view(const Context& context, Dialer dial, std::string name, Logf logf)
        : dial(std::move(dial)), name(std::move(name)), logf(std::move(logf)), life(context) {}
    ~view() override { Close(); }

    Result<void> Start() {
        // Must succeed before the view is handed out: KeyFrame and Talk use the current call
        // without a null check.
        TRY(nextCall());
        thread = Thread("ring live view", [this] {
            // Catches exceptions: a call may be unable to start its threads.
            RunCaught(logf, Format("ring {}: live view", name), [this] { life.Cancel(serve()); });
            // If serve threw, the Cancel above was not reached, and without this one Done would
            // not end.
            life.Cancel();
        });
        return {};
    }

    // A call that is still being dialled fails, because its context has ended.
    void Close() override {
        life.Cancel(ErrLiveClosed);
        // Null if the first dial failed and the view is destroyed without a call.
        if (const auto call = current()) call->Close();
    }
    Context Done() const override { return life; }
    void KeyFrame() override { current()->KeyFrame(); }
    void Talk(const rtp::Packet& packet) override { current()->Talk(packet); }

private:
    Error serve() {
        for (int calls = 1;; calls++) {
            auto why = current()->Serve();
            const auto* closed = As<CloseError>(why);
            // Code 8 on calls 1 and 2 leads to another call; on call 3 it ends the view, as does
            // another code or another error at once.
            if (calls == maxCalls || closed == nullptr || closed->Code != cameraDidNotJoin) {
                return why;
            }
            logf("ring {}: the camera didn't join the live view; asking again ({} of {})", name,
                 calls + 1, maxCalls);
            if (!Sleep(life, betweenCalls)) return life.Cause();
            if (const auto dialled = nextCall(); !dialled) {
                // A dial cut short by Close is no failure worth a log line.
                if (!life.Ended()) logf("ring {}: live view: {}", name, dialled.error());
                return dialled.error();
            }
        }
    }

    Result<void> nextCall() {
        // Dials without the lock, so Close and Talk don't wait for it.
        TRY(std::shared_ptr<Call> next, dial(life));
        const MutexLock lock(mutex);
        call.swap(next);  // the old call is destroyed after the lock is released
        return {};
    }

    std::shared_ptr<Call> current() {
        const MutexLock lock(mutex);
        return call;
    }

    const Dialer dial;
    const std::string name;
    const Logf logf;
    Scope life;

    Mutex mutex;
    std::shared_ptr<Call> call GUARDED_BY(mutex);

    Thread thread;
};

}  // namespace

Result<std::unique_ptr<hapcam::Stream>> Watch(const Context& context, Dialer dial, std::string name,
                                              Logf logf) {
    auto made = std::make_unique<view>(context, std::move(dial), std::move(name), std::move(logf));
    TRY(made->Start());
    return std::unique_ptr<hapcam::Stream>(std::move(made));
}

}  // namespace tarnwel::ring
