#include "rezaz/qmis/device/real_device.h"

#include <fcntl.h>

#include <atomic>
#include <latch>
#include <thread>

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/qmis/device/poll_interrupt.h"
#include "rezaz/qmis/test_support/simulated_machine.h"

namespace rezaz {
namespace {

using enum StatusCode;

struct CountingTelemetry : DeviceTelemetry {
  explicit CountingTelemetry(std::atomic<int>& commands) : commands(commands) {}
  void OnCommand(const qmis_cmd_header&) override { ++commands; }
  std::vector<CommandStat> GetCommandStats() const override { return {}; }
  std::vector<EventStat> GetEventStats() const override { return {}; }
  std::atomic<int>& commands;
};

struct CountingController : DeviceTelemetryController {
  Status AddDevice(Device*, std::string_view, const TelemetryDeviceId&) override {
    ++devices;
    return OkStatus();
  }
  Status RemoveDevice(Device*) override {
    --devices;
    return OkStatus();
  }
  std::unique_ptr<DeviceTelemetry> CreateDeviceTelemetry(const TelemetryDeviceId&) override {
    ++made;
    return std::make_unique<CountingTelemetry>(commands);
  }
  bool HasSession() const override { return session; }

  std::atomic<int> devices = 0;
  std::atomic<int> made = 0;
  std::atomic<int> commands = 0;
  bool session = false;
};

class RealDeviceTest : public testing::Test, public SimulatedMachine {
 protected:
  const std::shared_ptr<CountingController> controller_ = std::make_shared<CountingController>();
  const RealDeviceFactory factory_{controller_};
};

TEST_F(RealDeviceTest, AFailedOpenLeavesNothingBehind) {
  const int descriptors = CountOpenDescriptors();
  EXPECT_THAT(factory_.Open("/dev/qmis-top", 3).status(), StatusIs(kInvalidArgument));
  EXPECT_THAT(factory_.Open("/dev/qmis-none", O_RDWR).status(), StatusIs(kNotFound, "Failed to open /dev/qmis-none"));
  EXPECT_EQ(controller_->devices, 0);
  EXPECT_EQ(CountOpenDescriptors(), descriptors);
}

TEST_F(RealDeviceTest, AnAbortWinsOverAnEventOnce) {
  const auto device = OpenDevice("top");
  qmis_cmd_header inject{QMIS_CMD_ID_EVENT_INJECTION};
  EXPECT_THAT(device->Ioctl(1, &inject), StatusIs(kInvalidArgument, "IOCTL failed"));
  ASSERT_OK(device->Ioctl(QMIS_IOC_COMMAND, &inject));
  ASSERT_OK(device->Abort());
  EXPECT_THAT(device->Wait(Device::kReadable, kTestTimeout), StatusIs(kAborted));
  EXPECT_OK(device->Wait(Device::kReadable, kTestTimeout));
}

TEST_F(RealDeviceTest, FailuresOutsideASessionShareOneRecorder) {
  constexpr int kThreads = 4;
  ASSERT_OK_AND_ASSIGN(const auto device, factory_.Open("/dev/qmis-top", O_RDWR));
  device->RecordCommand({QMIS_CMD_ID_ECHO, 0});
  device->RecordCommand(
      qmis_cmd_event_dequeue{.header = {QMIS_CMD_ID_EVENT_DEQUEUE, -EAGAIN}, .payload_size = 32}.header);
  EXPECT_EQ(controller_->made, 0);
  {
    std::latch start(kThreads);
    std::vector<std::jthread> threads;
    for (int i = 0; i < kThreads; ++i) {
      threads.emplace_back([&] {
        start.arrive_and_wait();
        device->RecordCommand({QMIS_CMD_ID_ECHO, -EIO});
      });
    }
  }
  EXPECT_EQ(controller_->made, 1);
  controller_->session = true;
  device->RecordCommand({QMIS_CMD_ID_ECHO, 0});
  EXPECT_EQ(controller_->commands, kThreads + 1);

  EXPECT_NE(device->SwapTelemetry(nullptr), nullptr);
  device->RecordCommand({QMIS_CMD_ID_ECHO, -EIO});
  EXPECT_EQ(controller_->made, 1);
}

TEST(PollInterruptTest, IsReadableFromAnInterruptUntilItsReset) {
  ASSERT_OK_AND_ASSIGN(const auto interrupt, PollInterrupt::Create(MakeSyscallInterface()));
  pollfd entry{.fd = interrupt->GetFd(), .events = POLLIN};
  for (int round = 0; round < 2; ++round) {
    EXPECT_TRUE(interrupt->Reset());
    EXPECT_EQ(poll(&entry, 1, 0), 0);
    EXPECT_OK(interrupt->Interrupt());
    EXPECT_THAT(interrupt->Interrupt(), StatusIs(kFailedPrecondition));
    EXPECT_EQ(poll(&entry, 1, 0), 1);
  }
}

}  // namespace
}  // namespace rezaz
