// Marks the pixels of a person: here, those of the portrait scene's oval.
#include <algorithm>
#include <optional>

#include "platform/algorithms/murlane/node_kind.h"
#include "platform/algorithms/pixels/find_oval.h"

namespace rezaz::murlane {
namespace {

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
    const MurFrame& from = image->description();
    const MurFrame& to = mask->description();
    const int width = static_cast<int>(from.width[0]);
    const int height = static_cast<int>(from.height[0]);
    const std::optional<platform::Oval> oval =
        platform::FindOval(image->plane(1), static_cast<int>(from.stride[1]), width, height);
    for (uint32_t y = 0; y < to.height[0]; ++y) {
      uint8_t* const row = mask->plane(0) + size_t{y} * to.stride[0];
      const int source_y = static_cast<int>((2 * y + 1) * height / (2 * to.height[0]));
      for (uint32_t x = 0; x < to.width[0]; ++x) {
        const int source_x = static_cast<int>((2 * x + 1) * width / (2 * to.width[0]));
        row[x] = oval && oval->Contains(source_x, source_y) ? 255 : 0;
      }
    }
  }
};

}  // namespace

const NodeKind kSegmentation = {.accepts = Accepts, .make = MakeAlgorithm<Segmenter>};

}  // namespace rezaz::murlane
