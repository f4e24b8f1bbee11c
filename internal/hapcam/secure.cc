/*
 * Builds the HomeKit services of a secure-video camera from one set of settings, and answers what
 * controllers write to them. A live view is set up through the endpoints characteristic, then
 * started or ended through the streaming one, which leads by way of `control` and `start` to
 * `views`. Remote views have their own service and ask `remoteAllowed` whether they may begin.
 * These paths share the home switch in `core` and two streaming switches, which change from other
 * threads at any moment.
 */
#include "internal/hapcam/secure.h"

#include <algorithm>

#include "homekit/hap/makers.h"
#include "platform/crypto/hash.h"

namespace tarnwel::hapcam {
namespace {

constexpr char serviceVersion[] = "17.99";
constexpr uint32_t onlyTier = 1;
constexpr uint8_t quality = 1;
constexpr uint8_t packetTimeMs = 20;
constexpr uint32_t mtu = 1378;

// A name-based UUID (RFC 9562, version 5).
crypto::Uuid uuidFor(const std::string& text) {
    // The same text gives the same UUID after each restart, so the identifiers stay stable as long
    // as the settings' ID does. Only the first 16 of the hash's 32 bytes are used.
    const auto sum = crypto::Sha256({AsBytes("tarnwel secure video "), AsBytes(text)});
    crypto::Uuid id{};
    std::copy_n(sum.begin(), id.size(), id.begin());
    // The version and variant bits replace bits of the hash: 0xa7 becomes 0x57 here, and 0xff in
    // byte 8 becomes 0xbf.
    id[6] = (id[6] & 0x0f) | 0x50;
    id[8] = (id[8] & 0x3f) | 0x80;
    return id;
}

camera::VideoTier videoTier(const Secure& settings) {
    return {.ID = onlyTier,
            .Quality = quality,
            .Kbps = static_cast<uint32_t>(settings.Kbps),
            .Width = static_cast<uint32_t>(settings.Width),
            .Height = static_cast<uint32_t>(settings.Height),
            .FPS = static_cast<uint8_t>(settings.FPS)};
}

// `selectionOf` doesn't read this tier, so a change of the sound settings here has to be made
// there too.
constexpr camera::AudioTier audioTier{.ID = onlyTier,
                                      .Bitrate = 24000,
                                      .Rate = 1,
                                      .Depth = 2,
                                      .PacketTime = packetTimeMs,
                                      .Channels = 1};

// The tier's settings in the form that an ordinary camera gets from its controller.
camera::Selected selectionOf(const camera::StreamingControl& request,
                             const camera::VideoTier& tier) {
    camera::Selected selected{.Session = request.Session, .Command = camera::SessionCommand::Start};
    selected.Video = camera::SelectedVideo{
        .Resolution = {tier.Width, tier.Height, tier.FPS},
        .RTP = {.PayloadType = h265PayloadType, .MaxBitrate = tier.Kbps, .MTU = mtu}};
    if (!request.HasAudio) return selected;
    selected.Audio = camera::SelectedAudio{.Codec = camera::AudioCodec::Opus,
                                           .Channels = 1,
                                           .Rate = camera::AudioRate::KHz16,
                                           .PacketTime = packetTimeMs,
                                           .RTP = {.PayloadType = opusPayloadType}};
    return selected;
}

hap::ServicePtr buildZones() {
    const auto active = hap::Active();
    active->Update(1);
    return hap::NewService(hap::service::CameraMotionZones,
                           {active, hap::CameraZones(), hap::Version(serviceVersion)});
}

}  // namespace

// Zero means not given. Each field is filled on its own, so a width of 1280 without a height gives
// 1280 x 1440.
Secure WithDefaults(Secure settings) {
    if (settings.Width == 0) settings.Width = 2560;
    if (settings.Height == 0) settings.Height = 1440;
    if (settings.FPS == 0) settings.FPS = 20;
    if (settings.Kbps == 0) settings.Kbps = 3000;
    return settings;
}

// Members are initialised in the header's order: `settings` first, because `sensor` and `remote`
// use it, but the member `core` and the switches only after `remote`. The callback given to
// `remote` reads those, so it must not run during the construction of `remote`.
secureServices::secureServices(cameraCore& core, Secure given)
    : settings(WithDefaults(std::move(given))),
      sensor(uuidFor(settings.ID + " sensor")),
      views(core, rtp::Codec::H265, [](bool) {}),
      remote(core, settings, [this] { return remoteAllowed(); }),
      core(core),
      status(hap::StatusActive()) {
    core.home.listen([this](bool on) { cameraTurned(on); });
    const auto videoTiers = camera::SupportedVideoTiers(camera::VideoCodec::H265, h265PayloadType,
                                                        {videoTier(settings)});
    const auto audioTiers =
        camera::SupportedAudioTiers(camera::AudioCodec::Opus, opusPayloadType, {audioTier});
    capabilities = buildCapabilities();
    global = buildGlobal();
    zones = buildZones();
    multiTier = buildMultiTier(videoTiers, audioTiers);
    webRTC = remote.buildService(sensor, videoTiers, audioTiers);
    // Both services must exist before they are linked. Each then holds the other, which the
    // destructor has to undo.
    webRTC->Linked.push_back(multiTier);
    multiTier->Linked.push_back(webRTC);
}

secureServices::~secureServices() { webRTC->Linked.clear(); }  // breaks the cycle of references

hap::ServicePtr secureServices::buildCapabilities() const {
    const auto tier = videoTier(settings);
    const camera::SensorStream stream{.ID = uuidFor(settings.ID + " stream"),
                                      .Quality = quality,
                                      .Width = tier.Width,
                                      .Height = tier.Height,
                                      .FPS = tier.FPS,
                                      .Kbps = tier.Kbps,
                                      .PeakKbps = static_cast<uint32_t>(peakKbps(settings))};
    const auto described = camera::Capabilities({{.Width = tier.Width,
                                                  .Height = tier.Height,
                                                  .UUID = sensor,
                                                  .Type = 1,
                                                  .Intent = 1,
                                                  .Streams = {stream}}});
    return hap::NewService(hap::service::CameraCapabilities,
                           {hap::CapabilitiesConfig(described), hap::Version(serviceVersion)});
}

// `StreamingEnabled` occurs in two services with separate states: this one writes `globalOn`, the
// multi-tier one `tierOn`. Besides the home switch, a live view needs both, a remote view only
// this one.
hap::ServicePtr secureServices::buildGlobal() {
    return hap::NewService(hap::service::CameraGlobalOperatingMode,
                           {hap::OperatingModeIndicator(), core.home.add(),
                            bindSwitch(hap::StreamingEnabled(), globalOn),
                            hap::ThirdPartyCameraActive(), hap::ManuallyDisabled()});
}

hap::ServicePtr secureServices::buildMultiTier(const Bytes& videoTiers, const Bytes& audioTiers) {
    const auto streaming = hap::RTPStreamingControl();
    streaming->OnWrite = [this](const hap::Value& written) -> Result<hap::Value> {
        // A write that can't be parsed fails here and touches no session. A refused command, in
        // contrast, is a successful write whose response carries the refusal.
        TRY(const auto request, parseWritten(written, camera::ParseStreamingControl));
        return hap::Value(camera::SessionStatus(request.Session, control(request)));
    };
    const auto endpoints = hap::SetupEndpoints();
    endpoints->OnWrite = [this](const hap::Value& written,
                                const hap::Session& writer) -> Result<hap::Value> {
        TRY(const auto request, parseWritten(written, camera::ParseSetup));
        return hap::Value(views.setUp(request, writer));
    };
    auto built = hap::NewService(
        hap::service::CameraMultiTierStreamManagement,
        {streaming, hap::SensorUUID(sensor), endpoints, status,
         bindSwitch(hap::StreamingEnabled(), tierOn), hap::SupportedAudioTiers(audioTiers),
         hap::SupportedRTP(camera::SupportedRTP({camera::CryptoSuite::Aes128CmSha1Tag80})),
         hap::SupportedVideoTiers(videoTiers)});
    built->Primary = true;
    return built;
}

hap::CharacteristicPtr secureServices::bindSwitch(hap::CharacteristicPtr characteristic,
                                                  std::atomic<bool>& on) {
    // `on` is kept by reference, so it has to live as long as the characteristic. It is stored
    // before `showStatus`, which reads the switches again.
    return onSwitch(std::move(characteristic), [this, &on](bool written) {
        on = written;
        showStatus();
    });
}

// The switches are read and the status is set under one lock. Otherwise one thread could compute
// true, another turn a switch off and set false, and the first then overwrite that with its
// outdated true.
void secureServices::showStatus() {
    const MutexLock lock(switching);
    status->SetValue(streamingAllowed());
}

void secureServices::cameraTurned(bool on) {
    showStatus();
    if (on) return;
    // A view that is just starting may escape this, so `start` checks the home switch again
    // afterwards.
    views.stopRunning(ending::cameraOff);
    remote.stopAll(ending::cameraOff);
}

void secureServices::stopAll(const std::string& reason) {
    views.stopAll(reason);
    remote.stopAll(reason);
}

camera::OfferStatus secureServices::remoteAllowed() const {
    // The home switch comes first: with both off, the viewer gets CameraOff. `tierOn` has no say
    // here.
    if (!core.home.on()) return camera::OfferStatus::CameraOff;
    return globalOn ? camera::OfferStatus::Success : camera::OfferStatus::Unavailable;
}

camera::SessionResult secureServices::control(const camera::StreamingControl& request) {
    using enum camera::SessionResult;
    if (request.Command == camera::StreamingCommand::Start) return start(request);
    if (request.Command != camera::StreamingCommand::End) return Refused;
    return views.stop(request.Session, ending::closedByHome) ? Success : UnknownSession;
}

camera::SessionResult secureServices::start(const camera::StreamingControl& request) {
    using enum camera::SessionResult;
    if (!views.has(request.Session)) return UnknownSession;
    if (!streamingAllowed()) return Refused;
    // The audio tier counts only if sound is requested: video 1 without sound passes whatever
    // `Audio` holds, while video 2 is an unknown tier.
    if (request.Video != onlyTier || (request.HasAudio && request.Audio != onlyTier)) {
        return UnknownTier;
    }
    const auto outcome = views.start(selectionOf(request, videoTier(settings)),
                                     {request.VideoSSRC, request.HasAudio ? request.AudioSSRC : 0});
    if (outcome == liveViews::outcome::unknown) return UnknownSession;
    if (outcome == liveViews::outcome::busy) return Refused;
    // The camera may have been turned off since the first check, and `cameraTurned` may have run
    // before this view was there to be stopped. Only the home switch is read again, since the
    // streaming switches don't end views.
    if (core.home.on()) return Success;
    views.stop(request.Session, ending::cameraOff);
    return Refused;
}

}  // namespace tarnwel::hapcam
