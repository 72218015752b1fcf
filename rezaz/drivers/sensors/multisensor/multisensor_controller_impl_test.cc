#include "rezaz/drivers/sensors/multisensor/multisensor_controller_impl.h"

#include <future>
#include <ranges>

#include "platform/android/properties.h"
#include "platform/imaging_driver/pacer.h"
#include "platform/test_support/rounds.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/calibration_data/simulated_calibration_data_controller.h"
#include "rezaz/drivers/sensors/multisensor/test_support/multisensor_rig.h"
#include "rezaz/qmis/dpm/dpm_bandwidth_controller_v1.h"
#include "rezaz/qmis/qmis_fence.h"
#include "rezaz/services/camera_interference_avoidance/preferred_frequency_provider.h"

namespace rezaz {
namespace {

using imaging_driver::WaitUntilIdle;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using Context = std::unique_ptr<MultiSensorContext>;

constexpr char kTimeoutScale[] = "vendor.camera.sim.timeout_scale";

class MultiSensorTest : public testing::Test, public MultiSensorRig {
 protected:
  Context Open(const SensorOpenRequirements& requirements) { return *controller->OpenCameraContext(requirements); }
  Context Open(const CameraId& camera) { return Open(Requirements(camera)); }

  static SensorResult Ask(MultiSensorContext& context, uint32_t id, double exposure_ms = 1,
                          const MulticamState* state = nullptr, PowerModeUpdateInfo transition = {}) {
    return *context.ProcessRequest(
        {.frame_number = id, .request_id = id, .multicam_state = state, .transition_info = transition},
        {.exposure_time = Milliseconds(exposure_ms), .restart_virtual_driver = transition.is_virtual_transition});
  }

  static Status SetMode(MultiSensorContext& context, PowerMode mode, uint32_t id, PowerModeUpdateInfo transition = {}) {
    transition.framework_request_id = id;
    return context.UpdatePowerMode(mode, id, transition).status();
  }

  // What the sensor node does with a request.
  static SensorResult Run(MultiSensorContext& context, uint32_t id, double exposure_ms = 1,
                          const MulticamState* state = nullptr, PowerModeUpdateInfo transition = {}) {
    SensorResult result = Ask(context, id, exposure_ms, state, transition);
    EXPECT_OK(SetMode(context, PowerMode::kNormal, id, transition));
    return result;
  }

  static const ShutterNotification& Shutter(const SensorResult& result) { return *result.shutter_notifications[0]; }

  static int64_t Timestamp(const SensorResult& result) {
    EXPECT_OK(Fence::WaitWithTimeout(Shutter(result).GetFence(), kTestTimeout));
    return Shutter(result).GetTimestamp().value_or(0);
  }

  using ResultPair = std::pair<SensorResult, SensorResult>;
  static Duration Apart(const ResultPair& pair) {
    return Nanoseconds(std::abs(Timestamp(pair.first) - Timestamp(pair.second)));
  }

  // A busy machine delays single frames.
  static Duration Median(std::ranges::range auto&& durations) {
    std::vector<Duration> sorted(durations.begin(), durations.end());
    std::ranges::sort(sorted);
    return sorted[sorted.size() / 2];
  }

  static std::shared_ptr<PerCameraBarrier::BlockerToken> Block(PerCameraBarrier& barrier, const CameraId& camera) {
    return *barrier.AcquireBlocker(camera, "test", kTestTimeout);
  }

  // Of a call on another thread, once nothing moves any more.
  template <typename T>
  static bool IsStuck(const std::future<T>& call) {
    return WaitUntilIdle() && call.wait_for(std::chrono::seconds(0)) == std::future_status::timeout;
  }

  template <typename Call>
  static auto Begin(Call call) {
    return std::async(std::launch::async, std::move(call));
  }

  MulticamState InGroup(const CameraId& camera) const {
    return {.current_camera_id = camera.GetInternalId(), .enable_framesync = 1, .num_active_cameras = 2};
  }
  const MulticamState lead_ = InGroup(main_camera);
  const MulticamState follower_ = InGroup(second_camera);
};

struct Journal : SensorEventObserver {
  Journal(std::vector<std::string>& all, std::string name) : all(all), name(std::move(name)) {}
  void Notify() override { all.push_back(name); }
  std::vector<std::string>& all;
  std::string name;
};

TEST_F(MultiSensorTest, TheSensorStartsAndStopsWhenTheFrontEndLetsIt) {
  const LogCapture warnings(android::base::WARNING);
  const auto streaming = std::make_shared<PerCameraBarrierImpl>();
  controller->SetSensorStreamingBarrier(streaming);
  controller->Open(main_camera);
  Context context = Open(main_camera);
  EXPECT_THAT(controller->OpenCameraContext(Requirements(main_camera)).status(), StatusIs(StatusCode::kUnavailable));

  for (const uint32_t id : {0, 10}) {
    RestartFrontEnd();
    auto blocker = Block(*controller->sensor_start_barrier(), main_camera);
    auto start = Begin([&] { return Run(*context, id); });
    EXPECT_TRUE(IsStuck(start) && IsIdle());
    blocker = nullptr;
    EXPECT_EQ(start.get().properties.sensor_frame_count, 1);
    const SensorResult slow =
        *context->ProcessRequest({.frame_number = id + 1, .request_id = id + 1},
                                 {.frame_duration = Milliseconds(100), .exposure_time = Seconds(0)});
    EXPECT_NEAR(ToDoubleMilliseconds(Shutter(slow).frame_duration()), 100, 0.1);
    EXPECT_GT(Shutter(slow).exposure_set().GetFirstExposure(), ZeroDuration()) << "as applied, not as asked for";
    Timestamp(slow);
    EXPECT_TRUE(dpm->IsSensorStreaming(main_camera));

    blocker = Block(*controller->sensor_stop_barrier(), main_camera);
    auto stop = Begin([&] { return SetMode(*context, PowerMode::kStandby, id + 2); });
    EXPECT_TRUE(IsStuck(stop) && !IsIdle());
    EXPECT_THAT(streaming->Wait(main_camera, ZeroDuration()).status(), StatusIs(StatusCode::kDeadlineExceeded));
    blocker = nullptr;
    EXPECT_OK(stop.get());
    EXPECT_TRUE(IsIdle() && !dpm->IsSensorStreaming(main_camera));
    EXPECT_OK(streaming->Wait(main_camera, ZeroDuration()).status());
  }
  EXPECT_THAT(SetMode(*context, PowerMode::kUndefined, 20), StatusIs(StatusCode::kUnknown));
  context = nullptr;
  EXPECT_FALSE(IsPowered(kSensor));
  EXPECT_THAT(warnings.text(), IsEmpty());
}

TEST_F(MultiSensorTest, ObserversFollowTheirOwnCamera) {
  std::vector<std::string> heard;
  std::vector<std::shared_ptr<Journal>> observers;
  for (const auto& [event, name] : {std::pair{SensorEvent::kPoweredUp, "up"},
                                    {SensorEvent::kSettingMode, "mode"},
                                    {SensorEvent::kStreamStarting, "start"},
                                    {SensorEvent::kStreamStopped, "stop"},
                                    {SensorEvent::kPoweredDown, "down"}}) {
    observers.push_back(std::make_shared<Journal>(heard, name));
    controller->AttachObserver(main_camera, event, observers.back());
    controller->AttachObserver(main_camera, event, std::make_shared<Journal>(heard, "gone"));
  }
  Run(*Open(second_camera), 0);
  Run(*Open(main_camera), 0);
  controller->DetachObserver(main_camera, SensorEvent::kPoweredUp, observers[0]);
  Open({.camera_id = main_camera, .power_up_only = true});
  EXPECT_THAT(heard, ElementsAre("up", "mode", "start", "stop", "down", "down"));

  heard.clear();
  const Context context = Open(main_camera);
  Ask(*context, 0);
  machine().FailCommand(kSensor, QMIS_CMD_ID_EVENT_CONTROL_SET, -EIO);
  EXPECT_THAT(SetMode(*context, PowerMode::kNormal, 0), Not(IsOk()));
  EXPECT_THAT(heard, ElementsAre("mode", "start", "stop")) << "of a start that fails";
}

TEST_F(MultiSensorTest, AStartThatIsCalledOffAnswersItsShutterAndIsTriedAgain) {
  for (const bool shutters_come_late : {false, true}) {
    RestartFrontEnd();
    SensorOpenRequirements requirements = Requirements(main_camera);
    requirements.setting_effective_frame_override_enabled = shutters_come_late;
    const Context context = Open(requirements);
    Block(*controller->sensor_start_barrier(), main_camera)->release_status = AbortedError("flush");
    const SensorResult flushed = Run(*context, 0);
    EXPECT_EQ(Shutter(flushed).GetFence()->IsSignaled(), !shutters_come_late);
    if (shutters_come_late) context->CleanupPendingShutter(flushed.shutter_notifications);
    EXPECT_TRUE(Shutter(flushed).GetFence()->IsSignaled() && IsIdle());

    const SensorResult next = Ask(*context, 1);
    if (shutters_come_late) context->CleanupPendingShutter(next.shutter_notifications);
    EXPECT_FALSE(Shutter(next).GetFence()->IsSignaled());
    auto start = Begin([&] { return SetMode(*context, PowerMode::kNormal, 1); });
    EXPECT_TRUE(IsStuck(start) && IsIdle()) << "before the front end has tried again";
    Block(*controller->sensor_start_barrier(), main_camera);
    EXPECT_OK(start.get());
    EXPECT_GT(Timestamp(next), Timestamp(flushed));
    EXPECT_EQ(next.properties.sensor_frame_count, 1);
  }
}

TEST_F(MultiSensorTest, WhatTheSensorRefusesNamesItAndCanBeTriedAgain) {
  const auto refuse = [&](uint32_t command) { machine().FailCommand(kSensor, command, -EIO); };
  refuse(QMIS_CMD_ID_DEVICE_ENABLE);
  EXPECT_THAT(controller->OpenCameraContext(Requirements(main_camera)).status(),
              StatusIs(StatusCode::kUnavailable, HasSubstr("Rear power up failed")));
  Context context = Open(main_camera);

  const SensorResult lost = Ask(*context, 0);
  refuse(QMIS_CMD_ID_TRANSACTION_SUBMIT);
  EXPECT_THAT(SetMode(*context, PowerMode::kNormal, 0).ToString(), HasSubstr("GORLAN of Rear did not start"));
  EXPECT_THAT(Shutter(lost).GetFence()->WaitForDone(ZeroDuration()), testing::Optional(Not(IsOk())));
  Timestamp(Run(*context, 1));

  refuse(QMIS_CMD_ID_TRANSACTION_SUBMIT);
  EXPECT_THAT(SetMode(*context, PowerMode::kStandby, 2).ToString(), HasSubstr("GORLAN of Rear did not stop"));
  EXPECT_OK(SetMode(*context, PowerMode::kStandby, 3));
  EXPECT_TRUE(IsIdle());

  Run(*context, 4);
  refuse(QMIS_CMD_ID_TRANSACTION_SUBMIT);
  const LogCapture log;
  context = nullptr;
  EXPECT_THAT(log.text(), HasSubstr("Closing the sensor of Rear"));
  EXPECT_FALSE(IsPowered(kSensor));
  RestartFrontEnd();
  Timestamp(Run(*Open(main_camera), 0));
}

TEST_F(MultiSensorTest, AfterASkippedStartTheFrontEndRestsBeforeTheSensorIsWantedAgain) {
  const LogCapture log;
  const auto streaming = std::make_shared<PerCameraBarrierImpl>();
  controller->SetSensorStreamingBarrier(streaming);
  const Context context = Open(main_camera);
  const auto rest = [&] { return streaming->Wait(main_camera, ZeroDuration()).status(); };
  const auto refuse = [&] {
    Block(*controller->sensor_start_barrier(), main_camera)->release_status = AbortedError("refused");
  };
  const auto come_up = [&] { Block(*controller->sensor_start_barrier(), main_camera); };

  context->NotifyRequestDropped(0, nullptr);
  EXPECT_THAT(rest(), StatusIs(StatusCode::kDeadlineExceeded));
  EXPECT_OK(SetMode(*context, PowerMode::kStandby, 1));
  auto drop = Begin([&] { context->NotifyRequestDropped(2, nullptr); });
  EXPECT_TRUE(IsStuck(drop));
  EXPECT_OK(rest());
  drop.get();
  Timestamp(Run(*context, 3));
  EXPECT_OK(SetMode(*context, PowerMode::kStandby, 4));
  EXPECT_OK(rest());

  context->NotifyRequestDropped(5, nullptr);
  EXPECT_OK(SetMode(*context, PowerMode::kStandby, 6));
  auto start = Begin([&] { return Run(*context, 7); });
  EXPECT_TRUE(IsStuck(start) && IsIdle());
  EXPECT_OK(rest());
  Timestamp(start.get());
  EXPECT_OK(SetMode(*context, PowerMode::kStandby, 8));
  EXPECT_OK(rest());

  context->NotifyRequestDropped(9, nullptr);
  refuse();
  EXPECT_OK(SetMode(*context, PowerMode::kStandby, 10));
  come_up();
  Timestamp(Run(*context, 11));
  EXPECT_OK(SetMode(*context, PowerMode::kStandby, 12));
  EXPECT_OK(rest());

  // A refusal of the next start as well is heard.
  context->NotifyRequestDropped(13, nullptr);
  refuse();
  EXPECT_OK(SetMode(*context, PowerMode::kStandby, 14));
  const SensorResult refused = Ask(*context, 15);
  refuse();
  EXPECT_OK(SetMode(*context, PowerMode::kNormal, 15));
  EXPECT_TRUE(Shutter(refused).GetFence()->IsSignaled() && IsIdle());
  EXPECT_OK(SetMode(*context, PowerMode::kStandby, 16));
  context->NotifyRequestDropped(17, nullptr);

  // After a refusal too, the skipped starts that follow count.
  refuse();
  EXPECT_OK(SetMode(*context, PowerMode::kStandby, 18));
  for (const uint32_t id : {19, 20}) context->NotifyRequestDropped(id, nullptr);
  come_up();
  EXPECT_OK(SetMode(*context, PowerMode::kStandby, 21));
  start = Begin([&] { return Run(*context, 22); });
  EXPECT_TRUE(IsStuck(start) && IsIdle());
  EXPECT_OK(rest());
  Timestamp(start.get());
  EXPECT_EQ(log.text().find("while its front end is up"), std::string::npos);
}

TEST_F(MultiSensorTest, ASecondSensorWaitsForThePermissionOfTheFirst) {
  MakeController({.options = {.maximum_concurrent_sensor_num = 1}});
  const Context first = Open(main_camera);
  const Context second = Open(second_camera);
  Run(*first, 0);
  auto start = Begin([&] { return Run(*second, 0); });
  EXPECT_TRUE(IsStuck(start) && IsIdle(kSecondSensor));
  EXPECT_OK(SetMode(*first, PowerMode::kStandby, 1));
  Timestamp(start.get());
}

TEST_F(MultiSensorTest, AModuleSaysWhenItsSensorIsSuspendedAndHowLongItStaysOn) {
  MakeController({.adjust = [](SensorModuleInfo& module, SensorTables&) {
    module.supports_suspend = module.keep_powered_until_close = true;
  }});
  const auto suspensions = [&](std::string_view sensor) {
    return machine().CommandCount(sensor, QMIS_CMD_ID_DEVICE_SUSPEND);
  };
  for (const auto& [camera, sensor, at_opening] :
       {std::tuple{main_camera, std::string_view(kSensor), 0}, {second_camera, kSecondSensor, 1}}) {
    SensorOpenRequirements requirements = Requirements(camera);
    requirements.open_suspended = true;
    Context context = Open(requirements);
    EXPECT_EQ(suspensions(sensor), at_opening);
    for (const uint32_t id : {0, 2}) {
      Timestamp(Run(*context, id, 7));
      EXPECT_NEAR(model(sensor).ReadSettings()->exposure.seconds, 0.007, 1e-4);
      EXPECT_OK(SetMode(*context, PowerMode::kStandby, id + 1));
    }
    EXPECT_EQ(suspensions(sensor), at_opening + 2);
    context = nullptr;
    EXPECT_TRUE(IsPowered(sensor));
    EXPECT_FALSE(controller->GetSensorMode(camera).ok());
    Timestamp(Run(*Open(camera), 0));
    controller->Close(camera);
    EXPECT_FALSE(IsPowered(sensor));
  }
}

TEST_F(MultiSensorTest, ASessionThatClosesLeavesTheSensorToTheContextOfAnother) {
  controller->Open(main_camera);
  Context context = Open(main_camera);
  Timestamp(Run(*context, 0));
  controller->Open(main_camera);
  EXPECT_FALSE(controller->OpenCameraContext(Requirements(main_camera)).ok());
  controller->Close(main_camera);
  Timestamp(Run(*context, 1));
  context = nullptr;
  controller->Close(main_camera);
  EXPECT_FALSE(IsPowered(kSensor));
}

TEST_F(MultiSensorTest, ASuspendedSensorThatFailsToResumeIsTriedAgainWithTheNextRequest) {
  MakeController({.adjust = [](SensorModuleInfo& module, SensorTables&) { module.supports_suspend = true; }});
  SensorOpenRequirements requirements = Requirements(second_camera);
  requirements.open_suspended = true;
  for (const uint32_t refused :
       {QMIS_CMD_ID_DEVICE_RESUME, QMIS_CMD_ID_EVENT_CONTROL_SET, QMIS_CMD_ID_TRANSACTION_SUBMIT}) {
    const Context context = Open(requirements);
    machine().FailCommand(kSecondSensor, refused, -EIO);
    EXPECT_FALSE(context->ProcessRequest({.frame_number = 0, .request_id = 0}, {}).ok()) << refused;
    Timestamp(Run(*context, 1));
  }
}

TEST_F(MultiSensorTest, ARateThatSparesTheRadioReachesTheMode) {
  struct Radio : PreferredFrequencyProvider {
    StatusOr<PreferredFrequencies> GetPreferredFrequencies(const CameraId&, ClockType) override {
      return PreferredFrequencies{{347'000}, PreferredFrequencyUnit::kMipiCphyHalf};
    }
  };
  MakeController({.adjust = [](auto&, SensorTables& tables) { tables.properties.supports_dynamic_mipi_rate = true; }});
  const auto rate = [&] {
    const Context context = Open({.camera_id = main_camera, .size = {3280, 2464}, .frame_rate_range = {7.5, 30}});
    return controller->GetSensorMode(main_camera)->mipi_rate;
  };
  EXPECT_GT(std::abs(rate() - 694.272e6), 1e6);
  controller->SetPreferredClockProvider(std::make_shared<Radio>());
  EXPECT_NEAR(rate(), 694.272e6, 1e3);
}

TEST_F(MultiSensorTest, AFlushCutsLongExposuresShort) {
  const Context context = Open(main_camera);
  model().HoldFramesAfter(1);
  Run(*context, 0);
  ASSERT_TRUE(model().StepTo(1));
  std::vector<SensorResult> results;
  for (uint32_t id = 1; id <= 4; ++id) results.push_back(Run(*context, id, 800));
  ASSERT_OK(context->Flush(/*recent_long_exposure=*/true, 4));
  ASSERT_TRUE(model().StepTo(2));
  EXPECT_LT(model().ReadSettings()->exposure.seconds, 0.02);
  model().HoldFramesAfter(std::nullopt);
  Timestamp(results.back());
  EXPECT_LT(model().ReadSettings()->exposure.seconds, 0.02);
}

TEST_F(MultiSensorTest, ARecoveryHoldsRequestsBackAndCountsFramesAnew) {
  const Context context = Open(main_camera);
  const Context never_started = Open(second_camera);
  model().HoldFramesAfter(2);
  Run(*context, 0);
  ASSERT_TRUE(model().StepTo(2));
  const SensorResult before = Run(*context, 1);

  controller->RecoverSensors(/*resume_streaming=*/false, /*full_recovery=*/true, nullptr, nullptr);
  const int64_t paused_at = GetCurrentBootTimeNanos();
  EXPECT_TRUE(IsIdle() && Shutter(before).GetFence()->IsSignaled());
  auto request = Begin([&] { return Run(*context, 2); });
  // A change of the clock meanwhile must not let the sensor loose.
  controller->RecoverSensors(false, /*full_recovery=*/false, nullptr, nullptr);
  controller->RecoverSensors(true, /*full_recovery=*/false, nullptr, nullptr);
  EXPECT_TRUE(IsStuck(request) && IsIdle());

  RestartFrontEnd();
  model().HoldFramesAfter(std::nullopt);
  const auto front_end = std::make_shared<PerCameraBarrierImpl>();
  auto unprogrammed = Block(*front_end, main_camera);
  auto resume = Begin([&] { controller->RecoverSensors(true, true, front_end, nullptr); });
  const SensorResult after = request.get();
  unprogrammed = nullptr;
  resume.get();
  EXPECT_LT(before.properties.settings_time_ns, paused_at);
  EXPECT_GT(after.properties.settings_time_ns, paused_at);
  EXPECT_EQ(after.properties.sensor_frame_count, 3);
  EXPECT_GT(Timestamp(after), Timestamp(before));
  EXPECT_TRUE(IsIdle(kSecondSensor));
}

TEST_F(MultiSensorTest, NoRequestSlipsAShutterOfTheOldCountPastARecovery) {
  const Context context = Open(main_camera);
  model().HoldFramesAfter(0);
  Run(*context, 0);
  for (uint32_t round = 0; round < 20; ++round) {
    std::vector<SensorResult> results;
    std::promise<void> under_way;
    auto requests = Begin([&] {
      for (uint32_t i = 1; i <= 10; ++i) {
        results.push_back(Ask(*context, round * 10 + i));
        if (i == 2) under_way.set_value();
      }
    });
    under_way.get_future().wait();
    controller->RecoverSensors(false, true, nullptr, nullptr);
    const int64_t paused_at = GetCurrentBootTimeNanos();
    controller->RecoverSensors(true, true, nullptr, nullptr);
    requests.get();
    int64_t next_count = 3;
    for (const SensorResult& result : results) {
      const bool is_old = result.properties.settings_time_ns < paused_at;
      EXPECT_EQ(Shutter(result).GetFence()->IsSignaled(), is_old);
      if (!is_old) EXPECT_EQ(result.properties.sensor_frame_count, next_count++);
    }
  }
}

TEST_F(MultiSensorTest, APauseForTheClockKeepsTheCountsAndResumesOnlyWhatStillStreams) {
  const Context first = Open(main_camera);
  const Context second = Open(second_camera);
  Timestamp(Run(*second, 0));
  Timestamp(Run(*first, 0));
  const SensorResult pending = Run(*first, 1);
  controller->RecoverSensors(false, false, nullptr, nullptr);
  EXPECT_TRUE(IsIdle() && IsIdle(kSecondSensor));
  EXPECT_OK(SetMode(*second, PowerMode::kStandby, 1));
  controller->RecoverSensors(true, false, nullptr, nullptr);
  const SensorResult next = Run(*first, 2);
  EXPECT_GT(next.properties.sensor_frame_count, pending.properties.sensor_frame_count);
  EXPECT_GT(Timestamp(next), Timestamp(pending));
  EXPECT_TRUE(IsIdle(kSecondSensor));
}

TEST_F(MultiSensorTest, ASensorThatDidNotResumeStartsWithTheNextRequest) {
  const Context context = Open(main_camera);
  Timestamp(Run(*context, 0));
  const SensorResult pending = Run(*context, 1);
  controller->RecoverSensors(false, false, nullptr, nullptr);
  machine().FailCommand(kSensor, QMIS_CMD_ID_TRANSACTION_SUBMIT, -EIO);
  controller->RecoverSensors(true, false, nullptr, nullptr);
  EXPECT_TRUE(IsIdle());
  const SensorResult next = Run(*context, 2);
  EXPECT_GT(next.properties.sensor_frame_count, pending.properties.sensor_frame_count);
  EXPECT_GT(Timestamp(next), Timestamp(pending));
}

TEST_F(MultiSensorTest, LeadAndFollowerStartTogetherAndStayInStep) {
  const LogCapture warnings(android::base::WARNING);
  const Context lead = Open(main_camera);
  const Context follower = Open(second_camera);
  EXPECT_OK(follower->Flush(/*recent_long_exposure=*/false, 0));  // as at the end of a session
  auto blocker = Block(*controller->sensor_start_barrier(), second_camera);
  auto lead_start = Begin([&] { return Run(*lead, 0, 1, &lead_); });
  EXPECT_TRUE(IsStuck(lead_start)) << "for the follower's settings";
  // Its first frame takes most of a frame time longer to come.
  auto follower_start = Begin([&] { return Run(*follower, 0, 30, &follower_); });
  EXPECT_TRUE(IsStuck(lead_start) && IsIdle()) << "for the follower's front end";
  blocker = nullptr;

  std::deque<ResultPair> pairs = {{lead_start.get(), follower_start.get()}};
  for (uint32_t id = 1; id < platform::Rounds(100); ++id) {
    pairs.emplace_back(Run(*lead, id, 1, &lead_), Run(*follower, id, 30, &follower_));
    if (id >= 3) Timestamp(pairs[id - 3].second);
  }
  // Under a sanitizer a busy computer takes too long between two requests.
  if (!platform::kSanitized) EXPECT_LT(Median(pairs | std::views::transform(Apart)), Milliseconds(16));
  EXPECT_EQ(pairs.back().second.properties.exposure_difference, Milliseconds(29));
  EXPECT_TRUE(pairs.back().second.properties.sync_difference.has_value());
  EXPECT_THAT(warnings.text(), IsEmpty());
}

TEST_F(MultiSensorTest, NobodyWaitsForeverForAPeerThatDoesNotStart) {
  enum Peer { kNeverArrives, kIsCalledOff, kFails, kDropsItsRequest, kIsFlushed };
  for (const Peer peer : {kNeverArrives, kIsCalledOff, kFails, kDropsItsRequest, kIsFlushed}) {
    SCOPED_TRACE(peer);
    RestartFrontEnd();
    const LogCapture log;
    const platform::ScopedProperty scale(kTimeoutScale, peer == kNeverArrives ? "1" : "50");
    const Context lead = Open(main_camera);
    const Context follower = Open(second_camera);
    auto lead_start = Begin([&] { return Run(*lead, 0, 1, &lead_); });
    if (peer == kDropsItsRequest) {
      follower->NotifyRequestDropped(0, nullptr);
    } else if (peer == kIsFlushed) {
      EXPECT_TRUE(IsStuck(lead_start));
      follower->NotifyRequestDropped(7, nullptr);  // of another request
      controller->ReleaseLatestRequest(second_camera);
    } else {
      Ask(*follower, 0, 1, &follower_);
    }
    if (peer == kIsCalledOff)
      Block(*controller->sensor_start_barrier(), second_camera)->release_status = AbortedError("");
    if (peer == kFails) machine().FailCommand(kSecondSensor, QMIS_CMD_ID_EVENT_CONTROL_SET, -EIO);
    if (peer == kIsCalledOff || peer == kFails)
      EXPECT_EQ(SetMode(*follower, PowerMode::kNormal, 0).ok(), peer != kFails);
    Timestamp(lead_start.get());
    EXPECT_EQ(log.text().find("wait for start fence timeout") != std::string::npos, peer == kNeverArrives);
    EXPECT_EQ(log.text().find("Frames may not be in sync"), std::string::npos);

    // Each has given its barrier back.
    Run(*lead, 1, 1, &lead_);
    Block(*controller->sensor_start_barrier(), second_camera);
    Timestamp(Run(*follower, 1, 1, &follower_));
    EXPECT_OK(controller->sensor_start_barrier()->Wait(main_camera, ZeroDuration()).status());
  }
}

TEST_F(MultiSensorTest, TheSensorThatRunsEarlyIsPushedBackUntilBothAreInStep) {
  const Context lead = Open(main_camera);
  const Context follower = Open(second_camera);
  auto lead_start = Begin([&] { return Run(*lead, 0, 1, &lead_); });
  const SensorResult follower_start = Run(*follower, 0, 1, &follower_);
  std::deque<ResultPair> pairs = {{lead_start.get(), follower_start}};
  pairs.emplace_back(Run(*lead, 1), Run(*follower, 1, 48));  // lengthens one frame by half
  for (uint32_t id = 2; id < 40; ++id) {
    pairs.emplace_back(Run(*lead, id, 1, &lead_), Run(*follower, id, 1, &follower_));
    if (id >= 3) Timestamp(pairs[id - 3].second);
  }
  const auto apart = pairs | std::views::transform(Apart);
  EXPECT_GT(std::ranges::max(apart), Milliseconds(7));
  EXPECT_LT(std::ranges::min(apart | std::views::drop(30)), Milliseconds(7));
}

TEST_F(MultiSensorTest, ACameraThatTakesTheLeadNeverOvertakesTheOldOne) {
  for (const auto& [streams_already, loses_first] : {std::pair(false, false), {true, false}, {true, true}}) {
    SCOPED_TRACE(testing::Message() << streams_already << loses_first);
    RestartFrontEnd();
    const Context old_lead = Open(main_camera);
    const Context new_lead = Open(second_camera);
    Timestamp(Run(*old_lead, 0));
    if (streams_already) Timestamp(Run(*new_lead, 0));
    MulticamState state = {.current_camera_id = second_camera.GetInternalId(),
                           .lead_camera_id = second_camera.GetInternalId(),
                           .previous_lead_camera_id = main_camera.GetInternalId(),
                           .has_previous_lead_camera = 1,
                           .num_active_cameras = 1,
                           .is_lead_camera_switch = 1};
    if (loses_first) {
      new_lead->NotifyRequestDropped(4, &state);
      state.is_lead_camera_switch = 0;
      state.previous_lead_camera_id = state.lead_camera_id;
    }
    auto taken = Begin([&] { return Run(*new_lead, loses_first ? 5 : 4, 1, &state); });
    Run(*old_lead, 1);
    old_lead->NotifyRequestDropped(2, nullptr);
    EXPECT_TRUE(IsStuck(taken)) << "until the old lead has all its requests";
    const SensorResult last = Run(*old_lead, 3, 30);
    EXPECT_GT(Timestamp(taken.get()), Timestamp(last));
  }
}

class VirtualPairTest : public MultiSensorTest {
 protected:
  VirtualPairTest() { MakeController({.options = {.maximum_concurrent_sensor_num = 1}, .with_virtual_camera = true}); }

  static SensorOpenRequirements WithSibling(const CameraId& camera) {
    SensorOpenRequirements requirements = Requirements(camera);
    requirements.is_sibling_camera_participating = true;
    return requirements;
  }
};

// The new camera's front end comes up after the other's last frame, and the link's frames count from then.
TEST_F(VirtualPairTest, OneSensorPassesBetweenItsTwoCamerasWithoutAGap) {
  WatchFrames();
  model().HoldFramesAfter(0);
  Context physical = Open(WithSibling(main_camera));
  Context twin = Open(WithSibling(virtual_camera));
  EXPECT_EQ(controller->GetPhyTypes().size(), 2u);
  Run(*physical, 0, 10, nullptr, {.update_ref = 0});
  EXPECT_EQ(Run(*physical, 1, 10, nullptr, {.update_ref = 0}).properties.sensor_frame_count, 3);

  const PowerModeUpdateInfo to_twin = {.is_virtual_transition = true, .update_ref = 2, .previous_update_ref = 0};
  auto front_end = Block(*controller->sensor_start_barrier(), virtual_camera);
  auto taking_over = Begin([&] { return Run(*twin, 2, 30, nullptr, to_twin); });
  EXPECT_TRUE(IsStuck(taking_over));
  EXPECT_OK(SetMode(*physical, PowerMode::kStandby, 2, {.is_virtual_transition = true, .update_ref = 0}));
  model().HoldFramesAfter(3);
  const Frame last = WaitForFrame(3);
  EXPECT_TRUE(IsStuck(taking_over));
  RestartFrontEnd();
  front_end = nullptr;
  const SensorResult of_twin = taking_over.get();
  EXPECT_EQ(Shutter(of_twin).camera_id(), virtual_camera);
  EXPECT_EQ(of_twin.properties.sensor_frame_count, 1);
  EXPECT_EQ(Run(*twin, 3, 30, nullptr, {.update_ref = 2}).properties.sensor_frame_count, 3);

  model().HoldFramesAfter(4);
  Timestamp(of_twin);
  const Frame first = WaitForFrame(1);
  EXPECT_THAT((std::array{last.size.height, first.size.height}), ElementsAre(kPhysicalHeight, kVirtualHeight));
  EXPECT_NEAR(first.signal / last.signal, 3, 0.3);

  model().HoldFramesAfter(std::nullopt);
  physical = nullptr;
  EXPECT_TRUE(IsPowered(kSensor));
  twin = nullptr;
  EXPECT_FALSE(IsPowered(kSensor));
  Timestamp(Run(*Open(second_camera), 0));  // no permission is left behind
}

TEST_F(VirtualPairTest, ACameraThatLeavesKeepsItsFrontEndUntilTheSensorSwitchesAndReturnsAfterThat) {
  const auto streaming = std::make_shared<PerCameraBarrierImpl>();
  controller->SetSensorStreamingBarrier(streaming);
  const auto power_down = [&](const CameraId& camera) { return streaming->Wait(camera, kTestTimeout).ok(); };
  model().HoldFramesAfter(0);
  const Context physical = Open(WithSibling(main_camera));
  const Context twin = Open(WithSibling(virtual_camera));
  Run(*physical, 0, 10, nullptr, {.update_ref = 0});

  EXPECT_OK(SetMode(*physical, PowerMode::kStandby, 1, {.is_virtual_transition = true, .update_ref = 0}));
  Run(*twin, 1, 10, nullptr, {.is_virtual_transition = true, .update_ref = 1, .previous_update_ref = 0});
  auto powering_down = Begin([&] { return power_down(main_camera); });
  EXPECT_TRUE(IsStuck(powering_down));
  EXPECT_OK(SetMode(*twin, PowerMode::kStandby, 2, {.is_virtual_transition = true, .update_ref = 1}));
  auto returning = Begin([&] {
    return Run(*physical, 2, 10, nullptr, {.is_virtual_transition = true, .update_ref = 2, .previous_update_ref = 1});
  });
  EXPECT_TRUE(IsStuck(returning));

  model().HoldFramesAfter(std::nullopt);
  EXPECT_TRUE(powering_down.get());
  returning.get();
  EXPECT_TRUE(power_down(virtual_camera));
}

TEST_F(VirtualPairTest, ACameraThatTookOverStopsTheSensorOnlyOnceItsFrontEndIsUp) {
  const Context physical = Open(WithSibling(main_camera));
  const Context twin = Open(WithSibling(virtual_camera));
  Run(*physical, 0, 10, nullptr, {.update_ref = 0});
  EXPECT_OK(SetMode(*physical, PowerMode::kStandby, 1, {.is_virtual_transition = true, .update_ref = 0}));
  auto front_end = Block(*controller->sensor_start_barrier(), virtual_camera);
  front_end->release_status = AbortedError("not for this frame");
  front_end = nullptr;
  Run(*twin, 1, 10, nullptr, {.is_virtual_transition = true, .update_ref = 1, .previous_update_ref = 0});
  front_end = Block(*controller->sensor_start_barrier(), virtual_camera);  // for the next
  auto stop = Begin([&] { return SetMode(*twin, PowerMode::kStandby, 2, {.update_ref = 1}); });
  EXPECT_TRUE(IsStuck(stop) && !IsIdle());
  front_end = nullptr;
  EXPECT_OK(stop.get());
  EXPECT_TRUE(IsIdle());
}

TEST_F(VirtualPairTest, ACameraThatTookOverStopsTheSensorAlsoWhenItsFrontEndIsDoneFirst) {
  const Context physical = Open(WithSibling(main_camera));
  const Context twin = Open(WithSibling(virtual_camera));
  Run(*physical, 0, 10, nullptr, {.update_ref = 0});
  EXPECT_OK(SetMode(*physical, PowerMode::kStandby, 1, {.is_virtual_transition = true, .update_ref = 0}));
  Run(*twin, 1, 10, nullptr, {.is_virtual_transition = true, .update_ref = 1, .previous_update_ref = 0});
  Block(*controller->sensor_stop_barrier(), virtual_camera) = nullptr;  // it has its last frame
  auto next_start = Block(*controller->sensor_start_barrier(), virtual_camera);
  auto stop = Begin([&] { return SetMode(*twin, PowerMode::kStandby, 2, {.update_ref = 1}); });
  EXPECT_EQ(stop.wait_for(std::chrono::seconds(10)), std::future_status::ready);
  next_start = nullptr;
  EXPECT_OK(stop.get());
  EXPECT_TRUE(IsIdle());
}

// Else the pictures would keep the view of the other camera.
TEST_F(VirtualPairTest, WhenTheRequestThatSwitchesIsLostTheNextOneStartsTheSensorAnew) {
  constexpr size_t kOldFramesAreOver = 10;
  WatchFrames();
  const Context physical = Open(WithSibling(main_camera));
  const Context twin = Open(WithSibling(virtual_camera));
  const auto lose_switch = [&](MultiSensorContext& from, MultiSensorContext& to, uint32_t id, int32_t last_start) {
    EXPECT_OK(SetMode(from, PowerMode::kStandby, id, {.is_virtual_transition = true, .update_ref = last_start}));
    to.NotifyRequestDropped(id, nullptr);
    RestartFrontEnd();
    const PowerModeUpdateInfo info = {.update_ref = static_cast<int32_t>(id), .previous_update_ref = last_start};
    Timestamp(Run(to, id + 1, 10, nullptr, info));
    return WaitForFrame(kOldFramesAreOver).size.height;
  };
  Run(*physical, 0, 10, nullptr, {.update_ref = 0});
  EXPECT_EQ(lose_switch(*physical, *twin, 1, 0), kVirtualHeight);
  EXPECT_EQ(lose_switch(*twin, *physical, 3, 1), kPhysicalHeight);
}

TEST_F(VirtualPairTest, ASensorThatWasLeftToALostTurnStopsWithThatTurn) {
  const Context physical = Open(WithSibling(main_camera));
  const Context twin = Open(WithSibling(virtual_camera));
  Run(*physical, 0, 10, nullptr, {.update_ref = 0});
  EXPECT_OK(SetMode(*physical, PowerMode::kStandby, 1, {.is_virtual_transition = true, .update_ref = 0}));
  twin->NotifyRequestDropped(1, nullptr);
  EXPECT_TRUE(WaitUntilIdle() && !IsIdle());
  EXPECT_OK(SetMode(*twin, PowerMode::kStandby, 2, {.update_ref = 1}));  // since a third camera leads
  EXPECT_TRUE(IsIdle());

  Run(*physical, 3, 10, nullptr, {.update_ref = 3, .previous_update_ref = 1});
  EXPECT_OK(SetMode(*physical, PowerMode::kStandby, 4, {.is_virtual_transition = true, .update_ref = 3}));
  twin->NotifyRequestDropped(4, nullptr);
  machine().FailCommand(kSensor, QMIS_CMD_ID_TRANSACTION_SUBMIT, -EIO);
  EXPECT_OK(SetMode(*twin, PowerMode::kStandby, 5, {.is_virtual_transition = true, .update_ref = 4}));
  Run(*physical, 5, 10, nullptr, {.is_virtual_transition = true, .update_ref = 5, .previous_update_ref = 4});
}

// The two run on threads of their own, and a flush lets the one that comes be far ahead.
TEST_F(VirtualPairTest, ACameraStopsItsSensorWhenItsSiblingHasLostTheSwitchBeforeThat) {
  const auto streaming = std::make_shared<PerCameraBarrierImpl>();
  controller->SetSensorStreamingBarrier(streaming);
  const Context physical = Open(WithSibling(main_camera));
  const Context twin = Open(WithSibling(virtual_camera));
  Run(*physical, 0, 10, nullptr, {.update_ref = 0});
  twin->NotifyRequestDropped(1, nullptr);
  EXPECT_OK(SetMode(*physical, PowerMode::kStandby, 1, {.is_virtual_transition = true, .update_ref = 0}));
  EXPECT_TRUE(IsIdle());
  EXPECT_OK(streaming->Wait(main_camera, ZeroDuration()).status()) << "its front end may power down";

  RestartFrontEnd();
  Timestamp(Run(*twin, 2, 10, nullptr, {.update_ref = 1, .previous_update_ref = 0}));
  EXPECT_OK(SetMode(*twin, PowerMode::kStandby, 3, {.is_virtual_transition = true, .update_ref = 1}));
  EXPECT_FALSE(IsIdle()) << "the next switch goes on without a gap";
}

TEST_F(VirtualPairTest, ACameraWhoseStartWasCalledOffDoesNotStopTheSensorOfTheNext) {
  const Context physical = Open(WithSibling(main_camera));
  const Context twin = Open(WithSibling(virtual_camera));
  Block(*controller->sensor_start_barrier(), virtual_camera)->release_status = AbortedError("not for this frame");
  Run(*twin, 0, 10, nullptr, {.update_ref = 0});
  EXPECT_OK(SetMode(*twin, PowerMode::kStandby, 1, {.is_virtual_transition = true, .update_ref = 0}));
  const SensorResult of_next =
      Run(*physical, 1, 10, nullptr, {.is_virtual_transition = true, .update_ref = 1, .previous_update_ref = 0});
  EXPECT_OK(twin->UpdatePowerMode(PowerMode::kStandby, MultiSensorContext::kNoFrame, {}).status());
  Timestamp(of_next);
  EXPECT_FALSE(IsIdle());
}

// What the twin wants is more than the mode that the physical camera has got.
TEST_F(VirtualPairTest, ATwinTakesAModeToWhichTheSensorCanSwitchOrIsRefused) {
  for (const bool fits : {true, false}) {
    MakeController({.options = {.maximum_concurrent_sensor_num = 1},
                    .with_virtual_camera = true,
                    .adjust = [&](const SensorModuleInfo& module, SensorTables& tables) {
                      if (module.module_spec != virtual_camera.GetModuleSpec()) return;
                      rezaz_api::SensorMode larger = tables.modes.at(0);
                      larger.output.image.size.height = kPhysicalHeight;
                      tables.modes.insert(tables.modes.begin(), larger);
                      if (!fits) tables.modes.pop_back();
                    }});
    const Context physical = Open(WithSibling(main_camera));
    const auto twin = controller->OpenCameraContext(WithSibling(virtual_camera));
    EXPECT_EQ(twin.status().code(), fits ? StatusCode::kOk : StatusCode::kInvalidArgument) << twin.status();
  }
}

// A session opens both at the same time.
TEST_F(VirtualPairTest, AVirtualCameraThatWaitsForItsSiblingFailsWithIt) {
  auto twin = Begin([&] { return controller->OpenCameraContext(WithSibling(virtual_camera)).status(); });
  EXPECT_TRUE(IsStuck(twin));
  SensorOpenRequirements without_mode = WithSibling(main_camera);
  without_mode.is_face_auth = true;
  EXPECT_THAT(controller->OpenCameraContext(without_mode), StatusIs(StatusCode::kNotFound));
  EXPECT_THAT(twin.get().ToString(), HasSubstr("GetModeIndex"));
  EXPECT_FALSE(IsPowered(kSensor));

  const Context physical = Open(WithSibling(main_camera));
  EXPECT_OK(controller->OpenCameraContext(WithSibling(virtual_camera)).status());
}

// Their modes may ask for different sets.
TEST_F(VirtualPairTest, TheSensorTakesThePhysicalCamerasCalibrationWhicheverIsFirst) {
  struct Calibration : SimulatedCalibrationDataController {
    explicit Calibration(uint8_t value) : value(value) {}
    StatusOr<QscCalibration> GetQscCalibration() const override { return QscCalibration{.data = {value, value}}; }
    const uint8_t value;
  };
  constexpr uint32_t kTable = 0x3400;
  MakeController({.options = {.maximum_concurrent_sensor_num = 1},
                  .with_virtual_camera = true,
                  .adjust = [](const SensorModuleInfo&, SensorTables& tables) {
                    tables.registers.qsc_registers = {.qsc_table = kTable, .qsc_enable = 0x33FF};
                  }});
  const Context physical = Open(WithSibling(main_camera));
  const Context twin = Open(WithSibling(virtual_camera));
  EXPECT_OK(twin->LoadCalibrationData(Calibration(2)));
  EXPECT_OK(physical->LoadCalibrationData(Calibration(1)));
  Run(*physical, 0);
  EXPECT_EQ(SensorWord(kTable), 0x0101);
}

TEST_F(VirtualPairTest, AVirtualCameraRunsAloneButNotWithoutTheModeOfASiblingThatTakesPart) {
  {
    const platform::ScopedProperty scale(kTimeoutScale, "1");
    EXPECT_THAT(controller->OpenCameraContext(WithSibling(virtual_camera)).status().ToString(),
                HasSubstr("physical camera set mode failed for GORLAN"));
  }
  EXPECT_FALSE(IsPowered(kSensor));
  WatchFrames();
  const Context twin = Open(virtual_camera);
  Timestamp(Run(*twin, 0));
  EXPECT_EQ(WaitForFrame(1).size.height, kVirtualHeight);
}

}  // namespace
}  // namespace rezaz
