// The tablet takes a preview and a JPEG while its kernel driver refuses a command, or an interrupt is lost. Then its
// requests end, and the next opening takes good pictures.

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <fstream>
#include <functional>
#include <list>
#include <memory>
#include <optional>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "host/device_root.h"
#include "host/test_support/child_process.h"
#include "host/test_support/loaded_device.h"
#include "host/test_support/tablet_devices.h"
#include "platform/imaging_driver/event_table.h"
#include "platform/imaging_driver/machine.h"

namespace host {
namespace {

using android::OK;
using imaging_driver::Machine;

// With everything that notices a hang and recovers from it.
constexpr const char* kWatches[] = {
    "enable_front_end_recovery",       "enable_hang_detection",           "isp_fe_event_watchdog",
    "qmis_event_watchdog_enable.Csi",  "qmis_event_watchdog_enable.Pdp",  "qmis_event_watchdog_enable.Ipp",
    "qmis_event_watchdog_enable.Z3aa", "qmis_event_watchdog_enable.Itp",  "qmis_event_watchdog_enable.ZtnrAlign",
    "qmis_event_watchdog_enable.Mcsc", "qmis_event_watchdog_enable.Scsc", "qmis_event_watchdog_enable.ZtnrMerge",
    "qmis_event_watchdog_enable.Gdc0", "qmis_event_watchdog_enable.Gdc1"};

// What the device does wrong, once.
struct Fault {
  std::string device;
  bool loses_interrupt = false;
  uint32_t code = 0;  // of the command or interrupt
  int spared = 0;     // commands before it, or pictures

  void Plan() const {
    imaging_driver::FaultPlan& plan = Machine::Get().node(device).faults();
    loses_interrupt ? plan.HoldEvent(code, 1) : plan.FailCommand(code, -EIO, 1, spared);
  }
  void Withdraw() const {
    imaging_driver::FaultPlan& plan = Machine::Get().node(device).faults();
    loses_interrupt ? plan.HoldEvent(code, 0) : plan.FailCommand(code, 0, 0);
  }
  std::string Describe() const {
    return loses_interrupt ? fmt::format("{}: interrupt 0x{:x} is lost after {} pictures", device, code, spared)
                           : fmt::format("{}: command 0x{:x} fails after {}", device, code, spared);
  }
};

// The library on a fresh machine. Unlike a LoadedDevice it may fail to start, and may log anything.
class FaultyTablet {
 public:
  explicit FaultyTablet(bool has_watches) {
    warnings_.Tolerate("");
    properties_.emplace_back("ro.hardware", std::string(kTablet->name));
    properties_.emplace_back("ro.vendor.camera.root", testing::TempDir() + "faults");
    // With less a busy computer looks like a hang; with more the align block's reset takes longer than the graph may.
    properties_.emplace_back("vendor.camera.sim.timeout_scale", has_watches ? "30" : "10");
    for (const char* const watch : kWatches) {
      if (has_watches) properties_.emplace_back(fmt::format("vendor.camera.debug.{}", watch), "true");
    }
    std::string error;
    CHECK(SetUpDeviceRoot("", &error)) << error;
    Machine::Replace(nullptr);
  }
  ~FaultyTablet() {
    camera_.reset();
    service_.reset();
    Machine::Replace(nullptr);
  }

  bool Start() {
    std::string error;
    if (service_ == nullptr) service_ = CameraService::Start(kTablet->Library(), &error);
    if (service_ != nullptr && camera_ == nullptr) camera_ = service_->GetCamera(0, &error);
    return camera_ != nullptr;
  }

  std::unique_ptr<WatchedSession> Open(bool may_be_refused) const {
    std::vector<hal::Stream> streams;
    for (const auto& [format, role] : {std::pair("yuv", StreamRole::kPreview), {"jpeg", StreamRole::kNone}}) {
      const StreamOption option{.format = FindStreamFormat(format), .size = Size{1920, 1080}, .role = role};
      std::string error;
      streams.push_back(camera_->MakeStream(static_cast<int32_t>(streams.size()), option, &error).value());
    }
    return std::make_unique<WatchedSession>(*camera_, streams, SessionOptions{.may_be_refused = may_be_refused});
  }

  // All good, in a session of their own.
  void TakePictures(int count, const std::function<void()>& before_close = nullptr) const {
    const auto session = Open(/*may_be_refused=*/false);
    for (int i = 0; i < count; ++i) EXPECT_EQ(session->Submit(), OK);
    session->WaitUntilAllEnded();
    EXPECT_EQ(session->counts().good, count);
    if (before_close) before_close();
  }

 private:
  WarningWatch warnings_;
  std::list<platform::ScopedProperty> properties_;
  std::unique_ptr<CameraService> service_;
  std::unique_ptr<Camera> camera_;
};

// Whatever the fault costs the first three requests, they end.
void Outlive(const Fault& fault) {
  FaultyTablet tablet(fault.loses_interrupt);
  if (!fault.loses_interrupt) fault.Plan();
  if (tablet.Start()) {
    const auto session = tablet.Open(/*may_be_refused=*/true);
    for (int i = 0; i < 3; ++i) {
      if (fault.loses_interrupt && i == fault.spared) {
        session->WaitUntilAllEnded();
        fault.Plan();
      }
      session->Submit();
    }
    if (!session->AllEndWithin(std::chrono::seconds(30))) session->Flush();
  }
  fault.Withdraw();
  ASSERT_TRUE(tablet.Start());
  tablet.TakePictures(2);
}

// What three pictures need, from the library's start to its end.
std::vector<Fault> FindCommands() {
  constexpr uint32_t kCommandsEnd = 0xA0000, kUnusedCommandBits = 0xF8F8;
  const std::string path = testing::TempDir() + "commands";
  EXPECT_TRUE(RunInChild([&] {
    FaultyTablet tablet(/*has_watches=*/false);
    ASSERT_TRUE(tablet.Start());
    tablet.TakePictures(3);
    std::ofstream counts(path);
    for (const char* const device : kTabletDevices) {
      for (uint32_t command = 0; command < kCommandsEnd; ++command) {
        if ((command & kUnusedCommandBits) != 0) continue;
        counts << device << " " << command << " " << Machine::Get().CommandCount(device, command) << "\n";
      }
    }
  }));
  std::vector<Fault> faults;
  std::ifstream counts(path);
  Fault fault;
  for (int count = 0; counts >> fault.device >> fault.code >> count;) {
    for (fault.spared = 0; fault.spared < count; ++fault.spared) faults.push_back(fault);
  }
  return faults;
}

// Each kind, in the first and in a later picture.
std::vector<Fault> FindInterrupts() {
  constexpr uint32_t kCodes = 0x2000;
  const std::string path = testing::TempDir() + "interrupts";
  EXPECT_TRUE(RunInChild([&] {
    FaultyTablet tablet(/*has_watches=*/false);
    ASSERT_TRUE(tablet.Start());
    std::ofstream codes(path);
    // Their counts go with the session.
    tablet.TakePictures(3, [&] {
      for (const char* const device : kTabletDevices) {
        const uint32_t id = Machine::Get().node(device).description().id;
        for (uint32_t code = 0; code < kCodes; ++code) {
          const uint64_t event = qmis_event_id(QMIS_EVENT_HW, id, code);
          if (Machine::Get().events().Latest(event).count > 0) codes << device << " " << code << "\n";
        }
      }
    });
  }));
  std::vector<Fault> faults;
  std::ifstream codes(path);
  for (Fault fault{.loses_interrupt = true}; codes >> fault.device >> fault.code;) {
    for (fault.spared = 0; fault.spared < 2; ++fault.spared) faults.push_back(fault);
  }
  return faults;
}

void OutliveEach(const std::vector<Fault>& faults) {
  EXPECT_FALSE(faults.empty());
  std::vector<std::string> names;
  for (const Fault& fault : faults) names.push_back(fault.Describe());
  RunCases(names, [&](const NextCase& next) {
    while (const std::optional<size_t> index = next()) Outlive(faults[*index]);
  });
}

TEST(DeviceFaultsTest, ARefusedCommandIsOutlived) {
  std::vector<Fault> faults = TakeSample(FindCommands(), 6);
  // A module without calibration takes no pictures until the library starts again.
  faults.push_back({.device = "eeprom-fyrax-rear", .code = QMIS_CMD_ID_REGISTER_IO, .spared = 3});
  OutliveEach(faults);
}

TEST(DeviceFaultsTest, ALostInterruptIsOutlived) { OutliveEach(TakeSample(FindInterrupts(), 3)); }

// What a close cannot undo must not disturb the next session: interrupts that stay on would be counted on, while that
// session numbers its frames anew.
TEST(DeviceFaultsTest, ACloseThatTheDriverRefusesIsOutlived) {
  EXPECT_TRUE(RunInChild([] {
    FaultyTablet tablet(/*has_watches=*/false);
    ASSERT_TRUE(tablet.Start());
    for (const uint32_t command :
         {QMIS_CMD_ID_EVENT_CONTROL_SET, QMIS_CMD_ID_REGISTER_IO, QMIS_CMD_ID_TRANSACTION_SUBMIT,
          QMIS_CMD_ID_TRANSACTION_CANCEL, QMIS_CMD_ID_DEVICE_DISABLE, QMIS_CMD_ID_BUFFER_DISENROLL}) {
      const auto refuse = [&](int times) {
        for (const char* const device : kTabletDevices) Machine::Get().FailCommand(device, command, -EIO, times);
      };
      tablet.TakePictures(2, [&] { refuse(1000); });
      refuse(0);
      SCOPED_TRACE(testing::Message() << "after a close without command " << command);
      tablet.TakePictures(2);
    }
  }));
}

// The merge block reads each picture while the image pipe makes it, so each of the two waits for the other.
TEST(DeviceFaultsTest, AnInterruptOfTheBackEndThatIsLostOrLateCostsFewPictures) {
  static constexpr struct {
    const char* device;
    uint32_t code;
    int most_lost;
  } kInterrupts[] = {{"ztnr-merge", 0, 1}, {"ztnr-merge", 1, 4}, {"itp", 0xA1, 0}};
  EXPECT_TRUE(RunInChild([] {
    FaultyTablet tablet(/*has_watches=*/false);
    ASSERT_TRUE(tablet.Start());
    const auto session = tablet.Open(/*may_be_refused=*/false);
    const auto take = [&](int count, const std::function<void()>& meanwhile = nullptr) {
      const int good_before = session->counts().good;
      for (int i = 0; i < count; ++i) EXPECT_EQ(session->Submit(), OK);
      if (meanwhile) meanwhile();
      session->WaitUntilAllEnded();
      return session->counts().good - good_before;
    };
    take(5);
    for (const auto& [device, code, most_lost] : kInterrupts) {
      SCOPED_TRACE(testing::Message() << device << " " << code);
      Machine::Get().HoldEvent(device, code);
      EXPECT_GE(take(16), 16 - most_lost);

      Machine::Get().HoldEvent(device, code);
      const int ended = session->counts().ended;
      take(12, [&] {
        while (session->counts().ended == ended) std::this_thread::yield();
        Machine::Get().node(device).RaiseEvent(code);
      });
      take(2);
      EXPECT_EQ(take(3), 3);
    }
  }));
}

}  // namespace
}  // namespace host
