/*
 * Exercises the driver against a simulated remote camera service, and the backoff between attempts
 * to bind on its own. The tests steer the service with calls such as HangIn, SetPlugged and
 * Disconnect, and see the effect in returned statuses, in the log and in Announcements, which
 * gathers the status events. Where an effect comes from another thread, they wait for an event, a
 * log text or a counter before they go on.
 */
#include "rezaz/drivers/proxy_camera/proxy_camera_driver_impl.h"

#include <future>
#include <thread>

#include "platform/android/binder.h"
#include "platform/android/services/remote_camera/remote_camera.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/thread/mutex.h"

namespace rezaz {
namespace {

using platform::RemoteCamera;
using rezaz_api::CameraDeviceStatus;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::UnorderedElementsAre;

// Short, so that tests which need several attempts to bind end quickly.
constexpr RebindDelays kShort = {.initial = Milliseconds(5), .maximum = Milliseconds(20)};
const ProxyStreamConfig kStream = {1, *ImageFormat::Make({640, 480}, HalPixelFormat::YCBCR_420_888), {15, 30}};

// What the driver has announced.
class Announcements {
 public:
  // The function keeps a bare pointer to this object, which therefore has to outlive whoever may
  // still call it.
  DeviceStatusCallback callback() {
    return [this](ProxyCameraId id, CameraDeviceStatus status) {
      MutexLock lock(mutex_);
      events_.push_back(StrCat(id, status == CameraDeviceStatus::kPresent ? " comes" : " goes"));
      changed_.SignalAll();
    };
  }

  // Empties the list and returns what has come so far, possibly more than count, so that a matcher
  // also catches surplus events. After 20 seconds it returns what there is, and the test fails
  // instead of hanging.
  std::vector<std::string> Take(size_t count) {
    MutexLock lock(mutex_);
    changed_.WaitFor(mutex_, std::chrono::seconds(20), [&] {
      mutex_.AssertHeld();
      return events_.size() >= count;
    });
    return std::exchange(events_, {});
  }

 private:
  Mutex mutex_;
  CondVar changed_;
  std::vector<std::string> events_;
};

TEST(ProxyCameraDriver, AnnouncesCamerasAsTheyComeAndGo) {
  Announcements announcements;  // outlives the driver, which takes leave of its cameras
  const auto driver = std::make_shared<ProxyCameraDriverImpl>(kShort);
  EXPECT_THAT(driver->GetProxyCameraIds(), StatusIs(StatusCode::kUnavailable));
  ASSERT_OK(driver->SetOnDeviceStatusChangeCallback(announcements.callback()));

  // An id that the service lists twice is announced twice and listed twice.
  auto remote = std::make_unique<RemoteCamera>(platform::RemoteCameraDescription{.ids = {"3", "3", "7"}});
  EXPECT_THAT(announcements.Take(3), ElementsAre("3 comes", "3 comes", "7 comes"));
  EXPECT_THAT(driver->GetProxyCameraIds(), IsOkAndHolds(ElementsAre(3, 3, 7)));
  remote->SetPlugged(false);
  EXPECT_THAT(announcements.Take(1), ElementsAre("3 goes"));
  remote->Describe({.ids = {"9"}});
  remote->SetPlugged(true);
  EXPECT_THAT(announcements.Take(1), ElementsAre("9 comes"));

  // It also forgets cameras that it was told of and never listed.
  remote->Disconnect();
  // Of 3, 3, 7 and 9, which have come, one 3 has gone, so 3, 7 and 9 take their leave here. The
  // second \"9 comes\" belongs to the new binding.
  EXPECT_THAT(announcements.Take(4), UnorderedElementsAre("3 goes", "7 goes", "9 goes", "9 comes"));
  EXPECT_EQ(remote->num_binds(), 2);

  const LogCapture log;
  remote->Describe({.ids = {"9", "x"}});
  EXPECT_THAT(driver->GetProxyCameraIds().status().ToString(),
              HasSubstr("Unable to convert camera ID x to ProxyCameraId"));
  remote.reset();
  EXPECT_THAT(announcements.Take(1), ElementsAre("9 goes"));
}

TEST(ProxyCameraDriver, BindsAgainAfterANullBinding) {
  RemoteCamera remote;
  // Reaching three bindings below shows that the driver goes on after more than one null binding.
  remote.SetNullBinding(true);
  const auto driver = std::make_shared<ProxyCameraDriverImpl>(kShort);
  while (remote.num_binds() < 3) std::this_thread::yield();
  remote.SetNullBinding(false);
  ASSERT_TRUE(remote.WaitUntilConnected());
  EXPECT_THAT(driver->GetProxyCameraIds(), IsOkAndHolds(ElementsAre(7)));
}

TEST(ProxyCameraDriver, LooksForALostServiceUntilItIsBack) {
  auto remote = std::make_unique<RemoteCamera>();
  const auto driver = std::make_shared<ProxyCameraDriverImpl>(kShort);
  ASSERT_TRUE(remote->WaitUntilConnected());
  remote->Reconnect();  // nobody waits for this one
  platform::DrainBinderThread();
  // Starts before the service goes, so that the loop below can't miss the failed attempt.
  const LogCapture log(android::base::DEBUG);
  remote.reset();
  while (log.text().find("Unable to bind to IServiceBinder") == std::string::npos) std::this_thread::yield();
  remote = std::make_unique<RemoteCamera>();
  EXPECT_TRUE(remote->WaitUntilConnected());
}

TEST(ProxyCameraDriver, AnEventThatComesWhenItIsGoneTouchesNothing) {
  Announcements announcements;
  RemoteCamera remote;
  auto driver = std::make_shared<ProxyCameraDriverImpl>(kShort);
  ASSERT_OK(driver->SetOnDeviceStatusChangeCallback(announcements.callback()));
  ASSERT_TRUE(remote.WaitUntilConnected());
  EXPECT_THAT(announcements.Take(1), ElementsAre("7 comes"));

  const LogCapture log;
  std::promise<void> gone;
  // Holds up the binder thread until gone is set, so that the events below are delivered after the
  // driver has been destroyed.
  platform::RunOnBinderThread([&] { gone.get_future().wait(); });
  remote.SetPlugged(false);
  remote.Disconnect();
  driver.reset();
  gone.set_value();
  platform::DrainBinderThread();
  // Camera 7 is announced as gone once, although it was unplugged, disconnected and lost its
  // driver.
  EXPECT_THAT(announcements.Take(1), ElementsAre("7 goes"));
  EXPECT_THAT(log.text(), HasSubstr("ProxyCameraProvider has already been destructed"));
}

TEST(ProxyCameraDriver, DoesNotOutliveItselfToWaitForAService) {
  // The destructor has to cut the wait of 60 minutes short, or the test does not end.
  std::make_shared<ProxyCameraDriverImpl>(RebindDelays{.initial = Minutes(60)}).reset();
}

TEST(ProxyCameraDriver, ACameraIsOpenedOnceAndConfiguredFirst) {
  RemoteCamera remote;
  const auto driver = std::make_shared<ProxyCameraDriverImpl>(kShort);
  ASSERT_TRUE(remote.WaitUntilConnected());
  EXPECT_THAT(driver->ConfigureStreams(7, kStream), StatusIs(StatusCode::kInvalidArgument, HasSubstr("is not opened")));
  ASSERT_OK(driver->Open(7, {}));
  EXPECT_THAT(driver->Open(7, {}), StatusIs(StatusCode::kFailedPrecondition, HasSubstr("is already opened")));
  // NotifyFailureReason begins with an Open of its own, which fails here and leaves the first
  // session usable for the lines below.
  EXPECT_THAT(driver->NotifyFailureReason(7, ProxyFailureReason::kNoSuitableStream),
              StatusIs(StatusCode::kFailedPrecondition, HasSubstr("to notify failure reason")));
  const Image image(Buffer::Sigil(), kStream.image_format, {}, {});
  // The missing stream is noticed before the image is looked at.
  EXPECT_THAT(driver->ProcessCaptureRequest(7, 0, image, CameraMetadataImplementation()),
              StatusIs(StatusCode::kInvalidArgument, HasSubstr("does not have streams configured")));
  ASSERT_OK(driver->ConfigureStreams(7, kStream));
  EXPECT_EQ(remote.configured_stream().max_fps, 30);
  EXPECT_THAT(driver->Open(8, {}), StatusIs(StatusCode::kInternal, HasSubstr("Unable to get ICameraDevice")));

  remote.SetConfigureFails(true);
  EXPECT_THAT(driver->ConfigureStreams(7, kStream),
              StatusIs(StatusCode::kInternal, HasSubstr("camera 7: unable to configure streams, ")));
  // Streams that were refused do not keep the camera from being closed and opened again.
  ASSERT_OK(driver->Close(7));
  EXPECT_EQ(remote.num_sessions(), 0);
  ASSERT_OK(driver->Open(7, {}));
}

TEST(ProxyCameraDriver, ACameraThatHangsIsGoneUntilItAnswers) {
  const LogCapture log;
  Announcements announcements;
  RemoteCamera remote;
  const auto driver = std::make_shared<ProxyCameraDriverImpl>(kShort);
  ASSERT_OK(driver->SetOnDeviceStatusChangeCallback(announcements.callback()));
  ASSERT_TRUE(remote.WaitUntilConnected());
  EXPECT_THAT(announcements.Take(1), ElementsAre("7 comes"));

  // A slow one opens behind the caller's back, and is closed again when nobody wants it any more.
  remote.HangIn("open");
  // Ok once the driver's patience is over, since the opening may still succeed.
  EXPECT_OK(driver->Open(7, {}));
  EXPECT_THAT(driver->Flush(7), StatusIs(StatusCode::kUnavailable, HasSubstr("not ready")));
  EXPECT_OK(driver->ConfigureStreams(7, kStream));
  // Lets the opening finish and stops at the next step, so there is a session that is not
  // configured yet.
  remote.HangIn("configureStreams");
  while (remote.num_sessions() == 0) std::this_thread::yield();
  EXPECT_THAT(driver->Flush(7), StatusIs(StatusCode::kUnavailable, HasSubstr("not ready")));
  EXPECT_OK(driver->Close(7));
  // Lets the configuration finish, so that the waiting Close and then the new Open can run, which
  // leaves one session and not two.
  remote.HangIn("flush");
  EXPECT_OK(driver->Open(7, {}));
  EXPECT_EQ(remote.num_sessions(), 1);

  // The camera is ready now, so this flush gets as far as the remote side and hangs there, upon
  // which the camera is announced as gone.
  EXPECT_THAT(driver->Flush(7), StatusIs(StatusCode::kUnavailable));
  EXPECT_THAT(announcements.Take(1), ElementsAre("7 goes"));
  // Unavailable and not \"already opened\": it fails on the device, before the map of open cameras
  // is touched, so the earlier session is still there for the last Flush.
  EXPECT_THAT(driver->Open(7, {}), StatusIs(StatusCode::kUnavailable));
  remote.HangIn("");
  EXPECT_THAT(announcements.Take(1), ElementsAre("7 comes"));
  EXPECT_OK(driver->Flush(7));
}

TEST(ProxyCameraDriver, ACameraThatRefusesLateIsAskedAgainWhileRequestsCome) {
  const LogCapture log;
  RemoteCamera remote;
  const auto driver = std::make_shared<ProxyCameraDriverImpl>(kShort);
  ASSERT_TRUE(remote.WaitUntilConnected());
  remote.SetOpenFails(true);
  // The opening hangs first and fails when it is let go, so the refusal comes after Open has
  // returned ok.
  remote.HangIn("open");
  ASSERT_OK(driver->Open(7, {}));
  ASSERT_OK(driver->ConfigureStreams(7, kStream));
  remote.HangIn("");
  while (log.text().find("the camera is in use") == std::string::npos) std::this_thread::yield();

  const Image image(Buffer::Sigil(), kStream.image_format, {}, {});  // goes no further than to a camera that is ready
  const auto request = [&] {
    return driver->ProcessCaptureRequest(7, 0, image, CameraMetadataImplementation()).code();
  };
  EXPECT_EQ(request(), StatusCode::kUnavailable);
  // The next attempt starts with a request that comes at least kRetryPeriod after the latest one
  // began, so the loop below may run for about a second.
  remote.SetOpenFails(false);
  while (request() == StatusCode::kUnavailable) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  EXPECT_EQ(remote.num_sessions(), 1);
  // No session existed when the streams were asked for, so it is the retry that has configured
  // them, from missing_streams.
  EXPECT_EQ(remote.configured_stream().max_fps, 30);
}

// Lower bounds hold on a busy machine too; the one upper bound is far from what it tells apart.
TEST(RebindBackoff, WaitsLongerAfterEachFailureUntilASuccess) {
  const auto wait = [](RebindBackoff& backoff) {
    const int64_t start = GetCurrentBootTimeNanos();
    EXPECT_FALSE(backoff.Wait().ok());
    return Nanoseconds(GetCurrentBootTimeNanos() - start);
  };
  RebindBackoff doubling({.initial = Milliseconds(10), .maximum = Milliseconds(40)});
  // The delay doubles from 10 to 20 to 40, and the 80 that would follow is cut down to the maximum
  // of 40.
  for (const int milliseconds : {10, 20, 40, 40}) EXPECT_GE(wait(doubling), Milliseconds(milliseconds));

  // One failure turns 5 milliseconds into 5 * 20,000 = 100,000, which is 100 seconds. If the
  // success did not set the delay back, the last wait would take that long and exceed its limit of
  // 60.
  RebindBackoff reset({.initial = Milliseconds(5), .maximum = Minutes(10), .multiplier = 20'000});
  wait(reset);
  reset.Signal(OkStatus());
  EXPECT_OK(reset.Wait());
  EXPECT_LT(wait(reset), Seconds(60));

  // The next delay is 100 seconds.
  std::jthread waiting([&] { EXPECT_THAT(reset.Wait(), StatusIs(StatusCode::kAborted)); });
  // Ends the wait whether or not it has begun. The thread is declared after reset, so it is joined
  // while reset still exists.
  reset.Stop();
}

}  // namespace
}  // namespace rezaz
