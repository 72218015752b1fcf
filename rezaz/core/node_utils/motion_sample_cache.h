// The samples of one motion sensor during the exposure of each frame of a window. A frame that several windows hold is
// asked for once, also when that failed.
#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "platform/algorithms/z3a/algo_records.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/motion/motion_sensor_context.h"
#include "rezaz/core/node_utils/gather_window.h"

namespace rezaz {

// From the first row's start of exposure to the last row's end, in ns of the boot clock. For a frame before the first,
// the last two seconds. Internal without a start or without `properties`.
StatusOr<std::pair<int64_t, int64_t>> GetExposureInterval(int64_t frame_number,
                                                          std::optional<int64_t> start_of_exposure,
                                                          const rezaz_api::SensorPerFrameProperties* properties,
                                                          const rezaz_api::SensorModeInfo& mode);

// Not thread-safe.
template <typename Packet>
class MotionSampleCache {
 public:
  // `name` begins the messages.
  explicit MotionSampleCache(std::string name) : name_(std::move(name)) {}

  // Forgets all samples. The context may be null.
  void Reset(std::shared_ptr<MotionSensorContext<Packet>> context = nullptr) {
    context_ = std::move(context);
    cached_.clear();
  }
  const std::shared_ptr<MotionSensorContext<Packet>>& context() const { return context_; }

  // One result for each frame, good until the next call; none without a context. The records have `soe_timestamp` and
  // `sensor_properties`.
  template <typename Record>
  std::vector<MotionSampleResult<Packet>> QueryMotionSamples(const GatheredWindow<Record>& window,
                                                             const rezaz_api::SensorModeInfo& mode) {
    if (context_ == nullptr) {
      LOG_EVERY_N_SEC(ERROR, 5) << name_ << ": Failed to query data due to null motion sensor context";
      return {};
    }
    std::vector<MotionSampleResult<Packet>> results;
    std::vector<Entry> entries;
    for (const SynchronizedFrame<Record>& frame : window.frames) {
      const auto cached = std::ranges::find(cached_, frame.relative_frame_number, &Entry::relative_frame_number);
      entries.push_back({frame.relative_frame_number,
                         cached != cached_.end() ? cached->samples : Query(frame, mode, !window.flush_detected)});
      results.push_back({entries.back().samples.get(), frame.frame_number, frame.relative_frame_number});
    }
    cached_ = std::move(entries);
    return results;
  }

 private:
  struct Entry {
    int64_t relative_frame_number;
    std::shared_ptr<Packet> samples;  // null: the query failed
  };

  template <typename Record>
  std::shared_ptr<Packet> Query(const SynchronizedFrame<Record>& frame, const rezaz_api::SensorModeInfo& mode,
                                bool report_failure) const {
    const auto interval =
        GetExposureInterval(frame.frame_number, frame.input->soe_timestamp, frame.input->sensor_properties.get(), mode);
    if (interval.ok()) return context_->GetSamplePacket(interval->first, interval->second);
    // No fault: it is so for every frame that was dropped, and in graphs without shutter notifications.
    if (report_failure) LOG_EVERY_N_SEC(INFO, 5) << name_ << ": Failed to query data: " << interval.status();
    return nullptr;
  }

  const std::string name_;
  std::shared_ptr<MotionSensorContext<Packet>> context_;
  std::vector<Entry> cached_;  // of the last window
};

}  // namespace rezaz
