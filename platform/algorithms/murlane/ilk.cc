// The aligner. It finds one motion between this frame and the last, as the align block does, and writes it into every
// entry of the map.
#include <algorithm>
#include <cstring>
#include <vector>

#include "platform/algorithms/murlane/node_kind.h"
#include "platform/algorithms/pixels/find_shift.h"

namespace rezaz::murlane {
namespace {

constexpr std::string_view kInput = "frame_in";
constexpr std::string_view kOutput = "alignment_map_out";
constexpr std::string_view kRestart = "restart_align_pipeline";

// The input has been reduced by this; the vectors are those of the whole frame.
constexpr int kReduction = 4;

bool Accepts(std::string_view port, const MurFrame* frame) {
  if (port == kOutput) {
    return frame == nullptr || (frame->format == kMurFormatPackedMap && frame->num_planes == 1 &&
                                frame->stride[0] >= frame->width[0] * sizeof(uint32_t));
  }
  const auto has_8_bit_luma = [](const MurFrame& image) {
    return (image.format == kMurFormatNv12 || image.format == kMurFormatNv21 || image.format == kMurFormatGray8) &&
           image.num_planes > 0 && image.stride[0] >= image.width[0];
  };
  return port == kInput && (frame == nullptr || has_8_bit_luma(*frame));
}

class Aligner : public NodeAlgorithm {
 public:
  explicit Aligner(const Properties& properties) : properties_(properties) {}

  void Process(const FrameInputs& inputs, TaggedValues&) override {
    const MappedFrame* const image = inputs.GetPort(kInput);
    const MappedFrame* const map = inputs.GetPort(kOutput);
    if (image == nullptr) return;
    Luma luma(*image);
    platform::Shift shift;
    if (luma.width == last_.width && luma.height == last_.height && !properties_.Get<bool>(kRestart))
      shift = platform::FindShift(luma.plane(), last_.plane(), luma.width, luma.height);
    last_ = std::move(luma);
    if (map != nullptr) Fill(*map, {shift.x * kReduction, shift.y * kReduction});
  }

 private:
  struct Luma {
    Luma() = default;
    explicit Luma(const MappedFrame& image)
        : width(static_cast<int>(image.description().width[0])),
          height(static_cast<int>(image.description().height[0])),
          samples(size_t{1} * width * height) {
      for (size_t y = 0; y < static_cast<size_t>(height); ++y)
        std::copy_n(image.plane(0) + y * image.description().stride[0], width, &samples[y * width]);
    }
    platform::GreyPlane plane() const { return {samples.data(), width}; }

    int width = 0;
    int height = 0;
    std::vector<uint8_t> samples;
  };

  // 12 bits for each direction, above eight of the matching error.
  static void Fill(const MappedFrame& map, platform::Shift motion) {
    const uint32_t entry = static_cast<uint32_t>(motion.x) << 20 | (static_cast<uint32_t>(motion.y) & 0xFFF) << 8;
    const MurFrame& description = map.description();
    for (size_t y = 0; y < description.height[0]; ++y) {
      uint8_t* const row = map.plane(0) + y * description.stride[0];
      for (size_t x = 0; x < description.width[0]; ++x) std::memcpy(row + x * sizeof(entry), &entry, sizeof(entry));
    }
  }

  const Properties& properties_;
  Luma last_;
};

}  // namespace

const NodeKind kIlk = {.accepts = Accepts, .make = MakeAlgorithm<Aligner>};

}  // namespace rezaz::murlane
