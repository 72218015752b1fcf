/*
 * Turns the service's requests and responses into those of the coordinator. Of each list, whether
 * of requests, responses, buffers or extras, FirstOf lets just the first element through, and a
 * buffer that cannot be converted ends the call with its error. Inputs and outputs differ in their
 * fences: those of inputs count as done from the start, while those of outputs are signaled once
 * the processing ends.
 */
#include "rezaz/services/image_processing_hal/conversion/to_rezaz_image_processing_coordinator.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/containers.h"
#include "rezaz/services/image_processing_hal/conversion/to_rezaz_image.h"

namespace rezaz {
namespace {

namespace hal = aidl::com::vorivu::android::imageprocessing::hal;
namespace inputextras = aidl::com::vorivu::android::imageprocessing::common::inputextras;
using aidl::android::hardware::HardwareBuffer;
using ImageFrame = std::vector<std::shared_ptr<Image>>;

// Empty lists of requests or images stay empty here, and the session refuses them.
template <typename T>
Span<const T> FirstOf(const std::vector<T>& list) {
  return Span<const T>(list).first(std::min<size_t>(list.size(), 1));
}

StatusOr<ImageFrame> ToRezazImageFrame(const std::vector<HardwareBuffer>& buffers, const FenceFactory& fence_factory) {
  ImageFrame images;
  for (const HardwareBuffer& buffer : FirstOf(buffers)) {
    ASSIGN_OR_RETURN(images.emplace_back(), ToRezazImage(buffer, fence_factory),
                     "Failed to convert hardware buffer to image.");
  }
  return images;
}

// Anything but a scaling crop becomes BlendingInputExtras, which a scaling session refuses and a
// compressing one ignores.
InputExtra ToRezazInputExtra(const inputextras::InputExtrasUnion& extras) {
  using Tag = inputextras::InputExtrasTag;
  if (extras.getTag() != Tag::scalingInputExtras) return BlendingInputExtras();
  const auto& [left, top, right, bottom] = extras.get<Tag::scalingInputExtras>();
  // Swapped edges are put in order: (30, 40, 10, 20) becomes (10, 20, 30, 40). Negative or empty
  // crops pass through and are left to ChooseCrop to judge.
  return Rect(std::min(left, right), std::min(top, bottom), std::max(left, right), std::max(top, bottom));
}

}  // namespace

StatusOr<std::vector<SingleFrameRequest>> ToRezazSingleFrameRequests(
    const std::vector<hal::SingleFrameRequest>& requests) {
  std::vector<SingleFrameRequest> converted;
  for (const hal::SingleFrameRequest& request : FirstOf(requests)) {
    SingleFrameRequest& frame = converted.emplace_back();
    ASSIGN_OR_RETURN(frame.images, ToRezazImageFrame(request.inputBuffers, GetDoneFenceFactory()));
    for (const inputextras::InputExtras& extras : FirstOf(request.inputExtras)) {
      frame.input_extras.push_back(ToRezazInputExtra(extras.extras));
    }
  }
  return converted;
}

StatusOr<std::vector<SingleFrameResponse>> ToRezazSingleFrameResponses(
    const std::vector<hal::SingleFrameResponse>& responses) {
  std::vector<SingleFrameResponse> converted;
  for (const hal::SingleFrameResponse& response : FirstOf(responses)) {
    ASSIGN_OR_RETURN(converted.emplace_back().images,
                     ToRezazImageFrame(response.outputBuffers, GetSoftwareFenceFactory()));
  }
  return converted;
}

}  // namespace rezaz
