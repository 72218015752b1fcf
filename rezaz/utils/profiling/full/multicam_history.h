#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "rezaz/api/memory/ring_buffer.h"
#include "rezaz/api/profiling/camera_performance_analyzer.h"
#include "rezaz/utils/profiling/traced_mutex.h"

namespace rezaz {

class CameraPerformanceDataFile;

// The latest votes and decisions on which cameras of one logical camera run. Thread-safe.
class MulticamHistory {
 public:
  static constexpr int32_t kCapacity = 5000;  // of each kind

  void Record(uint32_t framework_request_id, Span<const ActivationVote> votes, const ActivationVotes* stored_votes,
              Span<const ConsolidatedActivation> activations, const std::optional<MulticamZoomSample>& zoom);

  // Adds nothing when nothing was recorded.
  void AddToReport(CameraPerformanceDataFile& report);

  void Clear();

 private:
  struct Resolution {
    uint32_t framework_request_id = 0;
    std::vector<ActivationVote> votes;
  };
  struct PerMultiCameraData {
    RingBuffer<ActivationVote> votes{kCapacity};
    RingBuffer<Resolution> resolutions{kCapacity};
    RingBuffer<ConsolidatedActivation> activations{kCapacity};
    RingBuffer<MulticamZoomSample> zoom_samples{kCapacity};
  };

  TracedMutex mutex_{"CPA: PerMultiCameraDataMutex"};
  std::optional<PerMultiCameraData> data_ ABSL_GUARDED_BY(mutex_);  // from the first record on
};

}  // namespace rezaz
