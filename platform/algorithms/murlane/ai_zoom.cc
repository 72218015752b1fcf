// Chooses what a tele camera's tracker follows: the first face or, where the application has asked for a focus region,
// what stands in the middle of the picture.
#include <array>
#include <cmath>

#include "platform/algorithms/murlane/node_kind.h"

namespace rezaz::murlane {
namespace {

constexpr CameraMetadataTagId kActiveArraySize = 24;
constexpr CameraMetadataTagId kFaceRects = 66;  // corners
constexpr CameraMetadataTagId kMode = 110;
constexpr CameraMetadataTagId kTrackerRegion = 215;
constexpr CameraMetadataTagId kTrackerState = 217;

constexpr uint32_t kModeWithFocusRegion = 4;
constexpr uint32_t kIdle = 0;
constexpr uint32_t kStart = 1;
constexpr int32_t kCentralSide = 64;

class Chooser : public NodeAlgorithm {
 public:
  void Process(const FrameInputs& inputs, TaggedValues& answers) override {
    const auto face = inputs.data.Get<float>(kFaceRects);
    const auto array = inputs.data.Get<int32_t>(kActiveArraySize);
    std::array<int32_t, 4> region{};  // left, top, width, height
    uint32_t state = kStart;
    if (face.size() >= 4) {
      region = {ToPixel(face[0]), ToPixel(face[1]), ToPixel(face[2] - face[0]), ToPixel(face[3] - face[1])};
    } else if (array.size() == 2 && inputs.data.GetFirst<uint32_t>(kMode) == kModeWithFocusRegion) {
      region = {(array[0] - kCentralSide) / 2, (array[1] - kCentralSide) / 2, kCentralSide, kCentralSide};
    } else {
      state = kIdle;
    }
    answers.Set<int32_t>(kTrackerRegion, region);
    answers.Set<uint32_t>(kTrackerState, state);
  }

 private:
  static int32_t ToPixel(float position) { return static_cast<int32_t>(std::lround(position)); }
};

bool HasNoPorts(std::string_view, const MurFrame*) { return false; }

}  // namespace

const NodeKind kAiZoom = {.accepts = HasNoPorts, .make = MakeAlgorithm<Chooser>};

}  // namespace rezaz::murlane
