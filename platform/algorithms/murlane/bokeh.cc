// Blurs what lies behind people.
#include <libyuv/planar_functions.h>
#include <libyuv/scale.h>

#include <algorithm>
#include <cmath>
#include <optional>
#include <span>
#include <vector>

#include "platform/algorithms/murlane/node_kind.h"
#include "platform/algorithms/murlane/people_mask.h"
#include "platform/algorithms/pixels/box_mean.h"

namespace rezaz::murlane {
namespace {

constexpr std::string_view kInput = "yuv_primary";
constexpr std::string_view kPhaseDetection = "pd_input";
constexpr std::string_view kSecondInput = "yuv_secondary";
constexpr std::string_view kOutput = "yuv_output";
constexpr std::string_view kDepthMap = "depth_map_output";

enum Tag : CameraMetadataTagId {
  kSensorCrop = 1,
  kFocalLengthMm = 21,
  kStartOfExposure = 54,  // ns
  kFaceRects = 66,
};

bool Accepts(std::string_view port, const MurFrame* frame) {
  if (port == kDepthMap) return frame == nullptr || (frame->format == kMurFormatGray8 && frame->num_planes == 1);
  if (port == kOutput) return frame == nullptr || (frame->format == kMurFormatNv12 && frame->num_planes == 2);
  if (port == kInput || port == kSecondInput) return frame == nullptr || frame->num_planes == 2;
  return port == kPhaseDetection;
}

// The nearest pixels, of which each has `channels` samples. Of samples with more than 8 bits the upper byte is taken.
void CopyScaled(const MappedFrame& from, const MappedFrame& to, size_t plane, size_t channels) {
  const MurFrame& source = from.description();
  const MurFrame& target = to.description();
  const size_t sample_bytes = source.format == kMurFormatP010 ? 2 : 1;
  const size_t width = target.width[0] / channels;
  const size_t height = target.height[0] / channels;
  const size_t source_width = source.width[0] / channels;
  const size_t source_height = source.height[0] / channels;
  for (size_t y = 0; y < height; ++y) {
    const uint8_t* const source_row = from.plane(plane) + y * source_height / height * source.stride[plane];
    uint8_t* const row = to.plane(plane) + y * target.stride[plane];
    for (size_t x = 0; x < width; ++x) {
      const uint8_t* const pixel = source_row + x * source_width / width * channels * sample_bytes;
      for (size_t c = 0; c < channels; ++c) row[x * channels + c] = pixel[(c + 1) * sample_bytes - 1];
    }
  }
}

// Blurs a plane as far as the mask leaves it out.
void BlurBehind(const PeopleMask& mask, uint8_t* plane, int stride, int width, int height) {
  constexpr int kMostRows = 480;  // finer details than these would be blurred away
  const int small_height = std::min(kMostRows, height);
  const int small_width = width * small_height / height;
  std::vector<uint8_t> small(size_t{1} * small_width * small_height);
  std::vector<uint8_t> blurred(size_t{1} * width * height);
  std::vector<uint8_t> sharpness(blurred.size());
  libyuv::ScalePlane(plane, stride, width, height, small.data(), small_width, small_width, small_height,
                     libyuv::kFilterBox);
  platform::BoxMean(small.data(), small_width, small_height, small_width, /*radius=*/2);
  libyuv::ScalePlane(small.data(), small_width, small_width, small_height, blurred.data(), width, width, height,
                     libyuv::kFilterBilinear);
  mask.ScaleTo(sharpness.data(), width, width, height);
  libyuv::BlendPlane(plane, stride, blurred.data(), width, sharpness.data(), width, plane, stride, width, height);
}

void BlurBehind(const PeopleMask& mask, const MappedFrame& image) {
  const MurFrame& frame = image.description();
  const auto width = static_cast<int>(frame.width[0]);
  const auto height = static_cast<int>(frame.height[0]);
  BlurBehind(mask, image.plane(0), static_cast<int>(frame.stride[0]), width, height);
  const int half_width = width / 2;
  const int half_height = height / 2;
  const auto stride = static_cast<int>(frame.stride[1]);
  std::vector<uint8_t> u(size_t{1} * half_width * half_height);
  std::vector<uint8_t> v(u.size());
  libyuv::SplitUVPlane(image.plane(1), stride, u.data(), half_width, v.data(), half_width, half_width, half_height);
  for (std::vector<uint8_t>* const plane : {&u, &v})
    BlurBehind(mask, plane->data(), half_width, half_width, half_height);
  libyuv::MergeUVPlane(u.data(), half_width, v.data(), half_width, image.plane(1), stride, half_width, half_height);
}

// Around people far off, too much would be taken for them, and without people the picture stays sharp.
float GetStrength(std::span<const float> faces, const Area& shown) {
  constexpr float kLeastWidth = 1.f / 8;  // of a face, in the picture
  constexpr float kFullWidth = 1.f / 6;
  float widest = 0;
  for (size_t i = 0; i + 4 <= faces.size(); i += 4) widest = std::max(widest, faces[i + 2] - faces[i]);
  return std::clamp((widest / shown.width - kLeastWidth) / (kFullWidth - kLeastWidth), 0.f, 1.f);
}

class BackgroundBlur : public NodeAlgorithm {
 public:
  void Process(const FrameInputs& inputs, TaggedValues&) override {
    const MappedFrame* const input = inputs.GetPort(kInput);
    const MappedFrame* const output = inputs.GetPort(kOutput);
    if (input == nullptr || output == nullptr) return;
    CopyScaled(*input, *output, /*plane=*/0, /*channels=*/1);
    CopyScaled(*input, *output, /*plane=*/1, /*channels=*/2);

    const std::span<const float> faces = inputs.data.Get<float>(kFaceRects);
    const std::span<const int32_t> crop = inputs.data.Get<int32_t>(kSensorCrop);
    View view = {.lens = inputs.data.GetFirst<float>(kFocalLengthMm)};
    if (crop.size() == 4 && crop[2] > 0) view.shown = Area(crop[0], crop[1], crop[2], crop[3]);
    const PeopleMask people = MarkPeople(*output, faces, view.shown);
    if (const MappedFrame* const map = inputs.GetPort(kDepthMap)) people.ScaleTo(*map);  // near is bright
    Follow(people, GetStrength(faces, view.shown), view, inputs.data.GetFirst<int64_t>(kStartOfExposure).value_or(0));
    if (std::ranges::min(sharpness_.cells) < 255) BlurBehind(sharpness_, *output);
  }

 private:
  struct View {
    bool operator==(const View&) const = default;

    std::optional<float> lens;  // by its focal length
    Area shown;
  };

  // Whoever turns away is missed for a while, and what the mask says of places in doubt wavers. So what is sharp
  // changes over some frames, and sooner where somebody moves to. In another view, or after a pause, people are
  // elsewhere.
  void Follow(const PeopleMask& people, float strength, const View& view, int64_t time) {
    constexpr float kSharpened = 1.f / 3;  // parts of what is left to change, in each frame
    constexpr float kBlurred = 1.f / 6;
    constexpr int64_t kPause = 1'000'000'000;  // ns
    const bool is_new = view_ != view || time - time_ > kPause;
    view_ = view;
    time_ = time;
    for (size_t i = 0; i < people.cells.size(); ++i) {
      uint8_t& cell = sharpness_.cells[i];
      const int wanted = static_cast<int>(std::lerp(255.f, people.cells[i], strength));
      const float change = (wanted - cell) * (is_new ? 1 : wanted > cell ? kSharpened : kBlurred);
      cell += static_cast<int>(change > 0 ? std::ceil(change) : std::floor(change));  // or it would never arrive
    }
  }

  // Of the last frame.
  std::optional<View> view_;
  int64_t time_ = 0;

  PeopleMask sharpness_;
};

}  // namespace

const NodeKind kVideoBokeh = {.accepts = Accepts, .make = MakeAlgorithm<BackgroundBlur>};

}  // namespace rezaz::murlane
