#include "platform/imaging_driver/models/sensor.h"
#include "platform/thread/mutex.h"

#include <gtest/gtest.h>

#include <future>
#include <memory>
#include <numeric>
#include <set>
#include <thread>

#include "platform/android/properties.h"
#include "platform/imaging_driver/event_table.h"
#include "platform/imaging_driver/models/csi.h"
#include "platform/imaging_driver/node_client.h"
#include "platform/test_support/rounds.h"

namespace imaging_driver {
namespace {

using namespace std::chrono_literals;

class SimulatedSensor : public testing::Test {
 protected:
  SimulatedSensor() {
    machine_.node("csi").AddPowerUser();
    machine_.node("csi").bank(CsiModel::kSystemBlock).Set(CsiModel::kLinkEnable, 1 << 4 | 1 << 0);
    machine_.model<CsiModel>("csi").SetFrameSink(4, [this](RawFramePtr frame) {
      platform::MutexLock lock(mutex_);
      frames_.push_back(std::move(frame));
      ++frame_count_;
      arrived_.SignalAll();
    });
    PowerOn(node_);
  }

  static void PowerOn(DeviceNode& node) {
    node.AddPowerUser();
    // 282.624 MHz, lines of 3672 pixels, 400 lines a frame, 64 x 48 pixels from the whole array.
    WriteTo(node, {{0x0301, 10}, {0x0303, 1}, {0x0305, 2}, {0x0307, 115}});
    for (const auto& [address, value] : {std::pair{0x0342, 3672},
                                         {0x0340, 400},
                                         {0x0348, 3279},
                                         {0x034A, 2463},
                                         {0x034C, 64},
                                         {0x034E, 48},
                                         {0x0202, 300}}) {
      WriteTo(node, {{address, value >> 8}, {address + 1, value & 0xFF}});
    }
  }

  // Returns the frame count at the time of the writes.
  static uint32_t WriteTo(DeviceNode& node, std::initializer_list<std::pair<int, int>> writes) {
    const platform::MutexLock lock(node.model().mutex());
    for (const auto& [address, value] : writes) node.model().WriteRegister(0, address, value);
    return node.model().ReadRegister(0, 0x0005);
  }
  uint32_t Write(std::initializer_list<std::pair<int, int>> writes) { return WriteTo(node_, writes); }

  RawFramePtr Frame(uint32_t number) {
    platform::MutexLock lock(mutex_);
    while (frames_.size() < number) arrived_.Wait(mutex_);
    return frames_[number - 1];
  }

  static double Signal(const RawFramePtr& frame) {
    return std::accumulate(frame->pixels.begin(), frame->pixels.end(), 0.0) / frame->pixels.size() - kBlackLevel;
  }

  platform::Mutex mutex_;
  platform::CondVar arrived_;
  std::vector<RawFramePtr> frames_ ABSL_GUARDED_BY(mutex_);
  std::atomic<uint32_t> frame_count_ = 0;
  Machine machine_{{.scene = "grey", .lux = 4000}};
  DeviceNode& node_ = machine_.node("sensor-gorlan-front");
  SensorModel& sensor_ = machine_.model<SensorModel>("sensor-gorlan-front");
};

TEST_F(SimulatedSensor, HeldWritesShapeTheSecondFrameAfterTheirRelease) {
  Write({{0x0100, 1}, {0x0104, 1}, {0x0204, 2}, {0x020E, 1}, {0x020F, 128}});  // gains 2 and 1.5
  Frame(3);
  const uint32_t released_in = Write({{0x0104, 0}});

  EXPECT_NEAR(Signal(Frame(released_in + 1)) / Signal(Frame(1)), 1, 0.02);
  EXPECT_NEAR(Signal(Frame(released_in + 2)) / Signal(Frame(1)), 3, 0.06);
  EXPECT_EQ(Frame(2)->number, 2);
  EXPECT_GE(Frame(2)->start - Frame(1)->start, 5197us);
  EXPECT_EQ(std::chrono::floor<std::chrono::microseconds>(Frame(1)->end - Frame(1)->start), 623us);
}

TEST_F(SimulatedSensor, NoFrameStartsWhileTheProgramIsBusyWithTheLast) {
  sensor_.HoldFramesAfter(0);
  Write({{0x0100, 1}});
  ASSERT_TRUE(sensor_.StepTo(1));
  const Nanoseconds start = BootTime();
  sensor_.HoldFramesAfter(std::nullopt);
  while (BootTime() - start < 50ms) continue;  // ten frame times without a pause
  EXPECT_GE(Frame(2)->start - start, 50ms);
}

// As a lens does that is to take over while a busy computer is late with the other one's frame.
TEST_F(SimulatedSensor, StartsSoonAfterAnothersFrameHasKeptTheBlocksLong) {
  DeviceNode& rear = machine_.node("sensor-gorlan-rear");
  PowerOn(rear);
  const auto frames_before = std::make_shared<std::promise<uint32_t>>();
  auto& csi = machine_.model<CsiModel>("csi");
  csi.SetFrameSink(0, [this, frames_before](const RawFramePtr& frame) {
    if (frame->number == 1) frames_before->set_value(frame_count_);
  });
  csi.SetFrameSink(4, [this, &rear](const RawFramePtr&) {
    if (++frame_count_ != 1) return;
    std::this_thread::sleep_for(500ms);  // a hundred frame times
    WriteTo(rear, {{0x0100, 1}});
  });
  Write({{0x0100, 1}});
  EXPECT_LT(frames_before->get_future().get(), 10);
}

// Who steadies the picture goes by the time of that report.
TEST_F(SimulatedSensor, AFrameThatIsLateIsTakenWhenItsStartIsReported) {
  const platform::ScopedProperty pacing("vendor.camera.sim.pacing", "real");
  machine_.model<CsiModel>("csi").SetFrameSink(4, [this](RawFramePtr frame) {
    while (BootTime() - frame->start < 150ms) continue;
    const platform::MutexLock lock(mutex_);
    frames_.push_back(std::move(frame));
    arrived_.SignalAll();
  });
  Write({{0x0340, 8000 >> 8}, {0x0341, 8000 & 0xFF}, {0x0100, 1}});  // 104 ms a frame
  EXPECT_GE(Frame(2)->start - Frame(1)->start, 150ms);
}

// However long the computer was busy between the two.
TEST_F(SimulatedSensor, AFrameStartsWhenItsInterruptSays) {
  const std::unique_ptr<NodeClient> client = machine_.node("csi").Open();
  const uint64_t start = qmis_event_id(QMIS_EVENT_HW, CsiModel::kDeviceId, CsiModel::FrameStartCode(4));
  const qmis_event_control control{start, QMIS_EVENT_CONTROL_IRQ};
  machine_.events().SetControls(client->fd(), {&control, 1});
  sensor_.HoldFramesAfter(0);
  Write({{0x0100, 1}});
  for (const uint32_t number : {1, 2, 3}) {
    ASSERT_TRUE(sensor_.StepTo(number));
    EXPECT_EQ(machine_.events().Latest(start).time_ns, Frame(number)->start.count());
  }
}

TEST_F(SimulatedSensor, StepsShowWhatWasSetBetweenThem) {
  sensor_.HoldFramesAfter(0);
  Write({{0x0100, 1}});
  for (uint32_t number = 1; number <= platform::Rounds(100); ++number) {
    Write({{0x0202, 0}, {0x0203, number % 2 == 0 ? 100 : 200}});
    ASSERT_TRUE(sensor_.StepTo(number));
    ASSERT_EQ(frame_count_, number);
    if (number > 2) EXPECT_NEAR(Signal(Frame(number)) / Signal(Frame(2)), number % 2 == 0 ? 1 : 0.5, 0.03) << number;
  }
}

TEST_F(SimulatedSensor, TheLensAndTheSceneActOnTheNextFrame) {
  sensor_.HoldFramesAfter(0);
  Write({{0x0100, 1}});
  ASSERT_TRUE(sensor_.StepTo(1));
  machine_.module("sensor-gorlan-front").SetFNumber(3.4f);
  machine_.SetFlashMilliamps(1000);  // which faces the other way
  ASSERT_TRUE(sensor_.StepTo(2));
  EXPECT_NEAR(Signal(Frame(2)) / Signal(Frame(1)), 0.25, 0.01);
  const platform::ScopedProperty scene("vendor.camera.sim.scene", "chart");
  ASSERT_TRUE(sensor_.StepTo(3));
  EXPECT_GT(Signal(Frame(3)) / Signal(Frame(2)), 1.2);
}

TEST_F(SimulatedSensor, ShowsTheSolidColourInBggrOrder) {
  Write({{0x0601, 1}, {0x0603, 1}, {0x0605, 2}, {0x0607, 3}, {0x0609, 4}, {0x0100, 1}});
  const Pixels& pixels = Frame(1)->pixels;
  EXPECT_EQ(std::tuple(pixels[0], pixels[1], pixels[64], pixels[65]), std::tuple(3, 4, 2, 1));
}

TEST_F(SimulatedSensor, ShowsTheSameNoiseInEveryFrame) {
  Write({{0x0601, 4}, {0x0100, 1}});
  const Pixels& pixels = Frame(1)->pixels;
  EXPECT_EQ(std::set(pixels.begin(), pixels.end()).size(), 511);
  EXPECT_EQ(pixels, Frame(2)->pixels);
}

TEST_F(SimulatedSensor, LeavesOutAllButTheFirstFrameOfARequest) {
  sensor_.HoldFramesAfter(0);
  Write({{0x0340, 8000 >> 8}, {0x0341, 8000 & 0xFF}, {0x3201, 2}, {0x0100, 1}});  // every third, 104 ms each
  ASSERT_TRUE(sensor_.StepTo(1));
  Write({{0x0204, 2}});  // gain 2, in time for the last frame that is left out
  ASSERT_TRUE(sensor_.StepTo(2));
  EXPECT_GE(Frame(2)->start - Frame(1)->start, 300ms);
  EXPECT_EQ(Frame(2)->number, 2);
  EXPECT_NEAR(Signal(Frame(2)) / Signal(Frame(1)), 2, 0.04);
}

// Or the time stamps would run backwards.
TEST_F(SimulatedSensor, NoExposureBeginsBeforeTheFrameBeforeIsRead) {
  sensor_.HoldFramesAfter(1);
  Write({{0x0100, 1}});
  ASSERT_TRUE(sensor_.StepTo(1));
  Write({{0x0202, 8000 >> 8}, {0x0203, 8000 & 0xFF}, {0x0340, 8100 >> 8}, {0x0341, 8100 & 0xFF}});  // 104 ms
  const Nanoseconds second_is_due = BootTime();  // A busy computer may report it late, and yet the third in time.
  ASSERT_TRUE(sensor_.StepTo(3));
  EXPECT_GE(Frame(3)->start - second_is_due, 103ms);
}

TEST_F(SimulatedSensor, StaysIdleWhenSuspensionHasTakenItsSettings) {
  EXPECT_NE(Write({{0x0100, 1}}), 0xFF);
  node_.Suspend();
  node_.Resume();
  EXPECT_EQ(Write({{0x0100, 1}}), 0xFF);
}

}  // namespace
}  // namespace imaging_driver
