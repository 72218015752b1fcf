// The stabilising node. It adds up how far the phone has turned, and moves each picture back by that; the preview only
// by half, so that nobody takes the one mesh for the other.
#include <algorithm>
#include <array>
#include <cmath>
#include <deque>
#include <map>
#include <utility>

#include "platform/algorithms/murlane/node_kind.h"

namespace rezaz::murlane {
namespace {

// Tags.
constexpr CameraMetadataTagId kSensorCrop = 1;
constexpr CameraMetadataTagId kExposureTime = 4;
constexpr CameraMetadataTagId kStabilizationOn = 7;
constexpr CameraMetadataTagId kPreviewMesh = 14;
constexpr CameraMetadataTagId kVideoMesh = 15;
constexpr CameraMetadataTagId kFocalLength = 21;
constexpr CameraMetadataTagId kSensorWidth = 23;
constexpr CameraMetadataTagId kActiveArraySize = 24;
constexpr CameraMetadataTagId kGyroX = 31;
constexpr CameraMetadataTagId kGyroY = 32;
constexpr CameraMetadataTagId kGyroTimestamp = 34;
constexpr CameraMetadataTagId kCropMargin = 36;
constexpr CameraMetadataTagId kOisX = 37;
constexpr CameraMetadataTagId kOisY = 38;
constexpr CameraMetadataTagId kOisTimestamp = 39;
constexpr CameraMetadataTagId kStartOfExposure = 54;
constexpr CameraMetadataTagId kScalerCrop = 61;
constexpr CameraMetadataTagId kTrackedPoint = 111;
constexpr CameraMetadataTagId kDeblurKernel = 130;
constexpr CameraMetadataTagId kMotionBlurKernel = 131;
constexpr CameraMetadataTagId kInputMesh = 143;
constexpr CameraMetadataTagId kMotionStatus = 170;
constexpr CameraMetadataTagId kCropCenter = 193;

// Ports.
constexpr std::string_view kSubjectMask = "external_subject_mask";
constexpr std::string_view kForegroundMask = "fg_mask";
constexpr std::string_view kPorts[] = {"frame_in",     "low_res_yuv_lead",       "low_res_yuv_follower",
                                       kSubjectMask,   "ztnr_motion_vector_map", "zavav_merging_weight_map",
                                       kForegroundMask};

constexpr char kFrameDelay[] = "vendor.debug.camera.eis.framedelay";
constexpr char kPreviewMargin[] = "vendor.camera.sim.preview_margin";
constexpr SystemProperty kSystemProperties[] = {
    {"persist.vendor.camera.eis.fluxscope", MetadataType::Bool},
    {"persist.vendor.camera.eis.zoomeis", MetadataType::Bool},
    {"persist.vendor.camera.eis.useopt", MetadataType::Bool},
    {"persist.vendor.camera.eis.useldc", MetadataType::Bool},
    {"persist.vendor.camera.eis.useperlinefov", MetadataType::Bool},
    {"persist.vendor.camera.eis.modeswitch", MetadataType::Bool},
    {"persist.vendor.camera.eis.trans_correction", MetadataType::Bool},
    {"persist.vendor.camera.eis.vcmdelay", MetadataType::Int32},
    {"persist.vendor.camera.eis.offlinevcmdelay", MetadataType::Int32},
    {"persist.vendor.camera.eis.stabmode", MetadataType::Uint32},
    {kPreviewMargin, MetadataType::Float},
};

constexpr size_t kKeptFrames = 64;  // a video's frame is asked for up to 44 frames after its preview

struct Vector {
  float x = 0;
  float y = 0;

  friend Vector operator*(Vector v, float factor) { return {v.x * factor, v.y * factor}; }
};

// The coordinates of meshes, whatever the frame's size.
constexpr Vector kMeshSpace = {8192, 6144};
constexpr float kLargestShift = 1.0f / 16;  // of the frame

constexpr int64_t kLongestGap = 100'000'000;  // ns between two samples of one movement
constexpr size_t kHistory = 64;               // samples

// How far the phone has turned, from the rates of its gyroscope.
class Rotation {
 public:
  void Add(std::span<const int64_t> timestamps, std::span<const float> x, std::span<const float> y) {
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

  bool empty() const { return samples_.empty(); }
  Vector rate() const { return empty() ? Vector() : samples_.back().rate; }

  // Against the first angle that was asked for, in radians.
  Vector GetAngle(int64_t time) {
    if (empty()) return {};
    const Vector angle = Interpolate(time);
    if (!std::exchange(has_reference_, true)) reference_ = angle;
    return {angle.x - reference_.x, angle.y - reference_.y};
  }

 private:
  struct Sample {
    int64_t time;
    Vector rate;
    Vector angle;
  };

  static float Seconds(int64_t ns) { return static_cast<float>(ns) * 1e-9f; }

  // `slope` is that of the rates after the sample. A frame brings only so many samples, and where some are missing the
  // slopes at both ends say how the rates have gone on in between.
  void Add(Sample sample, Vector slope) {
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

  Vector Interpolate(int64_t time) const {
    const auto after = std::ranges::lower_bound(samples_, time, {}, &Sample::time);
    const Sample& nearest = after == samples_.end() ? samples_.back() : *after;
    const float step = Seconds(time - nearest.time);  // less than a period, unless the samples end too early
    return {nearest.angle.x + step * nearest.rate.x, nearest.angle.y + step * nearest.rate.y};
  }

  std::deque<Sample> samples_;
  Vector last_slope_;  // of the rates before the last sample
  bool has_reference_ = false;
  Vector reference_;
};

// How far the lens has moved the picture to hold it still. It stops at the end of its reach and sets off again within a
// frame. The last samples that come with a frame are later than its exposure, whose own may have come with the frame
// before.
class LensShift {
 public:
  void Add(std::span<const int64_t> timestamps, std::span<const float> x, std::span<const float> y) {
    const size_t count = std::min({timestamps.size(), x.size(), y.size()});
    for (size_t i = 0; i < count; ++i) {
      if (!samples_.empty() && timestamps[i] <= samples_.back().time) continue;
      samples_.push_back({timestamps[i], {x[i], y[i]}});
      if (samples_.size() > kHistory) samples_.pop_front();
    }
  }

  // In pixels of the sensor. A lens that is not read rests in the middle.
  Vector Get(int64_t time) const {
    const auto after = std::ranges::lower_bound(samples_, time, {}, &Sample::time);
    const Sample* const next = after != samples_.end() ? &*after : nullptr;
    const Sample* const last = after != samples_.begin() ? &*std::prev(after) : nullptr;
    const bool has_next = next != nullptr && next->time - time <= kLongestGap;
    const bool has_last = last != nullptr && time - last->time <= kLongestGap;
    if (!has_next || !has_last) return has_next ? next->shift : has_last ? last->shift : Vector();
    const float part = static_cast<float>(time - last->time) / static_cast<float>(next->time - last->time);
    return {std::lerp(last->shift.x, next->shift.x, part), std::lerp(last->shift.y, next->shift.y, part)};
  }

 private:
  struct Sample {
    int64_t time;
    Vector shift;
  };

  std::deque<Sample> samples_;
};

// What is done to a frame.
struct Correction {
  Vector shift;      // by which the picture has moved, in fractions of the frame
  float growth = 0;  // without stabilisation: by which the mesh undoes the crop that follows it
};

class Stabilizer : public NodeAlgorithm {
 public:
  explicit Stabilizer(const Properties& properties) : properties_(properties) {}

  // The call for the video's frame, which the call for the preview has worked out long before. Where there was none, as
  // for a preview that was dropped, the frame goes like the one before it.
  void Process(const FrameInputs& inputs, TaggedValues& answers) override {
    if (!answers.GetBytes(kVideoMesh).empty()) return;
    if (inputs.data.GetFirst<uint32_t>(kStabilizationOn)) return ProcessData(inputs, answers);
    const auto after = corrections_.upper_bound(inputs.frame);
    Answer(after != corrections_.begin() ? std::prev(after)->second : Correction(), inputs, answers);
  }

  void ProcessData(const FrameInputs& inputs, TaggedValues& answers) override {
    const TaggedValues& data = inputs.data;
    rotation_.Add(data.Get<int64_t>(kGyroTimestamp), data.Get<float>(kGyroX), data.Get<float>(kGyroY));
    lens_shift_.Add(data.Get<int64_t>(kOisTimestamp), data.Get<float>(kOisX), data.Get<float>(kOisY));
    const float margin = GetMargin();
    const Correction correction = data.GetFirst<uint32_t>(kStabilizationOn) == 1
                                      ? Correction{.shift = GetShift(data)}
                                      : Correction{.growth = 1 / (1 - 2 * margin) - 1};
    corrections_[inputs.frame] = correction;
    if (corrections_.size() > kKeptFrames) corrections_.erase(corrections_.begin());
    Answer(correction, inputs, answers);
    FillForegroundMask(inputs);
  }

  TaggedValues GetGeneralAnswers() const override {
    TaggedValues answers;
    answers.Set<float>(kCropMargin, GetMargin());
    return answers;
  }

  std::optional<uint32_t> GetOwnProperty(std::string_view name) const override {
    return name == "num_lookahead_frames" ? std::optional(GetFrameDelay()) : std::nullopt;
  }

 private:
  uint32_t GetFrameDelay() const { return properties_.Get<uint32_t>(kFrameDelay); }
  float GetMargin() const { return GetFrameDelay() != 0 ? 0.125f : properties_.Get<float>(kPreviewMargin); }

  static float GetPixelsPerRadian(const TaggedValues& data) {
    const float sensor_width = data.GetFirst<float>(kSensorWidth).value_or(0);
    const float focal_length = data.GetFirst<float>(kFocalLength).value_or(0);
    const auto array_width = static_cast<float>(data.GetFirst<int32_t>(kActiveArraySize).value_or(0));
    return sensor_width > 0 ? focal_length / sensor_width * array_width : 0;
  }

  // In fractions of the sensor's crop.
  Vector GetShift(const TaggedValues& data) {
    const auto start = data.GetFirst<int64_t>(kStartOfExposure);
    const std::span<const int32_t> crop = data.Get<int32_t>(kSensorCrop);
    if (!start || crop.size() != 4 || crop[2] <= 0 || crop[3] <= 0) return {};
    const int64_t middle = *start + data.GetFirst<uint32_t>(kExposureTime).value_or(0) / 2;
    const Vector turned = rotation_.GetAngle(middle) * GetPixelsPerRadian(data);
    const Vector lens = lens_shift_.Get(middle);
    return {(turned.x + lens.x) / static_cast<float>(crop[2]), (turned.y + lens.y) / static_cast<float>(crop[3])};
  }

  void Answer(const Correction& correction, const FrameInputs& inputs, TaggedValues& answers) const {
    const TaggedValues& data = inputs.data;
    const Vector preview = Limit(correction.shift * 0.5f);
    const std::span<const float> input_mesh = data.Get<float>(kInputMesh);
    if (input_mesh.empty()) MakeMesh(preview, correction.growth, {}, kPreviewMesh, answers);  // else nobody wants it
    MakeMesh(Limit(correction.shift), correction.growth, input_mesh, kVideoMesh, answers);

    std::array center = {0.5f, 0.5f};
    const std::span<const int32_t> sensor = data.Get<int32_t>(kSensorCrop);
    const std::span<const int32_t> shown = data.Get<int32_t>(kScalerCrop);
    if (sensor.size() == 4 && shown.size() == 4 && shown[2] > 0 && shown[3] > 0) {
      center[0] += preview.x * static_cast<float>(sensor[2]) / static_cast<float>(shown[2]);
      center[1] += preview.y * static_cast<float>(sensor[3]) / static_cast<float>(shown[3]);
    }
    answers.Set<float>(kTrackedPoint, center);
    answers.Set<float>(kCropCenter, center);

    const Vector rate = rotation_.rate();
    const float exposure = static_cast<float>(data.GetFirst<uint32_t>(kExposureTime).value_or(0)) * 1e-9f;
    const Vector blur = rate * (exposure * GetPixelsPerRadian(data));
    answers.Set<float>(kDeblurKernel, std::array{blur.x, blur.y});
    answers.Set<float>(kMotionBlurKernel, std::array{blur.x, blur.y});
    answers.Set<float>(kMotionStatus, std::array{std::max(std::abs(rate.x), std::abs(rate.y)), 0.0f, 0.0f, 0.0f, 0.0f});
  }

  static Vector Limit(Vector shift) {
    return {std::clamp(shift.x, -kLargestShift, kLargestShift), std::clamp(shift.y, -kLargestShift, kLargestShift)};
  }

  // Displacements, all x and then all y. `input`, which may be empty, holds positions instead, and is moved on.
  void MakeMesh(Vector shift, float growth, std::span<const float> input, CameraMetadataTagId tag,
                TaggedValues& answers) const {
    const auto [columns, rows] = properties_.Get<std::array<int32_t, 2>>("mesh_size", {33, 33});
    if (columns < 2 || rows < 2) return;
    const size_t count = size_t{1} * columns * rows;
    const std::span<float> mesh = answers.Make<float>(tag, 2 * count);
    const std::vector<float> x = SpreadEvenly(columns);
    const std::vector<float> y = SpreadEvenly(rows);
    for (int32_t row = 0; row < rows; ++row) {
      const size_t start = size_t{1} * row * columns;
      const std::span<float> across = mesh.subspan(start, columns);
      const std::span<float> down = mesh.subspan(count + start, columns);
      for (int32_t i = 0; i < columns; ++i) across[i] = (shift.x + growth * (x[i] - 0.5f)) * kMeshSpace.x;
      std::ranges::fill(down, (shift.y + growth * (y[row] - 0.5f)) * kMeshSpace.y);
      if (input.size() != mesh.size()) continue;
      for (int32_t i = 0; i < columns; ++i) across[i] += input[start + i] - x[i] * (kMeshSpace.x - 1);
      for (int32_t i = 0; i < columns; ++i) down[i] += input[count + start + i] - y[row] * (kMeshSpace.y - 1);
    }
  }

  static void FillForegroundMask(const FrameInputs& inputs) {
    const MappedFrame* const mask = inputs.GetPort(kForegroundMask);
    if (mask == nullptr) return;
    const MappedFrame* const subject = inputs.GetPort(kSubjectMask);
    const MurFrame& target = mask->description();
    for (uint32_t y = 0; y < target.height[0]; ++y) {
      uint8_t* const row = mask->plane(0) + y * target.stride[0];
      if (subject == nullptr) {
        std::fill_n(row, target.width[0], 0);
        continue;
      }
      const MurFrame& source = subject->description();
      const uint8_t* const source_row = subject->plane(0) + y * source.height[0] / target.height[0] * source.stride[0];
      for (uint32_t x = 0; x < target.width[0]; ++x) row[x] = source_row[x * source.width[0] / target.width[0]];
    }
  }

  const Properties& properties_;
  Rotation rotation_;
  LensShift lens_shift_;
  std::map<int64_t, Correction> corrections_;  // by frame
};

bool Accepts(std::string_view port, const MurFrame*) { return std::ranges::find(kPorts, port) != std::end(kPorts); }

}  // namespace

const NodeKind kEis = {.accepts = Accepts,
                       .make = MakeAlgorithm<Stabilizer>,
                       .system_properties = kSystemProperties,
                       .kept_answers = kKeptFrames};

}  // namespace rezaz::murlane
