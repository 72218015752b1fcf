#include "rezaz/utils/scaler/crop_calculator.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/utils/rect_utils.h"

namespace rezaz {
namespace {

bool IsAligned(Size size, int32_t alignment) { return size.width % alignment == 0 && size.height % alignment == 0; }

bool HasArea(const NormalizedCrop& crop) {
  return crop.width() > 0 && crop.height() > 0 && std::isfinite(crop.x() + crop.y() + crop.width() + crop.height());
}

// Grows the crop about its centre, keeping its aspect ratio, by at least `margin` pixels on every side.
NormalizedCrop AddMargin(const NormalizedCrop& crop, Size image_size, int32_t margin) {
  const float share =
      std::max(margin / (crop.width() * image_size.width), margin / (crop.height() * image_size.height));
  return {crop.x() - share * crop.width(), crop.y() - share * crop.height(), (1 + 2 * share) * crop.width(),
          (1 + 2 * share) * crop.height()};
}

// The smallest size of the output's shape that holds the largest of each picture's shape inside `wanted`.
SizeF HoldPictures(SizeF wanted, Span<const Size> pictures, Size output) {
  if (pictures.empty()) return FitToAspectRatio(wanted, output);
  SizeF held = {0, 0};
  for (const Size& picture : pictures) {
    const SizeF part = FitToAspectRatio(wanted, picture);
    held = {std::max(held.width, part.width), std::max(held.height, part.height)};
  }
  const SizeF inside = FitToAspectRatio(held, output);
  const float scale = std::max(held.width / inside.width, held.height / inside.height);
  return {scale * inside.width, scale * inside.height};
}

}  // namespace

CropCalculator::CropCalculator(CameraId camera_id, const ScalerSpec& scaler_spec,
                               std::shared_ptr<CropCoordinator> crop_coordinator, std::optional<int32_t> margin,
                               std::optional<rezaz_api::Range<float>> target_crop_ratio_limit, int32_t cache_size,
                               std::vector<Size> pictures)
    : camera_id_(camera_id),
      scaler_spec_(scaler_spec),
      crop_coordinator_(std::move(crop_coordinator)),
      margin_(margin),
      target_crop_ratio_limit_(target_crop_ratio_limit),
      cache_size_(cache_size),
      pictures_(std::move(pictures)) {
  if (!target_crop_ratio_limit_) return;
  CHECK_GT(target_crop_ratio_limit_->min, 0.f);
  CHECK_GT(target_crop_ratio_limit_->max, 0.f);
}

StatusOr<Rect> CropCalculator::Calculate(int64_t frame_number, Size input_size, const NormalizedCrop& input_crop,
                                         Size output_size, const NormalizedCrop& target_crop) {
  const int32_t alignment = scaler_spec_.alignment.size;
  if (!IsAligned(input_size, alignment) || !IsAligned(output_size, alignment)) {
    return InvalidArgumentErrorBuilder() << "Input size: " << input_size << " or output size: " << output_size
                                         << " is not aligned with " << alignment;
  }
  MutexLock lock(mutex_);
  if (const auto it = frame_cache_.find(frame_number); it != frame_cache_.end()) return it->second;

  const Request request = {input_size, output_size, input_crop, target_crop};
  if (!last_ || last_->request != request) {
    ASSIGN_OR_RETURN(const CropLimits limits, GetLimits(request));
    ASSIGN_OR_RETURN(const Rect result, FindCrop(request, limits));
    last_ = {request, limits, result};
    LOG(VERBOSE) << "camera_id: " << CameraIdToString(camera_id_) << ", frame_number: " << frame_number
                 << ", input_size: " << input_size << ", output_size: " << output_size << ", input_crop: " << input_crop
                 << ", target_crop: " << target_crop << ", target_crop_ratio_limit: "
                 << target_crop_ratio_limit_.value_or(rezaz_api::Range<float>{0, INFINITY})
                 << ", final_rect: " << result;
  }
  AddToCache(frame_number, last_->result);
  return last_->result;
}

void CropCalculator::Reset() {
  MutexLock lock(mutex_);
  last_.reset();
  frame_cache_.clear();
}

StatusOr<CropLimits> CropCalculator::GetLimits(const Request& request) {
  const Size input_size = request.input_size;
  if (last_ && last_->request.input_size == input_size && last_->request.output_size == request.output_size) {
    return last_->limits;
  }
  CropLimits limits =
      ComputeCropLimits(input_size, request.output_size, scaler_spec_.supported_scale_ratio, target_crop_ratio_limit_);
  SizeF& min = limits.min_crop_size;
  if (crop_coordinator_ != nullptr) {
    ASSIGN_OR_RETURN(const Size smallest, crop_coordinator_->GetMaxSupportedCropSize(input_size),
                     "GetMaxSupportedCropSize failed, input_size: " << input_size);
    const float share = std::min(min.width / smallest.width, min.height / smallest.height);
    // The output's aspect ratio is rounded to whole pixels, which must not push the limit out of the input.
    const float room = std::min(input_size.width / min.width, input_size.height / min.height);
    if (share < 1) min = {min.width * std::min(1 / share, room), min.height * std::min(1 / share, room)};
  }
  if (min.width > limits.max_crop_size.width || min.height > limits.max_crop_size.height) {
    return InvalidArgumentErrorBuilder() << "Min crop size(" << min << ") is larger than max crop size("
                                         << limits.max_crop_size << ")";
  }
  return limits;
}

StatusOr<Rect> CropCalculator::FindCrop(const Request& request, const CropLimits& limits) {
  if (!HasArea(request.input_crop) || !HasArea(request.target_crop)) {
    return InvalidArgumentErrorBuilder() << "Input crop: " << request.input_crop
                                         << " or target crop: " << request.target_crop << " is empty";
  }
  NormalizedCrop wanted = request.target_crop.RelativeTo(request.input_crop);
  if (margin_) wanted = AddMargin(wanted, request.input_size, *margin_);
  const RectF roi = ClampToFrame(wanted).ToRectF(request.input_size);

  const SizeF min = limits.min_crop_size;
  const SizeF shaped = HoldPictures({roi.width(), roi.height()}, pictures_, request.output_size);
  const SizeF size = shaped.width >= min.width && shaped.height >= min.height ? shaped : min;
  const PixelAlignment own = scaler_spec_.alignment;
  const Point center = GetRoiCenter(roi, request.input_size, own);
  const RectF rect = MakeCenteredRect(limits.max_crop_size, center, size);
  ASSIGN_OR_RETURN(Rect crop, FindValidRoi(rect, center, request.output_size, own, limits));
  if (crop_coordinator_ == nullptr) return crop;

  ASSIGN_OR_RETURN(const PixelAlignment needed, Negotiate(request.input_size, &crop));
  if (own.crop_start % needed.crop_start == 0 && own.size % needed.size == 0) return crop;

  // The coordinator may be stricter in one respect and laxer in the other.
  const PixelAlignment both = {std::max(own.crop_start, needed.crop_start), std::max(own.size, needed.size)};
  ASSIGN_OR_RETURN(const Rect aligned,
                   FindValidRoi(rect, GetRoiCenter(roi, request.input_size, both), request.output_size, both, limits));
  // An input that is hardly larger than the output may have no such crop that need not be enlarged. Then the picture
  // counts, and the statistics may miss its outermost pixels.
  if (aligned.width() < min.width || aligned.height() < min.height) return crop;
  crop = aligned;
  Negotiate(request.input_size, &crop).status().IgnoreError();
  return crop;
}

StatusOr<PixelAlignment> CropCalculator::Negotiate(Size input_size, Rect* crop) {
  if (auto alignment = crop_coordinator_->GetAlignment(*crop, input_size); alignment.ok()) return alignment;
  ASSIGN_OR_RETURN(*crop, crop_coordinator_->Process(*crop, input_size, scaler_spec_.alignment),
                   "Coordinator Process failed, input_size: " << input_size << "target_crop_rect: " << *crop);
  return crop_coordinator_->GetAlignment(*crop, input_size);
}

void CropCalculator::AddToCache(int64_t frame_number, const Rect& crop) {
  if (!frame_cache_.empty() && frame_number < frame_cache_.begin()->first) {
    LOG(WARNING) << "Frame number is smaller than the oldest cache, camera_id: " << CameraIdToString(camera_id_)
                 << ", frame_number: " << frame_number << "oldest cache: " << frame_cache_.begin()->first
                 << ", cache size: " << cache_size_;
    return;
  }
  frame_cache_.emplace(frame_number, crop);
  if (std::ssize(frame_cache_) > cache_size_) frame_cache_.erase(frame_cache_.begin());
}

}  // namespace rezaz
