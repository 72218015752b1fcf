// The way to a hardware scaler, for scaler nodes and the image-processing service.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/image/hal_pixel_format.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/tuning/tonemap_config.h"
#include "rezaz/controllers/scaler/scaler_requirement.h"
#include "rezaz/utils/scaler/scaler_spec_provider.h"

namespace rezaz {

class TuningPoint;
struct CamDataDump;

// This program's controllers do not read high_frequency_images, tuning_point, snapshot_mode, compress or tonemap.
struct ScalerProcessRequest {
  std::vector<std::shared_ptr<Image>> input_images;  // one for each frame of the batch; null for a dropped one
  // In pixels of the input images. Each output shows the aligned crop of its own aspect ratio that is nearest to it.
  Rect requested_roi;
  std::optional<Rect> max_roi = {};  // of the input images; the crops do not leave it

  // For scalers that use them.
  std::vector<std::shared_ptr<Image>> high_frequency_images = {};
  std::shared_ptr<const TuningPoint> tuning_point = nullptr;
  bool snapshot_mode = false;
  bool compress = false;  // the outputs
  std::optional<TonemapConfig> tonemap = {};
};

struct ScalerProcessOutputs {
  // By frame of the batch, then by output. An output is null in all frames that have an input, or in none of them.
  std::vector<std::vector<std::shared_ptr<Image>>> images;
  std::shared_ptr<CamDataDump> dump = nullptr;  // null: nothing is dumped
  TonemapCurveData applied_curve = {};          // stays empty unless the scaler applies one
};

// Must not outlive the controller that it came from. Flush may be called while another thread processes.
class ScalerContext {
 public:
  virtual ~ScalerContext() = default;

  // Scales one batch; the outputs' fences tell how it ended. With `async` it returns once the batch is queued, unless
  // the input comes over a synchronised link. After an error the caller signals the fences that are still pending.
  virtual Status Process(bool async, int64_t frame_number, const ScalerProcessRequest& request,
                         ScalerProcessOutputs& outputs) = 0;
  virtual Status Flush() = 0;
  // Standby waits for the queued batches, and none may follow until the next change.
  virtual Status UpdatePowerMode(PowerMode mode) = 0;
  virtual int32_t GetMaxOutputsForScalerContext() const = 0;
};

// Thread-safe.
class ScalerController : public Controller, public ScalerSpecProvider {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kScaler;

  virtual StatusOr<std::shared_ptr<ScalerContext>> AcquireContext(const ScalerRequirement& requirement) = 0;

  // What the input must be for an output of that format.
  virtual StatusOr<HalImageFormat> GetRequiredInputFormat(const HalImageFormat& output_format) const {
    return output_format;
  }
};

}  // namespace rezaz
