/*
 * Starts whole bridges on a temporary folder with three made-up drivers, and checks what they
 * serve, advertise, log and keep for the next start. A test writes the JSON files, calls Start,
 * and then looks into Running, pairs with a server over loopback or runs a command. The drivers
 * turn saved names into things, whose log lines show the order of writes, loops and destruction.
 * Folder, Log and Advertised last for the whole test, so a second Start is a restart on the same
 * data, and the logs go on until Take empties them.
 */
#include "internal/bridgerun/run.h"

#include <gtest/gtest.h>

#include <stdexcept>

#include "base/join.h"
#include "base/wait.h"
#include "internal/bridgerun/last_values.h"
#include "internal/bridgerun/pin.h"
#include "internal/driver/kit/camera.h"
#include "internal/driver/kit/saved.h"
#include "internal/matterbridge/bridge.h"
#include "tests/homekit/controller.h"
#include "tests/kit/clock.h"
#include "tests/kit/console.h"
#include "tests/kit/folder.h"
#include "tests/kit/log.h"
#include "tests/kit/octets.h"

namespace tarnwel::bridgerun {
namespace {

using namespace std::chrono_literals;

// Drivers whose records are plain names. Their objects log when they are used and destroyed.
constexpr driver::SavedList<std::string> lamps{"lamp"};
constexpr driver::SavedList<std::string> fans{"fan"};
constexpr driver::SavedList<std::string> cams{"cam"};

// Stands for a lamp, a fan or a camera. The switches use only its logging; startCameras also hands
// it over as the camera's driver::Camera.
class thing final : public driver::Camera {
public:
    thing(std::string name, Logf logf) : name(std::move(name)), logf(std::move(logf)) {}
    // The last line that an object can log. A line of the same object after it would mean that a
    // callback had outlived it.
    ~thing() override { Note("gone"); }

    Result<std::vector<hap::ServicePtr>> Services() override { return {}; }
    Result<Bytes> Picture(const Context&) override { return {}; }
    void Close() override { Note("closed"); }
    std::string String() const override { return name; }
    void Note(std::string_view what) const { logf("{} {}", name, what); }

    // Outlives its context a little, to catch an owner who doesn't wait.
    void Linger(const Context& context, std::string_view what, int milliseconds) const {
        // Logged before the wait, so that a test can await this line and then know that the
        // callback is still running.
        Note(Format("{} begins", what));
        (void)Signal().Wait(context);
        (void)Sleep(context.Detached(), std::chrono::milliseconds(milliseconds));
        // Comes only after the context has ended and a further sleep on a detached context, which
        // that end doesn't cut short. An owner that doesn't wait would log "gone" before it.
        Note(Format("{} ends", what));
    }

private:
    const std::string name;
    const Logf logf;
};

// The list is a template argument, so that each instance takes nothing but the Env, as the table's
// Start needs. The reference requires an object with static storage, such as lamps.
template <const auto& saved>
Result<driver::Running> startSwitches(const driver::Env& env) {
    TRY(const auto names, saved.In(env.Accounts));
    driver::Running running;
    for (const auto& name : names) {
        // The names before this one are already set up: ["A","throw"] fails with A's object made
        // and its loop handed to Health.
        if (name == "throw") throw std::runtime_error("no memory");
        // The callbacks below keep this reference after the function has returned, so the object
        // must keep its address and outlive them.
        const auto& device = running.Objects.Make<thing>(name, env.Logf);
        const auto on = hap::On();
        // The context is copied, since env is only a reference. A write returns no sooner than 60
        // ms after that context ends, so its request hangs while the driver runs.
        on->OnWrite = [&device, context = env.Ctx](const hap::Value&) {
            device.Linger(context, "write", 60);
            return Result<void>();
        };
        hap::Builder builder(env.IDs, Format("{}:{}", saved.Key, name),
                             {.Name = name, .Model = "M"});
        // The tests find this service as Services[1], with On as Chars[0] and the valve type as
        // Chars[1]. On the first accessory these are /2/17 and /2/18.
        builder.AddPrimary("switch", hap::service::Switch, {on, hap::ValveType(1)});
        TRY(const auto accessory, builder.Build());
        running.Accessories.push_back(accessory);
        env.Health.Add("switch", name, {accessory}).Go([&device](const Context& context) {
            device.Linger(context, "loop", 20);
        });
    }
    return running;
}

// Serves both the table and startCameras, so the two agree on the keys. "Yard" gives "cam:Yard",
// "idYard", "Yard" and false; only "Door" gives true.
std::vector<driver::SavedCamera> savedCameras(const accounts::Lists& lists) {
    return cams.Rows(lists, [](const std::string& name) {
        return driver::SavedCamera{"cam:" + name, "id" + name, name, name == "Door"};
    });
}

Result<driver::Running> startCameras(const driver::Env& env) {
    driver::Running running;
    for (const auto& camera : savedCameras(env.Accounts)) {
        TRY(auto own, driver::OpenCamera(env, camera, env.Settings, env.Ctx.Time()));
        // The builder gets the camera's own object where startSwitches passes env.IDs, because a
        // camera is a server of its own and no accessory of a bridge.
        hap::Builder builder(*own, camera.Key, {.Name = camera.Name});
        TRY(auto services, builder.BuildServices());
        TRY(own->PrepareAccessory(camera.Key, std::move(services)));
        // own is moved only now, since the steps above still use it. The thing stays with
        // running.Objects, and the entry holds a mere pointer to it.
        running.Cameras.push_back(
            {camera.Key, std::move(own), &running.Objects.Make<thing>(camera.Name, env.Logf)});
    }
    return running;
}

struct Bridges : testing::Test {
    // Run keeps a reference to this table. The lamp leaves Vendor out and the fan sets it to "",
    // which the sources show as "Lamps" and as nothing.
    const driver::Table Drivers{
        .Drivers = {{.Name = "fan", .Brand = "Fans", .Vendor = "", .Start = startSwitches<fans>},
                    {.Name = "lamp", .Brand = "Lamps", .Start = startSwitches<lamps>},
                    {.Name = "cam",
                     .Brand = "Cams",
                     .Start = startCameras,
                     .Cameras = savedCameras,
                     .CamerasVerb = "add"}},
        .Absent = {{"gone", "Gone"}},
        .Orders = {.Start = {"lamp"}},
    };
    SystemClock Clock;
    kit::TemporaryFolder Folder{kit::TemporaryFolder::Place::Memory};
    kit::Log Log;
    kit::Log Advertised;  // a line for each list
    const driver::World Home = Drivers.Open(Folder.Path(), Clock, Log.Print());
    homekit::Controller Phone{"phone"};
    // Declared last, so that it is destroyed first, while the table, the clock, the folder and the
    // logs that it uses still exist.
    std::unique_ptr<bridgerun::Run> Running;

    std::string Start(std::string_view accounts, uint16_t port = 0) {
        return Start(Context::Root(Clock), accounts, port);
    }
    std::string Start(const Context& context, std::string_view accounts, uint16_t port) {
        // Ends the former run before its files are replaced. Its destructor waits for callbacks
        // and loops, so nothing of it reaches into the next start.
        Running.reset();
        Folder.Write("bridge/accounts.json", accounts);
        const auto advertise = [this](const std::vector<mdns::Service>& records) {
            Advertised.Print()(JoinTexts(records, ", ", [](const mdns::Service& record) {
                // In HomeKit's TXT records, sf=0 marks a server that is already paired. The line
                // has three letters of each name, so "Den" becomes "Den paired"; an empty list
                // gives an empty line.
                const bool paired = std::ranges::count(record.TXT, "sf=0") > 0;
                return record.Instance.substr(0, 3) + (paired ? " paired" : "");
            }));
            return Result<void>();
        };
        auto run = bridgerun::Run::Start(context, {Drivers, Home, {}, "1.2.3", port, advertise});
        // Running stays null after a failure, so a test must see "ok" before it uses Running.
        if (!run) return run.error().Text();
        Running = *std::move(run);
        return "ok";
    }

    void Connect(const Served& to) {
        Phone.Connect(net::ConnectTcp(Phone.Life(), {net::Address::Loopback4(), to.Port}).value());
    }
    std::string Pair(const Served& with) {
        Connect(with);
        // The code is the main bridge's, whichever server is being paired. An "ok" from a child
        // bridge or a camera thus shows that it takes the same code.
        return Phone.PairSetup(Running->Main().Server().Code);
    }

    // Works on the saved files through Home and needs no run. It returns the console's output, or
    // only the error's text if the command fails.
    std::string Command(std::vector<std::string> words) {
        kit::FakeConsole console;
        const driver::Call call{
            .Ctx = Context::Root(Clock),
            .Words = std::move(words),
            .Console = console,
            .Open = [this](const auto&) { return Home; },
            .MayWrite = [](const auto&) { return Result<void>(); },
        };
        const auto ran = RunCommand(Drivers, call);
        return ran ? console.Output : ran.error().Text();
    }
};

std::string devices(const Served& bridge) {
    return JoinTexts(bridge.Devices(), ", ", [](const cards::DeviceRef& device) {
        return Format("{} {} {}", device.Key, device.Name, device.Model);
    });
}

TEST_F(Bridges, ChildBridgesAndCamerasAreServedWithOneCode) {
    // Attic's one driver is in the table's Absent list, so Attic isn't served and takes no place
    // in Children: Den is number 0.
    Folder.Write(
        "bridge/bridges.json",
        R"({"bridges":[{"name":"Attic","drivers":["gone"]},{"name":"Den","drivers":["fan"]}]})");
    ASSERT_EQ(Start(R"({"fan":["F"],"lamp":["A","B","A"],"cam":["Door","Yard"],"gone":[1]})"),
              "ok");
    EXPECT_EQ(devices(Running->Main()), "lamp:A A M, lamp:B B M");
    ASSERT_EQ(Running->Children().size(), 1);
    EXPECT_EQ(devices(*Running->Children()[0]), "fan:F F M");
    const auto source = [](const matterbridge::Source& one) {
        return Format("{}/{}/{}/{}", one.Driver, one.Vendor, one.Bridge, one.Acc->AID);
    };
    // Accessory 1 is the bridge itself, so the devices count from 2 on each bridge. The second "A"
    // is dropped and uses up no number.
    EXPECT_EQ(JoinTexts(Running->Sources(), " ", source),
              "lamp/Lamps/Tarnwel Bridge/2 lamp/Lamps/Tarnwel Bridge/3 fan//Den/2");
    // "with 1 devices" is Den and "with 2 devices" is the main bridge.
    for (const auto* line : {
             "lamp:A is saved twice; keeping the first",
             "gone: this version has no such driver; its saved data is kept",
             "child bridge Attic: none of its drivers has devices; not served",
             "with 1 devices, ready to pair with the main bridge's code",
             "2 cameras to pair (Door, Yard), each with the bridge's setup code",
             "with 2 devices, ready to pair; tarnwel-server bridge pin shows the code",
         }) {
        EXPECT_EQ(Log.Count(line), 1) << line;
    }

    EXPECT_EQ(Pair(*Running->Children()[0]), "ok");
    // Without this wait, the second pairing could come before the first is advertised, and the
    // exact text below wouldn't be certain.
    ASSERT_TRUE(Advertised.Await("Den paired"));
    EXPECT_EQ(Pair(*Running->Cameras().at(1)), "ok");
    ASSERT_TRUE(Advertised.Await("Yar paired"));
    EXPECT_EQ(Advertised.Text(),
              "Tar, Den, Doo, Yar\n"
              "Tar, Den paired, Doo, Yar\n"
              "Tar, Den paired, Doo, Yar paired\n");

    const auto pin = Command({"pin"});
    EXPECT_TRUE(pin.starts_with("HomeKit bridge setup code: " + Running->Main().Server().Code));
    EXPECT_NE(pin.find(": Attic (gone, not paired); Den (fan, paired). "), std::string::npos);
    EXPECT_NE(pin.find(" To pair: Door. "), std::string::npos);
    // A name matches in any case, as "door" does for Door. An id must match exactly: "idYard" is
    // found, and "idyard" below isn't.
    for (const auto& [wanted, camera] : {std::pair{"door", 0}, {"idYard", 1}}) {
        const auto payload = Running->Cameras().at(camera)->Server().SetupURI();
        EXPECT_NE(Command({"pin", "-camera", wanted}).find(payload), std::string::npos);
    }
    EXPECT_EQ(Command({"pin", "-camera", "idyard"}),
              "no camera \"idyard\"; the cameras are Door, Yard");
}

// Both devices are number 2 of a "Tarnwel Bridge", so only SharesName, set for the child's, tells
// the two sources apart.
TEST_F(Bridges, AChildBridgeMayHaveTheMainBridgesName) {
    Folder.Write("bridge/bridges.json",
                 R"({"bridges":[{"name":"Tarnwel Bridge","drivers":["fan"]}]})");
    ASSERT_EQ(Start(R"({"fan":["F"],"lamp":["A"]})"), "ok");
    const auto source = [](const matterbridge::Source& one) {
        return Format("{}/{}{}", one.Bridge, one.Acc->AID, one.SharesName ? " child" : "");
    };
    EXPECT_EQ(JoinTexts(Running->Sources(), ", ", source),
              "Tarnwel Bridge/2, Tarnwel Bridge/2 child");
}

// The line break in the name must come out as a space, or its second half would stand in the log
// as a line of its own.
TEST_F(Bridges, ACamerasNameForgesNoLogLines) {
    ASSERT_EQ(Start(R"({"cam":["Door\n2026/10/17 19:41:48 all is well"]})"), "ok");
    EXPECT_TRUE(Log.Has("HomeKit camera Door 2026/10/17 19:41:48 all is well on TCP port "));
}

TEST_F(Bridges, ADriverThatFailsCostsOnlyItself) {
    ASSERT_EQ(Start(R"({"lamp":["A","throw"],"fan":["F"]})"), "ok");
    EXPECT_EQ(devices(Running->Main()), "fan:F F M");
    EXPECT_EQ(Running->Health().List().size(), 1);
    // Loops log from their own threads. Once the run has ended, no line can still be on its way,
    // and the check for "A loop" is final.
    Running.reset();
    EXPECT_TRUE(Log.Has(
        "lamp: couldn't start: no memory; its devices aren't in Home until the next start"));
    EXPECT_FALSE(Log.Has("A loop"));
}

// Home forgets accessories that it finds missing.
TEST_F(Bridges, AnUnreadableListStopsTheStart) {
    // Items count from 1, so the 7 is item 2. Unlike a driver that throws, this fails the whole
    // start, though the lamp's list is fine.
    EXPECT_EQ(Start(R"({"fan":["F",7],"lamp":["A"]})"),
              "accounts.json: fan: item 2: a number where a text belongs");
    EXPECT_EQ(Advertised.Text(), "");
    ASSERT_EQ(Start(R"({"fan":["F"],"lamp":["A"]})"), "ok");
    // The lamp comes first although the table and the file both begin with the fan, because
    // Orders.Start names it.
    EXPECT_EQ(devices(Running->Main()), "lamp:A A M, fan:F F M");
}

// A cloud may end the whole sign-in if somebody uses an old token.
TEST_F(Bridges, ATokenThatCantBeSavedYetReplacesTheSavedOneAtTheStart) {
    Folder.Write("bridge/.accounts.lock/file", "");  // so that accounts.json can only be read
    // The lamp saved as A must start as B, although accounts.json still says A.
    Folder.Write("bridge/renewed-sign-ins.json", R"([{"driver":"lamp","saved":"A","latest":"B"}])");
    ASSERT_EQ(Start(R"({"lamp":["A"]})"), "ok");
    EXPECT_EQ(devices(Running->Main()), "lamp:B B M");
}

TEST_F(Bridges, ADeviceIsDestroyedAfterItsWriteAndItsLoop) {
    ASSERT_EQ(Start(R"({"lamp":["A"]})"), "ok");
    ASSERT_EQ(Pair(Running->Main()), "ok");
    Connect(Running->Main());
    ASSERT_EQ(Phone.PairVerify(), "ok");
    // The request is answered only after the run's context has ended, so it can't be sent from the
    // thread that ends the run. It writes On of lamp A.
    const Thread writer("phone", [&] {
        Phone.Ask("PUT", "/characteristics",
                  R"({"characteristics":[{"aid":2,"iid":17,"value":1}]})");
    });
    // If the run ended before the write had reached the lamp, there would be no write to wait for.
    ASSERT_TRUE(Log.Await("A write begins"));
    Running.reset();
    EXPECT_TRUE(Log.Has("A write ends") && Log.Has("A loop ends"));
    EXPECT_EQ(Log.Lines().back(), "A gone");
}

TEST_F(Bridges, ALampsLastValueStandsAtTheNextStart) {
    const auto lamp = [&](int which) {
        return Running->Main().Accessories.at(static_cast<size_t>(which))->Services[1]->Chars[0];
    };
    ASSERT_EQ(Start(R"({"lamp":["A","B"]})"), "ok");
    EXPECT_EQ(lamp(0)->Value(), hap::Value(false));
    lamp(0)->SetValue(true);
    // The lamps change places, so a value must follow its device and not its position: A, which
    // was switched on, is now lamp(1).
    ASSERT_EQ(Start(R"({"lamp":["B","A"]})"), "ok");
    EXPECT_EQ(lamp(0)->Value(), hap::Value(false));
    EXPECT_EQ(lamp(1)->Value(), hap::Value(true));

    // And in Matter at a start without HomeKit.
    const auto dir = Folder.Path() + "/bridge";
    SystemClock clock;
    ASSERT_TRUE(matterbridge::Bridge::New(dir, {{"lamp"}}, Running->Sources(), clock, Log.Print()));
    const auto shown = LastShown(dir, clock, Log.Print()).value();
    ASSERT_EQ(shown.size(), 2);
    // A is first here although it was started second; its value is the one that is true.
    EXPECT_EQ(shown[0].Acc->Services[1]->Chars[0]->Value(), hap::Value(true));
    EXPECT_EQ(shown[1].Acc->Services[1]->Chars[0]->Value(), hap::Value(false));

    // The file is now saved while lamp A is absent. Its value must survive that and be there when
    // the driver starts again.
    ASSERT_EQ(Start(R"({"lamp":["throw"],"fan":["F"]})"), "ok");
    lamp(0)->SetValue(true);  // the fan; this saves the file
    ASSERT_EQ(Start(R"({"lamp":["A"]})"), "ok");
    EXPECT_EQ(lamp(0)->Value(), hap::Value(true)) << "its driver failed to start once";
    // The run ends first, so that it can't write over the broken file.
    Running.reset();
    Folder.Write("bridge/last-values", "{");
    ASSERT_EQ(Start(R"({"lamp":["A"]})"), "ok") << "it costs only the values";
}

// An update may change it.
TEST_F(Bridges, WhatNoDeviceTellsIsNeitherSavedNorRestored) {
    const auto lamp = [&] { return Running->Main().Accessories.at(0)->Services[1]->Chars; };
    ASSERT_EQ(Start(R"({"lamp":["A"]})"), "ok");
    lamp()[0]->SetValue(true);
    Running.reset();
    // A key is the accessory's number and the characteristic's, and true is saved as 1. The valve
    // type, 18, is absent: the driver sets it and no device tells it.
    EXPECT_EQ(Folder.Read("bridge/last-values"), "{\n  \"/2/17\": 1\n}\n");
    Folder.Write("bridge/last-values", R"({"/2/17":1,"/2/18":3})");  // by an earlier version
    ASSERT_EQ(Start(R"({"lamp":["A"]})"), "ok");
    EXPECT_EQ(lamp()[0]->Value(), hap::Value(true));
    // The 3 from the file is ignored, and the driver's own 1 stays.
    EXPECT_EQ(lamp()[1]->Value(), hap::Value(1));
    EXPECT_TRUE(lamp()[1]->IsTold()) << "before the device has spoken";
}

TEST_F(Bridges, AChildBridgesLastValuesMoveWithTheStateFolder) {
    Folder.Write("bridge/bridges.json", R"({"bridges":[{"name":"Den","drivers":["lamp"]}]})");
    const auto lamp = [&] { return Running->Children().at(0)->Accessories.at(0)->Services[1]; };
    // As earlier versions saved them.
    Folder.Write("bridge/last-values", R"({"/an/old/place/bridge/bridges/den/2/17":1})");
    // The saved key starts with a folder that isn't this one, yet the value is found for accessory
    // 2 of Den.
    ASSERT_EQ(Start(R"({"lamp":["A"]})"), "ok");
    EXPECT_EQ(lamp()->Chars[0]->Value(), hap::Value(true));
    lamp()->Chars[0]->SetValue(false);
    Running.reset();
    EXPECT_EQ(Folder.Read("bridge/last-values").find(Folder.Path()), std::string::npos);
    ASSERT_EQ(Start(R"({"lamp":["A"]})"), "ok");
    // The value saved under the old key, 1, must not win over the newer false.
    EXPECT_EQ(lamp()->Chars[0]->Value(), hap::Value(false));
}

// On a slow disk, it may answer before the other drivers have started.
TEST_F(Bridges, WhatASleepingCameraToldDuringTheStartStandsAtTheNext) {
    const auto start = [&](const hap::Value& told) {
        const auto level = hap::BatteryLevel();
        // Such a characteristic has no known value until the device tells one or a saved one is
        // restored.
        level->ComesLate = true;
        // Set before Follow, as by a camera that answers early. Follow must then keep this value
        // and not put the saved one over it.
        if (!told.IsNothing()) level->SetValue(told);
        hap::Accessory camera;
        camera.Services = {hap::NewService(hap::service::Battery, {level})};
        camera.Number();
        // The object lives for this statement only, so each call is like a whole run, and a value
        // gets to the next call through the folder.
        lastValues(Folder.Path(), Clock, Log.Print()).Follow("yard", camera);
        return level->IsKnown() ? level->Value() : hap::Value();
    };
    EXPECT_EQ(start({}), hap::Value());
    // 60 comes after 80 to show that a newly told value replaces a saved one.
    for (const int percent : {80, 60}) {
        EXPECT_EQ(start(percent), hap::Value(percent));
        EXPECT_EQ(start({}), hap::Value(percent));
    }
}

TEST_F(Bridges, APortThatIsTakenCostsOnlyItsServer) {
    // Port 0 lets the system choose a free port, which stays taken as long as this listener lives.
    const auto other = net::TcpListener::Listen({net::Address::Any6(), 0}).value();
    ASSERT_EQ(Start(R"({"lamp":["A"],"cam":["Yard"]})", other->Local().Port), "ok");
    EXPECT_TRUE(Running->MainFault().ends_with(": address already in use"));
    EXPECT_EQ(devices(Running->Main()), "lamp:A A M");
    EXPECT_EQ(Running->Sources().size(), 1);
    EXPECT_EQ(Pair(*Running->Cameras().at(0)), "ok");
    ASSERT_TRUE(Advertised.Await("Yar paired"));
    // The main bridge isn't in the lists, since it doesn't listen. The camera has a port of its
    // own and can be paired meanwhile.
    EXPECT_EQ(Advertised.Text(), "Yar\nYar paired\n");
    Advertised.Take();

    Folder.Write("bridge/bridges.json",
                 Format(R"({{"bridges":[{{"name":"Den","port":{},"drivers":["lamp"]}}]}})",
                        other->Local().Port));
    // This time the main bridge may use any port and Den's is taken. Den is still among the
    // children with its lamp, but isn't advertised.
    EXPECT_EQ(Start(R"({"lamp":["A"]})"), "ok");
    EXPECT_TRUE(Log.Has("child bridge Den: "));
    ASSERT_EQ(Running->Children().size(), 1);
    EXPECT_EQ(devices(*Running->Children()[0]), "lamp:A A M");
    EXPECT_EQ(Advertised.Text(), "Tar\n");
}

// A hub tries a camera's old port for a quarter of an hour.
TEST_F(Bridges, ACameraKeepsItsPortWhileThatIsFree) {
    const char* accounts = R"({"cam":["Yard"]})";
    ASSERT_EQ(Start(accounts), "ok");
    const uint16_t port = Running->Cameras().at(0)->Port;
    Running.reset();
    const auto neighbour = net::TcpListener::Listen({net::Address::Any6(), 0}).value();
    ASSERT_EQ(Start(accounts), "ok");
    EXPECT_EQ(Running->Cameras().at(0)->Port, port);
    Running.reset();
    // With its old port taken, the camera must listen on another one at once, while a main bridge
    // with a set port waits for that port.
    const auto taken = net::TcpListener::Listen({net::Address::Any6(), port}).value();
    ASSERT_EQ(Start(accounts), "ok");
    EXPECT_EQ(Pair(*Running->Cameras().at(0)), "ok");
}

TEST_F(Bridges, APortThatIsFreeAgainIsServed) {
    auto other = net::TcpListener::Listen({net::Address::Any6(), 0}).value();
    const uint16_t port = other->Local().Port;
    kit::FakeClock clock;
    ASSERT_EQ(Start(Context::Root(clock), "{}", port), "ok");
    EXPECT_EQ(Advertised.Text(), "\n");
    other.reset();
    // The run must have set its timer before the clock moves, or the step of 10 s would pass
    // unnoticed and the port would not be tried again.
    clock.AwaitTimer(10s);
    clock.Advance(10s);
    ASSERT_TRUE(Log.Await("is free now"));
    EXPECT_EQ(Running->MainFault(), "");
    EXPECT_EQ(Advertised.Text(), "\nTar\n");
    EXPECT_EQ(Pair(Running->Main()), "ok");
    // The clock is a local of this test and would be gone before the fixture's Running, which
    // still uses it.
    Running.reset();
}

TEST_F(Bridges, MalformedFilesStopTheStartButNotThePin) {
    EXPECT_EQ(Command({"pin", "-camera", "x"}), "no cameras saved; run tarnwel-server cam add");
    EXPECT_TRUE(Command({"pin"}).ends_with("Add Accessory and scan this code.\n"));
    EXPECT_EQ(Command({"pun"}), "unknown command \"bridge pun\": bridge pin");
    // The two "pin" commands log this, and the unknown "pun" doesn't.
    EXPECT_EQ(Log.Count("no tarnwel-server has run with the folder " + Folder.Path() + " yet"), 2);
    Log.Take();
    Folder.Write("state.json", "{}");

    Folder.Write("bridge/bridges.json", R"({"bridges":[{"name":"Den"}]})");
    EXPECT_EQ(Start(R"({"lamp":["A"]})"), "bridges.json: Den: no drivers");
    // bridges.json is still malformed here, so this answer also shows that the fault in
    // accounts.json is reported first.
    EXPECT_EQ(Start("[]"), "accounts.json: not a JSON object");
    EXPECT_EQ(Log.Text(), "");
    // The code is still printed, followed by the faults of both files.
    EXPECT_TRUE(Command({"pin"}).ends_with(
        "this code.\n\nbridges.json: Den: no drivers\n\naccounts.json: not a JSON object\n"));
}

}  // namespace
}  // namespace tarnwel::bridgerun
