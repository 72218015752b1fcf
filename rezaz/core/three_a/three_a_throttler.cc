/*
 * Turns the power throttle's answers into a replacement frame rate range for the sensor and a
 * per-request verdict on whether 3A runs. The range depends on the request and the throttle alone,
 * while Decide works on the 3A rate and skip factor kept between requests. Start must come first,
 * because the 3A rate is a divisor and is zero until then. A throttle limit replaces that rate
 * until another limit or Start does.
 */
#include "rezaz/core/three_a/three_a_throttler.h"

#include <algorithm>
#include <utility>

#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/util/saturating_cast.h"

namespace rezaz {

std::optional<ThreeAThrottler::FpsRange> ReadTargetFpsRange(const CameraMetadata& settings) {
  const auto values = settings.GetEntryData<int32_t>(ANDROID_CONTROL_AE_TARGET_FPS_RANGE);
  if (values.size() < 2) return std::nullopt;
  return ThreeAThrottler::FpsRange{values[0], values[1]};
}

ThreeAThrottler::ThreeAThrottler(Options options, const EffectivePowerMode& power_mode)
    : options_(std::move(options)), power_mode_(power_mode) {}

void ThreeAThrottler::Start(float max_frame_rate, float max_3a_rate) {
  max_frame_rate_ = max_frame_rate;
  current_3a_max_rate_fps_ = max_3a_rate;
  frame_skip_factor_ = 1;
}

std::optional<ThreeAThrottler::FpsRange> ThreeAThrottler::ThrottleFpsRange(const CameraMetadata& settings,
                                                                           int64_t frame_number) const {
  FpsRange range = ReadTargetFpsRange(settings).value_or(FpsRange());
  const std::optional<float> limit =
      power_mode_.Ask(ThrottleFeature::kGlobalFrameRate, frame_number, &settings).frame_rate_limit();
  // A limit of 24 turns 15 to 30 into 15 to 24, and 30 to 60 into 24 to 24, so that min never
  // exceeds max.
  const bool limited = limit.has_value() && *limit < static_cast<float>(range.max);
  if (limited) {
    range.max = SaturatingCast<int32_t>(*limit);
    range.min = std::min(range.min, range.max);
  }
  if (options_.fixed_frame_rate && range.min >= 1 && range.max >= 1) return FpsRange{range.max, range.max};
  return limited ? std::optional(range) : std::nullopt;
}

ThrottleControl ThreeAThrottler::Decide(const ThreeARequestHead& request, Duration frame_duration) {
  if (!options_.has_power_throttle) return {};
  const auto ask = [&](ThrottleFeature feature) {
    return power_mode_.Ask(feature, request.frame_number, request.settings.get());
  };

  const ThrottleDecision decision = ask(ThrottleFeature::kThreeA);
  if (const std::optional<float> limit = decision.frame_rate_limit()) LimitRate(*limit);
  // A known duration overrides the factor LimitRate has just derived from the mode's highest rate;
  // with zero the stored factor stands.
  if (frame_duration > ZeroDuration()) frame_skip_factor_ = GetSkipFactor(Seconds(1) / frame_duration);

  // Frames of a batch share one run and so one verdict: with batches of 4, frames 8 to 11 are run
  // 2, which a factor of 2 lets through, and 12 to 15 are run 3, which it skips.
  const int64_t run = options_.batch_size > 1 ? request.frame_number / options_.batch_size : request.request_id;
  const bool no_statistics = ask(ThrottleFeature::kAeAwbStats).IsBypass();
  return {.skip_3a = decision.IsBypass() || run % frame_skip_factor_ != 0,
          .frame_skip_factor = frame_skip_factor_,
          .ae_awb_stats_throttled = no_statistics,
          .ae_stats_throttled = !no_statistics && ask(ThrottleFeature::kAeStats).IsBypass(),
          .awb_stats_throttled = !no_statistics && ask(ThrottleFeature::kAwbStats).IsBypass(),
          .max_3a_fps = SaturatingCast<int32_t>(current_3a_max_rate_fps_)};
}

void ThreeAThrottler::LimitRate(float fps) {
  if (fps != current_3a_max_rate_fps_) LOG(INFO) << options_.name << ": updating 3A max FPS to " << fps;
  current_3a_max_rate_fps_ = fps;
  CHECK_GT(current_3a_max_rate_fps_, 0) << "Invalid updated_fps from thermal policy";
  frame_skip_factor_ = std::max(frame_skip_factor_, GetSkipFactor(max_frame_rate_));
}

uint32_t ThreeAThrottler::GetSkipFactor(float sensor_fps) const {
  // At 60 fps with 3A at 15, the factor is 4, or 2 with batches of 2. The floor of 1 keeps
  // Decide's modulo from dividing by zero.
  return std::max(1u, SaturatingRound<uint32_t>(sensor_fps / current_3a_max_rate_fps_ / options_.batch_size));
}

}  // namespace rezaz
