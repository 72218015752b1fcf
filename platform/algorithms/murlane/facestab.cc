// Holds the first face of a video where it has been on the average.
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <iterator>
#include <map>
#include <utility>
#include <vector>

#include "platform/algorithms/murlane/node_kind.h"

namespace rezaz::murlane {
namespace {

enum Tag : CameraMetadataTagId {
  kSensorCrop = 1,
  kStabilizationOn = 7,
  kVideoMesh = 15,
  kFaceRects = 66,
};

constexpr std::array<float, 2> kMeshSpace = {8192, 6144};
constexpr float kCroppingRatio = 0.1f;
constexpr float kWholeView = 1 / (1 - 2 * kCroppingRatio) - 1;  // undoes the crop that follows the warp
constexpr size_t kKeptFrames = 64;                              // a video's frame comes long after its preview

using Point = std::array<float, 2>;  // in fractions of the sensor's crop

bool Accepts(std::string_view port, const MurFrame*) { return port == "frame_in"; }

class FaceStabilizer : public NodeAlgorithm {
 public:
  explicit FaceStabilizer(const Properties& properties) : properties_(properties) {}

  void Process(const FrameInputs& inputs, TaggedValues& answers) override {
    const TaggedValues& data = inputs.data;
    if (const auto mode = data.GetFirst<uint32_t>(kStabilizationOn)) is_on_ = *mode == 1;
    Learn(inputs.frame, data);
    answers.Set<float>(kVideoMesh, MakeMesh(is_on_ ? GetShift(inputs.frame) : Point()));
  }

 private:
  void Learn(int64_t frame, const TaggedValues& data) {
    const std::span<const float> box = data.Get<float>(kFaceRects);
    const std::span<const int32_t> crop = data.Get<int32_t>(kSensorCrop);
    if (box.size() < 4 || crop.size() != 4 || crop[2] <= 0 || crop[3] <= 0 || faces_.contains(frame)) return;
    Point& face = faces_[frame];
    for (size_t axis = 0; axis < 2; ++axis) {
      const float middle = (box[axis] + box[axis + 2]) / 2;
      face[axis] = (middle - static_cast<float>(crop[axis])) / static_cast<float>(crop[axis + 2]);
      sum_[axis] += face[axis];
    }
    ++count_;
    if (faces_.size() > kKeptFrames) faces_.erase(faces_.begin());
  }

  // The place of the face wavers a little from frame to frame, which the frames around this one even out. But they
  // don't count where the hand shakes: the picture would shake with it.
  Point GetShift(int64_t frame) const {
    constexpr float kWaver = 0.002f;
    const Point here = GetOffset(frame);
    Point shift = here;
    float count[2] = {1, 1};
    for (const int64_t distance : {1, 2}) {
      const Point before = GetOffset(frame - distance);
      const Point after = GetOffset(frame + distance);
      for (size_t axis = 0; axis < 2; ++axis) {
        if (std::abs((before[axis] + after[axis]) / 2 - here[axis]) > kWaver) continue;
        shift[axis] += before[axis] + after[axis];
        count[axis] += 2;
      }
    }
    for (size_t axis = 0; axis < 2; ++axis)
      shift[axis] = std::clamp(shift[axis] / count[axis], -kCroppingRatio, kCroppingRatio);
    return shift;
  }

  // How far the face is from its usual place. Where it is missed, it is taken to be between where it was before and
  // where it is next, as far as that is known. The picture glides back when nobody is left.
  Point GetOffset(int64_t frame) const {
    constexpr float kReach = 8;  // frames
    Point offset = {};
    float weights = 0;
    const auto add = [&](const std::pair<const int64_t, Point>& face) {
      const float weight = std::max(1 - static_cast<float>(std::abs(face.first - frame)) / kReach, 0.0f);
      for (size_t axis = 0; axis < 2; ++axis)
        offset[axis] += weight * (face.second[axis] - sum_[axis] / static_cast<float>(count_));
      weights += weight;
    };
    const auto next = faces_.lower_bound(frame);
    if (next != faces_.end()) add(*next);
    if (weights < 1 && next != faces_.begin()) add(*std::prev(next));
    for (float& axis : offset) axis /= std::max(weights, 1.0f);
    return offset;
  }

  // Displacements, all x and then all y.
  std::vector<float> MakeMesh(Point shift) const {
    const auto [columns, rows] = properties_.Get<std::array<int32_t, 2>>("mesh_size", {33, 33});
    if (columns < 2 || rows < 2) return {};
    const size_t count = size_t{1} * columns * rows;
    const float growth = is_on_ ? 0 : kWholeView;
    std::vector<float> mesh(2 * count);
    for (size_t i = 0; i < count; ++i) {
      const float x = static_cast<float>(i % columns) / static_cast<float>(columns - 1) - 0.5f;
      const float y = static_cast<float>(i / columns) / static_cast<float>(rows - 1) - 0.5f;
      mesh[i] = (shift[0] + growth * x) * kMeshSpace[0];
      mesh[count + i] = (shift[1] + growth * y) * kMeshSpace[1];
    }
    return mesh;
  }

  const Properties& properties_;
  bool is_on_ = false;
  std::map<int64_t, Point> faces_;  // by frame
  Point sum_ = {};                  // of all faces so far
  int64_t count_ = 0;
};

}  // namespace

const NodeKind kFacestab = {.accepts = Accepts, .make = MakeAlgorithm<FaceStabilizer>, .kept_answers = kKeptFrames};

}  // namespace rezaz::murlane
