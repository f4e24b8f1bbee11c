#pragma once

#include <map>
#include <optional>

#include "media/webrtc/config.h"
#include "platform/crypto/random.h"

namespace tarnwel::webrtc {

// What the streams of this side are known by.
struct identity {
    explicit identity(crypto::Random& random);
    uint32_t SSRC(Kind kind) const { return firstSSRC + static_cast<uint32_t>(kind); }

    uint32_t firstSSRC;
    std::string cname;
};

// What an offer and its answer say about RTP.
struct terms {
    struct payload {
        Kind kind;
        sdp::Codec codec;
        std::optional<uint8_t> resends;  // for RTX: the payload type of the originals
    };

    std::map<uint8_t, payload> receiving;  // by payload type
    std::map<Kind, sdp::Codec> sending;
    std::map<uint32_t, uint32_t> repairs;  // the originals' SSRC by that of the RTX
    uint8_t transportSequenceID = 0;       // of the header extension; 0: no transport-wide feedback
};

// The rules of offer and answer (RFC 3264, RFC 8829, section 5) for sections that all share one
// transport (RFC 8843). The sections that they give lack that transport.

std::vector<sdp::Section> offerSections(const Config& config, const identity& own);
// `before` are our sections so far: a stream that we send stays in its section.
std::vector<sdp::Section> answerSections(const Config& config, const identity& own,
                                         const sdp::Description& offer,
                                         const std::vector<sdp::Section>& before);

// Both need as many sections of theirs as of ours.
terms agree(const Config& config, const std::vector<sdp::Section>& ours,
            const sdp::Description& theirs);
Result<sdp::Transport> sharedTransport(const std::vector<sdp::Section>& ours,
                                       const sdp::Description& theirs);

}  // namespace tarnwel::webrtc
