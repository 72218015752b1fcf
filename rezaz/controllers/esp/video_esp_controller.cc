/*
 * Runs the video node on frames of a few fixed sizes, writing the result back into the same image,
 * and shares one context among the users of a camera. The size is checked when a context is
 * requested and again for each frame, since the context does not remember its stream's size.
 */
#include "rezaz/controllers/esp/video_esp_controller.h"

#include "absl/algorithm/container.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {
namespace {

// Matched exactly, width first: 1920x1088 and 1080x1920 are both refused.
constexpr Size kSizes[] = {{1920, 1080}, {1920, 960}, {1792, 1008}, {1280, 720}};

}  // namespace

Status VideoEspContext::Process(const EspInput& input) {
  if (input.image == nullptr) return InvalidArgumentError("image is null");
  if (!absl::c_linear_search(kSizes, input.image->GetSize())) {
    return FailedPreconditionErrorBuilder() << "Video ESP cannot process image of size " << input.image->GetSize();
  }
  if (input.image->GetHalPixelFormat() != HalPixelFormat::YCBCR_420_888) {
    return InvalidArgumentError("Video ESP only supports YUV_420_888");
  }
  ASSIGN_OR_RETURN(const WrappedImage image, WrappedImage::Make(*input.image), "Unable to convert MurFrame");
  // One wrapped frame serves as both input and output.
  const EspNode::Output in_place[] = {{"frame_out", &image.frame}};
  return node_.Process(input, {}, image.frame, in_place);
}

StatusOr<std::shared_ptr<VideoEspContext>> VideoEspController::GetContext(Size stream_size, const CameraId& camera) {
  if (!absl::c_linear_search(kSizes, stream_size)) {
    return InvalidArgumentErrorBuilder() << "Video ESP cannot process stream with size " << stream_size;
  }
  const MutexLock lock(mutex_);
  // The look-up inserts an empty entry for a new camera, so an unknown camera and one whose
  // context has expired both yield null here.
  std::shared_ptr<VideoEspContext> context = contexts_[camera].lock();
  if (context == nullptr) contexts_[camera] = context = std::make_shared<VideoEspContext>();
  return context;
}

}  // namespace rezaz
