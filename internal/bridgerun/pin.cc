/*
 * Prints a HomeKit setup code and its QR code on the console, as the verb pin of the command
 * bridge. RunCommand builds that command and lets driver rows extend it; the verb then opens the
 * main bridge from disk, or with -camera a saved camera under the main bridge's code. Whatever is
 * opened for display is saved before its code is printed, so that the server later finds the same
 * one. Notes about child bridges and cameras follow the main bridge's code and can't fail the
 * command.
 */
#include "internal/bridgerun/pin.h"

#include <algorithm>

#include "base/join.h"
#include "base/text.h"
#include "internal/bridge/children.h"
#include "internal/bridgerun/run.h"
#include "internal/driver/kit/camera.h"
#include "internal/driver/kit/command.h"
#include "internal/qr/qr.h"
#include "platform/files/files.h"

namespace tarnwel::bridgerun {
namespace {

// Width of the blank border around the drawn code, in modules. The QR standard asks for four;
// scanners may miss a code with less.
constexpr int quietModules = 4;

// The drivers whose cameras have setup codes.
std::vector<const driver::Driver*> withCameras(const driver::Table& table) {
    auto rows = table.In(table.Orders.Cameras);
    // Callers call row->Cameras without a null check, so they depend on this filter. The order
    // given by Orders.Cameras stays as it is.
    std::erase_if(rows, [](const auto* row) { return row->Cameras == nullptr; });
    return rows;
}

// Borrows the table, the call and the world by reference, so an object must not outlive them.
// RunCommand makes one inside the verb for a single use.
class pins {
public:
    pins(const driver::Table& table, const driver::Call& call, const driver::World& world)
        : table(table), call(call), world(world), clock(call.Ctx.Time()) {}

    Result<void> OfBridge() const {
        TRY(const auto main, bridge::Bridge::Open(world.Dir, MainName, clock));
        // Saved before anything is printed: if this fails, the user never sees a code that isn't
        // on the disk.
        TRY(main->Save());
        TRY(show(*main->Server, "HomeKit bridge", "the bridge"));
        // The main bridge's code is what matters: a failure of the rest never fails the command.
        for (const auto& note : {aboutChildren(), aboutCameras(main->Server->Code)}) {
            // An error takes the place of its note, and an empty text means that there is nothing
            // to say, for example without child bridges.
            const auto& text = note ? *note : note.error().Text();
            if (!text.empty()) call.Say('\n' + text);
        }
        return {};
    }

    Result<void> OfCamera(const std::string& wanted) const {
        TRY(const auto cameras, savedCameras());
        TRY(const auto main, bridge::Bridge::Open(world.Dir, MainName, clock));
        TRY(main->Save());
        if (cameras.empty()) return noCameras();
        // The first match wins, in the order of savedCameras. If two cameras have the same name,
        // the ID is the way to reach the second.
        const auto camera = std::ranges::find_if(cameras, [&](const driver::SavedCamera& one) {
            return one.ID == wanted || SameIgnoringCaseUtf8(one.Name, wanted);
        });
        if (camera == cameras.end()) {
            return Errorf("no camera {}; the cameras are {}", Quote(wanted),
                          JoinTexts(cameras, ", ", &driver::SavedCamera::Name));
        }
        // The code comes from the main bridge, which is why that one is opened and saved above
        // even though only the camera is shown.
        TRY(const auto own,
            driver::OpenCamera(world, *camera, {.Code = main->Server->Code}, clock));
        TRY(own->Save());
        return show(*own->Server, camera->Name, "the camera");
    }

private:
    Result<void> show(const hap::Server& server, std::string_view label,
                      std::string_view what) const {
        const auto payload = server.SetupURI();
        // Encoded before the first Say, so that a failure here leaves no half-printed output.
        TRY(const auto code, qr::Encode(payload, qr::Level::M));
        call.Say(Format("{} setup code: {}\nQR code text: {}\n", label, server.Code, payload));
        call.Say(code.Text(quietModules, call.Console.IsTerminal()));
        call.Say(
            server.Paired()
                ? Format("Paired with a home already. Remove {} in the Home app to add it again.",
                         what)
                : "Run tarnwel-server with -bridge, then in the Home app tap + then Add "
                  "Accessory and scan this code.");
        return {};
    }

    Result<std::string> aboutChildren() const {
        TRY(const auto listed, bridge::LoadChildren(world.Dir, table.Names()));
        if (!listed || listed->Bridges.empty()) return std::string();
        const auto describe = [&](const bridge::Child& child) {
            // Opened only to learn whether it is paired, and not saved. A child that can't be
            // opened is listed as not paired.
            const auto opened = bridge::Bridge::Open(child.Folder, child.Name, clock);
            return Format("{} ({}, {})", child.Name, JoinTexts(child.Drivers, ", "),
                          opened && (*opened)->Server->Paired() ? "paired" : "not paired");
        };
        return Format(
            "The child bridges take this code too: {}. In the Home app, tap + then Add Accessory, "
            "then More options, and pick each by name; the web page's Pairing tab shows their QR "
            "codes.",
            JoinTexts(listed->Bridges, "; ", describe));
    }

    Result<std::string> aboutCameras(const std::string& code) const {
        TRY(const auto cameras, savedCameras());
        std::vector<std::string> paired;
        std::vector<std::string> toPair;
        for (const auto& camera : cameras) {
            // A camera that can't be opened appears in neither list. If at least one is left to
            // pair, the note names only those: with one paired and one not, the paired one goes
            // unmentioned.
            if (const auto own = driver::OpenCamera(world, camera, {.Code = code}, clock)) {
                ((*own)->Server->Paired() ? paired : toPair).push_back(camera.Name);
            }
        }
        if (!toPair.empty()) {
            return Format(
                "The cameras take this code too. To pair: {}. In the Home app, tap + then Add "
                "Accessory, then More options: each camera shows up by name; tap it and type the "
                "code. tarnwel-server bridge pin -camera NAME draws one's QR code, and the web "
                "page's Pairing tab shows them all.",
                JoinTexts(toPair, ", "));
        }
        if (paired.empty()) return std::string();
        return Format("The cameras are all paired: {}.", JoinTexts(paired, ", "));
    }

    Result<std::vector<driver::SavedCamera>> savedCameras() const {
        TRY(const auto accounts, world.File.Load());
        std::vector<driver::SavedCamera> cameras;
        for (const auto* row : withCameras(table)) {
            for (auto& camera : row->Cameras(accounts)) cameras.push_back(std::move(camera));
        }
        return cameras;
    }

    Error noCameras() const {
        std::string text = "no cameras saved";
        for (const auto* row : withCameras(table)) {
            // Each driver with cameras adds its own hint, so the message grows by one command per
            // driver.
            text += Format("; run tarnwel-server {} {}", row->Name, row->CamerasVerb);
        }
        return Error(text);
    }

    const driver::Table& table;
    const driver::Call& call;
    const driver::World& world;
    Clock& clock;
};

std::string aboutCameraOption(const driver::Table& table) {
    std::string known = "name";
    // With the brands A and B this gives "name or A ID or B ID", the two things that OfCamera
    // compares.
    for (const auto* row : withCameras(table)) known += Format(" or {} ID", row->Brand);
    return Format(
        "with bridge pin: a camera's {}, for its QR code (cameras pair on their own, with the "
        "bridge's setup code)",
        known);
}

}  // namespace

void NoteUnusedFolder(const std::string& stateFolder, const Logf& logf) {
    if (files::Exists(files::Join(stateFolder, "state.json"))) return;
    logf(
        "no tarnwel-server has run with the folder {} yet: this code pairs only with one that "
        "is started with it (-dir names another folder)",
        stateFolder);
}

Result<void> RunCommand(const driver::Table& drivers, const driver::Call& call) {
    std::string camera;
    // The option writes to camera through a pointer and the verb reads it by reference, so camera
    // must live until command.Run returns.
    const auto pin = [&](const driver::World& world) {
        // world.Dir lies inside the state folder, so its parent is the place to look for
        // state.json. This only logs; the code is printed either way.
        NoteUnusedFolder(std::string(files::ParentOf(world.Dir)), world.Logf);
        const pins show(drivers, call, world);
        return camera.empty() ? show.OfBridge() : show.OfCamera(camera);
    };
    driver::Command command{
        .Name = "bridge",
        .Options = {{"camera", &camera, aboutCameraOption(drivers)}},
        .Verbs = {{"pin", pin}},
        .Unknown =
            [](const std::string& verb) {
                return Format("unknown command {}: bridge pin", Quote("bridge " + verb));
            },
    };
    for (const auto& row : drivers.Drivers) {
        if (row.ExtendBridge != nullptr) row.ExtendBridge(command);
    }
    return command.Run(call);
}

}  // namespace tarnwel::bridgerun
