#pragma once

#include <cstdint>
#include <vector>

#include "platform/algorithms/z3a/z3a_coordinator.h"
#include "platform/android/metadata/camera_metadata_tags.h"

namespace rezaz::z3a {

struct ExposureTelemetry : TelemetryData {
  uint8_t state = ANDROID_CONTROL_AE_STATE_INACTIVE;
};

// The first list of its report has the number of frames in each state of android.control.aeState.
class ExposureTelemeter final : public AlgorithmTelemeter {
 public:
  // Only for the records of AutoExposure.
  Status Record(const TelemetryData& data) override {
    ++frames_by_state_[static_cast<const ExposureTelemetry&>(data).state];
    return OkStatus();
  }
  AlgorithmStatsRecord BuildReport(uint32_t, uint64_t, uint64_t) override {
    return {.lists = {frames_by_state_, {}, {}}};
  }

 private:
  std::vector<int32_t> frames_by_state_ = std::vector<int32_t>(ANDROID_CONTROL_AE_STATE_PRECAPTURE + 1);
};

}  // namespace rezaz::z3a
