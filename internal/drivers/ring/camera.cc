#include "internal/drivers/ring/camera.h"

#include "base/text.h"
#include "internal/drivers/ring/cloud/api.h"
#include "internal/drivers/ring/live/call.h"

namespace tarnwel::ring {
namespace {

using namespace std::chrono_literals;

constexpr ErrorKind errUnknown{"ring: camera not known yet"};
constexpr ErrorKind errOffline{"ring: camera offline"};

constexpr auto firstPollTimeout = 15s;
constexpr auto motionHold = 65s;
constexpr Duration snapshotLife = 10s;
constexpr Duration batterySnapshotLife = 10min;
constexpr int maxLowBattery = 19;

}  // namespace

CameraSource::CameraSource(Login& login, const Item& item, Logf logf)
    : ID(item.Number().value_or(0)), login(login), name(item.Name), logf(std::move(logf)) {}

Result<Camera> CameraSource::known() const {
    const auto polled = login.Listing().Latest();
    const auto found = polled->Cameras.find(ID);
    if (!polled->Online || found == polled->Cameras.end()) return errUnknown;
    return found->second;
}

Result<std::unique_ptr<hapcam::Stream>> CameraSource::Live(const Context& context,
                                                           hapcam::Sink sink) {
    TRY(const auto first,
        login.Listing().AwaitCamera(Scope(context, firstPollTimeout, errUnknown), ID));
    if (first.Offline()) return errOffline;
    const auto dial = [this, first, sink = std::move(sink)](const Context& view) {
        return Call::Dial(view, login.Client(), known().value_or(first), sink, logf);
    };
    return Watch(context, dial, name, logf);
}

void CameraSource::ShowNext(std::string eventPicture) {
    const MutexLock lock(mutex);
    lastSnap = std::move(eventPicture);
}

bool CameraSource::PicturesWhileStreaming() const {
    const auto record = known();
    return record && !record->OnBattery();
}

Result<hapcam::TimedPicture> CameraSource::SnapshotAt(const Context& context) {
    MutexLock lock(mutex);
    const auto ofEvent = std::exchange(lastSnap, "");
    lock.Unlock();

    Result<Picture> picture = ErrEnd;
    if (!ofEvent.empty()) picture = SnapshotByUUID(context, login.Client(), ofEvent);
    if (!picture) picture = nextPicture(context);
    if (!picture) return picture.error();
    return hapcam::TimedPicture{std::move(picture->JPEG), picture->Taken};
}

Result<Picture> CameraSource::nextPicture(const Context& context) {
    TRY(const auto record, known());
    if (record.Offline()) return errOffline;
    if (record.SnapshotsBlocked()) {
        return Error("ring: motion detection is off, which stops snapshots");
    }

    MutexLock lock(mutex);
    const auto after = taken;
    lock.Unlock();
    auto picture = ring::Snapshot(context, login.Client(), ID, after);
    if (!picture && record.OnBattery()) {
        const auto& why = picture.error();
        return Error(Format("{} (a battery camera has none while it records or streams)", why),
                     why);
    }
    lock.Lock();
    if (picture && picture->Taken != WallTime()) taken = picture->Taken;
    return picture;
}

CameraAccessory::CameraAccessory(Login& login, const Item& item, hap::IDSource& ids, Clock& clock,
                                 const Logf& logf)
    : item(item),
      source(login, item, logf),
      builder(
          ids, item.Key(),
          {.Name = item.Name, .Manufacturer = "Ring", .Model = item.Model(), .Serial = item.ID}),
      camera(hapcam::New(clock, source, item.Name, hapcam::PlaceWith(builder), logf)),
      motion(builder, item.Name, clock, [this](bool moving) { recorder->Motion(moving); }),
      recorder(camera->EnableRecording(hapcam::PlaceWith(builder), motion.Service)) {
    if (item.Doorbell) {
        bell =
            driver::AddDoorbell(builder, item.Name, {camera->Stream, camera->Mic, camera->Speaker});
    }
    // Home drops its settings for an accessory whose services change, so a camera keeps its first
    // ones.
    if (item.Battery.value_or(true) || item.ShowsBattery) {
        // Without a battery it stays full.
        for (const auto& one : {level, charging, low}) one->ComesLate = item.Battery == true;
        builder.Add("battery", hap::service::Battery, {level, charging, low});
    }
}

void CameraAccessory::Close() {
    motion.Close();
    recorder->Close();
    camera->Close();
}

void CameraAccessory::Update(const Polled& polled) {
    const auto found = polled.Cameras.find(source.ID);
    if (found == polled.Cameras.end()) return;
    const auto& record = found->second;

    motion.SetFault(!polled.Online || record.Offline());
    camera->SetSnapshotLife(item.SaveBattery && record.OnBattery() ? batterySnapshotLife
                                                                   : snapshotLife);
    if (const auto percent = record.BatteryLevel()) {
        level->SetValue(*percent);
        charging->SetValue(record.HealthOf().OnMains ? 1 : 0);
        low->SetValue(*percent <= maxLowBattery || record.Alerts.Battery == "low" ? 1 : 0);
    }
}

void CameraAccessory::Event(const PushEvent& event) {
    const bool isMotion = event.What == PushEvent::Kind::Motion;
    if (!event.Snapshot.empty()) source.ShowNext(event.Snapshot);
    // To show who came. A battery camera already records the motion by itself and gives no picture,
    // so our recording would only begin later.
    if (!isMotion || !event.Snapshot.empty() || source.PicturesWhileStreaming()) {
        // Home has the camera off, and is not to see later what happened meanwhile.
        if (!camera->FetchPicture()) source.ShowNext("");
    }
    if (isMotion) return motion.Detect(motionHold);

    // Simulates a short motion, because the hub should record a ring too.
    recorder->Motion(true);
    recorder->Motion(false);
    if (bell) hap::Press(*bell, hap::SinglePress);
}

}  // namespace tarnwel::ring
