#include "rezaz/controllers/ltc/ltc_controller.h"

#include <algorithm>

#include "rezaz/api/log/log.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/util/saturating_cast.h"

namespace rezaz {
namespace {

std::string DescribeGolden(std::optional<float> sensitivity) {
  return sensitivity ? StrCat(", golden AF sensitivity: ", *sensitivity) : "";
}

class LtcLinearHandler : public LtcController {
 public:
  explicit LtcLinearHandler(const LtcLinearParams& params) : params_(params) {
    LOG(INFO) << "AF LTC, slope: " << params.slope << ", intercept: " << params.intercept
              << ", threshold: " << (params.threshold ? StrCat(*params.threshold) : "none")
              << DescribeGolden(params.golden_af_sensitivity);
  }

  Status UpdateTemperature(int64_t, Duration, float temperature) override {
    const bool is_cold = params_.threshold && temperature < *params_.threshold;
    offset_ = is_cold ? 0 : SaturatingCast<int32_t>(temperature * params_.slope + params_.intercept);
    return OkStatus();
  }
  int32_t GetLensPositionOffset() const override { return offset_; }
  std::optional<float> GetGoldenAfSensitivity() const override { return params_.golden_af_sensitivity; }
  void Reset() override { offset_ = 0; }

 private:
  const LtcLinearParams params_;
  int32_t offset_ = 0;
};

class LtcTemporalHandler : public LtcController {
 public:
  explicit LtcTemporalHandler(const LtcTemporalParams& params) : params_(params) {
    LOG(INFO) << "AF LTC, anchor_slope: " << params.anchor_slope
              << ", anchor_temperature: " << params.anchor_temperature << ", linear_slope: " << params.linear_slope
              << ", bucket_size: " << params.bucket_size << ", fill_rate: " << params.fill_rate
              << ", drain_rate: " << params.drain_rate << ", dt_threshold_ms: " << params.dt_threshold_ms
              << DescribeGolden(params.golden_af_sensitivity);
  }

  Status UpdateTemperature(int64_t update_time_ns, Duration streaming_time, float temperature) override {
    if (!state_) {
      state_ = StartCold(temperature);
    } else if (update_time_ns < state_->last_update_time_ns) {
      return InvalidArgumentError(
          "update_time_ns cannot be less than the value passed in the last call to UpdateTemperature.");
    } else if (streaming_time < state_->last_streaming_time) {
      return InvalidArgumentError(
          "streaming_time cannot be less than the value passed in the last call to UpdateTemperature.");
    } else {
      Advance(ToInt64Milliseconds(Nanoseconds(update_time_ns - state_->last_update_time_ns)),
              ToInt64Milliseconds(streaming_time - state_->last_streaming_time), temperature);
    }
    state_->last_update_time_ns = update_time_ns;
    state_->last_streaming_time = streaming_time;
    return OkStatus();
  }
  int32_t GetLensPositionOffset() const override { return state_ ? state_->base_offset + state_->temporal_offset : 0; }
  std::optional<float> GetGoldenAfSensitivity() const override { return params_.golden_af_sensitivity; }
  void Reset() override { state_.reset(); }

 private:
  struct State {
    int32_t base_offset = 0;
    int32_t temporal_offset = 0;
    float bucket_level = 0;
    std::optional<float> temperature_when_full = {};
    int64_t last_update_time_ns = 0;
    Duration last_streaming_time = {};
  };

  State StartCold(float temperature) const {
    return {SaturatingRound<int32_t>((temperature - params_.anchor_temperature) * params_.anchor_slope)};
  }

  void Advance(int64_t elapsed_ms, int64_t streaming_ms, float temperature) {
    State& state = *state_;
    const int64_t gap_ms = elapsed_ms - streaming_ms;
    const int64_t idle_ms = gap_ms >= params_.dt_threshold_ms ? std::max<int64_t>(gap_ms, 0) : 0;
    state.bucket_level =
        std::clamp(state.bucket_level + params_.fill_rate * streaming_ms - params_.drain_rate * idle_ms, 0.0F,
                   params_.bucket_size);
    if (idle_ms > 0 && state.bucket_level <= 0) {
      state = StartCold(temperature);
      return;
    }
    if (idle_ms > 0) state.base_offset += state.temporal_offset;  // so that the sum does not jump
    if (state.bucket_level < params_.bucket_size) {
      state.temperature_when_full.reset();
    } else if (idle_ms > 0 || !state.temperature_when_full) {
      state.temperature_when_full = temperature;
    }
    const float warming = temperature - state.temperature_when_full.value_or(temperature);
    state.temporal_offset = SaturatingRound<int32_t>(params_.linear_slope * warming);
  }

  const LtcTemporalParams params_;
  std::optional<State> state_;
};

}  // namespace

std::unique_ptr<LtcController> MakeLtcController(const LtcParams& params) {
  if (const auto* linear = std::get_if<LtcLinearParams>(&params.model)) {
    return std::make_unique<LtcLinearHandler>(*linear);
  }
  return std::make_unique<LtcTemporalHandler>(std::get<LtcTemporalParams>(params.model));
}

}  // namespace rezaz
