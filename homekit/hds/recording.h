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

// Why a stream is closed or refused.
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

std::string_view ReasonName(Reason reason);  // "not allowed"; a hub's may be "unknown"

// A piece of a recording. The first is the initialisation segment.
struct Fragment {
    ByteView Data;
    bool Last = false;
};

// Gives ErrStreamEnded when the stream is over, as it is after the last fragment.
using SendFragment = std::function<Result<void>(const Fragment&)>;

// Each may be left out. Record and Snapshot run on a thread of their own and must return when their
// context ends; the two questions are asked on the connection's thread and must not wait.
struct RecordingOptions {
    std::function<bool()> Allowed = {};
    // Sends fragment after fragment. Any error but ErrStreamEnded is logged and told to the hub.
    std::function<Result<void>(const Context&, const SendFragment&)> Record = {};
    tarnwel::Logf Logf = {};
    std::function<Result<Bytes>(const Context&)> Snapshot = {};  // a JPEG picture, within 25 s
    std::function<bool()> SnapshotAllowed = {};
};

// The "dataSend" protocol of one camera: hubs open streams to fetch recordings, one at a time, and
// snapshots. A stream is normally closed by the hub; we close it when that doesn't happen in time.
//
// Any thread may call it. The destructor ends all streams and waits for the callbacks; the server
// that calls Handle must be gone by then.
class Recording {
public:
    explicit Recording(RecordingOptions options) : options(std::move(options)) {}
    ~Recording();

    bool Handle(const ConnPtr& conn, const Message& message);  // false for another protocol
    // Ends the recording stream, if there is one, and tells the hub, which can take as long as a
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
    void log(const std::string& line) const;

    const RecordingOptions options;

    Mutex mutex;
    std::vector<streamPtr> streams GUARDED_BY(mutex);

    Threads threads;  // one for each stream
};

}  // namespace tarnwel::hds
