#include "internal/hapcam/remote_views.h"

#include "base/fair_share.h"
#include "base/text.h"
#include "homekit/hap/makers.h"

namespace tarnwel::hapcam {
namespace {

using enum camera::SessionResult;

constexpr size_t maxViews = 6;

namespace point {
constexpr hap::TypeCode solicitOffer = "8053";
constexpr hap::TypeCode provideAnswer = "8054";
constexpr hap::TypeCode control = "8056";
constexpr hap::TypeCode reoffer = "8058";
constexpr hap::TypeCode updateSession = "805C";
}  // namespace point

Bytes refusal(camera::OfferStatus status) { return camera::Offer{.Status = status}.Encode(); }

}  // namespace

remoteViews::remoteViews(cameraCore& core, const Secure& settings,
                         std::function<camera::OfferStatus()> allowed)
    : core(core),
      settings(settings),
      allowed(std::move(allowed)),
      count(hap::WebRTCActiveSessions()) {}

remoteViews::~remoteViews() { stopAll(ending::helperStopped); }

template <class Request>
hap::CharacteristicPtr remoteViews::controlPoint(hap::TypeCode type,
                                                 Result<Request> (*parse)(ByteView),
                                                 Bytes (remoteViews::*handle)(const Request&)) {
    auto made = hap::WebRTCControl(type);
    made->OnWrite = [this, parse, handle](const hap::Value& written) -> Result<hap::Value> {
        TRY(const auto request, parseWritten(written, parse));
        return hap::Value((this->*handle)(request));
    };
    return made;
}

hap::ServicePtr remoteViews::buildService(const crypto::Uuid& sensor, const Bytes& videoTiers,
                                          const Bytes& audioTiers) {
    return hap::NewService(
        hap::service::CameraWebRTCStreamManagement,
        {
            hap::SensorUUID(sensor),
            onSwitch(hap::StreamingEnabled(), [this](bool written) { on = written; }),
            count,
            controlPoint(point::provideAnswer, camera::ParseAnswer, &remoteViews::provideAnswer),
            controlPoint(point::reoffer, camera::ParseReoffer, &remoteViews::reoffer),
            solicitationPoint(),
            controlPoint(point::control, camera::ParseWebRTCControl, &remoteViews::control),
            hap::WebRTCSupportedAudio(audioTiers),
            hap::WebRTCSupportedVideo(videoTiers),
            controlPoint(point::updateSession, camera::ParseSessionUpdate,
                         &remoteViews::updateSession),
        });
}

// Frames are encrypted whether or not the controller asks for it.
hap::CharacteristicPtr remoteViews::solicitationPoint() {
    auto made = hap::WebRTCControl(point::solicitOffer);
    made->AnswersEachWriter = true;
    made->OnWrite = [this](const hap::Value& written,
                           const hap::Session& writer) -> Result<hap::Value> {
        TRY(parseWritten(written, camera::ParseSolicitOffer));
        return hap::Value(solicitOffer(writer));
    };
    return made;
}

Bytes remoteViews::solicitOffer(const hap::Session& viewer) {
    if (const auto status = allowed(); status != camera::OfferStatus::Success)
        return refusal(status);
    if (!on) return refusal(camera::OfferStatus::Unavailable);
    const auto offer =
        reservePlace(viewer.Controller) ? open(viewer) : Errorf("{} already", maxViews);
    if (!offer) {
        core.logf("camera remote view: {}", offer.error());
        return refusal(camera::OfferStatus::Unavailable);
    }
    if (core.home.on()) return offer->Encode();
    stop(offer->Session, ending::cameraOff);
    return refusal(camera::OfferStatus::CameraOff);
}

bool remoteViews::reservePlace(const std::string& controller) {
    MutexLock lock(mutex);
    std::shared_ptr<remoteView> leaving;
    if (views.size() + reserved >= maxViews) {
        const auto place =
            FindPlaceFor(controller, views, [](const auto& one) { return one->controller; });
        if (place == views.end()) return false;
        leaving = *place;
        views.erase(place);
        count->SetValue(views.size());
    }
    reserved++;
    lock.Unlock();
    if (leaving) leaving->end("another viewer took its place");
    return true;
}

Result<camera::Offer> remoteViews::open(const hap::Session& viewer) {
    const auto view = std::make_shared<remoteView>(core, settings, viewer);
    // The system may refuse a thread for the connection.
    Result<camera::Offer> offer;
    if (const auto crash = CrashOf([&] { offer = view->offer(); })) {
        offer = Error("hapcam: crashed: " + *crash);
    }
    {
        const MutexLock lock(mutex);
        reserved--;
        if (!offer) return offer;
        views.push_back(view);
        count->SetValue(views.size());
    }
    view->log(" offered");
    const auto stopIt = stopper(view->id);
    const bool launched = threads.Start("remote view", [this, view, stopIt] {
        if (!RunCaught(core.logf, "camera remote view", [&] { view->run(stopIt); })) {
            stopIt(ending::helperFailed);
        }
    });
    if (launched) return offer;
    stopIt(ending::helperFailed);
    return Error("couldn't start a thread");
}

Bytes remoteViews::provideAnswer(const camera::Answer& answer) {
    const auto view = find(answer.Session);
    return camera::SessionStatus(
        answer.Session, view ? view->takeAnswer(answer, stopper(view->id)) : UnknownSession);
}

Bytes remoteViews::reoffer(const camera::Reoffer& request) {
    const auto view = find(request.Session);
    if (!view) return camera::ReofferAnswer(request.Session, "", UnknownSession);
    const auto answer = view->answer(request);
    return camera::ReofferAnswer(request.Session, answer.value_or(""), answer ? Success : Failed);
}

Bytes remoteViews::updateSession(const camera::SessionUpdate& update) {
    const auto view = find(update.Session);
    if (view) view->updateKeys(update);
    return camera::SessionStatus(update.Session, view ? Success : UnknownSession);
}

Bytes remoteViews::control(const camera::WebRTCControl& request) {
    if (!find(request.Session)) return camera::SessionStatus(request.Session, UnknownSession);
    const bool ends = request.Command == camera::WebRTCCommand::End;
    if (ends) stop(request.Session, ending::closedByHome);
    return camera::SessionStatus(request.Session, ends ? Success : Failed);
}

std::shared_ptr<remoteView> remoteViews::find(const camera::SessionID& id) const {
    const MutexLock lock(mutex);
    const auto found = std::ranges::find(views, id, &remoteView::id);
    return found != views.end() ? *found : nullptr;
}

bool remoteViews::any() const {
    const MutexLock lock(mutex);
    return !views.empty();
}

remoteView::Stop remoteViews::stopper(const camera::SessionID& id) {
    return std::bind_front(&remoteViews::stop, this, id);
}

void remoteViews::stop(const camera::SessionID& id, const std::string& reason) {
    const auto leaving = find(id);
    MutexLock lock(mutex);
    const bool taken = std::erase(views, leaving) > 0;
    count->SetValue(views.size());
    lock.Unlock();
    if (taken) leaving->end(reason);
}

void remoteViews::stopAll(const std::string& reason) {
    MutexLock lock(mutex);
    const auto all = std::exchange(views, {});
    count->SetValue(0);
    lock.Unlock();
    for (const auto& view : all) view->end(reason);
}

}  // namespace tarnwel::hapcam
