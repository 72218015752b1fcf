// Holds the first face of a video where it has been on the average, and the room still where none is seen.
#include <algorithm>
#include <array>
#include <cstdlib>
#include <functional>
#include <iterator>
#include <map>
#include <utility>
#include <vector>

#include "platform/algorithms/murlane/hand_movement.h"
#include "platform/algorithms/murlane/node_kind.h"

namespace rezaz::murlane {
namespace {

enum Tag : CameraMetadataTagId {
  kSensorCrop = 1,
  kStabilizationOn = 7,
  kVideoMesh = 15,
  kStartOfExposure = 54,
  kFaceRects = 66,
};

constexpr std::array<float, 2> kMeshSpace = {8192, 6144};
constexpr float kCroppingRatio = 0.1f;
constexpr float kWholeView = 1 / (1 - 2 * kCroppingRatio) - 1;  // undoes the crop that follows the warp
constexpr size_t kKeptFrames = 64;                              // a video's frame comes long after its preview

bool Accepts(std::string_view port, const MurFrame*) { return port == "frame_in"; }

class FaceStabilizer : public NodeAlgorithm {
 public:
  explicit FaceStabilizer(const Properties& properties) : properties_(properties) {}

  // The call for the video's frame comes later and brings no data.
  void Process(const FrameInputs& inputs, TaggedValues& answers) override {
    if (const auto mode = inputs.data.GetFirst<uint32_t>(kStabilizationOn)) {
      is_on_ = *mode == 1;
      Follow(inputs.frame, inputs.data);
    }
    answers.Set<float>(kVideoMesh, MakeMesh(is_on_ ? GetShift(inputs.frame) : Vector()));
  }

 private:
  // Of the picture, in fractions of the sensor's crop like all here.
  struct Movement {
    Vector hand;  // in all frames so far
    Vector rest;  // to where the face has its usual place
  };

  void Follow(int64_t frame, const TaggedValues& data) {
    constexpr float kTowardsMiddle = 0.01f;  // parts of the way in a frame, while no face is seen
    constexpr int64_t kPause = 400'000'000;  // ns
    constexpr int kRemembered = 100;         // faces
    constexpr float kHurry = 0.1f;           // parts of the way in a frame, to a face that is out of reach
    const int64_t start = data.GetFirst<int64_t>(kStartOfExposure).value_or(0);
    const bool has_paused = start - std::exchange(last_start_, start) > kPause;
    hand_.Add(data);
    const Vector moved = hand_.GetShift(data, std::identity());  // since the last frame
    const std::span<const float> box = data.Get<float>(kFaceRects);
    const std::span<const int32_t> crop = data.Get<int32_t>(kSensorCrop);
    const bool has_face = box.size() >= 4 && crop.size() == 4 && crop[2] > 0 && crop[3] > 0;
    if (has_face) faces_ = std::min(faces_ + 1, kRemembered);
    const auto follow = [&](int axis, float Vector::* part) {
      float& hand = movement_.hand.*part;
      float& rest = movement_.rest.*part;
      hand += moved.*part;
      float shift = (hand + rest) * (1 - kTowardsMiddle);
      if (has_face) {
        const float middle = (box[axis] + box[axis + 2]) / 2;
        const float place = (middle - static_cast<float>(crop[axis])) / static_cast<float>(crop[axis + 2]);
        usual_place_.*part += (place - usual_place_.*part) / static_cast<float>(faces_);
        shift = place - usual_place_.*part;
        // Where the picture can't follow, it would shake with the hand until the face's new place is the usual one.
        usual_place_.*part += kHurry * (shift - Limit(shift));
      }
      shift = Limit(shift);
      // What has moved during a pause counts as the hand's movement, so that the picture doesn't glide there.
      (has_paused ? hand : rest) = shift - (has_paused ? rest : hand);
    };
    follow(0, &Vector::x);
    follow(1, &Vector::y);
    movements_[frame] = movement_;
    if (movements_.size() > kKeptFrames) movements_.erase(movements_.begin());
  }

  // The gyroscope knows each movement of the hand. What the face adds wavers from frame to frame, and jumps where it is
  // missed, which the frames around this one even out.
  Vector GetShift(int64_t frame) const {
    constexpr int64_t kReach = 6;  // frames
    const auto after = movements_.upper_bound(frame);
    if (after == movements_.begin()) return {};
    const auto& [here, movement] = *std::prev(after);
    Vector rest;
    float weights = 0;
    for (auto near = movements_.upper_bound(here - kReach); near != movements_.end(); ++near) {
      const auto weight = static_cast<float>(kReach - std::abs(near->first - here));
      if (weight <= 0) break;
      rest.x += weight * near->second.rest.x;
      rest.y += weight * near->second.rest.y;
      weights += weight;
    }
    return {Limit(movement.hand.x + rest.x / weights), Limit(movement.hand.y + rest.y / weights)};
  }

  static float Limit(float shift) { return std::clamp(shift, -kCroppingRatio, kCroppingRatio); }

  // Displacements, all x and then all y.
  std::vector<float> MakeMesh(Vector shift) const {
    const auto [columns, rows] = properties_.Get<std::array<int32_t, 2>>("mesh_size", {33, 33});
    if (columns < 2 || rows < 2) return {};
    const size_t count = size_t{1} * columns * rows;
    const float growth = is_on_ ? 0 : kWholeView;
    std::vector<float> mesh(2 * count);
    for (size_t i = 0; i < count; ++i) {
      const float x = static_cast<float>(i % columns) / static_cast<float>(columns - 1) - 0.5f;
      const float y = static_cast<float>(i / columns) / static_cast<float>(rows - 1) - 0.5f;
      mesh[i] = (shift.x + growth * x) * kMeshSpace[0];
      mesh[count + i] = (shift.y + growth * y) * kMeshSpace[1];
    }
    return mesh;
  }

  const Properties& properties_;
  bool is_on_ = false;
  HandMovement hand_;
  int64_t last_start_ = 0;                 // of an exposure
  Vector usual_place_;                     // of the last faces
  int faces_ = 0;                          // seen so far, at most those that are remembered
  Movement movement_;                      // until the last frame
  std::map<int64_t, Movement> movements_;  // by frame
};

}  // namespace

const NodeKind kFacestab = {.accepts = Accepts, .make = MakeAlgorithm<FaceStabilizer>, .kept_answers = kKeptFrames};

}  // namespace rezaz::murlane
