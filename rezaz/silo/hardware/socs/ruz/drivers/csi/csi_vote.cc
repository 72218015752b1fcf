#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_vote.h"

#include <algorithm>

#include "rezaz/api/properties/property.h"

namespace rezaz {
namespace {

constexpr Property<int64_t> kClockHeadroom{"vendor.camera.debug.dpm_clock_headroom", 0,
                                           "pixels per second that each link votes for beyond its need"};

constexpr int64_t kPixelsPerClock = 4;
constexpr int kBusOfWdma[static_cast<size_t>(CsisWdmaId::kCount)] = {0, 0, 0, 1, 1, 1, 1, 1, 0, 0};

int64_t GetRequiredClock(const CsiRouting& routing) {
  if (!routing.HasLink()) return 0;
  const Size size = routing.sensor_output.image.size;
  const int64_t headroom = kClockHeadroom.Get();
  LOG(VERBOSE) << "dpm: sensor width " << size.width << " h: " << size.height << " fps: " << routing.max_fps
               << " pixel rate " << routing.pixel_rate << " headroom: " << headroom;
  return std::max(int64_t{size.width} * size.height * routing.max_fps, routing.pixel_rate) + headroom;
}

}  // namespace

void CsiVote::Add(const CsiRouting& routing, PowerMode mode) {
  clock_ += GetRequiredClock(routing) / kPixelsPerClock;
  if (mode == PowerMode::kStandby) return;
  bandwidth_ += routing.required_bytes * routing.max_fps;
  if (routing.zsl_wdma) AddPeak(routing, *routing.zsl_wdma);
  if (routing.csis_wdma) AddPeak(routing, *routing.csis_wdma);
}

// A line is written while it is read out, and nothing in between.
void CsiVote::AddPeak(const CsiRouting& routing, const CsiWdmaRoute& wdma) {
  const int64_t line_bytes = wdma.GetWdmaPixelBytes();
  const int64_t peak =
      routing.active_line_time > 0 ? static_cast<int64_t>(line_bytes / routing.active_line_time) : wdma.bandwidth;
  const auto id = static_cast<size_t>(wdma.id);
  Bus& bus = buses_[kBusOfWdma[id]];
  bus.peak += peak;
  bus.wdmas += std::to_string(id) + ", ";
  LOG(VERBOSE) << "[CSI BW] Camera ID(" << routing.GetCameraText() << ") wdma: " << id << ", wdma_data_per_line "
               << line_bytes << " bandwidth_peak " << peak << " active line time " << routing.active_line_time;
}

BlockVote CsiVote::Get() const {
  return {.clock = clock_,
          .write = bandwidth_,
          .peak = std::max(buses_[0].peak, buses_[1].peak),
          .real_time = buses_[0].peak + buses_[1].peak};
}

void CsiVote::Log() const {
  LOG(INFO) << "[CSI BW] CSIS_D0 BW: " << buses_[0].peak << " wdmas: " << buses_[0].wdmas;
  LOG(INFO) << "[CSI BW] CSIS_D1 BW: " << buses_[1].peak << " wdmas: " << buses_[1].wdmas;
  LOG(INFO) << "[CSI BW] Update Required BW: " << bandwidth_ << ", Required Clock: " << clock_
            << ", Required peak BW: " << *Get().peak;
}

}  // namespace rezaz
