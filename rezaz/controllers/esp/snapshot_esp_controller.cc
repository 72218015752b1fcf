/*
 * Runs the snapshot node on one still picture and hands out the context that owns that node.
 * Process checks the images, wraps the input and each distinct output, binds a frame to every
 * output port and passes the picture's geometry along as metadata. GetContext keeps only a weak
 * reference, so the node goes away with its last user and is built anew on the next request.
 */
#include "rezaz/controllers/esp/snapshot_esp_controller.h"

#include <array>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/murlane/mur_metadata_info.h"

namespace rezaz {
namespace {

constexpr size_t kOutputPorts = 4;

bool IsYuv420(const std::shared_ptr<Image>& image) {
  return image != nullptr && image->GetHalPixelFormat() == HalPixelFormat::YCBCR_420_888;
}

}  // namespace

Status SnapshotEspContext::Process(const EspInput& input, std::span<const std::shared_ptr<Image>> outputs) {
  if (input.image == nullptr) return InvalidArgumentError("image is null");
  if (!IsYuv420(input.image)) return InvalidArgumentError("Snapshot ESP only supports YCBCR_420_888 input");
  if (outputs.empty()) return InvalidArgumentError("No outputs requested");
  if (outputs.size() > kOutputPorts) {
    return InvalidArgumentErrorBuilder() << "Attempting to generate too many outputs (" << outputs.size() << ")";
  }
  ASSIGN_OR_RETURN(const WrappedImage source, WrappedImage::Make(*input.image), "Cannot wrap input buffer");
  std::array<WrappedImage, kOutputPorts> targets;
  std::array<EspNode::Output, kOutputPorts> ports;
  for (size_t i = 0; i < kOutputPorts; ++i) {
    // Compares the image objects: an output that is the input reuses the source's frame and is not
    // wrapped a second time.
    const bool in_place = i < outputs.size() && outputs[i] == input.image;
    // The address is taken before the frame is filled in below, which works because `targets`
    // never moves its elements. With two outputs of which the first is the input, port 0 gets the
    // source, port 1 gets targets[1], and ports 2 and 3 are bound to frames left at their
    // defaults.
    ports[i] = {StrCat("frame_out_", i), in_place ? &source.frame : &targets[i].frame};
    if (i >= outputs.size() || in_place) continue;
    if (!IsYuv420(outputs[i])) return InvalidArgumentError("Snapshot ESP only supports YCBCR_420_888 outputs");
    ASSIGN_OR_RETURN(targets[i], WrappedImage::Make(*outputs[i]), "Cannot wrap output buffer");
  }
  const int32_t size[] = {input.image->GetWidth(), input.image->GetHeight()};
  // The crop covers the whole picture: 4000x3000 gives {0, 0, 4000, 3000}. The metadata items
  // point to these arrays, so they must outlive the call to the node.
  const int32_t crop[] = {0, 0, size[0], size[1]};
  const MurMetadataItem geometry[] = {{mur_tags::kActiveSensorArraySize, std::size(size), size},
                                      {mur_tags::kScalerCropRegion, std::size(crop), crop}};
  return node_.Process(input, geometry, source.frame, ports);
}

std::shared_ptr<SnapshotEspContext> SnapshotEspController::GetContext() {
  const MutexLock lock(mutex_);
  std::shared_ptr<SnapshotEspContext> context = context_.lock();
  if (context == nullptr) {
    // Has to precede make_shared, which constructs the node. It runs again whenever an expired
    // context is replaced.
    EspNode::InitializeType(MurNodeType::kSnapshotEspNode);
    context_ = context = std::make_shared<SnapshotEspContext>();
  }
  return context;
}

}  // namespace rezaz
