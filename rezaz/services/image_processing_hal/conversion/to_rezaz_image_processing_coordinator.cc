#include "rezaz/services/image_processing_hal/conversion/to_rezaz_image_processing_coordinator.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/services/image_processing_hal/conversion/to_rezaz_image.h"

namespace rezaz {
namespace {

namespace hal = aidl::com::vorivu::android::imageprocessing::hal;
namespace inputextras = aidl::com::vorivu::android::imageprocessing::common::inputextras;
using aidl::android::hardware::HardwareBuffer;
using ImageFrame = std::vector<std::shared_ptr<Image>>;

StatusOr<ImageFrame> ToRezazImageFrame(const std::vector<HardwareBuffer>& buffers, const FenceFactory& fence_factory) {
  ImageFrame images;
  for (const HardwareBuffer& buffer : buffers) {
    ASSIGN_OR_RETURN(images.emplace_back(), ToRezazImage(buffer, fence_factory),
                     "Failed to convert hardware buffer to image.");
  }
  return images;
}

// Null when it is absent.
StatusOr<std::shared_ptr<Image>> ToRezazMap(const std::optional<HardwareBuffer>& buffer) {
  return buffer ? ToRezazImage(*buffer, GetDoneFenceFactory()) : std::shared_ptr<Image>();
}

StatusOr<InputExtra> ToRezazInputExtra(const inputextras::InputExtrasUnion& extras) {
  using Tag = inputextras::InputExtrasTag;
  if (extras.getTag() == Tag::scalingInputExtras) {
    const auto& [left, top, right, bottom] = extras.get<Tag::scalingInputExtras>();
    return Rect(std::min(left, right), std::min(top, bottom), std::max(left, right), std::max(top, bottom));
  }
  const inputextras::BlendingInputExtras& maps = extras.get<Tag::blendingInputExtras>();
  BlendingInputExtras converted;
  ASSIGN_OR_RETURN(converted.mask, ToRezazMap(maps.mask));
  ASSIGN_OR_RETURN(converted.offset, ToRezazMap(maps.offsetMap));
  if (!maps.weightMaps) return converted;
  for (const std::optional<HardwareBuffer>& weight_map : *maps.weightMaps) {
    ASSIGN_OR_RETURN(converted.weight_maps.emplace_back(), ToRezazMap(weight_map));
  }
  return converted;
}

}  // namespace

StatusOr<std::vector<SingleFrameRequest>> ToRezazSingleFrameRequests(
    const std::vector<hal::SingleFrameRequest>& requests) {
  std::vector<SingleFrameRequest> converted;
  for (const hal::SingleFrameRequest& request : requests) {
    SingleFrameRequest& frame = converted.emplace_back();
    ASSIGN_OR_RETURN(frame.images, ToRezazImageFrame(request.inputBuffers, GetDoneFenceFactory()));
    for (const inputextras::InputExtras& extras : request.inputExtras) {
      ASSIGN_OR_RETURN(frame.input_extras.emplace_back(), ToRezazInputExtra(extras.extras));
    }
  }
  return converted;
}

StatusOr<std::vector<SingleFrameResponse>> ToRezazSingleFrameResponses(
    const std::vector<hal::SingleFrameResponse>& responses) {
  std::vector<SingleFrameResponse> converted;
  for (const hal::SingleFrameResponse& response : responses) {
    ASSIGN_OR_RETURN(converted.emplace_back().images,
                     ToRezazImageFrame(response.outputBuffers, GetSoftwareFenceFactory()));
  }
  return converted;
}

}  // namespace rezaz
