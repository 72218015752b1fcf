// The two nodes that improve a stream's pictures in place. They leave pictures of more than 8 bits as they are.
#include <algorithm>
#include <cmath>
#include <vector>

#include "platform/algorithms/murlane/node_kind.h"
#include "platform/algorithms/pixels/box_mean.h"

namespace rezaz::murlane {
namespace {

constexpr CameraMetadataTagId kEncodeAverageQp = 86;
constexpr CameraMetadataTagId kMotionBlurKernel = 131;

constexpr std::string_view kOutput = "frame_out";

bool IsYuv(const MurFrame& frame) { return frame.num_planes == 2 && frame.stride[0] >= frame.width[0]; }
bool IsGray(const MurFrame& frame) { return frame.format == kMurFormatGray8 && frame.num_planes == 1; }
bool IsMap(const MurFrame& frame) { return frame.format == kMurFormatMap; }

struct Port {
  std::string_view name;
  bool (*suits)(const MurFrame&);
};

template <const auto& ports>
bool Accepts(std::string_view name, const MurFrame* frame) {
  const auto port = std::ranges::find(ports, name, &Port::name);
  return port != std::end(ports) && (frame == nullptr || port->suits(*frame));
}

const MappedFrame* GetPicture(const FrameInputs& inputs) {
  const MappedFrame* const picture = inputs.GetPort(kOutput);
  return picture != nullptr && picture->description().format != kMurFormatP010 ? picture : nullptr;
}

constexpr Port kDenoiserPorts[] = {{"frame_in", IsYuv},
                                   {kOutput, IsYuv},
                                   {"analysis_frame_in", IsYuv},
                                   {"external_subject_mask", IsGray},
                                   {"ztnr_motion_vector_map", IsMap}};

// Smooths what the encoder would have to leave out anyway.
class EncoderAwareFilter : public NodeAlgorithm {
 public:
  void Process(const FrameInputs& inputs, TaggedValues&) override {
    constexpr float kCoarseQuantiser = 30;
    quantiser_ = inputs.data.GetFirst<float>(kEncodeAverageQp).value_or(quantiser_);
    const MappedFrame* const picture = GetPicture(inputs);
    if (picture == nullptr || quantiser_ <= kCoarseQuantiser) return;
    const MurFrame& frame = picture->description();
    platform::BoxMean(picture->plane(0), static_cast<int>(frame.width[0]), static_cast<int>(frame.height[0]),
                      static_cast<int>(frame.stride[0]), /*radius=*/1);
  }

 private:
  float quantiser_ = 0;  // as last reported
};

constexpr Port kRefinerPorts[] = {{"frame_in", IsYuv}, {kOutput, IsYuv}, {"fg_mask", IsGray}};

// Sharpens what moved by more than a pixel while it was exposed.
class BlurRefiner : public NodeAlgorithm {
 public:
  void Process(const FrameInputs& inputs, TaggedValues&) override {
    const auto motion = inputs.data.Get<float>(kMotionBlurKernel);
    const MappedFrame* const picture = GetPicture(inputs);
    if (picture == nullptr || motion.size() != 2 || std::hypot(motion[0], motion[1]) <= 1) return;
    const MurFrame& frame = picture->description();
    const size_t stride = frame.stride[0];
    uint8_t* const luma = picture->plane(0);
    std::vector<uint8_t> smooth(luma, luma + stride * frame.height[0]);
    platform::BoxMean(smooth.data(), static_cast<int>(frame.width[0]), static_cast<int>(frame.height[0]),
                      static_cast<int>(stride), /*radius=*/1);
    for (size_t y = 0; y < frame.height[0]; ++y) {
      uint8_t* const row = luma + y * stride;
      const uint8_t* const smooth_row = &smooth[y * stride];
      for (size_t x = 0; x < frame.width[0]; ++x)
        row[x] = static_cast<uint8_t>(std::clamp(2 * row[x] - smooth_row[x], 0, 255));
    }
  }
};

}  // namespace

const NodeKind kEaf = {.accepts = Accepts<kDenoiserPorts>, .make = MakeAlgorithm<EncoderAwareFilter>};
const NodeKind kBlurRefinement = {.accepts = Accepts<kRefinerPorts>, .make = MakeAlgorithm<BlurRefiner>};

}  // namespace rezaz::murlane
