// What the hardware did at one start of frame (SOF), as software learns it afterwards.
#pragma once

#include <array>
#include <cstdint>
#include <ostream>

#include "fmt/ostream.h"

namespace rezaz {

inline constexpr int kZ3aaNumShadowSets = 2;

// How the batch that the hardware runs lies to the one that its programming was meant for.
enum class BatchWindowAlignment : int32_t {
  kAligned,
  kNoOverlapHwAhead,
  kNoOverlapSwAhead,
  kOverlappedHwAhead,
  kOverlappedSwAhead,
};

// What the kernel reads at every start of frame.
struct SofRegisters {
  uint32_t frame_counter = 0;
  uint32_t counter_at_last_switch = 0;
  int32_t shadow_set = 0;  // in use
  bool valid = false;
  std::array<int64_t, kZ3aaNumShadowSets> frame_ids{};
};

struct SofSyncRecord {
  static SofSyncRecord Make(const SofRegisters& registers, int32_t batch_size, int64_t sof_count, int64_t timestamp_ns);

  bool valid = false;  // the frame was programmed; otherwise the hardware writes nothing
  bool stale = false;  // the frame was made with what was meant for an earlier one
  int64_t hw_frame_number = -1;
  int64_t sw_frame_number = -1;  // whose programming the hardware uses
  int32_t batch_size = 1;
  BatchWindowAlignment alignment = BatchWindowAlignment::kAligned;
  int32_t batch_index = 0;  // the first frame of the hardware's batch that was asked for; -1: none
  int64_t sof_count = -1;
  uint32_t counter_at_last_switch = 0;
  int32_t hw_shadow_set = 0;
  std::array<int64_t, kZ3aaNumShadowSets> frame_id_csr{};
  int64_t timestamp_ns = 0;
};

std::ostream& operator<<(std::ostream& out, const SofSyncRecord& record);

}  // namespace rezaz

template <>
struct fmt::formatter<rezaz::SofSyncRecord> : fmt::ostream_formatter {};
