// Marks the people in a picture.
#include "platform/algorithms/murlane/node_kind.h"
#include "platform/algorithms/murlane/people_mask.h"

namespace rezaz::murlane {
namespace {

enum Tag : CameraMetadataTagId {
  kScalerCropRegion = 61,  // what the picture shows: left, top, right and bottom
  kFaceRects = 66,
};

constexpr std::string_view kInput = "frame_in";
constexpr std::string_view kOutput = "mask_out";

bool Accepts(std::string_view port, const MurFrame* frame) {
  if (port == kOutput) return frame == nullptr || (frame->format == kMurFormatGray8 && frame->num_planes == 1);
  return port == kInput && (frame == nullptr || (frame->format != kMurFormatGray8 && frame->num_planes == 2));
}

class Segmenter : public NodeAlgorithm {
 public:
  void Process(const FrameInputs& inputs, TaggedValues&) override {
    const MappedFrame* const image = inputs.GetPort(kInput);
    const MappedFrame* const mask = inputs.GetPort(kOutput);
    if (image == nullptr || mask == nullptr) return;
    const std::span<const int32_t> crop = inputs.data.Get<int32_t>(kScalerCropRegion);
    Area shown;
    if (crop.size() == 4) shown = Area(crop[0], crop[1], crop[2] - crop[0], crop[3] - crop[1]);
    MarkPeople(*image, inputs.data.Get<float>(kFaceRects), shown).ScaleTo(*mask);
  }
};

}  // namespace

const NodeKind kSegmentation = {.accepts = Accepts, .make = MakeAlgorithm<Segmenter>};

}  // namespace rezaz::murlane
