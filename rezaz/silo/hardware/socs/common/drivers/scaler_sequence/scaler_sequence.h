// The plan of one batch of a scaler: what its shared first stage does, and for each output the two stages of its chain.
// The scalers' driver and the image pipe's make one for every batch and program their registers from it.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/status/status.h"
#include "rezaz/core/data_types/scaler_dump_metadata.h"
#include "rezaz/silo/hardware/socs/common/drivers/scaler_sequence/scaler_io_buffer.h"
#include "rezaz/silo/hardware/socs/common/drivers/scaler_sequence/scaler_stage_specs.h"

namespace rezaz {

enum class ScalerCropPolicy {
  kRoi,     // every crop is the region itself
  kFitRoi,  // the aligned crop of the output's aspect ratio that is nearest to it
};

enum class CropAndUpScalerMode { kDisabled, kFractional, kInteger };

struct CropAndUpScalerStage {
  bool bypass = true;
  Size input_size;
  Rect crop;  // of the input image
  Size output_size;
};

struct CropAndScalerStage {
  Rect crop;  // of the image that the first stage passes on
  Size output_size;
};

struct DownScalerStage {
  bool bypass = true;
  Size input_size;
  Size output_size;
  bool is_yuv420 = false;
};

struct ScalerChain {
  CropAndScalerStage crop_and_scaler;
  DownScalerStage down_scaler;
  ScalerIoBuffer output;
};

struct ScalerBatch {
  std::vector<std::shared_ptr<Image>> inputs;  // by frame; at least one, and none null
  // By frame, then by output. Chains are numbered over the outputs that are not null.
  std::vector<std::vector<std::shared_ptr<Image>>> outputs;
  Rect roi;                              // of each input image
  std::optional<Rect> crop_bounds = {};  // of each input image; fitted crops do not leave them
};

class ScalerSequence {
 public:
  struct Options {
    ScalerIoOptions io;
    ScalerCropPolicy crop_policy = ScalerCropPolicy::kRoi;
    CropAndUpScalerMode up_scaler_mode = CropAndUpScalerMode::kDisabled;
  };

  // Enrols the buffers with `device`; without one the plan has no addresses. InvalidArgument for a region outside the
  // input and for frames that differ in their formats or outputs; OutOfRange for ratios that the stages cannot meet.
  static StatusOr<ScalerSequence> Configure(const ScalerStageSpecs& specs, const Options& options,
                                            const ScalerBatch& batch, QmisClient* device);

  uint32_t batch_size() const { return batch_size_; }
  const Rect& roi() const { return roi_; }
  const ScalerIoBuffer& input() const { return input_; }
  const CropAndUpScalerStage& crop_and_up_scaler() const { return crop_and_up_scaler_; }
  const std::vector<ScalerChain>& chains() const { return chains_; }
  // Output over crop, across and down for each chain; none while the first stage is disabled.
  const std::vector<float>& global_scaling_ratios() const { return global_scaling_ratios_; }

  std::string DebugStr() const;

 private:
  ScalerSequence() = default;

  Status DescribeBuffers(const ScalerIoOptions& options, const ScalerBatch& batch, QmisClient* device);
  Status PlanCropAndUpScaler(const ScalerStageSpecs& specs, const Options& options, std::optional<Rect> bounds);
  Status PlanChains(const ScalerStageSpecs& specs, ScalerCropPolicy policy, std::optional<Rect> bounds);

  uint32_t batch_size_ = 0;
  Rect roi_;
  ScalerIoBuffer input_;
  CropAndUpScalerStage crop_and_up_scaler_;
  std::vector<ScalerChain> chains_;
  std::vector<float> global_scaling_ratios_;
};

// Adds a ScalerSettingMetadata to the dump.
void PublishScalerSetting(const ScalerSequence& sequence, std::string_view key, CamDataDump& dump);

}  // namespace rezaz
