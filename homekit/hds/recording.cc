/*
 * Answers a hub's requests to open camera streams and sends the recording or picture as chunked
 * data events. Handle runs on the connection's thread: open checks the request, lists the stream,
 * answers, and starts a thread for record or snapshot. The list, under the mutex, holds the
 * streams that haven't been ended. The hub's close, Stop, the destructor and the stream's own
 * thread can each end a stream; the one that removes it from the list also cancels its life, which
 * stops the work on it.
 */
#include "homekit/hds/recording.h"

#include <algorithm>

#include "base/wait.h"

namespace tarnwel::hds {
namespace {

constexpr std::string_view protocol = "dataSend";
constexpr std::string_view typeRecording = "ipcamera.recording";
constexpr std::string_view typeSnapshot = "ipcamera.snapshot";
constexpr int statusAccepted = 0;
constexpr int statusRefused = 6;  // the body says why

// Far below MaxPayload, 1,048,575 octets, which leaves room for the metadata in the same frame.
constexpr size_t maxChunk = size_t{256} * 1024;
// For the hub's close, after a recording.
constexpr Duration closeTimeout = std::chrono::seconds(12);
// Counted from the opening, so it covers taking the picture, sending it and waiting for the hub's
// close.
constexpr Duration snapshotTimeout = std::chrono::seconds(25);

// The outcome is sent twice: Busy gives status 6 in the header and 2, its number as a Reason, in
// the body.
Result<void> answer(Conn& conn, const Message& request, std::optional<Reason> refused) {
    return conn.SendResponse(protocol, "open", request.ID, refused ? statusRefused : statusAccepted,
                             {{"status", static_cast<int64_t>(refused.value_or(Reason::Normal))}});
}

}  // namespace

struct Recording::stream {
    stream(const ConnPtr& conn, int64_t id, bool isRecording)
        : conn(conn), id(id), isRecording(isRecording), life(conn->Done()) {
        if (!isRecording) life.SetLimit(snapshotTimeout);
    }

    // Sends one event for each chunk. Empty data is one empty chunk.
    Result<void> sendChunks(ByteView data, std::string_view type, int64_t sequence,
                            bool endOfStream) const {
        for (int64_t number = 1;; number++) {
            if (life.Ended()) return life.Cause();
            const ByteView chunk = data.first(std::min(data.size(), maxChunk));
            // 600 KiB go out as 256, 256 and 88 KiB, numbered 1 to 3. Exactly 256 KiB is one chunk
            // and already the last, with no empty one after it.
            const bool last = chunk.size() == data.size();
            Dictionary metadata{{"dataType", type},
                                {"dataSequenceNumber", sequence},
                                {"dataChunkSequenceNumber", number},
                                {"isLastDataChunk", last}};
            if (number == 1) metadata.emplace_back("dataTotalSize", uint64_t{data.size()});
            const Value packet = Dictionary{{"data", Copy(chunk)}, {"metadata", metadata}};
            Dictionary body{{"streamId", id}, {"packets", Array{packet}}};
            if (last) body.emplace_back("endOfStream", endOfStream);
            TRY(conn->SendEvent(protocol, "data", std::move(body)));
            if (last) return {};
            data = data.subspan(chunk.size());
        }
    }

    const ConnPtr conn;
    const int64_t id;        // chosen by the hub
    const bool isRecording;  // else a snapshot
    Scope life;              // ends when the connection ends, or before
};

std::string_view ReasonName(Reason reason) {
    static constexpr std::string_view names[] = {
        "normal",         "not allowed",          "busy",    "cancelled",
        "unsupported",    "unexpected failure",   "timeout", "bad data",
        "protocol error", "invalid configuration"};
    // As an unsigned number a negative reason becomes huge, so one comparison catches both ends.
    // The names must keep the order of Reason.
    const auto number = static_cast<uint64_t>(reason);
    return number < std::size(names) ? names[number] : "unknown";
}

Recording::~Recording() {
    for (const auto& each : all()) end(each, std::nullopt);
    threads.Join();
}

bool Recording::Handle(const ConnPtr& conn, const Message& message) {
    if (message.Protocol != protocol) return false;
    if (message.Type == MessageType::Request && message.Topic == "open") {
        open(conn, message);
    } else if (message.Type == MessageType::Event &&
               (message.Topic == "close" || message.Topic == "ack")) {
        // An ack ends the stream just as a close does.
        closedByHub(conn, message);
    }
    return true;
}

void Recording::Stop(Reason reason) {
    for (const auto& each : all()) {
        if (each->isRecording) end(each, reason);
    }
}

void Recording::open(const ConnPtr& conn, const Message& request) {
    const auto opened = std::make_shared<stream>(conn, request.Body["streamId"].Integer(),
                                                 request.Body["type"].Text() == typeRecording);
    auto refused = refusal(request.Body);
    // Listed before the answer, so that another recording is refused as busy from here on. The
    // answer goes out before the thread starts, so the hub gets it ahead of any data.
    if (!refused && !add(opened)) refused = Reason::Busy;
    const auto answered = answer(*conn, request, refused);
    if (refused) return;
    if (!answered) return end(opened, std::nullopt);
    const auto run = [this, opened] { opened->isRecording ? record(opened) : snapshot(opened); };
    // The hub has already been told that the stream is open, so it needs a close event.
    if (!threads.Start("hds stream", run)) end(opened, Reason::UnexpectedFailure);
}

std::optional<Reason> Recording::refusal(const Value& request) const {
    if (request["target"].Text() != "controller") return Reason::UnexpectedFailure;
    const std::string_view type = request["type"].Text();
    if (type == typeRecording) {
        if ((options.Allowed && !options.Allowed()) || !options.Record) return Reason::NotAllowed;
    } else if (type == typeSnapshot) {
        if (!options.Snapshot) return Reason::Unsupported;
        if (options.SnapshotAllowed && !options.SnapshotAllowed()) return Reason::NotAllowed;
    } else {
        return Reason::UnexpectedFailure;
    }
    return std::nullopt;
}

// Returns false if another recording is running. One with a closed connection doesn't count, even
// if its thread hasn't noticed yet.
bool Recording::add(const streamPtr& opened) {
    const auto records = [](const streamPtr& each) {
        return each->isRecording && !each->life.Ended();
    };
    const MutexLock lock(mutex);
    // The search and the insertion share one lock, so two hubs that ask at once can't both get a
    // recording. Snapshots aren't limited.
    if (opened->isRecording && std::any_of(streams.begin(), streams.end(), records)) return false;
    streams.push_back(opened);
    return true;
}

void Recording::closedByHub(const ConnPtr& conn, const Message& event) {
    for (const auto& each : all()) {
        // Hubs choose the ids, so two connections may use the same one; connection and id must
        // both match.
        if (each->conn != conn || each->id != event.Body["streamId"].Integer()) continue;
        if (each->isRecording) {
            const int64_t reason = event.Body["reason"].Integer();
            options.Logf("hds: recording stream {}: the hub sent {}, reason {} ({})", each->id,
                         event.Topic, reason, ReasonName(Reason{reason}));
        }
        end(each, std::nullopt);
    }
}

void Recording::record(const streamPtr& to) {
    int64_t sequence = 1;
    bool complete = false;
    // Any failed send becomes ErrStreamEnded, which the check below tells apart from a failure of
    // Record itself. Sequence 1 is the initialisation segment, and the number goes up only after
    // the whole fragment was sent.
    const auto recorded = options.Record(to->life, [&](const Fragment& fragment) -> Result<void> {
        const std::string_view type = sequence == 1 ? "mediaInitialization" : "mediaFragment";
        if (complete || !to->sendChunks(fragment.Data, type, sequence, fragment.Last)) {
            return ErrStreamEnded;
        }
        complete = fragment.Last;
        sequence++;
        return {};
    });
    if (!recorded && !Is(recorded.error(), ErrStreamEnded) && !to->life.Ended()) {
        options.Logf("hds: recording stream {}: {}", to->id, recorded.error());
        return end(to, Reason::UnexpectedFailure);
    }
    // A value means that the full 12 s passed. The hub's close ends life and cuts the sleep short,
    // and then no event is sent.
    const bool hubIsSilent = Sleep(to->life, closeTimeout).has_value();
    end(to, hubIsSilent ? std::optional(Reason::Cancelled) : std::nullopt);
}

void Recording::snapshot(const streamPtr& to) {
    auto picture = options.Snapshot(to->life);
    // sendChunks would send empty data as one empty chunk, so an empty picture has to become an
    // error first.
    if (picture && picture->empty()) picture = Error("the picture is empty");
    if (!picture && !to->life.Ended()) {
        options.Logf("hds: snapshot stream {}: {}", to->id, picture.error());
        return end(to, Reason::UnexpectedFailure);
    }
    if (picture && to->sendChunks(*picture, "image", 1, true)) {
        (void)Signal().Wait(to->life);  // until the hub closes the stream, or the time is up
    }
    // Only the 25 s limit is reported. If the hub closed the stream, closedByHub has already
    // removed it, and the call below does nothing.
    const bool timedOut = to->life.Ended() && Is(to->life.Cause(), ErrTimeout);
    end(to, timedOut ? std::optional(Reason::Timeout) : std::nullopt);
}

// Only the first call for a stream has an effect, so the hub is told at most once.
void Recording::end(const streamPtr& which, std::optional<Reason> tell) {
    {
        const MutexLock lock(mutex);
        // Removal under the lock picks the one caller that goes on. The rest runs unlocked, since
        // the event may have to wait for a slow link.
        if (std::erase(streams, which) == 0) return;
    }
    which->life.Cancel();
    if (!tell) return;
    // If this fails, the connection is closed, and the hub knows.
    (void)which->conn->SendEvent(
        protocol, "close", {{"streamId", which->id}, {"reason", static_cast<int64_t>(*tell)}});
}

std::vector<Recording::streamPtr> Recording::all() {
    // Callers get a copy, because end locks the mutex again while they loop. A stream in the copy
    // may have ended meanwhile, which end ignores.
    const MutexLock lock(mutex);
    return streams;
}

}  // namespace tarnwel::hds
