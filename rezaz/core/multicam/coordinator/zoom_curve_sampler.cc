/*
 * Predicts when the frame of a request will start and writes into its settings the zoom ratio that
 * the running curve has at that time. OnShutter supplies the last start of frame and the recent
 * frame intervals, from which Sample makes the prediction. SampleZoomRatio then changes ratio,
 * crop and metering regions together. At least two accepted shutters must come before a zoom can
 * start. The state shared by the shutter and request sides is guarded by mutex_.
 */
#include "rezaz/core/multicam/coordinator/zoom_curve_sampler.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/util/saturating_cast.h"
#include "rezaz/controllers/multicam/geometry/metadata_regions.h"
#include "rezaz/controllers/multicam/selection/selection_records.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;

constexpr size_t kIntervalsAveraged = 10;
constexpr float kCloseEnough = 0.01f;

// Must stay sorted by t, from exactly 0 to exactly 1: the lookup in EvaluateZoomCurve relies on a
// point on either side of its argument.
constexpr struct CurvePoint {
  float t, gentle, leaping;
} kCurves[] = {{0, 0, 0},
               {0.05f, 0.0118f, 0.0218f},
               {0.1f, 0.0467f, 0.0937f},
               {0.2f, 0.1732f, 0.6333f},
               {0.25f, 0.2542f, 0.7725f},
               {0.4f, 0.5051f, 0.9114f},
               {0.5f, 0.6497f, 0.9499f},
               {0.6f, 0.7672f, 0.9723f},
               {0.75f, 0.8946f, 0.9914f},
               {0.9f, 0.9718f, 0.9987f},
               {0.95f, 0.9880f, 0.9996f},
               {1, 1, 1}};

// Scales about the centre of the array. With a width of 4000 and a scale of 0.5, a rectangle from
// 1000 to 3000 becomes 1500 to 2500. The right edge is taken from the rounded left one, so
// rounding that edge shifts the rectangle without changing its size.
void ScaleCropAndRegions(Size array, float scale, CameraMetadata& settings) {
  const auto about_centre = [&](const Rect& rect) {
    const float left = std::round(rect.left() * scale + array.width * (1 - scale) / 2);
    const float top = std::round(rect.top() * scale + array.height * (1 - scale) / 2);
    return Rect(SaturatingCast<int32_t>(left), SaturatingCast<int32_t>(top),
                SaturatingRound<int32_t>(left + rect.width() * scale),
                SaturatingRound<int32_t>(top + rect.height() * scale));
  };
  TransformAllMeteringRegions(about_centre, settings);
  if (const StatusOr<Rect> crop = GetCropRegion(settings); crop.ok()) SetCropRegion(about_centre(*crop), settings);
}

}  // namespace

float EvaluateZoomCurve(uint8_t curve_type, float t) {
  // NaN fails the first test and gives 0. What remains lies strictly between 0 and 1, so the
  // search finds a point that is neither the end of the table nor its first entry. For type 1 and
  // t = 0.3 the neighbours are 0.25 and 0.4, and a third of the way from 0.2542 to 0.5051 is about
  // 0.338.
  if (!(t > 0) || t >= 1) return t >= 1;
  const CurvePoint& after = *std::ranges::upper_bound(kCurves, t, {}, &CurvePoint::t);
  const CurvePoint& before = (&after)[-1];
  const auto value = curve_type == 1 ? &CurvePoint::gentle : &CurvePoint::leaping;
  return std::lerp(before.*value, after.*value, (t - before.t) / (after.t - before.t));
}

ZoomCurveSampler::ZoomCurveSampler(Size active_array, rezaz_api::Range<float> zoom_ratio_range)
    : active_array_(active_array), zoom_ratio_range_(zoom_ratio_range) {}

void ZoomCurveSampler::OnShutter(int64_t sof, int64_t frame_number) {
  MutexLock lock(mutex_);
  if (frame_number <= last_frame_number_ || sof <= last_sof_) {
    LOG_EVERY_N_SEC(WARNING, 5) << "Invalid frame: " << frame_number << ", SOF: " << sof
                                << " last frame: " << last_frame_number_ << ", last SOF: " << last_sof_;
    return;
  }
  // Skipped frame numbers share the time evenly: 99 ms from frame 10 to frame 13 count as one
  // interval of 33 ms. The first shutter has no predecessor and adds none.
  if (last_frame_number_ != -1) frame_intervals_.push_back((sof - last_sof_) / (frame_number - last_frame_number_));
  if (frame_intervals_.size() > kIntervalsAveraged) frame_intervals_.pop_front();
  last_sof_ = sof;
  last_frame_number_ = frame_number;
}

std::optional<float> ZoomCurveSampler::SampleZoomRatio(int64_t frame_number, CameraMetadata& settings) {
  // A missing ratio becomes -1, which Sample turns down.
  const float own_ratio = settings.GetFirst<float>(ANDROID_CONTROL_ZOOM_RATIO).value_or(-1);
  const std::optional<float> sampled = Sample(frame_number, settings, own_ratio);
  if (!sampled) return std::nullopt;
  UpdateMetadataOrDie(ANDROID_CONTROL_ZOOM_RATIO, *sampled, &settings);
  ScaleCropAndRegions(active_array_, own_ratio / *sampled, settings);
  return own_ratio;
}

std::optional<float> ZoomCurveSampler::Sample(int64_t frame_number, const CameraMetadata& settings, float own_ratio) {
  MutexLock lock(mutex_);
  const bool wanted = GetToggleZoomRequest(settings).enable == 1;
  const int32_t duration_ms = settings.GetFirst<int32_t>(tags::kZoomCurveDuration).value_or(0);
  const float target = settings.GetFirst<float>(tags::kToggleZoomTarget).value_or(0);
  // Once set, the latch holds until a request comes that does not ask for the zoom.
  capture_latched_ &= wanted;
  // The negated comparisons reject NaN along with zero and negative values. Without an interval no
  // start of frame can be predicted.
  if (!wanted || capture_latched_ || duration_ms < 1 || !(target > 0) || std::isinf(target) || !(own_ratio > 0) ||
      frame_intervals_.empty()) {
    curve_.reset();
    return std::nullopt;
  }
  capture_latched_ = settings.GetFirst<float>(tags::kRoiScale).value_or(0) > 0;
  if (capture_latched_) return std::nullopt;
  // The frames of one picture must all show the same.
  if (IsRequestingCapture(settings)) return curve_ ? std::optional(curve_->last_zoom_ratio) : std::nullopt;

  const int64_t interval = std::reduce(frame_intervals_.begin(), frame_intervals_.end()) / std::ssize(frame_intervals_);
  const int64_t predicted = last_sof_ + (frame_number - last_frame_number_) * interval;
  if (!curve_ || curve_->target_zoom_ratio != target) {
    // The curve starts one interval before the frame, so the first request already moves. With 33
    // ms intervals and 330 ms, progress starts at t = 0.1. A new target in mid-zoom starts a new
    // curve from the request's own ratio.
    curve_ = {predicted - interval, duration_ms * int64_t{1'000'000}, own_ratio, target, own_ratio};
  }
  const float progress = EvaluateZoomCurve(settings.GetFirst<uint8_t>(tags::kZoomCurveType).value_or(0),
                                           static_cast<float>(predicted - curve_->start_time) / curve_->duration);
  const float sampled =
      std::clamp(std::lerp(curve_->start_zoom_ratio, target, progress), zoom_ratio_range_.min, zoom_ratio_range_.max);
  // The request keeps its own ratio if that is close to the curve and strictly between the last
  // ratio and the target, so the zoom does not turn back. After 1.5 on the way to 2, a sample of
  // 1.6 leaves 1.605 alone. A fresh curve has the own ratio as its last, which makes the product
  // 0, so its first request gets the sample.
  const bool own_will_do =
      std::abs(sampled - own_ratio) < kCloseEnough && (own_ratio - target) * (own_ratio - curve_->last_zoom_ratio) < 0;
  curve_->last_zoom_ratio = own_will_do ? own_ratio : sampled;
  return own_will_do ? std::nullopt : std::optional(sampled);
}

}  // namespace rezaz
