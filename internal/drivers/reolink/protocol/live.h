#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/thread.h"
#include "internal/drivers/reolink/protocol/conn.h"
#include "internal/drivers/reolink/protocol/media.h"

namespace tarnwel::reolink::protocol {

inline constexpr std::string_view MainStream = "mainStream";
inline constexpr std::string_view SubStream = "subStream";

// A running live view, with a thread that reads the connection. It ends by Close, when the camera
// stops it or is silent for 10 s, or when the connection breaks.
//
// Any thread may call it, its own too. The destructor closes it and waits for the thread, so it
// must not run in `onMedia`, in a hook on Done, or under a lock that these take.
class LiveView {
public:
    ~LiveView();

    // Tells the camera, for a second at most, and hangs up. It doesn't wait for a call of `onMedia`
    // that is on its way. Can be called again.
    void Close();
    // Ends when the view has. Its hooks run on the thread that ended it.
    Context Done() const { return done; }
    // Why it ended by itself: nothing while it runs, and nothing if Close came first.
    std::optional<Error> Err() const;

private:
    friend Result<std::unique_ptr<LiveView>> Live(const Context&, std::unique_ptr<Conn>,
                                                  std::string_view, OnMedia);

    LiveView(const Context& root, std::unique_ptr<Conn> conn, std::string_view stream,
             OnMedia onMedia, Message first);
    void run(Message first);
    void stop(std::optional<Error> why);
    bool isClosed() const;

    const std::unique_ptr<Conn> conn;
    const std::string stream;
    const OnMedia onMedia;
    Scope done;

    mutable Mutex mutex;
    bool closed GUARDED_BY(mutex) = false;
    std::optional<Error> failure GUARDED_BY(mutex);

    Thread reader;
};

// Starts MainStream or SubStream on a signed-in connection, which is closed when that fails. The
// context limits the start alone. `onMedia` gets the packets in order on the view's thread, perhaps
// before this call has returned.
Result<std::unique_ptr<LiveView>> Live(const Context& context, std::unique_ptr<Conn> conn,
                                       std::string_view stream, OnMedia onMedia);

}  // namespace tarnwel::reolink::protocol
