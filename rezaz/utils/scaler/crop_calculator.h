// The crop of each frame in pixels of a scaler's input, the same for every node that asks. One serves a camera's whole
// pipeline. Thread-safe.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/utils/scaler/crop_coordinator.h"
#include "rezaz/utils/scaler/scaler_spec.h"
#include "rezaz/utils/scaler/scaler_utils.h"

namespace rezaz {

class CropCalculator {
 public:
  // `crop_coordinator` may be null. `margin`: input pixels to keep on every side of the wanted crop.
  // `target_crop_ratio_limit`: as in ComputeCropLimits; fatal unless above 0. `cache_size`: frames to remember.
  // `pictures`: sizes of those that are cut from the output, each of which then shows as much of what is wanted as its
  // shape allows; none: the output is the picture.
  CropCalculator(CameraId camera_id, const ScalerSpec& scaler_spec, std::shared_ptr<CropCoordinator> crop_coordinator,
                 std::optional<int32_t> margin, std::optional<rezaz_api::Range<float>> target_crop_ratio_limit,
                 int32_t cache_size, std::vector<Size> pictures = {});

  // `input_crop`: what the input shows of the active array; `target_crop`: what is wanted of it. The first answer for a
  // frame stands while the frame is remembered, so nodes that share a calculator must pass the same sizes and crops.
  // InvalidArgument for sizes that are not aligned or that the scaler cannot bridge, and for an empty crop. A failure
  // changes nothing.
  StatusOr<Rect> Calculate(int64_t frame_number, Size input_size, const NormalizedCrop& input_crop, Size output_size,
                           const NormalizedCrop& target_crop);

  // Forgets all frames.
  void Reset();

 private:
  struct Request {
    Size input_size;
    Size output_size;
    NormalizedCrop input_crop;
    NormalizedCrop target_crop;
    bool operator==(const Request&) const = default;
  };
  struct Calculation {
    Request request;
    CropLimits limits;
    Rect result;
  };

  StatusOr<CropLimits> GetLimits(const Request& request) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  StatusOr<Rect> FindCrop(const Request& request, const CropLimits& limits) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  StatusOr<PixelAlignment> Negotiate(Size input_size, Rect* crop) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void AddToCache(int64_t frame_number, const Rect& crop) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  const CameraId camera_id_;
  const ScalerSpec scaler_spec_;
  const std::shared_ptr<CropCoordinator> crop_coordinator_;
  const std::optional<int32_t> margin_;
  const std::optional<rezaz_api::Range<float>> target_crop_ratio_limit_;
  const int32_t cache_size_;
  const std::vector<Size> pictures_;

  Mutex mutex_;  // also held while the coordinator is asked
  std::optional<Calculation> last_ ABSL_GUARDED_BY(mutex_);
  std::map<int64_t, Rect> frame_cache_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
