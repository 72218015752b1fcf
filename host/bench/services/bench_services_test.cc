// The services that the bench's camera offers or uses, and what it asks of the power service when much changes.

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>
#include <map>
#include <random>

#include "host/phone_services.h"
#include "host/test_support/loaded_device.h"
#include "host/test_support/power_log.h"
#include "platform/android/graphics.h"
#include "platform/android/properties.h"
#include "platform/android/services/intelligent_camera.h"
#include "platform/android/services/interference_avoidance.h"
#include "platform/android/services/power.h"
#include "platform/android/sysfs.h"
#include "platform/android/trusty.h"
#include "platform/imaging_driver/machine.h"
#include "platform/test_support/rounds.h"
#include "platform/thread/mutex.h"

namespace host {
namespace {

namespace intelligent = aidl::com::vorivu::android::rezaz::intelligentcamerahal;
using aidl::vendor::vorivu::camera_ext::ICameraInterferenceAvoidance;
using intelligent::ErrorCode;

template <typename Service>
std::shared_ptr<Service> Find() {
  const std::string instance = std::string(Service::descriptor) + "/default";
  return Service::fromBinder(ndk::SpAIBinder(AServiceManager_checkService(instance.c_str())));
}

class Subscriber : public intelligent::BnIntelligentCameraCallback {
 public:
  ndk::ScopedAStatus onCameraData(const std::vector<intelligent::CameraData>& data) override {
    const platform::MutexLock lock(mutex_);
    for (const auto& record : data) sequence_.push_back(record.sequence);
    changed_.SignalAll();
    return ndk::ScopedAStatus::ok();
  }
  ndk::ScopedAStatus onError(ErrorCode code, const std::string&) override {
    const platform::MutexLock lock(mutex_);
    error_ = code;
    changed_.SignalAll();
    return ndk::ScopedAStatus::ok();
  }

  std::vector<int64_t> AwaitRecords(size_t count) {
    platform::MutexLock lock(mutex_);
    while (sequence_.size() < count) changed_.Wait(mutex_);
    return sequence_;
  }
  ErrorCode AwaitError() {
    platform::MutexLock lock(mutex_);
    while (!error_) changed_.Wait(mutex_);
    return *error_;
  }

 private:
  platform::Mutex mutex_;
  platform::CondVar changed_;
  std::vector<int64_t> sequence_ ABSL_GUARDED_BY(mutex_);
  std::optional<ErrorCode> error_ ABSL_GUARDED_BY(mutex_);
};

TEST(BenchServices, ClientsSeeWhatTheOneOpenCameraSees) {
  LoadedDevice bench(kBench, {"vendor.camera.debug.enable_intelligent_camera_hal=true"},
                     [] { DeclareCameraService(ServiceOption::kIntelligent); });
  auto service = Find<intelligent::IIntelligentCameraHal>();
  ASSERT_NE(service, nullptr);
  const auto subscribe = [&] {
    auto subscriber = ndk::SharedRefBase::make<Subscriber>();
    const auto status =
        service->createSession({.deliveryStrategy = intelligent::DeliveryStrategy::kOnEvent}, subscriber);
    return std::pair(static_cast<ErrorCode>(status.getServiceSpecificError()), subscriber);
  };
  EXPECT_EQ(subscribe().first, ErrorCode::NO_ACTIVE_CAMERA);
  auto wide = bench.Open(2, {"yuv:640x480"});
  const auto [refused, first] = subscribe();
  EXPECT_EQ(refused, ErrorCode{});
  const std::vector<int64_t> sequence = first->AwaitRecords(3);
  for (size_t i = 1; i < sequence.size(); ++i) EXPECT_EQ(sequence[i], sequence[0] + static_cast<int64_t>(i));

  auto front = bench.Open(1, {"yuv:640x480"});
  EXPECT_EQ(first->AwaitError(), ErrorCode::MULTIPLE_ACTIVE_SESSIONS);
  EXPECT_EQ(subscribe().first, ErrorCode::MULTIPLE_ACTIVE_SESSIONS);
  front.reset();
  const auto second = subscribe().second;
  wide.reset();
  EXPECT_EQ(second->AwaitError(), ErrorCode::NO_ACTIVE_CAMERA);
  service.reset();
  RemoveCameraService(ServiceOption::kIntelligent);
}

TEST(BenchServices, AClientThatHangsCostsNeitherTheCameraNorTheOthersAnything) {
  LoadedDevice bench(kBench, {"vendor.camera.debug.enable_intelligent_camera_hal=true"},
                     [] { DeclareCameraService(ServiceOption::kIntelligent); });
  struct HangingSubscriber : Subscriber {
    ndk::ScopedAStatus onCameraData(const std::vector<intelligent::CameraData>&) override {
      answer.get_future().wait();
      return ndk::ScopedAStatus::ok();
    }
    std::promise<void> answer;
  };
  bench.warnings().Tolerate("The subscriber has not answered");
  const auto hanging = ndk::SharedRefBase::make<HangingSubscriber>();
  const auto other = ndk::SharedRefBase::make<Subscriber>();
  const auto session = bench.Open(2, {"yuv:640x480"});
  for (const std::shared_ptr<Subscriber>& subscriber : {std::shared_ptr<Subscriber>(hanging), other}) {
    EXPECT_TRUE(Find<intelligent::IIntelligentCameraHal>()
                    ->createSession({.deliveryStrategy = intelligent::DeliveryStrategy::kOnEvent}, subscriber)
                    .isOk());
  }
  session->TakeSeries(30);
  other->AwaitRecords(30);
  hanging->answer.set_value();
  RemoveCameraService(ServiceOption::kIntelligent);
}

TEST(BenchServices, TheSensorTakesTheLinkRateThatSparesTheRadio) {
  const std::string instance = std::string(ICameraInterferenceAvoidance::descriptor) + "/default";
  LoadedDevice bench(kBench, {}, [&] { platform::DeclareService(instance); });
  // The multiplier of the sensor's clock, from which the rate follows.
  const auto take_picture = [&] {
    constexpr uint32_t kMultiplier = 0x0307;
    const auto session = bench.Open(2, {"yuv:640x480"});
    session->Take();
    return imaging_driver::Machine::Get().node("sensor-bench-wide").bank(0).Get(kMultiplier);
  };
  EXPECT_EQ(take_picture(), 75);
  using aidl::vendor::vorivu::camera_ext::CameraSelector;
  using aidl::vendor::vorivu::camera_ext::ClockType;
  Find<ICameraInterferenceAvoidance>()->setPreferredFrequencies(CameraSelector::REAR, ClockType::MIPI, {479'232});
  EXPECT_EQ(take_picture(), 78);
  Find<ICameraInterferenceAvoidance>()->setPreferredFrequencies(CameraSelector::REAR, ClockType::MIPI, {});
  EXPECT_EQ(take_picture(), 75);
  bench.SetProperty("vendor.camera.debug.force_preferred_mipi_frequency", "1");
  EXPECT_EQ(take_picture(), 78);
  platform::RemoveService(instance);
}

TEST(BenchServices, ProtectedSessionsSecureTheirBlocksAndFindBuffersReadyAfterTheDisplayWasOff) {
  LoadedDevice bench(kBench);
  std::vector<hal::Stream> streams = bench.MakeStreams(1, {"yuv:640x480,preview"});
  streams[0].usage |= static_cast<uint64_t>(aidl::android::hardware::graphics::common::BufferUsage::PROTECTED);
  const std::string root = android::base::GetProperty("ro.vendor.camera.root", "");
  for (const char* const compression : {"", "", "0"}) {  // of the link to the image pipe; the chip's, and none
    bench.SetProperty("vendor.camera.debug.force_compression_on_csi_to_itp", compression);
    WatchedSession session(bench.camera(1), streams);
    for (int frame = 0; frame < 5; ++frame) EXPECT_EQ(session.Submit(), android::OK);
    session.WaitUntilAllEnded();
    EXPECT_EQ(session.counts().good, 5);
    session.Close();
    std::map<std::pair<uint32_t, uint32_t>, std::vector<uint32_t>> switches;  // of each block
    for (const auto& request : platform::TakeSecureCameraRequests())
      switches[{request.ip_code, request.instance}].push_back(request.state);
    EXPECT_THAT(switches, testing::SizeIs(3)) << "receiver, image pipe and its scaler";
    EXPECT_THAT(switches, testing::Each(testing::Pair(testing::_, testing::ElementsAre(1, 2))));
    for (const char* state : {"Off", "On"}) EXPECT_TRUE(platform::SetDisplayState(root, state));
  }
}

TEST(BenchServices, NoMixOfSessionsLeavesAPowerHintOn) {
  LoadedDevice bench(kBench);
  PowerLog power;
  std::mt19937 random(1);
  std::set<std::string> seen;
  for (int round = 0; round < platform::Rounds(10); ++round) {
    const uint32_t camera = random() % 2 == 0 ? 0 : 2;
    std::vector<std::string> streams = {"yuv:640x480,preview"};
    if (random() % 2 == 0) streams.push_back("yuv:1280x720,video");
    const auto session = bench.Open(camera, streams);
    for (int step = 0; step < 3; ++step) {
      SetThermalLevel(random() % 7);
      const float zoom = camera == 0 ? 0.5f + random() % 10 : 1 + random() % 10;
      session->Set({fmt::format("android.control.zoomRatio={}", zoom)});
      session->Skip(4);
    }
    session->watched().Close();
    for (const std::string& hint : power.TakeHints()) seen.insert(hint.substr(0, hint.find(' ')));
    EXPECT_THAT(power.StillOn(), testing::IsEmpty()) << "round " << round;
  }
  EXPECT_THAT(seen, testing::IsSupersetOf({"CAMERA_MULTICAM_BOOST", "CAMERA_VIDEO_RECORDING"}));
  SetThermalLevel(0);
}

// The power service after its restart.
struct RestartedPower : aidl::vorivu::hardware::power::extension::orlex::BnPowerExt {
  ndk::ScopedAStatus setMode(const std::string&, bool) override { return ndk::ScopedAStatus::ok(); }
  ndk::ScopedAStatus isModeSupported(const std::string&, bool* supported) override {
    *supported = true;
    return ndk::ScopedAStatus::ok();
  }
  ndk::ScopedAStatus setBoost(const std::string& boost, int32_t duration_ms) override {
    const platform::MutexLock lock(mutex);
    boosts[boost] = duration_ms;
    return ndk::ScopedAStatus::ok();
  }
  ndk::ScopedAStatus isBoostSupported(const std::string& boost, bool* supported) override {
    return isModeSupported(boost, supported);
  }
  bool HasOn(const std::string& boost) {
    const platform::MutexLock lock(mutex);
    const auto found = boosts.find(boost);
    return found != boosts.end() && found->second > 0;
  }

  platform::Mutex mutex;
  std::map<std::string, int32_t> boosts ABSL_GUARDED_BY(mutex);  // the latest call of each
};

// The last test, since the service stays replaced.
TEST(BenchServices, ARestartOfThePowerServiceCostsNoFrame) {
  using aidl::android::hardware::power::IPower;
  const std::string instance = std::string(IPower::descriptor) + "/default";
  LoadedDevice bench(kBench);
  const auto session = bench.Open(0, {"yuv:640x480,preview"});
  session->Skip(2);
  platform::KillBinder(Find<IPower>()->asBinder().get());
  const auto restarted = ndk::SharedRefBase::make<IPower>();
  const auto extension = ndk::SharedRefBase::make<RestartedPower>();
  AIBinder_setExtension(restarted->asBinder().get(), extension->asBinder().get());
  AServiceManager_addService(restarted->asBinder().get(), instance.c_str());
  SetThermalLevel(2);
  platform::DrainBinderThread();
  session->Skip(4);
  SetThermalLevel(0);
  // Nobody waits for a hint.
  while (!extension->HasOn("CAMERA_THERMAL_MODERATE_BOOST")) std::this_thread::yield();
  const platform::MutexLock lock(extension->mutex);
  EXPECT_EQ(extension->boosts["CAMERA_SHOT"], -1);  // of the clean-up
  EXPECT_EQ(extension->boosts["CAMERA_THERMAL_MODERATE_BOOST"], INT32_MAX);
}

}  // namespace
}  // namespace host
