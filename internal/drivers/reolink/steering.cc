/*
 * Moves the camera and reports what it shows afterwards. A request from the page goes through
 * steer(), which runs it on a connection from Sessions, possibly twice, and collects views,
 * picture and failure in one CameraLook. Requests that change something finish with lookAfter(),
 * whose errors are final so that the change isn't made again. A switch in Home takes another path:
 * the write only sets off a LateWork, and moveForHome() later does the move and turns the switch
 * off.
 */
#include "internal/drivers/reolink/steering.h"

#include <algorithm>
#include <array>
#include <utility>

#include "base/text.h"
#include "base/wait.h"

namespace tarnwel::reolink {
namespace {

using namespace std::chrono_literals;
using cards::CameraLook;
using protocol::Conn;
using protocol::Picture;
using protocol::View;

// In the order of cards::Direction and cards::Stride.
constexpr std::array<std::string_view, 4> directions = {"left", "right", "up", "down"};
// How long the motor runs for each stride, so Turn() holds the connection at least this long plus
// turnSettling.
constexpr std::array<Duration, 3> turnTimes = {300ms, 900ms, 2s};

// The time until the camera stands still.
constexpr Duration turnSettling = 500ms;
constexpr Duration viewSettling = 4s;

// Limits the move for a switch, which has no caller waiting with a time limit of its own.
constexpr Duration switchTimeout = 90s;
constexpr Duration switchStaysOn = 2s;

// A view of the same name is replaced, the last one listed if there are several. Otherwise the
// lowest free ID is used: with 1, 2 and 4 taken, that is 3. A full list is a final error, as a
// second attempt would find it just as full.
Result<int> idToSaveUnder(const std::vector<View>& views, std::string_view name) {
    for (auto view = views.rbegin(); view != views.rend(); ++view) {
        if (SameIgnoringCaseUtf8(view->Name, name)) return view->ID;
    }
    for (int id = 1; id <= protocol::MaxViewID; id++) {
        if (std::ranges::count(views, id, &View::ID) == 0) return id;
    }
    return Final(Errorf("the camera keeps at most {} views: save over one of them instead",
                        protocol::MaxViewID));
}

}  // namespace

// Keeps references to sessions and battery, so both must outlive this object. hooks.Moved must be
// set, because it is called unchecked; hooks.Views may be empty.
Steering::Steering(const Context& life, Sessions& sessions, Battery& battery, Logf logf,
                   Hooks hooks)
    : life(life),
      sessions(sessions),
      battery(battery),
      logf(std::move(logf)),
      hooks(std::move(hooks)) {}

CameraLook Steering::Look(const Context& context) {
    return steer(context, [&](const Context& call, Conn& conn, CameraLook& seen) {
        return look(call, conn, Picture::Main, seen);
    });
}

CameraLook Steering::Turn(const Context& context, cards::Direction direction,
                          cards::Stride stride) {
    // The enum values are indexes: 1 and 1 give "right" for 900ms. at() throws on a value outside
    // the tables, before the camera is asked for anything.
    const auto word = directions.at(static_cast<size_t>(direction));
    const auto time = turnTimes.at(static_cast<size_t>(stride));
    return steer(context, [&](const Context& call, Conn& conn, CameraLook& seen) -> Result<void> {
        TRY(protocol::Turn(call, conn, word, time));
        logf("turned {}", word);
        return lookAfter(call, conn, turnSettling, Picture::Sub, seen);
    });
}

CameraLook Steering::GoToView(const Context& context, int id) {
    return steer(context, [&](const Context& call, Conn& conn, CameraLook& seen) -> Result<void> {
        TRY(protocol::GoToView(call, conn, id));
        logf("to view {}", id);
        return lookAfter(call, conn, viewSettling, Picture::Main, seen);
    });
}

// A name with nothing usable in it fails without contacting the camera. A second attempt reads the
// views again, so if the first did save the view, its name is found and the same ID reused.
CameraLook Steering::SaveView(const Context& context, std::string_view name) {
    const auto clean = protocol::ViewName(name);
    if (clean.empty()) return {.Failure = Error("give the view a name")};
    return steer(context, [&](const Context& call, Conn& conn, CameraLook& seen) -> Result<void> {
        TRY(const auto views, protocol::Views(call, conn));
        TRY(const int id, idToSaveUnder(views, clean));
        TRY(protocol::SaveView(call, conn, id, clean));
        logf("view {} saved", id);
        TRY(lookAfter(call, conn, 0s, Picture::Main, seen));
        // The list was read again after saving, so this confirms the view by its ID.
        if (std::ranges::count(seen.Views, id, &cards::CameraView::ID) > 0) return {};
        return Final(Error("the camera answered, but doesn't list the view"));
    });
}

CameraLook Steering::steer(const Context& context, const step& request) {
    CameraLook seen;
    const auto outcome =
        sessions.Steer(context, Sessions::Keep::Yes, [&](const Context& call, Conn& conn) {
            seen = {};  // this may be the second attempt
            return request(call, conn, seen);
        });
    // Called after every request, even a failed one or a mere look, since a failed move may still
    // have moved the camera.
    hooks.Moved();
    // What was read before the failure stays in the result: the page can show the views although
    // the picture is missing.
    if (!outcome) seen.Failure = outcome.error();
    return seen;
}

// A camera that can't turn is no failure: it is marked as fixed and its picture is still taken.
// Any other error while reading the views ends the look.
Result<void> Steering::look(const Context& context, Conn& conn, Picture picture, CameraLook& seen) {
    if (const auto views = protocol::Views(context, conn)) {
        for (const auto& view : *views) seen.Views.push_back({view.ID, view.Name});
        if (hooks.Views) hooks.Views(*views);
    } else if (Is(views.error(), protocol::ErrCantTurn)) {
        seen.Fixed = true;
    } else {
        return views.error();
    }

    // The camera gives no picture while it streams, so the look succeeds without one.
    if (sessions.LiveViews > 0) return {};
    auto taken = protocol::Snapshot(context, conn, picture);
    if (!taken) return Wrap("no picture", taken.error());
    seen.Picture = *std::move(taken);
    battery.Refresh(context, conn);
    return {};
}

// The camera has already moved, so a failure here must not repeat the move.
Result<void> Steering::lookAfter(const Context& context, Conn& conn, Duration settling,
                                 Picture picture, CameraLook& seen) {
    // If the context ends during the wait, nothing is read, and that error is final too.
    auto outcome = Sleep(context, settling);
    if (outcome) outcome = look(context, conn, picture, seen);
    return outcome ? outcome : Final(outcome.error());
}

void Steering::AddSwitch(hap::Builder& builder, const View& view) {
    const auto on = hap::On();
    // The write handler below keeps a reference to this element. That works because a std::list
    // doesn't move its elements when more are added; a vector would.
    auto& move = moves.emplace_back(life, "reolink move", [this, view, on](const Context& context) {
        moveForHome(context, view, *on);
    });
    on->OnWrite = [&move](const hap::Value& value) -> Result<void> {
        // Only switching on starts a move. The write succeeds whatever becomes of it, as
        // moveForHome() reports the outcome in the log.
        if (value == hap::Value(true)) move.Set(0s);
        return {};
    };
    // View 3 named "Garden" becomes "view:3:garden", so a change of case alone keeps the same
    // service.
    builder.Add(Format("view:{}:{}", view.ID, LowerCaseUtf8(view.Name)), hap::service::Switch,
                {hap::Name(view.Name), on});
}

void Steering::moveForHome(const Context& context, const View& view, hap::Characteristic& on) {
    const auto outcome = sessions.Steer(
        Scope(context, switchTimeout), Sessions::Keep::No,
        [&](const Context& call, Conn& conn) { return protocol::GoToView(call, conn, view.ID); });
    // At shutdown the hook, the log and the switch are left alone.
    if (life.Ended()) return;
    hooks.Moved();
    logf(outcome ? Format("to view {} for Home", Quote(view.Name))
                 : Format("view {} not reached: {}", Quote(view.Name), outcome.error()));
    // The switch works like a push button and goes off after a failed move too. The wait uses the
    // outer context, so a move that used up its 90 s doesn't cut it short.
    if (Sleep(context, switchStaysOn)) on.SetValue(false);
}

}  // namespace tarnwel::reolink
