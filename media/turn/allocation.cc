/*
 * Keeps a relayed address alive on a TURN server, with a channel for each peer. Tick sends the
 * requests that are due; Receive matches a response to the lease that asked, then ticks again so
 * that a follow-up leaves at once. Data takes another path: SendTo wraps it for the server, and
 * Receive unwraps it into a Delivery. The caller must tick whenever Due has come, and ask for Due
 * again after each call, since it can change. Lost is final.
 */
#include "media/turn/allocation.h"

#include "base/cursor.h"

namespace tarnwel::turn {
namespace {

using namespace std::chrono_literals;
using stun::Attribute;
using stun::Method;

constexpr Duration resendInterval = 200ms;
constexpr Duration requestTimeout = 5s;
constexpr Duration channelRenewal = 4min;  // the channel's permission lasts five minutes
constexpr uint32_t defaultLifetime = 600;  // seconds
// With 1, the whole-second division in takeAllocation would give 0, and the renewal would be due
// at once.
constexpr uint32_t minLifetime = 2;
constexpr int maxChallenges = 3;
constexpr size_t maxChallengeText = 763;
constexpr uint16_t firstChannel = 0x4000;
// The numbers run from 0x4000 to 0x40FF.
constexpr size_t maxChannels = 256;
// The protocol number is the attribute's first octet; the other three are reserved.
constexpr uint32_t transportUDP = 17U << 24;

size_t padded(size_t size) { return (size + 3) / 4 * 4; }

}  // namespace

// The head needs at least four octets. A STUN length leaves out the header; a channel's length
// leaves out the padding too, so 5 octets of data make 4 + 8 = 12.
size_t FrameSize(ByteView head) {
    const size_t length = ReadBig<uint16_t>(head.subspan(2));
    return stun::IsMessage(head) ? stun::HeaderSize + length : FrameHeadSize + padded(length);
}

// The first request is due at once, and the allocation is lost if no grant comes within 5 s. The
// member own must stay declared before expiry, which reads it.
Allocation::Allocation(const Clock& clock, crypto::Random& random, Options options)
    : clock(clock),
      random(random),
      options(std::move(options)),
      own{.renewAt = clock.Now().Mono},
      expiry(own.renewAt + requestTimeout) {}

Bytes Allocation::sign(stun::Writer& request) const {
    if (!key.empty()) {
        request.Add(Attribute::Username, AsBytes(options.Credentials.Username))
            .Add(Attribute::Realm, AsBytes(realm))
            .Add(Attribute::Nonce, AsBytes(nonce));
    }
    return request.Finish(key);
}

// If nobody answers a request, a new one follows, as long as the allocation lasts.
template <class Describe>
void Allocation::renew(lease& what, Method method, Describe describe) {
    const auto now = clock.Now().Mono;
    // An open request holds back a new one until it times out. The new one has a fresh ID and the
    // latest nonce, so late answers to the old one no longer match.
    if (what.request ? what.request->TimedOut(now) : now >= what.renewAt) {
        const auto id = stun::NewTransactionID(random);
        stun::Writer request(method, stun::Class::Request, id);
        describe(request);
        // A stream delivers reliably, so there the interval equals the timeout. Over datagrams the
        // same request is repeated, at first after 200 ms.
        what.request.emplace(id, sign(request), now,
                             options.OverStream ? requestTimeout : resendInterval, requestTimeout);
    }
    if (!what.request) return;
    if (const auto octets = what.request->TakeDue(now); !octets.empty()) options.Send(octets);
}

void Allocation::Tick() {
    if (clock.Now().Mono >= expiry) state = State::Lost;
    if (state == State::Pending) {
        renew(own, Method::Allocate, [](stun::Writer& request) {
            request.AddNumber(Attribute::RequestedTransport, transportUDP);
        });
    }
    if (state != State::Ready) return;
    renew(own, Method::Refresh, [](stun::Writer&) {});
    for (auto& entry : channels) {
        renew(entry.second, Method::ChannelBind, [&](stun::Writer& request) {
            request.AddNumber(Attribute::ChannelNumber, uint32_t{entry.second.number} << 16)
                .AddAddress(Attribute::PeerAddress, entry.first);
        });
    }
}

MonoTime Allocation::Due() const {
    if (state == State::Lost) return MonoTime::max();
    const auto dueOf = [](const lease& what) {
        // While a request is open, renewAt already lies in the past and would keep waking the
        // caller.
        return what.request ? what.request->Due() : what.renewAt;
    };
    auto due = std::min(expiry, dueOf(own));
    for (const auto& [peer, channel] : channels) due = std::min(due, dueOf(channel));
    return due;
}

std::optional<Delivery> Allocation::Receive(ByteView message) {
    if (state == State::Lost) return std::nullopt;
    if (!stun::IsMessage(message)) return readChannelData(message);
    const auto read = stun::Message::Parse(message);
    if (!read) return std::nullopt;
    if (read->IsResponse()) {
        takeResponse(*read);
        Tick();
    } else if (read->Method == Method::Data) {
        const auto from = read->Address(Attribute::PeerAddress);
        const auto octets = read->Find(Attribute::Data);
        if (from && octets) return Delivery{*from, *octets};
    }
    return std::nullopt;
}

std::optional<Delivery> Allocation::readChannelData(ByteView message) const {
    Cursor in(message);
    const auto number = in.Big<uint16_t>();
    const auto octets = in.Take(in.Big<uint16_t>());
    if (in.Failed()) return std::nullopt;
    for (const auto& [peer, channel] : channels) {
        // An unconfirmed channel counts too, as data may overtake the answer to its binding.
        if (channel.number == number) return Delivery{peer, octets};
    }
    return std::nullopt;
}

void Allocation::takeResponse(const stun::Message& response) {
    // Once there is a key, a success must be signed with it. A challenge may come unsigned, so
    // failures pass.
    if (response.Class == stun::Class::Success && !key.empty() && !response.SignedWith(key)) return;
    const auto answers = [&](const lease& what) {
        return what.request && what.request->AnsweredBy(response);
    };
    if (answers(own)) {
        if (granted(own, response)) takeAllocation(response);
        // This time is granted's mark for a final refusal. For a channel, the same mark doesn't
        // end the allocation.
        if (own.renewAt == MonoTime::max()) state = State::Lost;
    }
    for (auto& [peer, channel] : channels) {
        if (answers(channel) && granted(channel, response)) {
            channel.bound = true;
            channel.renewAt = clock.Now().Mono + channelRenewal;
        }
    }
}

// After a challenge the lease is still due, so it is requested again. After a refusal it isn't.
bool Allocation::granted(lease& what, const stun::Message& response) {
    // Closed whatever the answer is, so a repeated answer matches nothing.
    what.request.reset();
    if (response.Class == stun::Class::Success) {
        what.challenges = 0;
        return true;
    }
    const int code = response.ErrorCode();
    const auto newRealm = response.Text(Attribute::Realm);
    const auto newNonce = response.Text(Attribute::Nonce);
    // The count rises only for a challenge, and the fourth in a row is final.
    if ((code != stun::CodeUnauthenticated && code != stun::CodeStaleNonce) ||
        ++what.challenges > maxChallenges ||
        std::max(newRealm.size(), newNonce.size()) > maxChallengeText) {
        what.renewAt = MonoTime::max();
        return false;
    }
    if (!newRealm.empty()) realm = newRealm;
    nonce = newNonce;
    key = stun::LongTermKey(options.Credentials.Username, realm, options.Credentials.Password);
    return false;
}

void Allocation::takeAllocation(const stun::Message& response) {
    // Answers to a Refresh come here too; they move the times but leave the addresses alone.
    if (state == State::Pending) {
        relayed = response.Address(Attribute::RelayedAddress).value_or(net::Endpoint());
        mapped = response.Address(Attribute::MappedAddress).value_or(net::Endpoint());
        state = relayed.Host.IsNone() ? State::Lost : State::Ready;
    }
    const std::chrono::seconds lifetime(std::max(
        response.Number<uint32_t>(Attribute::Lifetime).value_or(defaultLifetime), minLifetime));
    const auto now = clock.Now().Mono;
    // A lifetime of 600 s is renewed after 300, which leaves 300 for further attempts.
    expiry = now + lifetime;
    own.renewAt = now + lifetime / 2;
}

void Allocation::SendTo(const net::Endpoint& peer, ByteView octets) {
    if (state != State::Ready) return;
    if (!channels.contains(peer)) {
        if (channels.size() == maxChannels) return;
        // Unique, because entries are never removed.
        const auto number = static_cast<uint16_t>(firstChannel + channels.size());
        channels[peer] = {{.renewAt = clock.Now().Mono}, number};
        Tick();
    }
    const auto& channel = channels.at(peer);
    if (!channel.bound) {
        options.Send(
            stun::Writer(Method::Send, stun::Class::Indication, stun::NewTransactionID(random))
                .AddAddress(Attribute::PeerAddress, peer)
                .Add(Attribute::Data, octets)
                .Finish());
        return;
    }
    frame.clear();
    AppendBig(frame, channel.number);
    AppendBig(frame, static_cast<uint16_t>(octets.size()));
    Append(frame, octets);
    // The length field still counts only the data: 5 octets make 9 with the head, padded to 12.
    if (options.OverStream) frame.resize(padded(frame.size()));
    options.Send(frame);
}

void Allocation::Release() {
    // The state changes first, so a second call sends nothing and the answer is ignored.
    if (std::exchange(state, State::Lost) != State::Ready) return;
    stun::Writer request(Method::Refresh, stun::Class::Request, stun::NewTransactionID(random));
    options.Send(sign(request.AddNumber(Attribute::Lifetime, uint32_t{0})));
}

}  // namespace tarnwel::turn
