// The temporal-denoise merge node's way to the block that blends each frame with the denoised one before it and
// sharpens the result. The node holds a context from its start to its stop.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/image/alignment_map.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/status/status.h"
#include "rezaz/controllers/ztnr_merge/ztnr_merge_requirement.h"
#include "rezaz/core/data_types/tnr_align_stats.h"

namespace rezaz {

class LocalToneMappingDataV1;
class NodePerformanceAnalyzer;
class TuningPoint;
struct CamDataDump;

// Lists have an entry for each frame of the batch, null for a dropped one, or none at all.
struct ZtnrMergeControllerInput {
  int64_t frame_number = 0;                                  // of the first frame
  std::vector<std::shared_ptr<Image>> feedback_images = {};  // the latest denoised output: at most one, may be null
  std::vector<std::shared_ptr<Image>> current_images = {};
  std::vector<std::shared_ptr<AlignmentMap>> alignment_maps = {};
  std::vector<std::shared_ptr<Buffer>> noise_maps = {};
  // The rest may be null.
  std::shared_ptr<const TuningPoint> tuning_point = nullptr;
  std::shared_ptr<const TnrAlignStats> stats = nullptr;
  const LocalToneMappingDataV1* tone_mapping = nullptr;  // read during the call only
  int32_t brightness_converging_frame_count = 0;         // steady frames in a row since the brightness last changed
  bool is_brightness_changing = false;
};

// Allocated by the node, like the inputs' lists. Process drops what it will not write: it signals the fences with the
// reason and sets the entry to null.
struct ZtnrMergeControllerOutput {
  std::vector<std::shared_ptr<Image>> sharpened_outputs_dma = {};  // in memory
  std::vector<std::shared_ptr<Image>> sharpened_outputs_otf = {};  // for the next block, without memory
  std::vector<std::shared_ptr<Image>> denoised_outputs = {};
  std::shared_ptr<CamDataDump> dump_data = nullptr;  // null: nothing is dumped
  bool sharpen_only_or_no_votf = false;              // set by Process, never cleared
};

// Must not outlive its controller. Flush may be called while another thread processes.
class ZtnrMergeContext {
 public:
  virtual ~ZtnrMergeContext() = default;

  // Queues one batch; the outputs' fences tell how it ended. What cannot be denoised is only sharpened. After an error
  // the caller signals the outputs that are left. `performance` may be null.
  virtual Status Process(const ZtnrMergeControllerInput& input, ZtnrMergeControllerOutput& output,
                         const NodePerformanceAnalyzer* performance) = 0;
  virtual Status Flush() = 0;
  // Standby waits for the queued batches, and none may follow until the next change. The frame number is for the log.
  virtual Status UpdatePowerMode(PowerMode mode, int64_t frame_number) = 0;

  // Whether the current images are read while the image pipe writes them. Otherwise they must be done. As was required,
  // unless another camera has the link.
  virtual bool IsInputLinked() const = 0;

  // Of the sharpened outputs in memory.
  virtual BufferCompression GetOutputCompression() const = 0;
};

// One per device. Thread-safe.
class ZtnrMergeController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kZtnrMerge;

  virtual StatusOr<std::shared_ptr<ZtnrMergeContext>> CreateContext(const ZtnrMergeRequirement& requirement) = 0;

  // For graph builders.
  virtual bool IsSupportedFormat(const HalImageFormat& input, const HalImageFormat& output) const = 0;
};

}  // namespace rezaz
