#include "rezaz/core/bokeh/bokeh_frame.h"

#include <algorithm>
#include <utility>

#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {
namespace {

// What an algorithm gives may lie far outside the picture.
int32_t ToPixel(float value) { return static_cast<int32_t>(std::clamp(value, -1e6f, 1e6f)); }

}  // namespace

BokehFocus ReadBokehFocus(const AfFrameData& data) {
  BokehFocus focus = {.distance = data.focus_distance()};
  if (!data.metering_rois.empty()) {
    const RectF& region = data.metering_rois.front().rect;
    focus.region =
        Rect(ToPixel(region.left()), ToPixel(region.top()), ToPixel(region.right()), ToPixel(region.bottom()));
  }
  if (data.metadata == nullptr) return focus;
  focus.af_mode = data.metadata->GetFirst<uint8_t>(ANDROID_CONTROL_AF_MODE);
  focus.af_state = data.metadata->GetFirst<uint8_t>(ANDROID_CONTROL_AF_STATE);
  focus.af_trigger = data.metadata->GetFirst<uint8_t>(ANDROID_CONTROL_AF_TRIGGER);
  focus.lens_state = data.metadata->GetFirst<uint8_t>(ANDROID_LENS_STATE);
  focus.target_focus_types = AfFrameData::FromMetadata(data.metadata.get()).value_or(std::vector<uint8_t>());
  return focus;
}

StatusOr<std::shared_ptr<Image>> BlurBackground(BokehContext& context, const BokehContextInput& input,
                                                Allocator& allocator) {
  const Image& image = *input.main.image;
  ASSIGN_OR_RETURN(auto output,
                   AllocateImage(allocator, GetSoftwareFenceFactory(), image.GetSideband(),
                                 {image.format(), kAllocGpuAccess}, {"BlurBackground"}),
                   "failed to allocate output image");
  const Status status = context.Process(input, {.picture = output.get()});
  output->SignalFences(status);
  RETURN_IF_ERROR(status) << "process error on frame " << input.frame_number;
  return output;
}

}  // namespace rezaz
