// A batch of the align block: the tuning with which its caller hands it over, and what the driver queues.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "rezaz/api/image/alignment_map.h"
#include "rezaz/api/image/image_pyramid.h"
#include "rezaz/api/memory/exposure_set_base.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/tuning/tuning_bundle.h"
#include "rezaz/qmis/transaction_builder.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/translator_output_buffer.h"
#include "rezaz_iq/z3_shared/ruz/translators/ztnr_align_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/ztnr_noise_map_online_translator.h"
#include "rezaz_iq/z3_shared/ztnr/filter_motion_vectors.h"

namespace rezaz {

// Then the controller asks for nothing that tuning needs.
inline constexpr Property<bool> kBypassZtnrAlignTuning{"vendor.camera.debug.bypass_tnr_align_tuning", false,
                                                       "true: the align block keeps its default settings"};

// Of one exposure.
struct ZtnrAlignTuningInputs {
  std::shared_ptr<const TuningBundle> tuning_bundle = nullptr;  // null: as the batch before
  ZtnrAlignFrameInputs align = {};
  ZtnrNmapFrameInputs noise_map = {};
  // Compared with the latest batch that the driver accepted.
  bool tuning_unchanged = false;
  bool geometry_and_tuning_unchanged = false;
};

using BufferList = std::vector<std::shared_ptr<Buffer>>;
using PyramidList = std::vector<std::shared_ptr<ImagePyramid>>;

// Lists have an entry for each frame that the block processes.
struct ZtnrAlignBatch {
  int64_t frame_number = 0;
  std::vector<TransactionBuilder> transactions = {};  // by exposure; all but the first wait for the one before

  // Outputs.
  std::vector<std::shared_ptr<AlignmentMap>> alignment_maps = {};
  BufferList noise_maps = {};
  ExposureSetBase<BufferList> exposure_noise_maps = {};  // empty for a single exposure

  // With a filter, the block writes its motion vectors into maps of their own.
  std::optional<MvFilterOptions> motion_filter = {};
  BufferList unfiltered_alignment_maps = {};
  Size image_size = {};

  // What the block reads, and what the transactions point into.
  std::vector<PyramidList> current_pyramids = {};  // by exposure
  PyramidList previous_pyramids = {};              // of the first exposure
  BufferList alias_maps = {};
  std::vector<TranslatorOutputBuffer<ZtnrNoiseMapRegisters>> noise_registers = {};

  int64_t read_bytes = 0;  // of one frame
  int64_t write_bytes = 0;
};

// What is left to do once the block has written its maps.
Status FilterAlignmentMaps(const ZtnrAlignBatch& batch);
Status MergeExposureNoiseMaps(const ZtnrAlignBatch& batch);  // the first exposure's stands for both

void SignalOutputs(const ZtnrAlignBatch& batch, const Status& status);

}  // namespace rezaz
