#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "matter/pase/handshake.h"
#include "matter/sigma/fabric.h"

// CASE: two nodes of one fabric open a secure session with their certificates, or with the record
// of an earlier session.
namespace tarnwel::sigma {

inline constexpr ErrorKind ErrMalformed{"sigma: malformed message"};
inline constexpr ErrorKind ErrUnexpected{"sigma: unexpected message"};
inline constexpr ErrorKind ErrNoFabric{"sigma: no fabric matches the destination"};
inline constexpr ErrorKind ErrFailed{"sigma: session establishment failed"};

// Opcodes of the secure channel protocol.
inline constexpr uint8_t Sigma1Opcode = 0x30;
inline constexpr uint8_t Sigma2Opcode = 0x31;
inline constexpr uint8_t Sigma3Opcode = 0x32;
inline constexpr uint8_t Sigma2ResumeOpcode = 0x33;

// The result of a finished handshake.
struct Session : pase::Session {
    std::shared_ptr<const sigma::Fabric> Fabric;
    uint64_t PeerNodeID = 0;
    std::vector<uint32_t> PeerCATs;  // the peer's authenticated tags, which name groups of nodes
    bool Resumed = false;
    sigma::Resumption Resumption;  // for the next session with this peer
};

class keyAgreement;
struct sigma1;

// The side that is called. Its first message is Sigma1.
class Responder final : public pase::Handshake {
public:
    struct Config {
        FabricList Fabrics;
        uint16_t SessionID = 0;  // the new session's ID; not 0
        pase::SessionParams Params = pase::DefaultParams;
        std::optional<WallTime> Now;  // without it validity dates are not checked
        // Finds a saved record; may be empty.
        std::function<std::optional<Resumption>(const ResumptionID& id)> Resume;
    };

    Responder(Config config, crypto::Random& random);  // `random` must outlive it
    ~Responder() override;

    const char* Name() const override { return "CASE"; }
    const sigma::Session* Session() const override { return done ? &agreed : nullptr; }

private:
    Result<pase::Reply> step(uint8_t opcode, ByteView payload) override;
    uint16_t codeOf(const Error& failure) const override;
    Result<pase::Reply> onSigma1(ByteView payload);
    std::shared_ptr<const Fabric> addressed(const sigma1& request) const;
    std::optional<Resumption> remembered(const sigma1& request);
    Result<pase::Reply> resume(const sigma1& request, const Resumption& record);
    Result<pase::Reply> introduce(const sigma1& request, ByteView payload);
    Result<pase::Reply> onSigma3(ByteView payload);

    const Config given;
    crypto::Random& random;
    std::unique_ptr<keyAgreement> keys;  // unless it resumes a session
    ResumptionID next{};
    sigma::Session agreed;
};

// The side that calls.
class Initiator final : public pase::Handshake {
public:
    struct Config {
        std::shared_ptr<const sigma::Fabric> Fabric;
        uint64_t PeerNodeID = 0;
        uint16_t SessionID = 0;
        pase::SessionParams Params = pase::DefaultParams;
        std::optional<WallTime> Now;
        std::optional<Resumption> Resume;  // saved from an earlier session with this peer
    };

    Initiator(Config config, crypto::Random& random);
    ~Initiator() override;

    const char* Name() const override { return "CASE"; }
    Result<pase::Reply> Start() override;
    const sigma::Session* Session() const override { return done ? &agreed : nullptr; }

private:
    Result<pase::Reply> step(uint8_t opcode, ByteView payload) override;
    Result<pase::Reply> onReport(ByteView payload);
    Result<pase::Reply> onSigma2(ByteView payload);
    Result<pase::Reply> onSigma2Resume(ByteView payload);

    Config given;
    crypto::Random& random;
    const std::unique_ptr<keyAgreement> keys;
    std::array<uint8_t, 32> asked{};  // the random octets of our Sigma1
    sigma::Session agreed;
};

}  // namespace tarnwel::sigma
