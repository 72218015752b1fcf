// The rectifying node. A wide lens draws a face wider, the further to the side it stands. Near such a face this moves
// the picture together sideways, so that it comes out with its own width, and as high as before.
#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <optional>
#include <utility>
#include <vector>

#include "platform/algorithms/murlane/node_kind.h"

namespace rezaz::murlane {
namespace {

constexpr CameraMetadataTagId kSensorCrop = 1;
constexpr CameraMetadataTagId kCameraId = 13;
constexpr CameraMetadataTagId kMesh = 14;
constexpr CameraMetadataTagId kFocalLength = 21;
constexpr CameraMetadataTagId kSensorWidth = 23;
constexpr CameraMetadataTagId kActiveArraySize = 24;
constexpr CameraMetadataTagId kStartOfExposure = 54;
constexpr CameraMetadataTagId kFaceRectangles = 66;
constexpr CameraMetadataTagId kFaceIds = 67;

constexpr std::string_view kBlendingMask = "fluxscope_blending_mask";
constexpr std::string_view kPorts[] = {"frame_in", "frame_in_follower", "external_subject_mask",
                                       "ztnr_motion_vector_map", kBlendingMask};

// Positions of the last vertex, whatever the frame's size.
constexpr float kMeshWidth = 8191;
constexpr float kMeshHeight = 6143;

constexpr float kMostStretch = 0.2f;  // An ultra-wide lens has more, but the things beside the face pay for it.
constexpr float kFullyWithin = 0.6f;  // these two in widths of the face, from its middle
constexpr float kNoneBeyond = 1.2f;
constexpr float kNearBorder = 0.4f;    // in widths of the face, too
constexpr float kGrowingTime = 250e6;  // nanoseconds until a face is fully rectified
constexpr float kMissingTime = 300e6;  // nanoseconds for which one that is no longer seen is still there
constexpr uint8_t kHalf = 128;

// In fractions of the frame, but for the aspect ratio.
struct Face {
  float GetShift(float frame_x, float frame_y) const {
    const float dx = frame_x - x;
    const float distance = std::hypot(dx, (frame_y - y) / aspect_ratio) / width;
    const float weight = std::clamp((kNoneBeyond - distance) / (kNoneBeyond - kFullyWithin), 0.0f, 1.0f);
    // Nothing can be fetched from beyond the border.
    const float to_border = std::min(frame_x, 1 - frame_x) / (kNearBorder * width);
    return stretch * weight * std::min(to_border, 1.0f) * dx;
  }

  float x;
  float y;
  float width;
  float aspect_ratio;  // of the frame
  float stretch;       // by what share the lens has drawn it too wide for its height
};

// Of a face at that pixel of the sensor. A lens draws it out by 1 / cos of its angle, sideways and in height.
float GetStretch(const TaggedValues& data, float x, float y) {
  const std::span<const int32_t> array = data.Get<int32_t>(kActiveArraySize);
  const float focal_length = data.GetFirst<float>(kFocalLength).value_or(0);
  if (array.size() != 2 || array[0] <= 0 || focal_length <= 0) return 0;
  const float pixel = data.GetFirst<float>(kSensorWidth).value_or(0) / static_cast<float>(array[0]);
  const auto draw_out = [&](float place, int32_t size) {
    return std::hypot(1.0f, (place - static_cast<float>(size) / 2) * pixel / focal_length);
  };
  return std::clamp(draw_out(x, array[0]) / draw_out(y, array[1]) - 1, 0.0f, kMostStretch);
}

// By their ids.
std::map<int32_t, Face> GetFaces(const TaggedValues& data) {
  const std::span<const int32_t> crop = data.Get<int32_t>(kSensorCrop);
  if (crop.size() != 4 || crop[2] <= 0 || crop[3] <= 0) return {};
  const auto left = static_cast<float>(crop[0]);
  const auto top = static_cast<float>(crop[1]);
  const auto width = static_cast<float>(crop[2]);
  const auto height = static_cast<float>(crop[3]);
  const std::span<const float> corners = data.Get<float>(kFaceRectangles);
  const std::span<const int32_t> ids = data.Get<int32_t>(kFaceIds);
  std::map<int32_t, Face> faces;
  for (size_t i = 0; i + 4 <= corners.size() && i / 4 < ids.size(); i += 4) {
    const float face_width = corners[i + 2] - corners[i];
    if (face_width <= 0) continue;
    const float x = (corners[i] + corners[i + 2]) / 2;
    const float y = (corners[i + 1] + corners[i + 3]) / 2;
    faces[ids[i / 4]] = {.x = (x - left) / width,
                         .y = (y - top) / height,
                         .width = face_width / width,
                         .aspect_ratio = width / height,
                         .stretch = GetStretch(data, x, y)};
  }
  return faces;
}

class Rectifier : public NodeAlgorithm {
 public:
  explicit Rectifier(const Properties& properties) : properties_(properties) {}

  // The mesh holds positions, all x and then all y.
  void Process(const FrameInputs& inputs, TaggedValues& answers) override {
    const auto [columns, rows] = properties_.Get<std::array<int32_t, 2>>("mesh_size", {33, 33});
    if (columns < 2 || rows < 2) return;
    FollowFaces(inputs.data);
    const size_t count = size_t{1} * columns * rows;
    const std::span<float> mesh = answers.Make<float>(kMesh, 2 * count);
    const std::vector<float> x = SpreadEvenly(columns);
    const std::vector<float> y = SpreadEvenly(rows);
    for (int32_t row = 0; row < rows; ++row) {
      const size_t start = size_t{1} * row * columns;
      const std::span<float> across = mesh.subspan(start, columns);
      std::ranges::copy(x, across.begin());
      for (const auto& [id, followed] : faces_) {
        for (int32_t i = 0; i < columns; ++i) across[i] += followed.strength * followed.face.GetShift(x[i], y[row]);
      }
      for (float& position : across) position *= kMeshWidth;
      std::ranges::fill(mesh.subspan(count + start, columns), y[row] * kMeshHeight);
    }
    if (const MappedFrame* const mask = inputs.GetPort(kBlendingMask)) Fill(*mask);
  }

 private:
  struct FollowedFace {
    Face face;  // the latest
    float strength = 0;
    int64_t last_seen = 0;
  };

  // The picture moves little by little, or it would jump where a face comes or goes. So what is taken for a face in a
  // single frame hardly bends the things around it, and one that is missed in a few frames does not make them shake.
  // After a pause, and through another lens, there is nothing to jump from.
  void FollowFaces(const TaggedValues& data) {
    const std::map<int32_t, Face> seen = GetFaces(data);
    const auto camera = data.GetFirst<uint32_t>(kCameraId);
    const int64_t time = data.GetFirst<int64_t>(kStartOfExposure).value_or(last_time_);
    const float elapsed = static_cast<float>(time - std::exchange(last_time_, time));
    const float step = std::exchange(camera_, camera) == camera ? elapsed / kGrowingTime : 1;
    for (const auto& [id, face] : seen) {
      faces_[id].face = face;
      faces_[id].last_seen = time;
    }
    for (auto& [id, followed] : faces_) {
      const bool is_seen = seen.contains(id);
      const bool is_missed = !is_seen && step < 1 && static_cast<float>(time - followed.last_seen) < kMissingTime;
      if (!is_missed) followed.strength = std::clamp(followed.strength + (is_seen ? step : -step), 0.0f, 1.0f);
    }
    std::erase_if(faces_, [](const auto& entry) { return entry.second.strength == 0; });
  }

  static void Fill(const MappedFrame& image) {
    const MurFrame& description = image.description();
    for (uint32_t plane = 0; plane < description.num_planes; ++plane) {
      for (uint32_t y = 0; y < description.height[plane]; ++y) {
        std::fill_n(image.plane(plane) + y * description.stride[plane], description.stride[plane], kHalf);
      }
    }
  }

  const Properties& properties_;
  std::map<int32_t, FollowedFace> faces_;
  int64_t last_time_ = 0;
  std::optional<uint32_t> camera_;
};

bool Accepts(std::string_view port, const MurFrame*) { return std::ranges::find(kPorts, port) != std::end(kPorts); }

}  // namespace

const NodeKind kRectiface = {.accepts = Accepts, .make = MakeAlgorithm<Rectifier>};

}  // namespace rezaz::murlane
