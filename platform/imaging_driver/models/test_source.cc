#include "platform/imaging_driver/models/test_source.h"

namespace imaging_driver {
namespace {

constexpr int kWidth = 4080;
constexpr int kHeight = 3064;
constexpr SensorWindow kWindow = {0, 0, kWidth, kHeight, kWidth, kHeight, kWidth, kHeight};
constexpr Exposure kExposure = {.seconds = 1.f / 60, .analog_gain = 4};
constexpr double kFramesPerSecond = 30;

}  // namespace

void TestSourceModel::PowerOn() {
  const Nanoseconds now = host().machine().pacer().BeginStream();
  host().machine().pacer().RunAt(now, [this, power_cycle = power_cycle_, now] {
    frame_counts_ = {};
    StartFrames(power_cycle, now);
  });
}

void TestSourceModel::StartFrames(uint64_t power_cycle, Nanoseconds due) {
  if (const platform::MutexLock lock(mutex_); power_cycle != power_cycle_) return;

  Machine& machine = host().machine();
  const Nanoseconds frame_time(std::llround(1e9 / kFramesPerSecond / machine.options().speed));
  Pacer& pacer = machine.pacer();
  const Nanoseconds paced_start = pacer.HoldFrameStart(this, due, frame_time);
  const Nanoseconds start = pacer.ToBootTime(paced_start);
  const Nanoseconds end = start + frame_time / 2;
  auto& csi = machine.model<CsiModel>("csi");
  for (int link = 0; link < CsiModel::kNumLinks; ++link) {
    const bool wanted = host().QueuesEvent(CsiModel::kDeviceId, CsiModel::FrameStartCode(link));
    if (!wanted) {
      frame_counts_[link] = 0;
      continue;
    }
    const uint32_t number = frame_counts_[link] + 1;
    const auto passage = csi.StartFrame(link, BootTime(), [=, this] {
      const MachineOptions& options = host().machine().options();
      const platform::MutexLock lock(scene_mutex_);
      if (!scene_ || (number == 1 && scene_->options() != SceneOptions::FromProperties(options)))
        scene_.emplace(options);
      return scene_->Capture(kWindow, kExposure, number, start, end);
    });
    if (passage == nullptr) continue;
    frame_counts_[link] = number;
    pacer.RunAt(paced_start + frame_time / 2, [=, &pacer] {
      pacer.Hold();
      passage->EndReadout();
    });
  }
  pacer.RunAt(paced_start + frame_time, [=, this] { StartFrames(power_cycle, paced_start + frame_time); });
}

}  // namespace imaging_driver
