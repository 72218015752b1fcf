// The tablet streams a preview whose requests all have other exposure times than their neighbours, while an interrupt
// gets lost, comes late or reports an error, or the other camera starts. That may cost a few pictures. Each of the
// others must be as bright as its own request asked for, and must not wait for later frames than before: what is out of
// step by a frame shows at once.

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <cmath>
#include <fstream>
#include <functional>
#include <limits>
#include <map>
#include <optional>
#include <string>
#include <thread>
#include <utility>
#include <variant>
#include <vector>

#include "host/image_file.h"
#include "host/test_support/child_process.h"
#include "host/test_support/loaded_device.h"
#include "host/test_support/measure.h"
#include "host/test_support/tablet_devices.h"
#include "platform/imaging_driver/event_table.h"
#include "platform/imaging_driver/machine.h"
#include "platform/imaging_driver/models/csi.h"

namespace host {
namespace {

using android::OK;
using imaging_driver::CsiModel;
using imaging_driver::Machine;

struct Fault {
  enum Kind { kLost, kLate, kError };  // the last is raised, since it does not come by itself

  std::string device;
  uint32_t code = 0;
  int kind = kLost;
  std::string second_device = {};  // loses an interrupt too
  uint32_t second_code = 0;

  std::string Describe() const {
    constexpr const char* kKinds[] = {"is lost", "comes late", "reports an error"};
    const std::string text = fmt::format("{}: interrupt 0x{:x} {}", device, code, kKinds[kind]);
    return second_device.empty() ? text : fmt::format("{}, as is {} 0x{:x}", text, second_device, second_code);
  }
  // An interrupt that is lost twice counts as two.
  void Hold() const {
    const bool is_same = device == second_device && code == second_code;
    if (kind != kError) Machine::Get().HoldEvent(device, code, is_same ? 2 : 1);
    if (!second_device.empty() && !is_same) Machine::Get().HoldEvent(second_device, second_code);
  }
  void Release() const {
    Machine::Get().node(device).faults().HoldEvent(code, 0);
    if (!second_device.empty()) Machine::Get().node(second_device).faults().HoldEvent(second_code, 0);
  }
};

class ExposedPreview {
 public:
  static constexpr std::array<int64_t, 5> kExposures = {1'000'000, 4'000'000, 16'000'000, 2'000'000, 8'000'000};

  // Of a good picture.
  struct Looks {
    std::array<double, kExposures.size()> lumas = {1, 1, 1, 1, 1};
    int longest_wait = std::numeric_limits<int>::max();
  };

  // Takes the first pictures to see how they look.
  explicit ExposedPreview(LoadedDevice& tablet, uint32_t camera = 0) : ExposedPreview(tablet, camera, Looks()) {
    Take(2 * kExposures.size());
    platform::MutexLock lock(mutex_);
    int longest_wait = 0;
    for (const auto& [number, picture] : pictures_) {
      looks_.lumas[number % kExposures.size()] = picture.luma;
      longest_wait = std::max(longest_wait, picture.wait);
    }
    looks_.longest_wait = longest_wait;
  }

  ExposedPreview(LoadedDevice& tablet, uint32_t camera, const Looks& looks)
      : streams_(tablet.MakeStreams(camera, {"yuv:640x480,preview"})),
        looks_(looks),
        session_(tablet.camera(camera), streams_,
                 {.on_request = SetExposure,
                  .on_result = [this](const auto& result, auto streams) { OnResult(result, streams); },
                  .on_message = [this](const auto& message) { OnMessage(message); }}) {}

  const Looks& looks() const { return looks_; }

  // One letter for each picture: "." for a good one, "x" for one that was lost, "!" for one that shows or reports
  // another exposure than its own, and "z" for one that has waited for later frames than the first ones did.
  std::string Take(int count, const std::function<void()>& meanwhile = nullptr) {
    {
      platform::MutexLock lock(mutex_);
      pictures_.clear();
    }
    for (int i = 0; i < count; ++i) {
      if (i == count / 3 && meanwhile) meanwhile();
      EXPECT_EQ(session_.Submit(), OK);
    }
    session_.WaitUntilAllEnded();
    platform::MutexLock lock(mutex_);
    std::string verdicts;
    for (const auto& [number, picture] : pictures_) verdicts += Judge(number % kExposures.size(), picture);
    return verdicts;
  }

  // Of these pictures each is good. All but the last wait for a later frame where they are out of step, and a few where
  // the computer is busy.
  void ExpectInStep(int count) {
    const std::string pictures = Take(count);
    EXPECT_EQ(pictures.find_first_of("x!"), pictures.npos) << pictures;
    EXPECT_LT(std::ranges::count(pictures, 'z'), count / 2) << pictures;
  }

  void Outlive(const Fault& fault) {
    // One that comes frames later counts for another frame, until the driver has noticed.
    const int most_wrong = fault.kind == Fault::kLate ? 3 : 0;
    SCOPED_TRACE(fault.Describe());
    fault.Hold();
    const std::string meanwhile = Take(24, [&] {
      if (fault.kind == Fault::kLost) return;
      const int ended = session_.counts().ended;
      for (int i = 0; i < 1000 && session_.counts().ended == ended; ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
      Machine::Get().node(fault.device).RaiseEvent(fault.code);
    });
    fault.Release();
    EXPECT_LE(std::ranges::count(meanwhile, 'x'), kMostLost) << meanwhile;
    EXPECT_LE(std::ranges::count(meanwhile, '!'), most_wrong) << meanwhile;
    ExpectInStep(8);
  }

  // `stop` meets `count` pictures or fewer, which the fault may have stopped already.
  void OutliveStop(const Fault& fault, int count, void (WatchedSession::*stop)()) {
    SCOPED_TRACE(fault.Describe());
    fault.Hold();
    for (int i = 0; i < count; ++i) EXPECT_EQ(session_.Submit(), OK);
    (session_.*stop)();
    const std::string next = Take(24);
    fault.Release();
    EXPECT_LE(std::ranges::count(next, 'x'), kMostLost) << next;
    EXPECT_EQ(std::ranges::count(next, '!'), 0) << next;
    ExpectInStep(8);
  }

  // With pictures under way that do not end by themselves so soon.
  void FlushWhileStuck() {
    for (int i = 0; i < 4; ++i) EXPECT_EQ(session_.Submit(), OK);
    EXPECT_FALSE(session_.AllEndWithin(std::chrono::seconds(1)));
    session_.Flush();
  }

  static constexpr int kMostLost = 12;  // to one fault

 private:
  struct Picture {
    int64_t exposure = 0;  // 0: without a result
    double luma = 0;       // 0: without an image
    int wait = 0;          // how many frames had begun after its own when it was complete
  };

  static void SetExposure(hal::CaptureRequest& request) {
    request.settings->Set<uint8_t>(ANDROID_CONTROL_AE_MODE, ANDROID_CONTROL_AE_MODE_OFF);
    request.settings->Set<int64_t>(ANDROID_SENSOR_EXPOSURE_TIME, kExposures[request.frame_number % kExposures.size()]);
    request.settings->Set<int64_t>(ANDROID_SENSOR_FRAME_DURATION, 33'333'333);
    request.settings->Set<int32_t>(ANDROID_SENSOR_SENSITIVITY, 200);
  }

  void OnResult(const hal::CaptureResult& result, std::span<const hal::HalStream> hal_streams) {
    platform::MutexLock lock(mutex_);
    Picture& picture = pictures_[result.frame_number];
    picture.wait = static_cast<int>(latest_frame_ - result.frame_number);
    if (result.result_metadata != nullptr) {
      const auto exposure = result.result_metadata->Get<int64_t>(ANDROID_SENSOR_EXPOSURE_TIME);
      if (!exposure.empty()) picture.exposure = exposure[0];
    }
    for (const hal::StreamBuffer& buffer : result.output_buffers) {
      if (buffer.status != hal::BufferStatus::kOk) continue;
      const std::string file = EncodeImageFile(streams_[0], hal_streams[0], buffer.buffer, /*white_level=*/255);
      picture.luma = MeasurePatch(DecodeImage(file), {0.4, 0.4, 0.2, 0.2}).luma;
    }
  }

  void OnMessage(const hal::NotifyMessage& message) {
    platform::MutexLock lock(mutex_);
    if (const auto* const shutter = std::get_if<hal::ShutterMessage>(&message)) latest_frame_ = shutter->frame_number;
  }

  char Judge(size_t index, const Picture& picture) const {
    if (picture.exposure == 0 || picture.luma == 0) return 'x';
    const bool reports_own = std::abs(picture.exposure / static_cast<double>(kExposures[index]) - 1) < 0.05;
    if (!reports_own || std::abs(picture.luma / looks_.lumas[index] - 1) >= 0.15) return '!';
    return picture.wait <= looks_.longest_wait ? '.' : 'z';
  }

  const std::vector<hal::Stream> streams_;
  Looks looks_;
  platform::Mutex mutex_;
  uint32_t latest_frame_ ABSL_GUARDED_BY(mutex_) = 0;
  std::map<uint32_t, Picture> pictures_ ABSL_GUARDED_BY(mutex_);
  WatchedSession session_;  // calls this object until it is gone
};

// Of every interrupt that comes while the preview runs; and of those that the drivers listen to besides.
std::vector<Fault> FindFaults() {
  constexpr uint32_t kCodes = 0x2000;
  const std::string path = testing::TempDir() + "interrupts";
  EXPECT_TRUE(RunInChild([&] {
    LoadedDevice tablet;
    tablet.warnings().Tolerate("");
    ExposedPreview preview(tablet);
    std::ofstream faults(path);
    imaging_driver::EventTable& events = Machine::Get().events();
    for (const char* const device : kStreamDevices) {
      const uint32_t id = Machine::Get().node(device).description().id;
      const bool is_receiver = device == std::string("csi");
      for (uint32_t code = 0; code < kCodes; ++code) {
        const uint64_t event = qmis_event_id(QMIS_EVENT_HW, id, code);
        if (events.Latest(event).count > 0) {
          for (const int kind : {Fault::kLost, Fault::kLate}) faults << device << " " << code << " " << kind << "\n";
        } else if (!is_receiver && events.IsQueuedBy(id, event)) {  // its errors end the process
          faults << device << " " << code << " " << Fault::kError << "\n";
        }
      }
    }
  }));
  std::vector<Fault> faults;
  std::ifstream file(path);
  for (Fault fault; file >> fault.device >> fault.code >> fault.kind;) faults.push_back(fault);
  EXPECT_FALSE(faults.empty());
  return faults;
}

// One after another in a running preview.
void CauseEach(const std::vector<Fault>& faults, const std::function<void(ExposedPreview&, const Fault&)>& cause) {
  std::vector<std::string> names;
  for (const Fault& fault : faults) names.push_back(fault.Describe());
  RunCases(names, [&](const NextCase& next) {
    LoadedDevice tablet(kTablet, {"vendor.camera.sim.scene=grey", "vendor.camera.sim.timeout_scale=20"});
    tablet.warnings().Tolerate("");
    ExposedPreview preview(tablet);
    while (const std::optional<size_t> index = next()) cause(preview, faults[*index]);
  });
}

TEST(InterruptsTest, OneThatIsLostLateOrAnErrorPutsNoPictureOutOfStep) {
  std::vector<Fault> faults = {{"csi", CsiModel::FrameStartCode(0)},
                               {"csi", CsiModel::FrameEndCode(0)},
                               {"csi", 0x408, Fault::kLate},
                               {"ipp", 0x01},
                               {"itp", 0x00},
                               {"ztnr-align", 0x02},
                               {"ztnr-merge", 0x00},
                               {"gdc0", 0x01},
                               {"scsc", 10, Fault::kError}};
  for (Fault& fault : TakeSample(FindFaults(), 4)) faults.push_back(std::move(fault));
  CauseEach(faults, [](ExposedPreview& preview, const Fault& fault) { preview.Outlive(fault); });
}

std::vector<Fault> FindPairs(size_t sample) {
  std::vector<Fault> lost = FindFaults();
  std::erase_if(lost, [](const Fault& fault) { return fault.kind != Fault::kLost; });
  std::vector<Fault> pairs;
  for (size_t i = 0; i < lost.size(); ++i) {
    for (size_t k = i; k < lost.size(); ++k) {
      pairs.push_back({lost[i].device, lost[i].code, Fault::kLost, lost[k].device, lost[k].code});
    }
  }
  return TakeSample(pairs, sample);
}

TEST(InterruptsTest, TwoThatAreLostAtOncePutNoPictureOutOfStep) {
  std::vector<Fault> faults = {
      {"csi", CsiModel::FrameStartCode(0), Fault::kLost, "csi", CsiModel::FrameEndCode(0)},
      {"ipp", 0x00, Fault::kLost, "ipp", 0x01},
  };
  for (Fault& fault : FindPairs(3)) faults.push_back(std::move(fault));
  CauseEach(faults, [](ExposedPreview& preview, const Fault& fault) { preview.Outlive(fault); });
}

TEST(InterruptsTest, ThoseThatAreLostWhileASessionStartsAreOutlived) {
  std::vector<Fault> faults = {{"itp", 0x05, Fault::kLost, "itp", 0x45},
                               {"csi", CsiModel::FrameStartCode(0)},
                               {"csi", CsiModel::FrameStartCode(0), Fault::kLost, "csi", CsiModel::FrameEndCode(0)},
                               {"ipp", 0x00, Fault::kLost, "ipp", 0x01}};
  for (Fault& fault : FindPairs(3)) faults.push_back(std::move(fault));
  std::vector<std::string> names;
  for (const Fault& fault : faults) names.push_back(fault.Describe());
  RunCases(names, [&](const NextCase& next) {
    LoadedDevice tablet(kTablet, {"vendor.camera.sim.scene=grey", "vendor.camera.sim.timeout_scale=20"});
    tablet.warnings().Tolerate("");
    const ExposedPreview::Looks looks = ExposedPreview(tablet).looks();
    while (const std::optional<size_t> index = next()) {
      SCOPED_TRACE(names[*index]);
      faults[*index].Hold();
      ExposedPreview preview(tablet, 0, looks);
      const std::string first = preview.Take(24);
      faults[*index].Release();
      EXPECT_LE(std::ranges::count(first, 'x'), ExposedPreview::kMostLost) << first;
      EXPECT_EQ(std::ranges::count(first, '!'), 0) << first;
      preview.ExpectInStep(8);
    }
  });
}

TEST(InterruptsTest, ThoseThatAreLostBeforeAFlushOrACloseAreOutlived) {
  const std::vector<Fault> faults = FindPairs(4);
  CauseEach(faults, [&](ExposedPreview& preview, const Fault& fault) {
    const int index = static_cast<int>(&fault - faults.data());
    preview.OutliveStop(fault, 1 + index * 5 % 12, index % 2 == 0 ? &WatchedSession::Flush : &WatchedSession::Reopen);
  });
}

// No later frame shows that it is missing.
TEST(InterruptsTest, OneThatIsLostWithTheLastPictureIsOutlived) {
  std::vector<Fault> faults = {{"csi", 0x408}, {"itp", 0xA1}, {"ztnr-merge", 0x01}, {"gdc0", 0x01}};
  for (Fault& fault : TakeSample(FindFaults(), 3)) {
    if (fault.kind == Fault::kLost) faults.push_back(std::move(fault));
  }
  CauseEach(faults, [](ExposedPreview& preview, const Fault& fault) {
    SCOPED_TRACE(fault.Describe());
    Machine::Get().HoldEvent(fault.device, fault.code);
    preview.Take(1);
    preview.Take(8);
    preview.ExpectInStep(4);
  });
}

// The driver gives its block the time that is left before it takes it for hung, which no flush may take for a hang.
TEST(InterruptsTest, AFlushWaitsForTheBlockThatHasLostOne) {
  EXPECT_TRUE(RunInChild([] {
    LoadedDevice tablet(kTablet, {"vendor.camera.sim.scene=grey", "vendor.camera.sim.timeout_scale=70"});
    tablet.warnings().Tolerate("");
    ExposedPreview preview(tablet);
    Machine::Get().HoldEvent("ztnr-align", 0x02);
    preview.FlushWhileStuck();
    preview.Take(8);
    preview.ExpectInStep(4);
  }));
}

// The front end's clock rises for the second sensor, and the first one is paused meanwhile.
TEST(InterruptsTest, ACameraThatStartsBesidePutsNoPictureOutOfStep) {
  constexpr const char* kLargerModes[] = {"yuv:1920x1080,preview", "yuv:1080x1080,preview"};  // of each camera's sensor
  const std::vector<std::string> names = {"front beside rear", "rear beside front"};
  RunCases(names, [&](const NextCase& next) {
    LoadedDevice tablet(kTablet, {"vendor.camera.sim.scene=grey"});
    tablet.warnings().Tolerate("");
    while (const std::optional<size_t> index = next()) {
      const uint32_t running = *index;
      const uint32_t starting = 1 - running;
      ExposedPreview preview(tablet, running);
      const std::vector<hal::Stream> small = tablet.MakeStreams(starting, {"yuv:640x480,preview"});
      const std::vector<hal::Stream> large = tablet.MakeStreams(starting, {kLargerModes[starting]});
      for (int i = 0; i < 3; ++i) {
        std::thread other;
        const std::string pictures = preview.Take(40, [&] {
          other = std::thread([&] {
            WatchedSession session(tablet.camera(starting), small);
            for (const auto& streams : {small, large}) {
              EXPECT_EQ(session.Configure(streams), OK);
              for (int picture = 0; picture < 3; ++picture) EXPECT_EQ(session.Submit(), OK);
              session.WaitUntilAllEnded();
            }
          });
        });
        other.join();
        EXPECT_EQ(pictures.find_first_of("x!"), pictures.npos) << pictures;
      }
    }
  });
}

}  // namespace
}  // namespace host
