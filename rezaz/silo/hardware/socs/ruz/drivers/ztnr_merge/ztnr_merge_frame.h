// A frame, or a batch of up to 16, as the merge controller hands it to the driver.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/api/image/alignment_map.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/tuning/tuning_bundle.h"
#include "rezaz_iq/z3_shared/ruz/translators/ztnr_merge_online_translator.h"

namespace rezaz {

// Lists have an entry for each frame of the batch, or none at all. A frame without a current image is left out.
struct ZtnrMergeInputs {
  int64_t frame_number = 0;
  std::vector<std::shared_ptr<Image>> previous_images = {};  // denoised outputs
  std::vector<std::shared_ptr<Image>> current_images = {};
  std::vector<std::shared_ptr<AlignmentMap>> alignment_maps = {};  // from the current image to the previous one
  std::vector<std::shared_ptr<Buffer>> noise_maps = {};
  std::shared_ptr<const TuningBundle> tuning = nullptr;  // null: as the frame before
  ZtnrMergeFrameInputs merge_input = {};
  bool reuse_tuning = false;  // "ZtnrTuning" and `merge_input` are those of the latest frame that the driver accepted
  std::vector<float> gtm_gain_lut = {};  // of the global tone mapping, if there is one: kZtnrSharpenerGtmGainCount
};

struct ZtnrMergeOutputs {
  std::vector<std::shared_ptr<Image>> sharpener_dma_outputs = {};  // in memory
  std::vector<std::shared_ptr<Image>> sharpener_otf_outputs = {};  // for the next block, besides those in memory
  std::vector<std::shared_ptr<Image>> denoise_outputs = {};
  CamDataDump* dump = nullptr;  // may be null
  bool require_flush = false;   // after an error: the context must be flushed before its next frame
};

}  // namespace rezaz
