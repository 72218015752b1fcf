#include "platform/algorithms/murlane/hand_movement.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <utility>

namespace rezaz::murlane {
namespace {

constexpr CameraMetadataTagId kSensorCrop = 1;
constexpr CameraMetadataTagId kExposureTime = 4;
constexpr CameraMetadataTagId kFocalLength = 21;
constexpr CameraMetadataTagId kSensorWidth = 23;
constexpr CameraMetadataTagId kActiveArraySize = 24;
constexpr CameraMetadataTagId kGyroX = 31;
constexpr CameraMetadataTagId kGyroY = 32;
constexpr CameraMetadataTagId kGyroTimestamp = 34;
constexpr CameraMetadataTagId kOisX = 37;
constexpr CameraMetadataTagId kOisY = 38;
constexpr CameraMetadataTagId kOisTimestamp = 39;
constexpr CameraMetadataTagId kStartOfExposure = 54;

constexpr int64_t kLongestGap = 100'000'000;  // ns between two samples of one movement
constexpr size_t kHistory = 64;               // samples

float Seconds(int64_t ns) { return static_cast<float>(ns) * 1e-9f; }

}  // namespace

void Rotation::Add(std::span<const int64_t> timestamps, std::span<const float> x, std::span<const float> y) {
  const size_t count = std::min({timestamps.size(), x.size(), y.size()});
  for (size_t i = 0; i < count; ++i) {
    Vector slope = last_slope_;
    if (i + 1 < count && timestamps[i + 1] > timestamps[i]) {
      const float step = Seconds(timestamps[i + 1] - timestamps[i]);
      slope = {(x[i + 1] - x[i]) / step, (y[i + 1] - y[i]) / step};
    }
    Add({timestamps[i], {x[i], y[i]}, {}}, slope);
  }
}

Vector Rotation::GetAngle(int64_t time) {
  if (samples_.empty()) return {};
  const Vector angle = Interpolate(time);
  if (!std::exchange(has_reference_, true)) reference_ = angle;
  return {angle.x - reference_.x, angle.y - reference_.y};
}

// `slope` is that of the rates after the sample. A frame brings only so many samples, and where some are missing the
// slopes at both ends say how the rates have gone on in between.
void Rotation::Add(Sample sample, Vector slope) {
  if (!samples_.empty() && sample.time <= samples_.back().time) return;
  if (!samples_.empty() && sample.time - samples_.back().time > kLongestGap) {
    samples_.clear();
    has_reference_ = false;
  }
  if (!samples_.empty()) {
    const Sample& last = samples_.back();
    const float step = Seconds(sample.time - last.time);
    const auto integrate = [&](float Vector::* axis) {
      const float mean = (last.rate.*axis + sample.rate.*axis) / 2;
      return last.angle.*axis + step * mean + step * step / 12 * (last_slope_.*axis - slope.*axis);
    };
    sample.angle = {integrate(&Vector::x), integrate(&Vector::y)};
    last_slope_ = {(sample.rate.x - last.rate.x) / step, (sample.rate.y - last.rate.y) / step};
  }
  samples_.push_back(sample);
  if (samples_.size() > kHistory) samples_.pop_front();
}

Vector Rotation::Interpolate(int64_t time) const {
  const auto after = std::ranges::lower_bound(samples_, time, {}, &Sample::time);
  const Sample& nearest = after == samples_.end() ? samples_.back() : *after;
  // Less than a period, unless the samples end too early. Where they stay away, the phone is taken to rest.
  const float step = Seconds(std::min(time - nearest.time, kLongestGap));
  return {nearest.angle.x + step * nearest.rate.x, nearest.angle.y + step * nearest.rate.y};
}

void LensShift::Add(std::span<const int64_t> timestamps, std::span<const float> x, std::span<const float> y) {
  const size_t count = std::min({timestamps.size(), x.size(), y.size()});
  for (size_t i = 0; i < count; ++i) {
    if (!samples_.empty() && timestamps[i] <= samples_.back().time) continue;
    samples_.push_back({timestamps[i], {x[i], y[i]}});
    if (samples_.size() > kHistory) samples_.pop_front();
  }
}

Vector LensShift::Get(int64_t time) const {
  const auto after = std::ranges::lower_bound(samples_, time, {}, &Sample::time);
  const Sample* const next = after != samples_.end() ? &*after : nullptr;
  const Sample* const last = after != samples_.begin() ? &*std::prev(after) : nullptr;
  const bool has_next = next != nullptr && next->time - time <= kLongestGap;
  const bool has_last = last != nullptr && time - last->time <= kLongestGap;
  if (!has_next || !has_last) return has_next ? next->shift : has_last ? last->shift : Vector();
  const float part = static_cast<float>(time - last->time) / static_cast<float>(next->time - last->time);
  return {std::lerp(last->shift.x, next->shift.x, part), std::lerp(last->shift.y, next->shift.y, part)};
}

void HandMovement::Add(const TaggedValues& data) {
  rotation_.Add(data.Get<int64_t>(kGyroTimestamp), data.Get<float>(kGyroX), data.Get<float>(kGyroY));
  lens_shift_.Add(data.Get<int64_t>(kOisTimestamp), data.Get<float>(kOisX), data.Get<float>(kOisY));
}

Vector HandMovement::GetShift(const TaggedValues& data, absl::FunctionRef<float(float)> get_followed) {
  const auto start = data.GetFirst<int64_t>(kStartOfExposure);
  const float pixels_per_radian = GetPixelsPerRadian(data);
  const std::span<const int32_t> crop = data.Get<int32_t>(kSensorCrop);
  if (!start || pixels_per_radian <= 0 || crop.size() != 4 || crop[2] <= 0 || crop[3] <= 0) return {};
  const int64_t middle = *start + data.GetFirst<uint32_t>(kExposureTime).value_or(0) / 2;
  const Vector turned = rotation_.GetAngle(middle) * pixels_per_radian;
  const Vector lens = lens_shift_.Get(middle);
  const auto width = static_cast<float>(crop[2]), height = static_cast<float>(crop[3]);
  const Vector shift = {(turned.x + lens.x) / width, (turned.y + lens.y) / height};
  rotation_.Follow(Vector(get_followed(shift.x) * width, get_followed(shift.y) * height) * (1 / pixels_per_radian));
  return shift;
}

float GetPixelsPerRadian(const TaggedValues& data) {
  const float sensor_width = data.GetFirst<float>(kSensorWidth).value_or(0);
  const float focal_length = data.GetFirst<float>(kFocalLength).value_or(0);
  const auto array_width = static_cast<float>(data.GetFirst<int32_t>(kActiveArraySize).value_or(0));
  return sensor_width > 0 ? focal_length / sensor_width * array_width : 0;
}

}  // namespace rezaz::murlane
