/*
 * Drives the torch against a fake flash and a fake range sensor, and checks both what it answers
 * and which calls reach the hardware. Flash turns the calls into one string, such as "up 500 off
 * down ", so a single comparison covers their order and their number. Tof counts its open steps
 * and reports a near target, which makes the keep-alive thread dim the light. The first test goes
 * through CameraDeviceManagerImpl, the next three use Torch directly, and the last two run the
 * functions behind the brightness decision over tables of cases.
 */
#include "rezaz/core/device_manager/torch.h"
#include "rezaz/api/thread/mutex.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/algorithms/z3a/algo_records.h"
#include "platform/android/properties.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/core/device_manager/camera_device_manager_impl.h"
#include "rezaz/core/test_support/test_device.h"

namespace rezaz {
namespace {

using enum LensCoveredState;
using rezaz_api::TorchMode;
using testing::HasSubstr;

// Level n is 100 n mA; a covered lens allows 200.
const rezaz_api::FlashDeviceSpec kSpec = {.min_torch_current = 100,
                                          .max_torch_current = 1000,
                                          .torch_current_limit = 1000,
                                          .covered_lens_torch_current_limit = 200,
                                          .max_flash_level = 10};

struct Flash : FlashController {
  std::string GetName() const override { return "Flash"; }
  Status PowerUp() override { return Note("up"); }
  Status PowerDown() override { return Note("down"); }
  Status Apply(const FlashSetting& setting) override {
    // Only the first current is noted, rounded to whole mA; a setting without currents is the one
    // that switches the light off.
    return Note(setting.currents.empty() ? "off" : StrCat(std::lround(setting.currents[0])));
  }
  StatusOr<uint32_t> GetState() override { return 0u; }
  const rezaz_api::FlashDeviceSpec& GetDeviceSpec() const override { return kSpec; }
  StatusOr<TorchAppliedResult> GetTorchAppliedResult(int64_t, int64_t) const override { return UnimplementedError(""); }

  // Notes the call before failing it, so a failed step is part of the expected string too. The
  // lock is needed because the keep-alive thread calls in while the test reads.
  Status Note(const std::string& call) {
    MutexLock lock(mutex);
    calls += call + " ";
    called.SignalAll();
    return call == failing ? InternalError("bus error") : OkStatus();
  }
  // Waits for the keep-alive thread when `until` has not been called yet.
  std::string TakeCalls(const std::string& until = "") {
    MutexLock lock(mutex);
    // After 20 seconds the wait gives up and the calls noted so far are returned, so a missing
    // call fails the comparison and does not hang the test.
    called.WaitFor(mutex, std::chrono::seconds(20), [&] {
      mutex.AssertHeld();
      return calls.find(until) != std::string::npos;
    });
    return std::exchange(calls, "");
  }

  std::string failing;
  Mutex mutex;
  CondVar called;
  std::string calls;
};

// The `true` marks the single-target part as filled in: with no zones it then means a clear lens,
// whereas a default RangingResults means that nothing is known.
RangingResults Ranging(std::vector<RangingResults::SingleTarget::Zone> zones) {
  return {.multi_target = {}, .single_target = {true, std::move(zones)}};
}

// Sees a finger on the lens.
struct Tof : TofController {
  struct Context : TofContext {
    Status SetTofConfig(const LdafParams&) override { return OkStatus(); }
    std::shared_ptr<RangingResults> GetRangingResults() override {
      return std::make_shared<RangingResults>(Ranging({{900, 100, 5}}));
    }
  };
  std::string GetName() const override { return "Tof"; }
  Status PowerUp() override { return Count(+1); }
  Status Initialize() override { return Count(+1); }
  StatusOr<std::shared_ptr<TofContext>> AcquireContext(TofContextOptions) override {
    // A refusal leaves `held` as it was, so the caller has to undo PowerUp and Initialize itself
    // to bring the count back to 0.
    if (refuses) return UnavailableError("no laser");
    return std::make_shared<Context>();
  }
  Status Uninitialize() override { return Count(-1); }
  Status PowerDown() override { return Count(-1); }
  TofSensorKind GetRangingCapability() const override { return {}; }
  bool IsPowerThrottleApplicable() const override { return false; }
  Status SetRangingMode(TofRangingMode) override { return OkStatus(); }
  Status SetRangingRateLimit(std::optional<int32_t>) override { return OkStatus(); }
  Status Count(int step) {
    held += step;
    return OkStatus();
  }
  bool refuses = false;
  int held = 0;
};

class TorchTest : public testing::Test {
 protected:
  const std::shared_ptr<Flash> flash_ = std::make_shared<Flash>();
  const std::shared_ptr<Tof> tof_ = std::make_shared<Tof>();
};

TEST_F(TorchTest, GoesByItsOwnStateWhenTheFrameworkRefusesTheReport) {
  struct DeafObserver : TorchStatusObserver {
    int32_t OnTorchStatusChanged(RezazTorchModeStatus) override { return -ENODEV; }
  } observer;
  const auto device = std::make_shared<TestDevice>();
  device->AddController<FlashController>(flash_);
  ASSERT_OK_AND_ASSIGN(auto rear, CameraDeviceManagerImpl::Create(0, device, nullptr));
  ASSERT_OK(rear->SetObserver(&observer));

  EXPECT_OK(rear->SetTorchMode(TorchMode::kOff));
  EXPECT_OK(rear->TurnOnTorchWithStrengthLevel(8));
  EXPECT_THAT(rear->NotifyTorchStatus(RezazTorchModeStatus::kAvailableOn), StatusIs(StatusCode::kInternal));
  // The observer answered -ENODEV, so the status stays at off while the light burns at 800 mA.
  EXPECT_EQ(rear->GetTorchStatus(), RezazTorchModeStatus::kAvailableOff);
  // The torch is already on, so 800 is applied again without a second "up". Level 8 is forgotten
  // once the light goes off, which is why the next switch-on gives 500; the last "off down" comes
  // from rear.reset().
  EXPECT_OK(rear->SetTorchMode(TorchMode::kOn));
  EXPECT_OK(rear->SetTorchMode(TorchMode::kOff));
  EXPECT_OK(rear->SetTorchMode(TorchMode::kOn));
  rear.reset();
  EXPECT_EQ(flash_->TakeCalls(), "up 800 800 off down up 500 off down ");

  ASSERT_OK_AND_ASSIGN(auto front, CameraDeviceManagerImpl::Create(1, device, nullptr));
  EXPECT_THAT(front->SetTorchMode(TorchMode::kOn), StatusIs(StatusCode::kFailedPrecondition));
  EXPECT_EQ(CaptureDump([&](int fd) { front->DumpTorchHistory(fd); }), "Torch history:\n  <empty>\n");
}

TEST_F(TorchTest, AFailedSwitchLeavesNothingPowered) {
  Torch torch(flash_, tof_, 5);
  flash_->failing = "500";
  // Without a level, the 5 given to the constructor counts, hence 500 mA. The failed call cleans
  // up after itself and leaves no entry in the history.
  EXPECT_THAT(torch.TurnOn(std::nullopt), StatusIs(StatusCode::kInternal));
  EXPECT_EQ(flash_->TakeCalls(), "up 500 off down ");
  std::ostringstream history;
  torch.DumpHistory(history);
  EXPECT_THAT(history.str(), HasSubstr("<empty>"));

  flash_->failing = "";
  // The flash is lit before the range sensor gives its context, so this refusal has to put out a
  // burning light as well.
  tof_->refuses = true;
  EXPECT_THAT(torch.TurnOn(std::nullopt), StatusIs(StatusCode::kUnavailable));
  EXPECT_EQ(flash_->TakeCalls(), "up 500 off down ");

  tof_->refuses = false;
  flash_->failing = "off";
  EXPECT_OK(torch.TurnOn(std::nullopt));
  // TurnOff reports the failed "off" but still goes on to "down".
  EXPECT_THAT(torch.TurnOff(), StatusIs(StatusCode::kInternal));
  EXPECT_EQ(flash_->TakeCalls(), "up 500 off down ");
  EXPECT_EQ(tof_->held, 0);
}

TEST_F(TorchTest, DimsByItselfUnderAFingerAndSwitchesOffAlthoughThatFailed) {
  Torch torch(flash_, tof_, 5);
  flash_->failing = "200";
  ASSERT_OK(torch.TurnOn(10));
  // Level 10 starts at 1000 mA, and the finger then brings it down to 200. That call fails, yet
  // TurnOff must still switch off and power down.
  EXPECT_EQ(flash_->TakeCalls("200"), "up 1000 200 ");
  EXPECT_OK(torch.TurnOff());
  EXPECT_EQ(flash_->TakeCalls(), "off down ");
}

TEST_F(TorchTest, RemembersTheLastHundredChanges) {
  Torch torch(flash_, nullptr, 5);
  ASSERT_OK(torch.TurnOn(9));
  // The levels run 1, 1, 2, 2 and so on; change 199 gives 1 + 99 % 2 = 2, hence the 200 mA at the
  // end. The 200 calls hold 100 changes of level, enough to push out the 900 even if repeats were
  // not recorded.
  for (int change = 0; change < 200; ++change) ASSERT_OK(torch.TurnOn(1 + change / 2 % 2));
  std::ostringstream out;
  torch.DumpHistory(out);
  // One heading line and 100 entries.
  EXPECT_EQ(std::ranges::count(out.view(), '\n'), 101);
  EXPECT_THAT(out.str(), testing::EndsWith(", Mode: On, Current(mA): 200, LensCoveredState: Unknown\n"));
  EXPECT_THAT(out.str(), testing::Not(HasSubstr("(mA): 900")));
}

TEST(FlashlightLevelTest, TheLowerOfPropertyAndCoverLimitHolds) {
  // The lowest of three values wins: the requested 8, the property divided by 100, and 2 for a
  // lens that is covered or unknown. So 400 gives 4, or 2 under a cover, and 100 gives 1 even
  // there. A missing state sets no cover limit, unlike kUnknown.
  const struct {
    const char* property;
    std::optional<LensCoveredState> state;
    uint32_t expected;
  } kCases[] = {{"", std::nullopt, 8},    {"", kLensNotCovered, 8},   {"", kLensCovered, 2},
                {"", kUnknown, 2},        {"400", std::nullopt, 4},   {"400", kLensCovered, 2},
                {"100", kLensCovered, 1}, {"900", kLensNotCovered, 8}};
  for (const auto& c : kCases) {
    const platform::ScopedProperty limit("vendor.camera.max_torch_current", c.property);
    EXPECT_THAT(CalculateFlashlightLevel(kSpec, 8, c.state), IsOkAndHolds(c.expected)) << "case " << &c - kCases;
  }
}

TEST(FlashlightLevelTest, TheLensIsCoveredByAConfidentNearTarget) {
  const auto multi = [](std::vector<RangingResults::MultiTarget::Target> targets, uint8_t claimed) {
    return RangingResults{.multi_target = {true, 2, {{100, claimed}}, std::move(targets)}, .single_target = {}};
  };
  // A target at 10 is near and one at 16 is not; 0.5 still counts as a target and 0.4 does not.
  // The target with the larger first number decides: 101 at distance 400 beats 100 at 10. A zone
  // may claim 200 targets while the list holds one, and the list is what counts.
  const std::pair<RangingResults, LensCoveredState> kCases[] = {
      {{}, kUnknown},
      {Ranging({}), kLensNotCovered},
      {Ranging({{900, 100, 10}, {0, 50, 400}}), kLensCovered},
      {Ranging({{900, 100, 16}}), kLensNotCovered},
      {Ranging({{0, 0, 5}}), kLensNotCovered},
      {multi({{100, 0.4}}, 1), kLensNotCovered},
      {multi({{100, 0.5}}, 200), kLensCovered},
      {multi({{100, 10}, {100, 400}}, 2), kLensCovered},
      {multi({{100, 10}, {101, 400}}, 2), kLensNotCovered},
  };
  for (const auto& c : kCases) EXPECT_EQ(ClassifyLensCoveredState(&c.first), c.second) << "case " << &c - kCases;
  EXPECT_EQ(ClassifyLensCoveredState(nullptr), kUnknown);
}

}  // namespace
}  // namespace rezaz
