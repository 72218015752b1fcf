// The two enhancement nodes. Both smooth the luma a little.
#include <algorithm>
#include <iterator>
#include <utility>

#include "platform/algorithms/murlane/node_kind.h"
#include "platform/algorithms/pixels/box_mean.h"
#include "rezaz/api/image/semi_planar_scaler.h"

namespace rezaz::murlane {
namespace {

constexpr std::string_view kInput = "frame_in";
constexpr std::string_view kOutputs[] = {"frame_out_0", "frame_out_1", "frame_out_2", "frame_out_3"};

bool IsSemiPlanar(const MurFrame& frame) {
  return (frame.format == kMurFormatNv12 || frame.format == kMurFormatNv21) && frame.num_planes == 2 &&
         std::min(frame.stride[0], frame.stride[1]) >= frame.width[0] && frame.height[1] >= frame.height[0] / 2;
}

bool Accepts(std::string_view port, const MurFrame* frame) {
  const bool known = port == kInput || std::ranges::find(kOutputs, port) != std::end(kOutputs);
  return known && (frame == nullptr || IsSemiPlanar(*frame));
}

bool AcceptsVideo(std::string_view port, const MurFrame* frame) {
  return (port == kInput || port == "frame_out") && (frame == nullptr || IsSemiPlanar(*frame));
}

SemiPlanarView ViewOf(const MappedFrame& frame) {
  const MurFrame& description = frame.description();
  return {.size = {static_cast<int32_t>(description.width[0]), static_cast<int32_t>(description.height[0])},
          .luma = frame.plane(0),
          .chroma = frame.plane(1),
          .luma_stride = static_cast<int32_t>(description.stride[0]),
          .chroma_stride = static_cast<int32_t>(description.stride[1]),
          .cr_first = description.format == kMurFormatNv21};
}

class Enhancer : public NodeAlgorithm {
 public:
  void Process(const FrameInputs& inputs, TaggedValues& answers) override;
};

void Enhancer::Process(const FrameInputs& inputs, TaggedValues&) {
  const MappedFrame* const input = inputs.GetPort(kInput);
  if (input == nullptr) return;
  for (const auto& [port, frame] : inputs.ports) {
    if (!frame.IsAliasOf(*input)) ScaleSemiPlanar(ViewOf(*input), ViewOf(frame));
  }
  bool input_done = false;  // several ports may have it
  for (const auto& [port, frame] : inputs.ports) {
    if (port == kInput || (frame.IsAliasOf(*input) && std::exchange(input_done, true))) continue;
    const SemiPlanarView image = ViewOf(frame);
    platform::BoxMean(image.luma, image.size.width, image.size.height, image.luma_stride, /*radius=*/1);
  }
}

}  // namespace

const NodeKind kSnapshotEsp = {.accepts = Accepts, .make = MakeAlgorithm<Enhancer>};
const NodeKind kVideoEsp = {.accepts = AcceptsVideo, .make = MakeAlgorithm<Enhancer>};

}  // namespace rezaz::murlane
