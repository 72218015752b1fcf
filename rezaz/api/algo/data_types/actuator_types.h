// Positions of the focus lens as its actuator reports them.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "rezaz/api/thread/fence.h"

namespace rezaz {

struct ActuatorSample {
  int64_t kernel_timestamp_ns = 0;
  std::optional<int64_t> vsync_aligned_timestamp_ns;
  uint32_t dac = 0;         // raw lens code
  float lens_position = 0;  // logical position, set by the reader
  bool is_position_valid = false;
};

// Falls back to the kernel's time, with a warning, when the sample has no aligned one.
int64_t GetVsyncAlignedTimestamp(const ActuatorSample& sample, bool prefer_vsync_aligned = true);

// The samples of one interval. Read them only after the fence.
struct ActuatorReadoutPacket {
  std::vector<ActuatorSample> readout_samples;  // time order
  std::shared_ptr<SoftwareFence> fence;         // signalled once the samples are in
  Fence* GetFence() const { return fence.get(); }
};

}  // namespace rezaz
