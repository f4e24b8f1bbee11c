#pragma once

#include <map>
#include <optional>

#include "media/webrtc/peer.h"
#include "platform/crypto/random.h"

namespace tarnwel::webrtc {

// The names of this side's streams.
struct identity {
    explicit identity(crypto::Random& random);
    uint32_t SSRC(Kind kind) const { return firstSSRC + static_cast<uint32_t>(kind); }

    uint32_t firstSSRC;
    std::string cname;
};

// The result of an offer and its answer.
struct terms {
    struct payload {
        Kind kind;
        sdp::Codec codec;
        std::optional<uint8_t> resends;  // for RTX: the payload type of the originals
    };

    std::map<uint8_t, payload> receiving;  // by payload type
    std::map<Kind, sdp::Codec> sending;
    // Maps the SSRC of an RTX stream to that of its originals.
    std::map<uint32_t, uint32_t> repairs;
    uint8_t transportSequenceID = 0;  // the header extension's ID; 0: no transport-wide feedback
    bool dataChannels = false;
};

// The rules of offer and answer (RFC 3264, RFC 8829, section 5) for sections that all share one
// transport (RFC 8843). The resulting sections lack that transport.

std::vector<sdp::Section> offerSections(const Config& config, const identity& own);
// `before` are our current sections: a stream that we send stays in its section.
std::vector<sdp::Section> answerSections(const Config& config, const identity& own,
                                         const sdp::Description& offer,
                                         const std::vector<sdp::Section>& before);

// Both need the same number of sections on both sides.
terms agree(const Config& config, const std::vector<sdp::Section>& ours,
            const sdp::Description& theirs);
Result<sdp::Transport> sharedTransport(const std::vector<sdp::Section>& ours,
                                       const sdp::Description& theirs);

}  // namespace tarnwel::webrtc
