#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "base/log.h"
#include "base/threads.h"
#include "homekit/hds/conn.h"

namespace tarnwel::hds {

inline constexpr ErrorKind ErrStreamEnded{"hds: the recording stream ended"};

// The reason why a stream is closed or refused.
enum class Reason : int64_t {
    Normal,
    NotAllowed,
    Busy,
    Cancelled,
    Unsupported,
    UnexpectedFailure,
    Timeout,
    BadData,
    ProtocolError,
    InvalidConfiguration,
};

std::string_view ReasonName(Reason reason);  // "not allowed"; "unknown" for other numbers

// A piece of a recording. The first is the initialisation segment.
struct Fragment {
    ByteView Data;
    bool Last = false;
};

// Fails with ErrStreamEnded when the stream has ended, even after the last fragment.
using SendFragment = std::function<Result<void>(const Fragment&)>;

// All are optional. Record and Snapshot run on threads of their own and must return when their
// context ends. Allowed and SnapshotAllowed are called on the connection's thread and must not
// wait.
struct RecordingOptions {
    std::function<bool()> Allowed = {};
    // Sends one fragment after the other. Any error except ErrStreamEnded is logged and sent to the
    // hub.
    std::function<Result<void>(const Context&, const SendFragment&)> Record = {};
    tarnwel::Logf Logf = [](const std::string&) {};
    std::function<Result<Bytes>(const Context&)> Snapshot = {};  // a JPEG picture, within 25 s
    std::function<bool()> SnapshotAllowed = {};
};

// The "dataSend" protocol of one camera: hubs open streams to fetch recordings, one at a time, and
// snapshots. Normally the hub closes a stream. We close it if the hub doesn't do so in time.
//
// Any thread may call it. The destructor ends all streams and waits for the callbacks. Destroy the
// server that calls Handle first.
class Recording {
public:
    explicit Recording(RecordingOptions options) : options(std::move(options)) {}
    ~Recording();

    bool Handle(const ConnPtr& conn, const Message& message);  // false for another protocol
    // Ends the recording stream, if there is one, and tells the hub. That can take as long as a
    // write on its connection.
    void Stop(Reason reason);

private:
    struct stream;
    using streamPtr = std::shared_ptr<stream>;

    void open(const ConnPtr& conn, const Message& request);
    std::optional<Reason> refusal(const Value& request) const;
    bool add(const streamPtr& opened);
    void closedByHub(const ConnPtr& conn, const Message& event);
    void record(const streamPtr& to);
    void snapshot(const streamPtr& to);
    void end(const streamPtr& which, std::optional<Reason> tell);
    std::vector<streamPtr> all();

    const RecordingOptions options;

    Mutex mutex;
    std::vector<streamPtr> streams GUARDED_BY(mutex);

    Threads threads;  // one for each stream
};

}  // namespace tarnwel::hds
