// Turns what the controller gives for a batch into the register program of the merge block. Keeps the tuning from frame
// to frame, since a frame without any runs with that of the one before.
#pragma once

#include "rezaz/api/status/status.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/ztnr_merge_frame.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/ztnr_merge_frame_control.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/ztnr_merge_image_dma.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/ztnr_merge_process_cmd.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/ztnr_sharpener.h"

namespace rezaz {

// Not thread-safe.
class ZtnrMergeFrameBuilder {
 public:
  // What the block currently reaches through the system-level cache.
  struct CacheUse {
    bool current_image = false;
    bool pyramids = false;
  };

  ZtnrMergeFrameBuilder(ChipRevision chip_revision, QmisClient* client, const ZtnrMergeFrameControl* frame_control);

  void AppendRestoreEntries(IoEntryBuilder& io) const;  // after a reset

  // Also notes in the context how much memory traffic the batch causes. InvalidArgument for what does not fit together,
  // or not to the context's frames so far; problems with the tuning only log.
  StatusOr<ZtnrMergeProcessCmd> Build(ZtnrMergeProcessingContext& context, const ZtnrMergeInputs& inputs,
                                      const ZtnrMergeOutputs& outputs, const CacheUse& cache);

 private:
  struct FrameConfig {
    bool merge_off = false;
    bool bypass_luma = false;
    bool bypass_chroma = false;
    int32_t process_bit = 0;
    uint32_t data_bit = 0;  // the tuned depths, made to fit the images
    CacheUse cache = {};
    ZtnrMergeImageDma::CacheHint cache_hint = ZtnrMergeImageDma::kDmaCacheHintNone;
  };

  Status TranslateMergeTuning(const ZtnrMergeInputs& inputs, CamDataDump* dump);
  FrameConfig MakeFrameConfig(const ZtnrMergeRequirement& requirement, const ZtnrMergeBatch& batch,
                              const CacheUse& cache) const;
  uint32_t FitDataBit(const FrameConfig& config, const ZtnrMergeBatch& batch);
  Status Validate(ZtnrMergeProcessingContext& context, const FrameConfig& config, const ZtnrMergeBatch& batch) const;

  StatusOr<uint32_t> ConfigImageDmas(const FrameConfig& config, bool votf, const ZtnrMergeBatch& batch,
                                     IoEntryBuilder& io) const;
  Status ConfigMaps(const FrameConfig& config, const ZtnrMergeBatch& batch, IoEntryBuilder& io) const;
  Status ConfigDenoising(ZtnrMergeProcessingContext& context, const FrameConfig& config, const ZtnrMergeBatch& batch,
                         IoEntryBuilder& io) const;
  void ConfigMerge(const FrameConfig& config, const ZtnrMergeBatch& batch, IoEntryBuilder& io) const;

  const ChipRevision chip_revision_;
  QmisClient* const client_;
  const ZtnrMergeFrameControl* const frame_control_;
  const bool bypass_tuning_;
  const bool enable_rai_;

  ZtnrSharpener sharpener_;
  ZtnrMergeRegisters merge_tuning_params_;
  ZtnrMergeFilterRegisters merge_fixed_tuning_params_;
  bool merge_tuning_dirty_ = true;
  uint32_t last_data_bit_ = 0;  // that was logged
};

}  // namespace rezaz
