#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <string>

#include "base/log.h"
#include "base/wait.h"
#include "internal/drivers/ring/cloud/client.h"
#include "internal/drivers/ring/cloud/records.h"
#include "internal/hapcam/source.h"
#include "media/webrtc/peer.h"

namespace tarnwel::ring {

inline constexpr ErrorKind ErrLiveClosed{"ring: live view closed"};  // normally, by either side

// Ring's reason for ending a call.
struct CloseError : ErrorFields {
    explicit CloseError(int64_t code) : Code(code) {}
    int64_t Code;
};

// One WebRTC call to a camera, with the socket for Ring's signalling.
//
// Any thread may call the functions other than Serve. Only Serve writes to the socket, so they
// never wait for it, and our candidates always follow the offer.
class Call {
public:
    // Returns when the offer has been sent. The call ends with the context at the latest.
    static Result<std::unique_ptr<Call>> Dial(const Context& context, Client& client,
                                              const Camera& camera, const hapcam::Sink& sink,
                                              const Logf& logf);

    // Handles the answer and runs the call until it ends. Then it sends a close message and returns
    // the reason.
    Error Serve();

    void Close();  // the sink is not called once it has returned
    void KeyFrame() { peer->RequestKeyFrame(); }
    void Talk(const rtp::Packet& packet);

private:
    struct message {
        std::string_view method;
        json::Value body;
    };

    Call(const Context& context, int64_t id, std::unique_ptr<ws::Conn> conn, Logf logf);
    webrtc::Handlers handlers(const hapcam::Sink& sink);
    Result<void> offer(const hapcam::Sink& sink);
    Error read(const Context& context);
    Result<void> handle(std::string_view method, const json::Value& body);
    bool isOurs(std::string_view method, const json::Value& body);
    Result<void> accept(const std::string& answer);
    Error sendQueued();
    Result<void> send(const Context& context, message sent);
    Error end(const Error& why);
    void log(const std::string& line) const;

    const int64_t id;  // the camera's
    const std::string dialog;
    const std::unique_ptr<ws::Conn> conn;
    const Logf logf;

    const Context view;
    Scope life;  // its cause is why the call has ended
    Queue<message> outbox;
    bool answered = false;  // only for the reading thread
    std::atomic<bool> speakerOn = false;

    Mutex mutex;
    std::string session GUARDED_BY(mutex);

    std::unique_ptr<webrtc::Peer> peer;  // last: its handlers use the rest
};

using Dialer = std::function<Result<std::unique_ptr<Call>>(const Context&)>;

// Opens a live view with up to three calls: Ring ends a call if a sleeping camera doesn't join in
// time, and the next call often works. The first is dialled on the caller's thread. `name` is the
// camera's.
Result<std::unique_ptr<hapcam::Stream>> Watch(const Context& context, Dialer dial, std::string name,
                                              Logf logf);

}  // namespace tarnwel::ring
