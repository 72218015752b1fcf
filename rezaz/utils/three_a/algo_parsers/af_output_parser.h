// Finishes the results of the focus algorithm for the nodes.
#pragma once

#include <cstdint>
#include <span>

#include "platform/algorithms/z3a/algo_records.h"

namespace rezaz {

// Brings the regions to be tracked back into active-array pixels, and drops the phase-detection settings whose
// statistics would arrive in a batch that focus skips. `reference_frame` is the caller's to keep between calls, -1 at
// first: the last frame that was not skipped.
void ParseFrameSkipHint(int64_t& reference_frame, std::span<AutoFocusResult> results, const AfConfigData& config,
                        int64_t relative_frame_number, const ThrottleControl& hint);

// Whether focus, which ran at `reference_frame` and runs every `keep_every` batches, runs `pipeline_delay` batches from
// now. True when in doubt.
bool WillAfRunInKBatches(int64_t reference_frame, int64_t relative_frame_number, uint32_t pipeline_delay,
                         uint32_t batch_size, uint32_t keep_every);

}  // namespace rezaz
