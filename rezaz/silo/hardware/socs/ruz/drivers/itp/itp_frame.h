// A batch of the image pipe: as its caller describes it, and as the driver queues it.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <ostream>
#include <vector>

#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/profiling/node_performance_analyzer.h"
#include "rezaz/qmis/transaction.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/translator_output_buffer.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/blocks/itp_block_inputs.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/itp_processing_context.h"
#include "rezaz_iq/z3_shared/ruz/translators/clut_online_translator.h"

namespace rezaz {

struct ItpFrame {
  // An entry for each frame of the batch. One without input and output is left out.
  std::vector<int64_t> frame_numbers;
  std::vector<std::shared_ptr<Image>> in_images;
  std::vector<std::shared_ptr<Image>> out_images;
  Rect crop;  // of each input image
  ItpTuningInput tuning = {};
  RawToYuvRequestSettings settings = {};
  bool votf_output_enabled = false;  // the outputs go over a link; their consumer then signals them
  // Both may be null.
  CamDataDump* dump = nullptr;
  const NodePerformanceAnalyzer* performance = nullptr;
};

// The registers of a batch reach the pipe in three transactions. `shadow` writes its blocks into the shadow banks when
// the batch before it starts; `copy_shadow` runs when that has ended, and so tells that its turn has come; `one_shot`
// then starts it.
struct FrameConfiguration {
  ItpProcessingContext* context = nullptr;
  std::vector<int64_t> frame_numbers;  // like the images, without gaps
  std::vector<std::shared_ptr<Image>> in_images;
  std::vector<std::shared_ptr<Image>> out_images;
  Rect crop;  // of each input image
  bool votf_output_enabled = false;
  // When the consumer of a linked output was first seen to be ready.
  std::optional<std::chrono::steady_clock::time_point> consumer_ready_since;

  Transaction shadow;
  Transaction copy_shadow;
  Transaction one_shot;
  int64_t shadow_transaction_id = 0;
  int64_t copy_shadow_transaction_id = 0;
  bool start_was_seen = false;
  bool was_developed = false;  // but perhaps not yet written

  std::vector<TranslatorOutputBuffer<ClutRegisters>> color_tables;  // into which the entries point
  // The older chip may miss the table in the shadow set; these entries then load it with the start.
  struct DirectClutLoad {
    uint8_t version;
    IoEntryVec entries;
  };
  std::optional<DirectClutLoad> direct_clut_load;

  std::vector<std::shared_ptr<FencedText>> register_dumps;  // none, or one for each frame
  std::optional<NodePerformanceAnalyzer> performance;
};

// "Camera 0: frame 12", to begin a log line.
inline std::ostream& operator<<(std::ostream& out, const FrameConfiguration& frame) {
  return out << "Camera " << frame.context->camera_index() << ": frame " << frame.frame_numbers.front();
}

}  // namespace rezaz
