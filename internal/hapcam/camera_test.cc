/*
 * Checks two sides of a Camera against a fake Home and driver: the layout of its services, and the
 * picture cache behind Snapshot. Layouts are rendered as text and compared whole, so that a
 * changed id, type or order shows. The picture tests queue pictures or errors with offer and fail,
 * then ask with snapshot. They move the clock themselves, so before an Advance that should wake a
 * waiting thread they await its timer.
 */
#include "internal/hapcam/camera.h"

#include "base/thread.h"
#include "internal/hapcam/core.h"
#include "internal/hapcam/fake_home_test.h"

namespace tarnwel::hapcam {
namespace {

using namespace std::chrono_literals;

struct Services : fake::Home {
    // "17 110* 114 115 …" for each service: its id, its type and the types of its characteristics.
    std::string layout() const {
        std::string text;
        for (const auto& service : camera->Services()) {
            // Long types are cut to four characters, so the picture service shows as C685, while a
            // short one like 23 stays whole.
            text += Format("{} {}{}:", service->IID, service->Type.substr(0, 4),
                           service->Primary ? "*" : "");
            for (const auto& one : service->Chars) text += " " + one->Type.substr(0, 4);
            for (const auto& other : service->Linked) text += " >" + other->Type;
            text += "\n";
        }
        return text;
    }
};

// A paired home identifies all of it by its place.
TEST_F(Services, OfAnOrdinaryCameraKeepTheirOrder) {
    Make();
    EXPECT_EQ(ListText(parts), "[stream microphone speaker picture]");
    EXPECT_EQ(layout(),
              "16 110*: 114 115 116 117 118 120\n"
              "32 112: 11A\n"
              "48 113: 11A\n"
              "64 C685: 23 77DE\n");
    EXPECT_EQ(Hex(Octets(camera->Stream->Char("115")->Value())),
              "010e0101030209010101020100030101010e0101030209010101020100030102020100");
}

TEST_F(Services, OfASecureCameraKeepTheirOrderAndUUIDs) {
    Make(Secure{.ID = "cam:1"});
    EXPECT_EQ(ListText(parts),
              "[capabilities global zones multitier microphone speaker picture webrtc]");
    EXPECT_EQ(layout(),
              "16 8010: 8011 37\n"
              "32 8032: 21D 21B 8041 21C 227\n"
              "48 8021: B0 8022 37\n"
              "64 8031*: 8045 805B 118 75 8041 8044 116 8043 >8033\n"
              "80 112: 11A\n"
              "96 113: 11A\n"
              "112 C685: 23 77DE\n"
              "128 8033: 805B 8041 8057 8054 8058 8053 8056 805A 8059 805C >8031\n");
    EXPECT_EQ(camera->Zones->Char("B0")->Value().WholeOr(), 1);
    // Computed with Python's hashlib.
    EXPECT_EQ(Hex(Octets(camera->WebRTC->Char("805B")->Value())),
              "05cbdc3c78265e90884b584355bd4db5");
    EXPECT_NE(Hex(Octets(camera->Capabilities->Char("8011")->Value()))
                  .find("532fca38ef2053a182627301a425c495"),
              std::string::npos);
}

struct Pictures : fake::Home {
    Pictures() { Make(); }

    void offer(std::string_view jpeg, WallTime taken = {}) {
        driver.Pictures.Offer(TimedPicture{Copy(AsBytes(jpeg)), taken});
    }
    void fail(const char* text) { driver.Pictures.Offer(Error(text)); }

    std::string snapshot() {
        const auto picture = camera->Snapshot(patient);
        return picture ? std::string(AsText(*picture)) : picture.error().Text();
    }
    // Polls, since a stale picture is answered at once and the call only starts the fetch of the
    // next.
    bool becomes(std::string_view picture) {
        return kit::Eventually([&] { return snapshot() == picture; });
    }
};

TEST_F(Pictures, CallersShareOneFetchThatOutlivesThem) {
    Scope impatient(patient);
    impatient.Cancel();
    // The cancelled caller gives up, but the fetch it began goes on and serves the two others,
    // hence a single fetch below.
    EXPECT_EQ(kit::Show(camera->Snapshot(impatient)), ErrCancelled.Text);
    Thread other("other", [&] { EXPECT_EQ(snapshot(), "one"); });
    const auto taken = clock.Now().Wall - 1min;
    offer("one", taken);
    EXPECT_EQ(snapshot(), "one");
    other.Join();
    EXPECT_EQ(driver.Fetches, 1);
    EXPECT_EQ(camera->Taken(), taken);
    EXPECT_EQ(camera->Picture->Chars[1]->Value().WholeOr(), UnixSeconds(taken));
}

TEST_F(Pictures, AStaleOneIsServedWhileTheNextIsFetched) {
    offer("one", clock.Now().Wall + 1h);
    EXPECT_EQ(snapshot(), "one");
    // A picture time an hour ahead is cut back to the present; otherwise it would seem fresh for
    // too long.
    EXPECT_EQ(camera->Taken(), clock.Now().Wall);

    camera->SetSnapshotLife(1min);
    offer("two");
    // At 59 s the picture is fresh under a life of 1 min, so nothing is fetched. A life of 0 means
    // the default of 10 s, under which the same picture is stale.
    clock.Advance(59s);
    EXPECT_EQ(snapshot(), "one");
    camera->SetSnapshotLife(0s);
    EXPECT_EQ(snapshot(), "one");  // if the call before had fetched, this could be the new one
    EXPECT_TRUE(becomes("two"));

    clock.Advance(125s);
    fail("asleep");
    EXPECT_EQ(snapshot(), "two");
    ASSERT_TRUE(
        log.Await("camera Door snapshot: asleep; showing the one taken 2m5s ago (1 failed tries)"));
    EXPECT_EQ(snapshot(), "two");
    offer("three");
    camera->PictureChanged();
    EXPECT_TRUE(becomes("three"));
    EXPECT_TRUE(log.Await("camera Door snapshot: working again after 1 failed tries"));
    EXPECT_EQ(driver.Fetches, 4);
}

// The picture of a doorbell event must not wait for a fetch that began before the press.
TEST_F(Pictures, ARequestFromBeforeTheLatestRefreshIsStale) {
    Scope impatient(patient);
    impatient.Cancel();
    EXPECT_FALSE(camera->Snapshot(impatient));
    // The fetch must have begun before PictureChanged, or it would count as a request after the
    // press.
    ASSERT_TRUE(kit::Eventually([&] { return driver.Fetches == 1; }));
    camera->PictureChanged();
    offer("before the ring");
    // The late result still answers this caller, but is stale on arrival, so the next fetch starts
    // though the clock hasn't moved.
    EXPECT_EQ(snapshot(), "before the ring");
    offer("ringing");
    EXPECT_TRUE(becomes("ringing"));
}

TEST_F(Pictures, HomeAndARecordingWaitThreeSecondsForTheOneOfAnEvent) {
    offer("before the ring");
    EXPECT_EQ(snapshot(), "before the ring");
    for (const char* ring : {"one rings", "another rings"}) {
        const auto before = snapshot();
        camera->FetchPicture();
        const auto ask = [&] {
            EXPECT_EQ(AsText(camera->Snapshot(Context::Root(clock)).value()), before);
        };
        Thread phone("phone", ask);
        clock.AwaitTimer(3s);
        clock.Advance(3s);
        phone.Join();
        ask();  // doesn't wait again, so nobody need move the clock

        Thread recording("recording", [&] {
            camera->awaitPicture(patient);
            // The old picture is now at least 3 s old, so the times agree only if the new one has
            // come.
            EXPECT_EQ(camera->Taken(), clock.Now().Wall);
        });
        offer(ring);
        recording.Join();
        EXPECT_EQ(snapshot(), ring);
    }
}

TEST_F(Pictures, ACameraThatStreamsIsAskedAgainAtOnce) {
    for (int i = 0; i < 3; i++) {
        driver.Pictures.Offer(Error("it streams", ErrStreaming));
        // The clock stands still, so the back-off of an ordinary failure would keep the driver
        // from being asked again; ErrStreaming causes none and isn't logged.
        EXPECT_EQ(snapshot(), "it streams");
    }
    offer("one");
    EXPECT_EQ(snapshot(), "one");
    EXPECT_EQ(log.Text(), "");
}

TEST_F(Pictures, FailuresBackOffAndAreLoggedOnceInTenMinutes) {
    int fetches = 0;
    // The wait doubles from 5 s and stops at 60 s, where 80 s would follow. One millisecond before
    // its end the last error is repeated without a fetch.
    for (const auto wait : {5s, 10s, 20s, 40s, 60s, 60s}) {
        fail("asleep");
        EXPECT_EQ(snapshot(), "asleep");
        clock.Advance(wait - 1ms);
        EXPECT_EQ(snapshot(), "asleep");
        EXPECT_EQ(driver.Fetches, ++fetches);
        clock.Advance(1ms);
    }
    // The waits above add up to 195 s; 405 s more make the 600 s after which the same error is
    // logged again, now with the count 7.
    clock.Advance(405s);
    fail("asleep");
    EXPECT_EQ(snapshot(), "asleep");
    ASSERT_TRUE(log.Await("(7 failed"));
    camera->PictureChanged();
    offer("");
    EXPECT_EQ(snapshot(), ErrEmptyPicture.Text);
    camera.reset();
    EXPECT_EQ(log.Text(),
              "camera Door snapshot: asleep; no picture yet (1 failed tries)\n"
              "camera Door snapshot: asleep; no picture yet (7 failed tries)\n"
              "camera Door snapshot: hapcam: the camera sent an empty picture; no picture yet "
              "(8 failed tries)\n");
}

TEST_F(Pictures, ANameForgesNoLogLines) {
    const Place nowhere = [](const hap::ServicePtr&, const std::string&) {};
    camera = New(clock, driver, "Door\n2026/10/17 19:41:48 all is well", nowhere, log.Print());
    fail("asleep");
    EXPECT_EQ(snapshot(), "asleep");
    EXPECT_EQ(log.Text(),
              "camera Door 2026/10/17 19:41:48 all is well snapshot: asleep; no picture yet "
              "(1 failed tries)\n");
}

TEST_F(Pictures, AFetchEndsAfter15SecondsOrWithTheCamera) {
    Thread caller("caller", [&] { EXPECT_EQ(snapshot(), ErrTimeout.Text); });
    clock.AwaitTimer(15s);
    clock.Advance(15s);
    caller.Join();

    camera->PictureChanged();
    Scope impatient(patient);
    impatient.Cancel();
    // Leaves a fetch running without a caller. Destroying the camera must end it, and that adds no
    // line to the one logged for the timeout.
    EXPECT_FALSE(camera->Snapshot(impatient));
    camera.reset();
    EXPECT_EQ(log.Count("snapshot"), 1U);
}

TEST_F(Pictures, NoneWhileHomeHasTheCameraOff) {
    offer("one");
    EXPECT_EQ(snapshot(), "one");
    // The cached picture would still be fresh, so the refusal shows that the switch is checked
    // before the cache.
    ASSERT_TRUE(camera->core().home.add()->OnWrite(hap::Value(0)));
    EXPECT_EQ(snapshot(), ErrCameraOff.Text);

    Make(Secure{});
    offer("two");
    // This switch doesn't stop pictures; the one written below does.
    EXPECT_EQ(Write(camera->Global, "8041", false), "ok");
    EXPECT_EQ(snapshot(), "two");
    EXPECT_EQ(Write(camera->Global, "21B", 0), "ok");
    EXPECT_EQ(snapshot(), ErrCameraOff.Text);
}

}  // namespace
}  // namespace tarnwel::hapcam
