/*
 * Runs HTTP exchanges on lanes and keeps used lanes for later requests. Exchange collects the
 * whole answer and passes its lane to giveBack. Open returns once the head is there and moves the
 * lane into a bodyStream, which closes with it and never gives it back. A timer calls closeIdle to
 * drop lanes that stayed unused for KeepIdle.
 */
#include "platform/http/exchange.h"

#include <algorithm>

#include "platform/http/lane.h"

namespace tarnwel::http {
namespace {

// The library reads from the network only while somebody waits here. So a slow reader slows down
// the server, and no data piles up.
class bodyStream final : public Stream {
public:
    explicit bodyStream(std::unique_ptr<lane> from) : from(std::move(from)) {}

    Result<size_t> Read(const Context& context, std::span<uint8_t> into) override {
        auto& arrived = from->Answer.Body;
        // The buffer is cleared only when it is used up. If 10 octets are waiting and `into` holds
        // 4, `taken` goes to 4, then 8, then 10.
        if (taken == arrived.size()) {
            arrived.clear();
            taken = 0;
        }
        const auto worked = from->Work(context, [&] { return !arrived.empty(); });
        if (!worked) return worked.error();
        if (arrived.empty()) return ErrEnd;
        const auto count = arrived.copy(reinterpret_cast<char*>(into.data()), into.size(), taken);
        taken += count;
        return count;
    }

    Result<void> Write(const Context&, ByteView) override { return ErrClosed; }
    void Close() override { from->Close(); }

private:
    const std::unique_ptr<lane> from;
    size_t taken = 0;  // octets already read
};

}  // namespace

exchanges::exchanges(const ClientOptions& options) : options(options) {}

// Defined here, where lane is a complete type. `closing` is the last member and so is destroyed
// first, while the list and mutex that closeIdle uses still exist.
exchanges::~exchanges() = default;

Result<Response> exchanges::Exchange(const Context& context, const ClientRequest& request) {
    auto used = take();
    TRY(used->Begin(request, request.MaxBodySize));
    TRY(used->Work(context, [] { return false; }));
    // If a step above fails, TRY returns and `used` is destroyed, so a failed lane doesn't become
    // idle.
    auto answer = std::move(used->Answer);
    giveBack(context.Time(), std::move(used));
    return answer;
}

Result<StreamedResponse> exchanges::Open(const Context& context, const ClientRequest& request) {
    auto used = take();
    TRY(used->Begin(request, SIZE_MAX));
    TRY(used->Work(context, [&] { return used->HasHead(); }));
    // Copied, not moved: octets that came with the head stay in the lane for the first Read.
    auto head = used->Answer;
    head.Body.clear();
    return StreamedResponse{std::move(head), std::make_unique<bodyStream>(std::move(used))};
}

std::unique_ptr<lane> exchanges::take() {
    std::unique_ptr<lane> last;
    {
        const MutexLock lock(mutex);
        if (!idle.empty()) {
            last = std::move(idle.back());
            idle.pop_back();
        }
    }
    // A server may have sent a timeout message or a second answer. That must not answer the next
    // request.
    if (last && !last->HasUnasked()) return last;
    return std::make_unique<lane>(options);
}

void exchanges::giveBack(Clock& clock, std::unique_ptr<lane> used) {
    if (options.KeepIdle <= Duration::zero()) return;
    used->Since = clock.Now().Mono;
    const MutexLock lock(mutex);
    if (!closing) {
        // The first caller's clock is kept for closeIdle, so it must outlive this object.
        this->clock = &clock;
        closing = std::make_unique<Timer>(clock, [this] { closeIdle(); });
    }
    // With other lanes idle, the timer is already set for the oldest.
    if (idle.empty()) closing->Set(options.KeepIdle);
    idle.push_back(std::move(used));
}

void exchanges::closeIdle() {
    // Declared before the lock and so destroyed after it: the old lanes go away with the mutex
    // released.
    std::vector<std::unique_ptr<lane>> old;
    const MutexLock lock(mutex);
    const auto now = clock->Now().Mono;
    const auto fresh = std::find_if(idle.begin(), idle.end(), [&](const auto& lane) {
        return now - lane->Since < options.KeepIdle;
    });
    old.assign(std::make_move_iterator(idle.begin()), std::make_move_iterator(fresh));
    idle.erase(idle.begin(), fresh);
    // With KeepIdle at 30 s and the oldest lane idle for 20 s, this waits 10 s more.
    if (!idle.empty()) closing->Set(options.KeepIdle - (now - idle.front()->Since));
}

}  // namespace tarnwel::http
