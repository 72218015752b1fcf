#include "rezaz/drivers/flash/led_flash_driver.h"

#include <gtest/gtest.h>

#include <thread>

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/qmis/qmis_client.h"
#include "rezaz/qmis/qmis_fence.h"
#include "rezaz/qmis/test_support/simulated_machine.h"

namespace rezaz {
namespace {

constexpr char kDevice[] = "flash-bench-rear";
constexpr char kReceiver[] = "csi";
constexpr EventId kFrameStart = HwEvent(0);
constexpr EventId kFrameEnd = HwEvent(1);
constexpr FlashLed kLed = {.spec = {.max_torch_current = 200, .max_strobe_current = 1000},
                           .default_torch_current = 100,
                           .default_strobe_current = 500};

struct LedFlashDriverTest : testing::Test, SimulatedMachine {
  LedFlashDriverTest() : SimulatedMachine({.device = "bench"}) {
    UseRegisterFile(kReceiver);
    receiver = OpenEnabledClient(kReceiver);
    for (const EventId& event : {kFrameStart, kFrameEnd})
      EXPECT_OK(receiver->EventControlSet(receiver->GetDeviceId(), event, kEventIrqEnable));
  }

  SensorProperties::FrameEvent Nth(const EventId& event, int64_t frame) const {
    return {event.flags, event.code, receiver->GetDeviceId(), frame};
  }
  FlashSetting PulseAt(int64_t frame) const {
    return {.mode = FlashControlMode::kFlash, .fires_at = Nth(kFrameStart, frame)};
  }

  std::unique_ptr<QmisClient> receiver;
};

// The sensor may stop before the frame that a pulse waits for, which withdraws the pulse.
TEST_F(LedFlashDriverTest, APulseThatWaitsForItsFrameLeavesTheTorchOnUntilItFiresOrIsWithdrawn) {
  ASSERT_OK_AND_ASSIGN(const auto driver, MakeLedFlashDriver(OpenClient(kDevice), kLed));
  ASSERT_OK(driver->PowerUp());
  for (const bool is_withdrawn : {false, true}) {
    SCOPED_TRACE(is_withdrawn);
    ASSERT_OK(driver->Apply({.mode = FlashControlMode::kTorch}));
    ASSERT_OK(driver->Apply(PulseAt(is_withdrawn ? 2 : 1)));
    EXPECT_EQ(machine().flash_milliamps(), 100);
    EXPECT_THAT(driver->GetState(), IsOkAndHolds(ANDROID_FLASH_STATE_FIRED));
    if (is_withdrawn) {
      ASSERT_OK(receiver->EventControlSet(receiver->GetDeviceId(), kFrameStart, 0));
    } else {
      RaiseInterrupt(kReceiver, kFrameStart.code);
    }
    while (*driver->GetState() == ANDROID_FLASH_STATE_FIRED) std::this_thread::yield();  // a pulse ends by itself
    EXPECT_EQ(machine().flash_milliamps(), 0);
  }
}

// Without one that starts, as after a failure, it does not fire.
TEST_F(LedFlashDriverTest, APulseForTheFirstFrameWaitsForTheStream) {
  ASSERT_OK_AND_ASSIGN(const auto driver, MakeLedFlashDriver(OpenClient(kDevice), kLed));
  ASSERT_OK(driver->PowerUp());
  for (const bool starts : {false, true}) {
    const std::shared_ptr<QmisFence> stream_start = receiver->CreateFence();
    FlashSetting pulse = PulseAt(0);
    pulse.fires_after = stream_start;
    ASSERT_OK(driver->Apply(pulse));
    EXPECT_EQ(machine().flash_milliamps(), 0);
    EXPECT_THAT(driver->GetState(), IsOkAndHolds(ANDROID_FLASH_STATE_FIRED));
    stream_start->Signal(starts ? OkStatus() : AbortedError("no start"));
    while (machine().flash_milliamps() == 0 && *driver->GetState() == ANDROID_FLASH_STATE_FIRED)
      std::this_thread::yield();
    EXPECT_EQ(machine().flash_milliamps(), starts ? 500 : 0);
  }
}

// The lenses of a logical camera take turns, and decide out of step: what one wants for its frame may come before the
// pulse for another's, or while that waits.
TEST_F(LedFlashDriverTest, APulseThatWaitsFiresWhateverOtherLensesWant) {
  ASSERT_OK_AND_ASSIGN(const auto driver, MakeLedFlashDriver(OpenClient(kDevice), kLed));
  ASSERT_OK(driver->PowerUp());
  const std::shared_ptr<QmisFence> stream_start = receiver->CreateFence();
  FlashSetting pulse = PulseAt(1);
  pulse.ends_at = Nth(kFrameEnd, 1);
  ASSERT_OK(driver->Apply(pulse));
  ASSERT_OK(driver->Apply({}));
  ASSERT_OK(driver->Apply({.mode = FlashControlMode::kFlash, .currents = {700}, .fires_after = stream_start}));
  ASSERT_OK(driver->Apply({}));
  EXPECT_EQ(machine().flash_milliamps(), 0);
  RaiseInterrupt(kReceiver, kFrameStart.code);
  EXPECT_EQ(machine().flash_milliamps(), 500);
  RaiseInterrupt(kReceiver, kFrameEnd.code);
  EXPECT_EQ(machine().flash_milliamps(), 500) << "the other frame is still to come";
  stream_start->Signal(OkStatus());
  while (machine().flash_milliamps() != 700 && *driver->GetState() == ANDROID_FLASH_STATE_FIRED)
    std::this_thread::yield();
  EXPECT_EQ(machine().flash_milliamps(), 700);

  ASSERT_OK(driver->Apply(PulseAt(2)));
  ASSERT_OK(driver->PowerDown());
  ASSERT_OK(driver->PowerUp());
  RaiseInterrupt(kReceiver, kFrameStart.code);
  EXPECT_EQ(machine().flash_milliamps(), 0) << "whoever closes withdraws it";
}

TEST_F(LedFlashDriverTest, APulseEndsWithItsFrameUnlessTheNextFrameHasOneToo) {
  ASSERT_OK_AND_ASSIGN(const auto driver, MakeLedFlashDriver(OpenClient(kDevice), kLed));
  ASSERT_OK(driver->PowerUp());
  for (const int frame : {1, 2, 3}) {
    ASSERT_OK(driver->Apply({.mode = FlashControlMode::kFlash, .ends_at = Nth(kFrameEnd, frame)}));
    if (frame == 1) ASSERT_OK(driver->Apply({.mode = FlashControlMode::kFlash, .ends_at = Nth(kFrameEnd, 2)}));
    EXPECT_EQ(machine().flash_milliamps(), 500);
    RaiseInterrupt(kReceiver, kFrameEnd.code);
    EXPECT_EQ(machine().flash_milliamps(), frame == 1 ? 500 : 0);
  }
}

}  // namespace
}  // namespace rezaz
