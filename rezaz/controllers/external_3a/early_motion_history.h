#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <vector>

#include "platform/algorithms/z3a/algo_records.h"
#include "rezaz/api/motion/motion_sensor_context.h"

namespace rezaz {

// For so many frames of a camera the motion samples are kept.
inline constexpr int32_t kEarlyMotionFrames = 20;

// The samples that one motion sensor had delivered for each recent frame when focus first ran on it, so that a frame is
// queried once however many windows it lies in. Not thread-safe.
template <typename Packet>
class EarlyMotionHistory {
 public:
  // When nothing of the interval has arrived yet, the newest sample stands for it. A frame that is known already, or
  // too old to be kept, changes nothing.
  void Update(MotionSensorContext<Packet>& sensor, int64_t frame_number, int64_t start_ns, int64_t end_ns) {
    if (packets_.contains(frame_number)) return;
    if (!packets_.empty() && frame_number < packets_.rbegin()->first - kEarlyMotionFrames) return;

    std::shared_ptr<Packet> packet = sensor.GetSamplePacket(start_ns, end_ns);
    if (packet == nullptr || packet->empty()) packet = sensor.GetLastSamplePacket(1);
    if (packet == nullptr || packet->empty()) return;
    packets_[frame_number] = std::move(packet);
    if (std::ssize(packets_) > kEarlyMotionFrames) packets_.erase(packets_.begin());
  }

  // One for the first frame of each batch, good until the next update.
  std::vector<EarlyMotionRef> GetReferences(std::span<const AfSynchronizedFrame> frames, size_t batch_size) const {
    std::vector<EarlyMotionRef> references;
    for (size_t i = 0; i < frames.size(); i += batch_size) {
      const auto found = packets_.find(frames[i].frame_number);
      references.push_back({found != packets_.end() ? &found->second->samples() : nullptr, frames[i].frame_number,
                            frames[i].relative_frame_number});
    }
    return references;
  }

 private:
  std::map<int64_t, std::shared_ptr<const Packet>> packets_;  // by frame number
};

}  // namespace rezaz
