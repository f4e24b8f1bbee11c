/*
 * Records events for Home: it offers the services, keeps the configuration that Home selects and
 * runs the camera's feed while it is needed. Motion or a hub's request creates a feed if none is
 * running, and a thread fills it from the camera. The data stream server passes messages to
 * transfers, which calls record; that subscribes to the feed and sends the clip. The mutex guards
 * the configuration and the current feed, and is released before slow work such as sending a clip
 * or stopping a transfer. A feed without users is closed when its linger time has passed.
 */
#include "internal/hapcam/recorder.h"

#include "base/text.h"
#include "homekit/camera/secure_video.h"
#include "homekit/hap/makers.h"
#include "internal/hapcam/core.h"
#include "internal/hapcam/feed.h"

namespace tarnwel::hapcam {
namespace {

using namespace std::chrono_literals;

constexpr Duration lingerTime = 20s;
constexpr uint32_t offeredFragmentMS = 4000;

Bytes supportedVideo() {
    using enum camera::H264Profile;
    using enum camera::H264Level;
    const std::vector<camera::Resolution> sizes = {
        {1920, 1080, 30}, {1280, 720, 30}, {1024, 768, 30}, {640, 480, 30},
        {640, 360, 30},   {480, 360, 30},  {480, 270, 30},  {320, 240, 30},
    };
    return camera::SupportedVideoRecording({ConstrainedBaseline, Main, High},
                                           {Level31, Level32, Level40}, sizes);
}

Bytes supportedAudio() {
    return camera::SupportedAudioRecording({{.Codec = camera::RecordingAudioCodec::AacLc,
                                             .Channels = 1,
                                             .BitrateMode = camera::BitrateMode::Variable,
                                             .Rates = {camera::AudioRate::KHz16}}});
}

// A value that isn't a whole number counts as on.
bool isOn(const hap::CharacteristicPtr& homeSwitch) { return homeSwitch->Value().WholeOr(1) != 0; }

}  // namespace

Recorder::Recorder(Camera& camera, const Place& place, const hap::ServicePtr& motion)
    : cam(camera),
      core(camera.core()),
      life(Context::Root(core.clock)),
      lingerTimer(core.clock, [this] { closeIdleFeed(); }),
      transfers(transferOptions()),
      server(core.clock,
             {.Handle = [this](const hds::ConnPtr& conn,
                               const hds::Message& message) { transfers.Handle(conn, message); },
              .Logf = core.logf}) {
    buildServices();
    place(Management, "recording");
    place(Operating, "operating");
    place(DataStream, "datastream");
    if (motion) {
        sensorOn = motion->Char(hap::characteristic::StatusActive);
        Management->Linked.push_back(motion);
    }
    // Needs DataStream, which buildServices has created.
    if (cam.Secure()) wireSecure(motion);
    core.home.listen([this](bool on) { cameraTurned(on); });
}

Recorder::~Recorder() { Close(); }

// Runs in the constructor's initializer list, before the services exist. So it reads only cam and
// core itself, and leaves the switches to the callbacks.
hds::RecordingOptions Recorder::transferOptions() {
    hds::RecordingOptions options{.Allowed = [this] { return allowed(); },
                                  .Record = std::bind_front(&Recorder::record, this),
                                  .Logf = core.logf};
    if (cam.Secure()) {
        options.Snapshot = std::bind_front(&Camera::Snapshot, &cam);
        // Snapshots depend only on whether Home has the camera on, not on the recording switch or
        // a configuration.
        options.SnapshotAllowed = [this] { return core.home.on(); };
    }
    return options;
}

void Recorder::buildServices() {
    active = activeSwitch([this](bool on) {
        if (!on) forbidRecording();
    });
    audioOn = hap::RecordingAudioActive();
    const auto selected = hap::SelectedRecording();
    selected->OnWrite = std::bind_front(&Recorder::select, this);
    const Bytes supported =
        camera::SupportedRecording(prebufferLength.count(), offeredFragmentMS,
                                   camera::TriggerMotion | camera::TriggerDoorbell);
    Management = hap::NewService(
        hap::service::CameraRecordingManagement,
        {active, hap::SupportedRecording(supported), hap::SupportedVideoRecording(supportedVideo()),
         hap::SupportedAudioRecording(supportedAudio()), selected, audioOn});

    Operating = hap::NewService(
        hap::service::CameraOperatingMode,
        {hap::EventSnapshotsActive(), core.home.add(), hap::PeriodicSnapshotsActive()});
    DataStream = server.Service();
}

void Recorder::wireSecure(const hap::ServicePtr& motion) {
    cam.MultiTier->Linked.push_back(DataStream);
    cam.WebRTC->Linked.push_back(DataStream);
    if (!motion) return;
    // Starts with no sensor; Motion adds this camera's sensor while there is motion. Without a
    // motion service the pointer stays null, which Motion checks.
    contributing = hap::ContributingSensors(camera::ContributingSensors({}));
    append(*motion, contributing);
    append(*motion, hap::MotionEnabled());
}

Result<void> Recorder::select(const hap::Value& written) {
    // The fallback "?" keeps a value that isn't text from being taken for an empty one, which
    // would erase the configuration.
    if (written.TextOr("?").empty()) {  // the program forgets it when Home has removed the camera
        const MutexLock lock(mutex);
        configuration.reset();
        return {};
    }
    // A selection that can't be parsed or isn't supported returns here or below, and the previous
    // configuration stays in force.
    TRY(const auto selected, parseWritten(written, camera::ParseRecording));
    if (selected.Container != camera::Container::FragmentedMP4 ||
        selected.VideoCodec != camera::VideoCodec::H264) {
        return hap::Fail(hap::Status::InvalidValue);
    }
    const MutexLock lock(mutex);
    configuration = selected;
    return {};
}

void Recorder::cameraTurned(bool on) {
    if (sensorOn) sensorOn->SetValue(on);
    if (!on) forbidRecording();
}

// Telling the hub can take seconds, so a thread does it and Home's write is answered at once. The
// feed is closed last, since otherwise the recording would send the rest.
void Recorder::forbidRecording() {
    const auto stop = [this] {
        // Called without the mutex, because a recording that is ending needs it to unsubscribe
        // from its feed.
        transfers.Stop(hds::Reason::NotAllowed);
        MutexLock lock(mutex);
        const auto last = std::exchange(current, nullptr);
        lock.Unlock();
        if (last) last->close();
    };
    // If no thread can be started, the caller does the work and waits, so that recording stops in
    // either case.
    if (!stoppers.Start("camera stop", stop)) stop();
}

void Recorder::log(const std::string& line) const {
    core.logf(Format("camera {}: {}", core.name, line));
}

// The reason why Home wants no recording now, or null.
const char* Recorder::refusal() const {
    // The texts are literals, so Motion can still log the reason after it has released the mutex.
    if (!configuration) {
        return "Home hasn't set up recording (in the Home app: the camera's settings, "
               "Stream & Allow Recording)";
    }
    if (!isOn(active)) return "Home has recording off";
    if (!core.home.on()) return "Home has the camera off";
    return nullptr;
}

bool Recorder::allowed() {
    const MutexLock lock(mutex);
    return !closed && refusal() == nullptr;
}

void Recorder::Motion(bool on) {
    if (contributing) {
        contributing->SetValue(on ? camera::ContributingSensors({cam.sensor()})
                                  : camera::ContributingSensors({}));
    }
    MutexLock lock(mutex);
    if (closed) return;
    // The end of motion also counts as a report: motion that begins at 0 s and ends at 5 s keeps
    // an unused feed until 25 s.
    if (!on) return linger();
    if (const char* why = refusal()) {
        lock.Unlock();
        return log(Format("motion, but {}", why));
    }
    const auto woken = renewFeed();
    // Comes after renewFeed, since linger does nothing without a feed. A new feed thus gets its
    // end time even if no hub ever asks for it.
    linger();
    lock.Unlock();
    if (!woken) return;
    log("motion; waking it for Home to record");
    start(woken);
}

// Creates and returns a new feed, which the caller must start. Null if one is running.
std::shared_ptr<feed> Recorder::renewFeed() {
    // A feed that has ended is replaced, not restarted. Recordings that still read the old one
    // hold their own reference.
    if (current && !current->ended()) return nullptr;
    return current = std::make_shared<feed>(life, core.name, core.logf);
}

void Recorder::start(const std::shared_ptr<feed>& woken) {
    const auto run = [this, woken] {
        if (!core.source.PicturesWhileStreaming()) cam.awaitPicture(life);
        RunCaught(core.logf, "camera recording", [&] { woken->run(core.source); });
        // Reached even if the run crashes, since RunCaught contains that. Otherwise renewFeed
        // would take the dead feed for a running one and never replace it.
        woken->end();
        cam.PictureChanged();
    };
    // Without a thread nothing would end the feed, so it is ended here, and the next motion or
    // request can create another.
    if (!feeds.Start("camera feed", run)) woken->end();
}

void Recorder::linger() {
    if (!current) return;
    lingerEnd = life.Time().Now().Mono + lingerTime;
    lingerTimer.SetAt(lingerEnd);
}

void Recorder::closeIdleFeed() {
    // A feed with users is left alone, and the timer isn't set again here: recording does that
    // when it finishes. If motion is reported at 0 s and a hub records from 5 s to 60 s, the timer
    // fires at 20 s without effect and the feed closes at 80 s.
    MutexLock lock(mutex);
    // The timer may fire just after it was set again.
    if (!current || life.Time().Now().Mono < lingerEnd || current->users() > 0) return;
    const auto idle = std::exchange(current, nullptr);
    lock.Unlock();
    idle->close();
}

Result<void> Recorder::record(const Context& context, const hds::SendFragment& send) {
    const MonoTime begin = life.Time().Now().Mono;
    log("Home is recording");
    int pieces = 0;
    auto recorded = recording(context, [&](const hds::Fragment& fragment) {
        pieces++;
        return send(fragment);
    });
    const std::string length = wholeSeconds(life.Time().Now().Mono - begin);
    log(Format("recording ended after {}, {} fragments sent: {}", length, pieces,
               recorded ? "ok" : recorded.error().Text()));
    return recorded;
}

Result<void> Recorder::recording(const Context& context, const hds::SendFragment& send) {
    MutexLock lock(mutex);
    if (closed) return hds::ErrStreamEnded;
    if (!configuration) return Error("hapcam: no recording configuration selected");
    // Copied under the mutex, so a selection or an audio switch that changes later applies to the
    // next recording.
    const clipOptions options{configuration->FragmentMS, isOn(audioOn)};
    const auto woken = renewFeed();
    const auto from = current;
    // Creating or finding the feed and subscribing to it happen under one lock, so closeIdleFeed
    // can't take the feed away in between.
    const auto items = from->subscribe();  // keeps the feed from being closed as idle
    lock.Unlock();
    if (woken) start(woken);

    // A small board may not have enough memory for a large fragment.
    Result<void> sent;
    // A crash becomes an error, so that the steps below still run; a subscription left behind
    // would keep the feed from ever being idle.
    if (const auto crash =
            CrashOf([&] { sent = sendClip(context, *from, *items, options, send); })) {
        sent = Error("hapcam: crashed: " + *crash);
    }

    lock.Lock();
    from->unsubscribe(items);
    // The feed may have been taken out or replaced during the clip. Then the linger time belongs
    // to another feed and mustn't be extended.
    if (from == current) linger();
    return sent;
}

void Recorder::Close() {
    {
        const MutexLock lock(mutex);
        // Set first, so that neither motion nor a hub can create a feed during the steps below.
        // The lock ends with this block, since a recording needs the mutex to finish while Stop
        // waits for it.
        closed = true;
    }
    transfers.Stop(hds::Reason::Normal);
    server.Close();
    life.Cancel();  // last, since otherwise the recording would see its feed end and send the rest
}

}  // namespace tarnwel::hapcam
