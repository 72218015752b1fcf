// A frame or batch of the merge block, from the call that brings it until its outputs are signalled.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <ostream>
#include <vector>

#include "rezaz/api/image/alignment_map.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/profiling/common_profiler_adapter.h"
#include "rezaz/api/profiling/node_performance_analyzer.h"
#include "rezaz/qmis/io_entry_builder.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/ztnr_merge_processing_context.h"

namespace rezaz {

// Each list is empty or has an entry for each frame, without gaps.
struct ZtnrMergeBatch {
  size_t size() const { return current.size(); }

  std::vector<std::shared_ptr<Image>> current;
  std::vector<std::shared_ptr<Image>> previous;
  std::vector<std::shared_ptr<AlignmentMap>> alignment_maps;
  std::vector<std::shared_ptr<Buffer>> noise_maps;
  std::vector<std::shared_ptr<Image>> sharpened;
  std::vector<std::shared_ptr<Image>> sharpened_on_the_fly;
  std::vector<std::shared_ptr<Image>> denoised;
};

struct ZtnrMergeProcessCmd {
  bool votf() const { return context->requirement.votf_enabled; }

  ZtnrMergeProcessingContext* context = nullptr;
  int64_t frame_number = 0;
  ZtnrMergeBatch images;
  bool merge_off = false;             // only sharpens
  bool input_stays_in_cache = false;  // so that nobody else can read it
  IoEntryVec program;
  uint32_t ack_cookie = 0;  // the block shows it when the batch has ended
  std::optional<NodePerformanceAnalyzer> performance;
  CommonProfilerAdapter* profiler = nullptr;  // may be null
};

// "Camera 0: frame 12", to begin a log line.
inline std::ostream& operator<<(std::ostream& out, const ZtnrMergeProcessCmd& command) {
  return out << "Camera " << command.context->camera_index() << ": frame " << command.frame_number;
}

}  // namespace rezaz
