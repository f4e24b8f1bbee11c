#include "platform/process/pipe.h"

#include <unistd.h>

#include <cerrno>
#include <utility>

#include "platform/system/error.h"

namespace tarnwel::process {

pipeEnd::pipeEnd(system::Descriptor pipe)
    : pipe(pipe ? std::make_shared<system::Descriptor>(std::move(pipe)) : nullptr) {}

std::shared_ptr<system::Descriptor> pipeEnd::share() {
    const MutexLock lock(mutex);
    return pipe;
}

Result<size_t> pipeEnd::Read(const Context& context, std::span<uint8_t> into) {
    const auto from = share();
    if (!from) return ErrClosed;
    while (true) {
        const auto got = read(from->Number(), into.data(), into.size());
        if (got > 0) return static_cast<size_t>(got);
        if (got == 0) return ErrEnd;
        if (errno != EAGAIN && errno != EINTR) return system::Failed("read from program", errno);
        TRY(waiting.ToRead(context, from->Number()));
    }
}

Result<void> pipeEnd::Write(const Context& context, ByteView octets) {
    const auto to = share();
    if (!to) return ErrClosed;
    while (!octets.empty()) {
        const auto written = write(to->Number(), octets.data(), octets.size());
        if (written >= 0) {
            octets = octets.subspan(static_cast<size_t>(written));
            continue;
        }
        if (errno != EAGAIN && errno != EINTR) return system::Failed("write to program", errno);
        TRY(waiting.ToWrite(context, to->Number()));
    }
    return {};
}

void pipeEnd::Close() {
    std::shared_ptr<system::Descriptor> last;
    {
        const MutexLock lock(mutex);
        last = std::exchange(pipe, nullptr);
    }
    waiting.Close();
}

}  // namespace tarnwel::process
