// The stabilising node. It adds up how far the phone has turned, and moves each picture back by that; the preview only
// by half, so that nobody takes the one mesh for the other.
#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <utility>

#include "platform/algorithms/murlane/hand_movement.h"
#include "platform/algorithms/murlane/node_kind.h"

namespace rezaz::murlane {
namespace {

// Tags.
constexpr CameraMetadataTagId kSensorCrop = 1;
constexpr CameraMetadataTagId kExposureTime = 4;
constexpr CameraMetadataTagId kStabilizationOn = 7;
constexpr CameraMetadataTagId kPreviewMesh = 14;
constexpr CameraMetadataTagId kVideoMesh = 15;
constexpr CameraMetadataTagId kCropMargin = 36;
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

// The coordinates of meshes, whatever the frame's size.
constexpr Vector kMeshSpace = {8192, 6144};
constexpr float kLargestShift = 1.0f / 16;  // of the frame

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
    hand_.Add(data);
    const float margin = GetMargin();
    const auto get_followed = [margin](float shift) { return GetFollowed(shift, margin); };
    const Correction correction = data.GetFirst<uint32_t>(kStabilizationOn) == 1
                                      ? Correction{.shift = hand_.GetShift(data, get_followed)}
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

  // How much of a correction the next picture does without, so that it goes along evenly with a phone that turns, and
  // is held still again behind that. Where no crop hides the border of a corrected picture, it finds back to the
  // middle.
  static float GetFollowed(float shift, float margin) {
    constexpr float kMost = 0.3f;
    const float held = std::min(margin, kLargestShift) / 2;
    const float corrected = std::clamp(shift, -kLargestShift, kLargestShift);
    const float beyond = corrected - std::clamp(corrected, -held, held);
    const float part = beyond / (kLargestShift - held);
    return shift - corrected + kMost * part * part * beyond;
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

    const Vector rate = hand_.rate();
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
  HandMovement hand_;
  std::map<int64_t, Correction> corrections_;  // by frame
};

bool Accepts(std::string_view port, const MurFrame*) { return std::ranges::find(kPorts, port) != std::end(kPorts); }

}  // namespace

const NodeKind kEis = {.accepts = Accepts,
                       .make = MakeAlgorithm<Stabilizer>,
                       .system_properties = kSystemProperties,
                       .kept_answers = kKeptFrames};

}  // namespace rezaz::murlane
