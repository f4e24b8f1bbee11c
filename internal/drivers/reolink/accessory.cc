/*
 * Joins the parts of one camera into an accessory for Home. The constructor builds the services,
 * Start adds the background watches that the saved account asks for, and Close stops the work.
 * Events from the alarm connection and from outside callers meet in Push, which fetches a picture
 * and drives the motion sensor; the sensor in turn tells the recorder. The alarm connection and
 * the settings calls both go through the shared sessions.
 */
#include "internal/drivers/reolink/accessory.h"

#include <utility>

#include "base/text.h"
#include "internal/driver/kit/reconnect.h"
#include "internal/drivers/reolink/protocol/settings.h"
#include "internal/hapcam/recorder.h"

namespace tarnwel::reolink {
namespace {

using namespace std::chrono_literals;

// Motion or a doorbell holds the sensor on for this long; a later report of stillness cuts the
// rest down to `stillHold`.
constexpr Duration motionHold = 30s;
constexpr Duration stillHold = 5s;
constexpr Duration maxAlarmSilence = 60s;
// The pauses run 10 s, 20 s, 20 s and so on, until the first event on a new connection resets
// them.
constexpr Backoff::Rule alarmRetries{.First = 10s, .Max = 20s};

hap::Info information(const Account& camera) {
    return {.Name = camera.Label(),
            .Manufacturer = "Reolink",
            .Model = camera.Model.empty() ? "Reolink Camera" : camera.Model,
            .Serial = camera.UID.empty() ? camera.Serial : camera.UID,
            .Firmware = "1.0.0"};
}

}  // namespace

// `camera` is moved away first, so what follows reads Saved. options.Logf is copied, not moved,
// because the body still needs it. `cam` is null until addServices sets it, so steering must not
// call Moved before then.
Accessory::Accessory(const Context& parent, Account camera, hap::IDSource& ids,
                     AccessoryOptions options)
    : Saved(std::move(camera)),
      logf([log = options.Logf, name = Saved.Label()](const std::string& line) {
          log(Format("reolink {}: {}", name, line));
      }),
      life(parent),
      builder(ids, Saved.DeviceKey(), information(Saved)),
      sessions(life, reporting(std::move(options.Dial))),
      battery(logf, std::move(options.OnMains)),
      // Only Close ends the source's streams. If `life` ended them, the views' summaries would
      // blame the camera for a stop of the program.
      source(life.Detached(), Saved, sessions, battery, logf, std::move(options.OnSize)),
      steering(life, sessions, battery, logf,
               {.Moved = [this] { cam->PictureChanged(); }, .Views = std::move(options.OnViews)}) {
    addServices(options.Logf);
    cam->SetSnapshotLife(options.PictureLife);
}

Accessory::~Accessory() { Close(); }

// Reads Reached at each attempt instead of copying it, since the owner sets it after construction.
// An attempt whose context has ended isn't reported, as it says nothing about the camera.
Dialer Accessory::reporting(Dialer dial) const {
    return [this, dial = std::move(dial)](const Context& context) {
        auto conn = dial(context);
        if (Reached && !context.Ended()) Reached(conn ? Result<void>() : conn.error());
        return conn;
    };
}

// The parts' names determine the instance ids, which a home's automations refer to.
void Accessory::addServices(const Logf& plainLog) {
    const auto place = hapcam::PlaceWith(builder);
    auto& clock = life.Time();
    if (Saved.SecureVideo) {
        cam = hapcam::NewSecure(clock, source, Saved.Label(), place, plainLog,
                                {.ID = Saved.DeviceKey(),
                                 .Width = Saved.MainWidth,
                                 .Height = Saved.MainHeight,
                                 .FPS = Saved.MainFPS});
    } else {
        cam = hapcam::New(clock, source, Saved.Label(), place, plainLog);
    }
    if (Saved.Records()) {
        // EnableRecording needs the sensor's service, so the sensor is made first, and its
        // callback refers to a recorder that doesn't exist yet. Nothing may report motion until
        // the recorder is set below.
        motion.emplace(builder, Saved.Label(), clock,
                       [this](bool moving) { recorder->Motion(moving); });
        // Only a camera that is kept awake can have a fault here. The others report motion by
        // webhook or mail, so their silence is normal.
        motion->SetFault(Saved.KeepAwake);
        recorder = cam->EnableRecording(place, motion->Service);
    }
    if (Saved.ShowsBattery()) battery.AddTo(builder);
    for (const auto& view : Saved.Views) steering.AddSwitch(builder, view);
}

// The alarm watch uses `motion` without a check, so KeepAwake relies on Records() being true as
// well.
void Accessory::Start() {
    if (Saved.ShowsBattery()) {
        batteryWatch.emplace(life, "reolink battery",
                             [this](const Context& context) { battery.Watch(context, sessions); });
    }
    if (Saved.KeepAwake) {
        logf("kept awake so Home can record it");
        alarmWatch.emplace(life, "reolink alarms",
                           [this](const Context& context) { keepAwake(context); });
    }
}

// Motion closes before the recorder that its callback uses, and the sessions go last, after the
// camera that draws on them. The destructor comes here again after an explicit Close, so these
// steps must bear a second call.
void Accessory::Close() {
    life.Cancel();  // comes first, so that nothing below waits for the camera
    if (motion) motion->Close();
    if (recorder) recorder->Close();
    cam->Close();
    sessions.Close();
}

void Accessory::Push(const protocol::Event& event) {
    // To show who came. First, since the camera gives no picture while it streams to the recorder.
    const bool motionBegins = event.Motion && motion && !motion->Moving();
    // Motion that goes on fetches no further picture, but each ring of the doorbell does. A camera
    // without recording has no sensor, so only the doorbell counts there.
    if (event.Doorbell || motionBegins) cam->FetchPicture();
    if (!motion) return;
    // Motion and the doorbell win over stillness in the same event. One that only says the camera
    // is awake changes nothing.
    if (event.Motion || event.Doorbell) {
        motion->Detect(motionHold);
    } else if (event.Still || event.Asleep) {
        motion->Shorten(stillHold);
    }
}

// The fault is set after each failure, but a reason equal to the last one logged isn't logged
// again, so a long outage adds one line and not one for each try.
void Accessory::keepAwake(const Context& context) {
    std::string logged;
    const auto failed = [&](const Error& why) {
        motion->SetFault(true);
        if (std::exchange(logged, why.Text()) != why.Text()) {
            logf("kept awake for motion, but: {}; trying again", why);
        }
    };
    driver::Reconnect(context, alarmRetries, failed,
                      [&](Backoff& pauses) { return listenForAlarms(context, pauses); });
}

// Returns only with the reason for stopping. The pauses reset at the first event and not at the
// connection, so a camera that accepts connections and drops them still gets the longer pauses.
Error Accessory::listenForAlarms(const Context& context, Backoff& pauses) {
    TRY(const auto conn, sessions.Dial(context));
    bool heard = false;
    return protocol::Alarms(context, *conn, maxAlarmSilence, [&](const protocol::Event& event) {
        if (!std::exchange(heard, true)) {
            pauses.Reset();
            motion->SetFault(false);
            logf("kept awake, listening for motion");
        }
        Push(event);
    });
}

cards::CameraAnswer Accessory::SetSettings(const Context& context,
                                           const cards::CameraValues& changes,
                                           const zone::Zone& zone) {
    cards::CameraAnswer answer;
    const auto outcome = sessions.RunSettings(
        context, [&](const Context& call, protocol::Conn& conn) -> Result<void> {
            answer = protocol::SetSettings(call, conn, changes, zone);
            if (answer.Failure) return *answer.Failure;
            // Uses the connection that is open anyway. The outcome doesn't touch the answer.
            battery.ReadIfNever(call, conn);
            return {};
        });
    // Needed for a failed connection, where the function above never ran and `answer` is still
    // empty.
    if (!outcome) answer.Failure = outcome.error();
    return answer;
}

}  // namespace tarnwel::reolink
