/*
 * Checks the power controller and its client against a simulated power service, through the hints
 * that arrive there. The fixture replays a session's life: an opening, the session count, a
 * configuration, requests and the three steps of a close. Hints are sent asynchronously, so the
 * helpers wait for them before they look, and what one check has read is gone for the next. The
 * last test replaces the simulated service with one that can be made to hang.
 */
#include "rezaz/controllers/powerhal/generic_powerhal_controller.h"

#include <gmock/gmock.h>

#include <future>
#include <random>

#include "platform/android/properties.h"
#include "platform/android/services/simulated_services.h"
#include "platform/camera_framework/vendor_tag_manager.h"
#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

using platform::GetSimulatedPower;
using platform::ScopedProperty;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

class PowerHalTest : public testing::Test {
 protected:
  PowerHalTest() {
    // The tag must be declared before Request() can write it, and the services must be fresh
    // before Make() builds a client on them.
    android::vorivu_camera_hal::VendorTagManager::GetInstance();  // declares the output intent
    platform::ResetServices();
    Make();
  }

  // "LAUNCH 1000"; "LAUNCH on" without an end, "LAUNCH off" when cancelled.
  std::vector<std::string> Boosts() {
    // Waits for the hints that are still on their way, since a list read too early would miss
    // them.
    client_->AwaitHints();
    std::vector<std::string> calls;
    for (const auto& [name, ms] : GetSimulatedPower()->TakeBoosts()) {
      // A negative duration is a cancellation and INT32_MAX a boost without an end. CAMERA_LAUNCH
      // with 1000 becomes "LAUNCH 1000", with -1 "LAUNCH off".
      calls.push_back(name.substr(std::strlen("CAMERA_")) + " " +
                      (ms < 0            ? "off"
                       : ms == INT32_MAX ? "on"
                                         : std::to_string(ms)));
    }
    return calls;
  }

  std::vector<std::string> ModesOn() {
    client_->AwaitHints();
    std::vector<std::string> names;
    for (const auto& [name, on] : GetSimulatedPower()->Modes()) {
      if (on) names.push_back(name);
    }
    return names;
  }

  // Tests call this again after they change properties or the service, because the controller's
  // switches are const and keep the values of its construction. The last line drops the hints that
  // the construction itself caused. The level of 2 is why the launch tests expect
  // PA_KILL_BOOST_LEVEL_2.
  void Make() {
    client_ = std::make_shared<CameraPowerHalImpl>();
    controller_.emplace(client_, [] { return 2; }, /*uclamp_feature_enabled=*/true);
    Boosts();
  }

  void Open(const PowerHalSessionConfig& config) {
    controller_->OnCameraOpen(/*no_relaunch_boost=*/false);
    controller_->IncrementActiveSessions();
    controller_->OnConfigureStreams(config);
  }

  // Past the launch's boosts.
  void Stream(const PowerHalSessionConfig& config) {
    Open(config);
    // Reading this request's hints also takes those of the opening, so that the test's next check
    // sees only its own.
    Request({});
  }

  void Close() {
    // Keeps the order that PowerHalController asks for: modes first, then the session count, then
    // the boosts that are left.
    controller_->UnsetPowerStreamingMode();
    controller_->DecrementActiveSessions();
    controller_->OnSessionClose();
  }

  // The metadata lives on this stack frame, which is enough because the controller looks at the
  // pointer only during OnRequest. A pointer that the caller put into the info is overwritten.
  std::vector<std::string> Request(PowerHalRequestInfo info, uint8_t capture_state = 0, uint8_t output_intent = 0) {
    CameraMetadataImplementation metadata;
    EXPECT_TRUE(UpdateMetadata(rezaz_vendor_tags::kCaptureState, capture_state, &metadata).ok());
    EXPECT_TRUE(UpdateMetadata(uint32_t{android::vorivu_camera_hal::kOutputIntent}, output_intent, &metadata).ok());
    info.request_metadata = &metadata;
    controller_->OnRequest(info);
    return Boosts();
  }

  // Stays above the two ids, which take the addresses of its elements when they are initialized.
  const CameraCharacteristics lenses_[2] = {{{.lens_type = LensType::kNormal}}, {{.lens_type = LensType::kTele}}};
  const CameraId main_{&lenses_[0], 2, 2};
  const CameraId tele_{&lenses_[1], 4, 4};
  std::shared_ptr<CameraPowerHalImpl> client_;
  std::optional<GenericPowerHalController> controller_;
};

TEST_F(PowerHalTest, ASecondOpeningGetsTheSameHintsAsTheFirst) {
  const LogCapture log(android::base::WARNING);
  controller_->SetExternalAppHints({{2, {.use_case_hint = 3}}});
  // The second round fails if a close leaves a "done" mark or a running boost behind, as the
  // controller would then stay silent where it has to send the hint again.
  for (int opening = 0; opening < 2; ++opening) {
    Open({.capture_cpu_throttle_allowed = true,
          .streaming_modes = StreamingModeBit(StreamingMode::kHigh) | StreamingModeBit(StreamingMode::kGpuHigh),
          .launch_configuration = true});
    EXPECT_THAT(Boosts(), ElementsAre("LAUNCH 1000", "PA_KILL_BOOST_LEVEL_2 2000", "BACKEND_BOOST 300"));
    EXPECT_THAT(ModesOn(), ElementsAre("CAMERA_GPU_HIGH", "CAMERA_STREAMING_HIGH"));
    EXPECT_THAT(Request({.camera_id = &main_}, /*capture_state=*/1),
                ElementsAre("LAUNCH_EXTENDED 2000", "CAPTURE_CPU_THROTTLE on", "CPU_PERFORMANCE_BOOST on"));
    // The same request again sends nothing: the extended launch comes once in a session, and a
    // boost that is on is not started twice.
    EXPECT_THAT(Request({.camera_id = &main_}, /*capture_state=*/1), IsEmpty());
    EXPECT_TRUE(controller_->IsBoostActive(BoostMode::kCpuPerformance));
    Close();
    // A superset, because the close cancels other boosts as well. The launch boost is not
    // cancelled but cut to 100 ms.
    EXPECT_THAT(Boosts(),
                testing::IsSupersetOf({"LAUNCH 100", "PA_KILL_BOOST_LEVEL_2 off", "CPU_PERFORMANCE_BOOST off"}));
  }
  EXPECT_EQ(log.text(), "");
}

TEST_F(PowerHalTest, ABoostIsActiveUntilItsEndOrItsCancellation) {
  // 100 seconds are far more than the test takes, so kShot can be inactive only through its
  // cancellation.
  controller_->SetBoost(BoostMode::kShot, Seconds(100));
  controller_->SetBoost(BoostMode::kBackend, Seconds(100));
  controller_->CancelBoost(BoostMode::kShot);
  EXPECT_FALSE(controller_->IsBoostActive(BoostMode::kShot));
  EXPECT_TRUE(controller_->IsBoostActive(BoostMode::kBackend));
  EXPECT_THAT(Boosts(), ElementsAre("SHOT 100000", "BACKEND_BOOST 100000", "SHOT off"));
}

TEST_F(PowerHalTest, HeatGetsTheHighestBoostThatTheServiceKnows) {
  // Leaves moderate and emergency among severities 1 to 5. Severity 4 therefore falls past
  // critical and severe to moderate, while severity 1 has nothing at or below it and gets no
  // boost.
  GetSimulatedPower()->SetUnsupported(
      {"CAMERA_THERMAL_LIGHT_BOOST", "CAMERA_THERMAL_SEVERE_BOOST", "CAMERA_THERMAL_CRITICAL_BOOST"});
  Stream({});
  EXPECT_THAT(Request({.thermal_status = 1}), IsEmpty());
  EXPECT_THAT(Request({.thermal_status = 4}), ElementsAre("THERMAL_MODERATE_BOOST on"));
  EXPECT_THAT(Request({.thermal_status = 4}), IsEmpty());
  // The old boost is cancelled before the new one starts, so that two thermal boosts are never on
  // together here.
  EXPECT_THAT(Request({.thermal_status = 5}), ElementsAre("THERMAL_MODERATE_BOOST off", "THERMAL_EMERGENCY_BOOST on"));
  EXPECT_THAT(Request({.thermal_status = 0}), ElementsAre("THERMAL_EMERGENCY_BOOST off"));
  Request({.thermal_status = 2});
  // A configuration ends the thermal boost without waiting for a request that reports less heat.
  controller_->OnConfigureStreams({});
  EXPECT_THAT(Boosts(), ElementsAre("THERMAL_MODERATE_BOOST off"));
}

TEST_F(PowerHalTest, TheMulticamBoostOutlastsTheSecondCameraByTenRequests) {
  Stream({});
  EXPECT_THAT(Request({.active_camera_count = 2}), ElementsAre("MULTICAM_BOOST on"));
  // Ten requests with one camera are the grace period, and the eleventh cancels the boost. A short
  // loss of the second camera thus does not switch it off and on.
  for (int i = 0; i < 10; ++i) EXPECT_THAT(Request({.active_camera_count = 1}), IsEmpty());
  EXPECT_THAT(Request({.active_camera_count = 1}), ElementsAre("MULTICAM_BOOST off"));
  // The boost is off by now, so the silence at two cameras shows that it was not started, rather
  // than that it was still on.
  controller_->UpdateSessionConfig([](PowerHalSessionConfig config) {
    config.multicam_boost_disabled = true;
    return config;
  });
  EXPECT_THAT(Request({.active_camera_count = 2}), IsEmpty());
}

TEST_F(PowerHalTest, VideoLensAndFrameRateHaveTheirBoosts) {
  const ScopedProperty extended("persist.vendor.camera.extended_launch_boost", "true");
  const ScopedProperty fixed("persist.vendor.camera.fixed_fps_range_boost", "true");
  Make();
  Stream({.video_hints_allowed = true, .video_session = true, .fps_a = 60, .fps_b = 60});
  controller_->SetFixedFpsCondition(true);
  // Intent 2 starts the recording boost and one shot boost with it. Intent 4 keeps the recording
  // boost without a new call, and intent 1 ends it.
  EXPECT_THAT(Request({}, 0, /*output_intent=*/2), ElementsAre("VIDEO_RECORDING on", "SHOT 1000"));
  EXPECT_THAT(Request({}, 0, /*output_intent=*/4), IsEmpty());
  EXPECT_THAT(Request({}, 0, /*output_intent=*/1), ElementsAre("VIDEO_RECORDING off"));

  controller_->OnConfigureStreams({.video_hints_blocked = true, .video_session = true});
  // The telephoto lens gets the uclamp hint and the normal lens loses it, though both requests are
  // candidates. The fixed frame rate boost comes with the first request after the configuration
  // and is not repeated by the second.
  EXPECT_THAT(Request({.camera_id = &tele_, .uclamp_candidate = true}),
              ElementsAre("ADJUST_CAM_UCLAMP_MIN on", "FIXED_FPS 4000"));
  EXPECT_THAT(Request({.camera_id = &main_, .uclamp_candidate = true}), ElementsAre("ADJUST_CAM_UCLAMP_MIN off"));
}

TEST_F(PowerHalTest, AfterTheLastCloseNothingWithoutAnEndIsOn) {
  const LogCapture quiet(android::base::WARNING);
  const ScopedProperty reclaim("persist.device_config.camera_native.reclaim_donated_memory_flag", "true");
  const ScopedProperty high("vendor.camera.debug.camera_high_performance_boost_enabled", "true");
  controller_->SetExternalAppHints({{4, {.use_case_hint = 3}}});
  // A fixed seed makes each run take the same steps, so that a failing round can be repeated.
  std::minstd_rand random(1);
  const auto coin = [&] { return random() % 2 == 0; };
  const auto config = [&] {
    // Goes by the order of the fields: seven switches, both frame rates, the modes and the launch
    // flag. 4096 is 2 to the 12th, so the mode bits cover the values 0 to 11, which is the whole
    // of StreamingMode.
    return PowerHalSessionConfig{coin(), coin(), coin(), coin(),          coin(), coin(),
                                 coin(), 60,     60,     random() % 4096, coin()};
  };
  std::set<std::string> ever_on;
  std::set<std::string> on;
  const auto note = [&](const std::vector<std::string>& calls) {
    for (const std::string& call : calls) {
      const std::string name = call.substr(0, call.find(' '));
      // A boost with a duration, such as "LAUNCH 1000", counts as off, because it ends by itself.
      call.ends_with(" on") ? void(on.insert(name)) : void(on.erase(name));
      ever_on.insert(on.begin(), on.end());
    }
  };
  for (int round = 0; round < 100; ++round) {
    for (int step = 0; step < 20; ++step) {
      const int open = controller_->GetActiveSessions();
      // Without an open session only an opening makes sense. Otherwise one step in eight opens,
      // one configures, one closes and five send a request, so several sessions can be open
      // together.
      switch (open == 0 ? 0 : random() % 8) {
        case 0: Open(config()); break;
        case 1: controller_->OnConfigureStreams(config()); break;
        case 2: Close(); break;
        default:
          note(Request({nullptr, uint32_t(random() % 8), step, 1 + coin(), coin() ? &main_ : &tele_, coin()},
                       random() % 2, random() % 5));
      }
      note(Boosts());
    }
    while (controller_->GetActiveSessions() > 0) Close();
    note(Boosts());
    // Checked only after the last close, since boosts without an end may rightly be on while a
    // session is open.
    ASSERT_THAT(on, IsEmpty()) << round;
    ASSERT_THAT(ModesOn(), IsEmpty()) << round;
  }
  // Keeps the test from passing idly: the random steps must really have switched on 13 different
  // boosts without an end.
  EXPECT_EQ(ever_on.size(), 13);
}

TEST_F(PowerHalTest, CamerasThatAreOpenTogetherHaveTheModesOfEach) {
  Open({.streaming_modes = StreamingModeBit(StreamingMode::kStandard)});
  // A second configuration of the same session leaves its modes as they were. Only the next
  // opening, which raises the session count, adds its own.
  controller_->OnConfigureStreams({.streaming_modes = StreamingModeBit(StreamingMode::kHigh)});
  EXPECT_THAT(ModesOn(), ElementsAre("CAMERA_STREAMING_STANDARD"));
  Open({.streaming_modes = StreamingModeBit(StreamingMode::kHigh)});
  EXPECT_THAT(ModesOn(), ElementsAre("CAMERA_STREAMING_HIGH", "CAMERA_STREAMING_STANDARD"));
}

TEST_F(PowerHalTest, ASetOfModesReplacesTheOneBefore) {
  GetSimulatedPower()->SetUnsupported({"CAMERA_STREAMING_VIDEO_CALL"});
  Make();
  // A set that the service does not support and an empty set both leave the running modes alone,
  // so the standard mode survives the 0.
  controller_->SetPowerStreamingMode(StreamingModeBit(StreamingMode::kVideoCall));
  controller_->SetPowerStreamingMode(StreamingModeBit(StreamingMode::kStandard));
  controller_->SetPowerStreamingMode(0);
  EXPECT_THAT(ModesOn(), ElementsAre("CAMERA_STREAMING_STANDARD"));
  EXPECT_THAT(Boosts(), IsEmpty());
  // Replacing modes that are on also brings a launch boost. The first set brought none, as the
  // empty list above shows.
  controller_->SetPowerStreamingMode(StreamingModeBit(StreamingMode::kTnrLow));
  EXPECT_THAT(ModesOn(), ElementsAre("CAMERA_TNR_LOW"));
  EXPECT_THAT(Boosts(), ElementsAre("LAUNCH 1000"));
  // An invented boost name is dropped and does not reach the service.
  controller_->GetPowerHal()->SetPowerBoost("CAMERA_ANYTHING", 5);
  EXPECT_THAT(Boosts(), IsEmpty());
}

TEST_F(PowerHalTest, AfterTheServicesDeathTheNextHintFollowsACleanUp) {
  const std::string instance = std::string(aidl::android::hardware::power::IPower::descriptor) + "/default";
  Stream({.streaming_modes = StreamingModeBit(StreamingMode::kHigh)});
  // Kills the running service and then registers a new one, which knows nothing of the hints given
  // so far.
  platform::KillBinder(ndk::SpAIBinder(AServiceManager_checkService(instance.c_str())).get());
  platform::ResetServices();
  const std::vector<std::string> calls = Request({.thermal_status = 1});
  // One cancellation for each boost name, plus the hint that was asked for. That hint has to come
  // last, or the clean-up would cancel it again.
  EXPECT_EQ(calls.size(), std::size(kBoostNames) + 1);
  EXPECT_THAT(calls, Contains("SHOT off"));
  EXPECT_EQ(calls.back(), "THERMAL_LIGHT_BOOST on");
  controller_->OnConfigureStreams({.streaming_modes = StreamingModeBit(StreamingMode::kHigh)});
  EXPECT_THAT(ModesOn(), ElementsAre("CAMERA_STREAMING_HIGH"));

  // With no service at all, a whole session must still run through, just without hints.
  platform::RemoveService(instance);
  Make();
  Stream({.streaming_modes = StreamingModeBit(StreamingMode::kHigh)});
  Close();
  EXPECT_THAT(Boosts(), IsEmpty());
}

// As on a phone that is busy when the camera closes. What has no end would drain its battery until the next session.
TEST_F(PowerHalTest, AServiceThatComesToEndsTheHintsOfAClosedSession) {
  struct SlowPower : aidl::vorivu::hardware::power::extension::orlex::BnPowerExt {
    ndk::ScopedAStatus Note(const std::string& name, bool is_on) {
      // Waits before it takes the lock. The other way round, CountOn() would hang together with
      // the held-up call.
      pause.wait();
      const MutexLock lock(mutex);
      is_on ? void(on.insert(name)) : void(on.erase(name));
      return ndk::ScopedAStatus::ok();
    }
    ndk::ScopedAStatus setMode(const std::string& mode, bool enabled) override { return Note(mode, enabled); }
    ndk::ScopedAStatus setBoost(const std::string& boost, int32_t ms) override { return Note(boost, ms == INT32_MAX); }
    ndk::ScopedAStatus isModeSupported(const std::string&, bool* supported) override {
      *supported = true;
      return ndk::ScopedAStatus::ok();
    }
    ndk::ScopedAStatus isBoostSupported(const std::string&, bool* supported) override {
      return isModeSupported({}, supported);
    }
    size_t CountOn() {
      const MutexLock lock(mutex);
      return on.size();
    }
    // A promise can be fulfilled only once, so there is one for the start and one for the close.
    // `pause` comes after them because it is initialized from the first.
    std::promise<void> promises[2];
    std::shared_future<void> pause = promises[0].get_future().share();
    Mutex mutex;
    std::set<std::string> on ABSL_GUARDED_BY(mutex);
  };
  const LogCapture log;
  const std::string instance = std::string(aidl::android::hardware::power::IPower::descriptor) + "/default";
  const auto service = ndk::SharedRefBase::make<aidl::android::hardware::power::BnPower>();
  const auto power = ndk::SharedRefBase::make<SlowPower>();
  // The client reaches the boosts and modes through this extension of the power service, so it is
  // attached before the service is registered.
  AIBinder_setExtension(service->asBinder().get(), power->asBinder().get());
  AServiceManager_addService(service->asBinder().get(), instance.c_str());
  power->promises[0].set_value();

  CameraPowerHalImpl client;
  client.SetPowerStreamingMode(StreamingModeBit(StreamingMode::kHigh) | StreamingModeBit(StreamingMode::kGpuHigh));
  client.SetPowerBoost(kBoostNames[0], INT32_MAX);
  client.AwaitHints();
  // Two modes and one boost.
  EXPECT_EQ(power->CountOn(), 3);
  // `pause` has no lock of its own. It may be replaced here because AwaitHints() has returned and
  // no call is waiting on the old future.
  power->pause = power->promises[1].get_future().share();
  client.UnsetPowerStreamingMode();
  client.CancelPowerBoost(kBoostNames[0]);
  // Both cancelling calls have returned although the service hangs, and nothing has ended yet. If
  // they waited for the service, the test would stop here, since the promise is fulfilled only
  // afterwards.
  EXPECT_EQ(power->CountOn(), 3);
  power->promises[1].set_value();
  while (power->CountOn() > 0) std::this_thread::yield();
}

}  // namespace
}  // namespace rezaz
