/*
 * Runs the controller against simulated sensors, with a queue in place of the external task
 * thread, so that the time between asking for a context and having its reader can be tested.
 * SensorsOn, Push and RunAll each run the queued tasks; a check made before them sees the state
 * before readers are acquired or released. Which sensors are on is read from the simulated
 * sensors, not from the controller.
 */
#include "rezaz/controllers/motion_sensor/motion_sensor_controller_proxy.h"

#include <deque>

#include "platform/algorithms/z3a/algo_records.h"
#include "platform/android/properties.h"
#include "platform/android/services/simulated_services.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/external_task/external_task.h"

namespace rezaz {
namespace {

using aidl::android::frameworks::sensorservice::ISensorManager;
using aidl::android::hardware::sensors::Event;
using testing::ElementsAre;
using testing::FieldsAre;
using testing::IsEmpty;

// Must match the handles of the simulated sensors. SensorsOn tries every number from the first to
// the last, 5 and 6 included.
enum Handle { kAccelerometer = 1, kGyroscope, kGravity, kOrientation, kFreeFall = 7 };

// Runs tasks when the test says so.
class HeldTasks : public TaskSubmitter {
 public:
  void SubmitTask(ExternalTask task) override {
    const MutexLock lock(mutex_);
    tasks_.push_back(std::move(task));
  }

  void RunAll() {
    // Lets an event that was just pushed submit its callback task before the queue is taken.
    platform::DrainBinderThread();
    std::deque<ExternalTask> due;
    {
      const MutexLock lock(mutex_);
      due.swap(tasks_);
    }
    // Run without the lock, because work may submit again and SubmitTask takes it; such tasks wait
    // for the next RunAll.
    for (const ExternalTask& task : due) task.work();
    platform::DrainBinderThread();
  }

 private:
  Mutex mutex_;
  std::deque<ExternalTask> tasks_;
};

class MotionSensorControllerTest : public testing::Test {
 protected:
  MotionSensorControllerTest() {
    platform::ResetServices();
    ABinderProcess_startThreadPool();
  }

  std::shared_ptr<MotionSensorControllerProxy> Make(bool has_all) {
    return MotionSensorControllerProxy::Make({has_all, has_all, has_all}, tasks_);
  }

  std::vector<int> SensorsOn() {
    tasks_->RunAll();
    std::vector<int> handles;
    for (int handle = kAccelerometer; handle <= kFreeFall; ++handle) {
      if (platform::GetSimulatedSensors()->IsEnabled(handle)) handles.push_back(handle);
    }
    return handles;
  }

  void Push(Handle handle, int64_t timestamp, float value) {
    Event event = {.timestamp = timestamp, .sensorHandle = handle};
    event.payload.set<Event::PayloadTag::scalar>(value);
    platform::GetSimulatedSensors()->Push(event);
    tasks_->RunAll();
  }

  const std::shared_ptr<HeldTasks> tasks_ = std::make_shared<HeldTasks>();
};

TEST_F(MotionSensorControllerTest, SensorsAreOnWhileASessionIsOpenOrAContextIsHeld) {
  // Both ways of delivery must behave alike. Make reads the property, so it is set before the
  // controller is made.
  for (const char* direct_channel : {"true", "false"}) {
    const platform::ScopedProperty choice(
        "vendor.camera.debug.enable_sensor_direct_channel_motion_sensor_controller_proxy", direct_channel);
    const LogCapture log(android::base::WARNING);
    const auto controller = Make(/*has_all=*/false);
    EXPECT_THAT(SensorsOn(), IsEmpty());
    for (int round = 0; round < 2; ++round) {
      controller->NotifyCaptureSessionOpen({}, 0);
      controller->NotifyCaptureSessionOpen({}, 0);
      controller->NotifyCaptureSessionClose({});
      EXPECT_THAT(SensorsOn(), ElementsAre(kGyroscope, kGravity));
      std::shared_ptr<GyroContext> context = *controller->GetGyroContext();
      // Drops the session's hold, but the context counts for the same set, so gravity stays on
      // too.
      controller->NotifyCaptureSessionClose({});
      EXPECT_THAT(SensorsOn(), ElementsAre(kGyroscope, kGravity));
      context.reset();
      EXPECT_THAT(SensorsOn(), IsEmpty());
    }
    EXPECT_EQ(log.text(), "");
  }
}

TEST_F(MotionSensorControllerTest, AContextAnswersNothingUntilItsReaderIsThere) {
  const platform::ScopedProperty patience("vendor.camera.sim.timeout_scale", "4000");
  const auto controller = Make(/*has_all=*/true);
  ASSERT_OK_AND_ASSIGN(const auto context, controller->GetAccelerometerContext());
  // The acquiring task is still queued, so there is no reader yet.
  EXPECT_EQ(context->GetLastSamplePacket(1), nullptr);
  EXPECT_EQ(context->QuerySamplePacket(0, 1), nullptr);
  EXPECT_THAT(context->GetSamplingPeriod(), StatusIs(StatusCode::kFailedPrecondition));

  // A context for one sensor brings up all that the product supports.
  EXPECT_THAT(SensorsOn(), ElementsAre(kAccelerometer, kGyroscope, kGravity, kOrientation, kFreeFall));
  EXPECT_EQ(*context->GetSamplingPeriod(), Milliseconds(5));
  // The reader is there now, but the interval ends before it starts.
  EXPECT_EQ(context->GetSamplePacket(2, 1), nullptr);
  // The interval ends 10 ms ahead, two sampling periods, so the answer has to wait for samples
  // still to come.
  const auto answer = context->QuerySamplePacket(0, GetCurrentBootTimeNanos() + 10'000'000);
  ASSERT_OK(Fence::WaitWithTimeout(answer.get(), Seconds(30)));
  EXPECT_NE(answer->packet(), nullptr);
  EXPECT_FLOAT_EQ(context->GetLastSamplePacket(1)->samples().at(0).z, 9.81f);
}

TEST_F(MotionSensorControllerTest, WhatIsNotSupportedIsRefusedAndAMissingServiceIsSurvived) {
  const auto plain = Make(/*has_all=*/false);
  EXPECT_THAT(plain->GetAccelerometerContext(), StatusIs(StatusCode::kUnimplemented));
  EXPECT_THAT(plain->GetDeviceOrientationContext(), StatusIs(StatusCode::kUnimplemented));
  const platform::ScopedProperty off("vendor.camera.debug.enable_freefall_sensor_motion_sensor_controller_proxy",
                                     "false");
  const auto full = Make(/*has_all=*/true);
  EXPECT_THAT(full->GetFreefallContext(), StatusIs(StatusCode::kUnimplemented));

  const LogCapture log;
  platform::RemoveService(std::string(ISensorManager::descriptor) + "/default");
  const auto gravity = *full->GetGravityContext();
  tasks_->RunAll();
  EXPECT_THAT(log.text(), testing::HasSubstr("gravity failed to acquire reader"));
  EXPECT_EQ(gravity->GetSamplePacket(0, 1), nullptr);
  // The gravity context still holds the set whose acquisition failed, so this is the same set and
  // no second attempt is made.
  EXPECT_EQ((*full->GetDeviceOrientationContext())->GetDeviceOrientations(1), nullptr);
}

TEST_F(MotionSensorControllerTest, OnlyTheFourOrientationsPass) {
  // The controller ends with this statement; the context alone keeps the set.
  const auto context = *Make(/*has_all=*/true)->GetDeviceOrientationContext();
  tasks_->RunAll();
  // Timestamps run from 1 to 6. 1.5 is not whole, 4 and -1 are out of range and NAN fails each
  // comparison, so 0 at time 1 and 3 at time 6 remain.
  for (int64_t time = 0; const float value : {0.f, 1.5f, 4.f, -1.f, NAN, 3.f}) Push(kOrientation, ++time, value);
  EXPECT_THAT(*context->GetDeviceOrientations(9), ElementsAre(FieldsAre(1, 0), FieldsAre(6, 3)));
}

TEST_F(MotionSensorControllerTest, EveryFallReachesEveryCallbackInOrder) {
  std::vector<int64_t> calls;
  const auto context = *Make(/*has_all=*/true)->GetFreefallContext();
  context->RegisterCallback([&](OneShotSensorEvent event) { calls.push_back(event.timestamp_ns); });
  context->RegisterCallback(nullptr);
  tasks_->RunAll();
  Push(kFreeFall, 1, 1);
  context->RegisterCallback([&](OneShotSensorEvent event) { calls.push_back(-event.timestamp_ns); });
  platform::GetSimulatedSensors()->Push({.timestamp = 2, .sensorHandle = kFreeFall});  // with a vector for a payload
  tasks_->RunAll();
  Push(kFreeFall, 3, 1);
  // The fall at 1 came before the second callback was registered; that at 3 reaches both in turn,
  // and the event at 2 gives no call.
  EXPECT_THAT(calls, ElementsAre(1, 3, -3));
}

}  // namespace
}  // namespace rezaz
