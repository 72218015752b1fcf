// Blurs what lies behind a person: here, all but the portrait scene's oval.
#include <algorithm>
#include <optional>
#include <tuple>
#include <vector>

#include "platform/algorithms/murlane/node_kind.h"
#include "platform/algorithms/pixels/box_mean.h"
#include "platform/algorithms/pixels/find_oval.h"

namespace rezaz::murlane {
namespace {

constexpr std::string_view kInput = "yuv_primary";
constexpr std::string_view kPhaseDetection = "pd_input";
constexpr std::string_view kSecondInput = "yuv_secondary";
constexpr std::string_view kOutput = "yuv_output";
constexpr std::string_view kDepthMap = "depth_map_output";
constexpr CameraMetadataTagId kFocalLengthMm = 21;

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

std::optional<platform::Oval> FindSubject(const MappedFrame& image) {
  const MurFrame& frame = image.description();
  return platform::FindOval(image.plane(1), static_cast<int>(frame.stride[1]), static_cast<int>(frame.width[0]),
                            static_cast<int>(frame.height[0]));
}

// Each pixel outside the subject becomes the mean of those around it that are outside, too, which are always a quarter
// or more. With the subject's own, its colour would shine into the background.
void BlurAround(const platform::Oval& subject, const MappedFrame& image) {
  constexpr int kRadii = 240;  // in the height of a picture
  const MurFrame& frame = image.description();
  const struct {
    uint8_t* samples;
    size_t stride;
    int step;  // to the next sample, in bytes and in pixels of the picture
  } channels[] = {{image.plane(0), frame.stride[0], 1},
                  {image.plane(1), frame.stride[1], 2},
                  {image.plane(1) + 1, frame.stride[1], 2}};
  for (const auto& [samples, stride, step] : channels) {
    const int width = static_cast<int>(frame.width[0]) / step;
    const int height = static_cast<int>(frame.height[0]) / step;
    const auto for_each_outside = [&](const auto& work) {
      for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) {
          if (!subject.Contains(x * step, y * step)) work(samples[y * stride + x * step], size_t{1} * y * width + x);
        }
      }
    };
    std::vector<uint8_t> means(size_t{1} * width * height);
    std::vector<uint8_t> shares(means.size());
    for_each_outside([&](uint8_t sample, size_t i) { means[i] = sample, shares[i] = 255; });
    for (std::vector<uint8_t>* const plane : {&means, &shares})
      platform::BoxMean(plane->data(), width, height, width, std::max(height / kRadii, 1));
    for_each_outside([&](uint8_t& sample, size_t i) { sample = std::min(means[i] * 255 / shares[i], 255); });
  }
}

// A picture without a subject stays sharp.
class BackgroundBlur : public NodeAlgorithm {
 public:
  void Process(const FrameInputs& inputs, TaggedValues&) override {
    const MappedFrame* const input = inputs.GetPort(kInput);
    const MappedFrame* const output = inputs.GetPort(kOutput);
    if (input == nullptr || output == nullptr) return;
    CopyScaled(*input, *output, /*plane=*/0, /*channels=*/1);
    CopyScaled(*input, *output, /*plane=*/1, /*channels=*/2);
    const std::optional<platform::Oval> subject = Follow(FindSubject(*output), inputs, output->description());
    if (subject) BlurAround(*subject, *output);
    if (const MappedFrame* const map = inputs.GetPort(kDepthMap)) DrawDepth(subject, output->description(), *map);
  }

 private:
  using View = std::tuple<std::optional<float>, uint32_t, uint32_t>;  // the lens, by its focal length, and the size

  // Who is missed in a few frames is still there. Else the background would flash up sharp.
  std::optional<platform::Oval> Follow(const std::optional<platform::Oval>& found, const FrameInputs& inputs,
                                       const MurFrame& picture) {
    constexpr int64_t kMostMissed = 10;  // frames
    const View view(inputs.data.GetFirst<float>(kFocalLengthMm), picture.width[0], picture.height[0]);
    if (found || view != last_.view || inputs.frame - last_.frame > kMostMissed) last_ = {found, inputs.frame, view};
    return last_.subject;
  }

  // Near is bright.
  static void DrawDepth(const std::optional<platform::Oval>& subject, const MurFrame& picture, const MappedFrame& map) {
    const MurFrame& frame = map.description();
    for (uint32_t y = 0; y < frame.height[0]; ++y) {
      uint8_t* const row = map.plane(0) + size_t{y} * frame.stride[0];
      const int picture_y = static_cast<int>(uint64_t{y} * picture.height[0] / frame.height[0]);
      for (uint32_t x = 0; x < frame.width[0]; ++x) {
        const int picture_x = static_cast<int>(uint64_t{x} * picture.width[0] / frame.width[0]);
        row[x] = subject && subject->Contains(picture_x, picture_y) ? 255 : 0;
      }
    }
  }

  struct {
    std::optional<platform::Oval> subject;
    int64_t frame = 0;
    View view;
  } last_;
};

}  // namespace

const NodeKind kVideoBokeh = {.accepts = Accepts, .make = MakeAlgorithm<BackgroundBlur>};

}  // namespace rezaz::murlane
