/*
 * Flips semi-planar pictures left to right with libyuv, or forwards the input frame untouched when
 * mirroring is off. ProcessInput makes that choice for each frame. MirrorImage then allocates a
 * picture of the same format, has Mirror map both and fill it, and sends it only if that worked.
 */
#include "rezaz/sw_nodes/geometry/mirror_node.h"

#include <libyuv/planar_functions.h>

#include <utility>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/core/node_utils/output_images.h"
#include "rezaz/memory/semi_planar/mapped_semi_planar.h"

namespace rezaz {
namespace {

Status Mirror(const Image& source, const Image& target) {
  ASSIGN_OR_RETURN(const auto from, MappedSemiPlanar::Make(source, BufferAccessMode::kRead));
  ASSIGN_OR_RETURN(const auto to, MappedSemiPlanar::Make(target, BufferAccessMode::kWrite));
  // Each chroma pair covers 2 x 2 pixels, so odd sizes are rounded down: 65 x 33 is handled as 64
  // x 32. Pairs are moved whole, which keeps either chroma order intact.
  const int failed =
      libyuv::NV12Mirror(from.luma, from.luma_stride, from.chroma, from.chroma_stride, to.luma, to.luma_stride,
                         to.chroma, to.chroma_stride, to.size.width & ~1, to.size.height & ~1);
  return failed == 0 ? OkStatus() : InternalError("Unable to mirror input image.");
}

}  // namespace

StatusOr<std::shared_ptr<MirrorNode>> MirrorNode::Make(std::string_view name, std::shared_ptr<Allocator> allocator,
                                                       bool mirror_enabled) {
  return std::make_shared<MirrorNode>(name, std::move(allocator), mirror_enabled);
}

MirrorNode::MirrorNode(std::string_view name, std::shared_ptr<Allocator> allocator, bool mirror_enabled)
    : Node(name, /*instance_parallelizable=*/false, std::move(allocator)), mirror_enabled_(mirror_enabled) {
  AddInputGroup({&input_}, {&output_});
}

Status MirrorNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, input_);
  // Null if the frame brought no image. Then nothing is sent and the run still finishes with OK.
  const Image* const image = run.Get(input_);
  if (image != nullptr && !mirror_enabled_) run.Forward(output_, *run.GetFrame(input_));
  return run.Finish(image != nullptr && mirror_enabled_ ? MirrorImage(run, *image) : OkStatus());
}

Status MirrorNode::MirrorImage(NodeRun& run, const Image& image) {
  const PerfTrace trace(0, "MirrorNode::MirrorImage");
  // Checked before the allocation, so that an unsupported picture costs no output buffer.
  if (!IsSemiPlanar(image.format()))
    return InvalidArgumentError("Unsupported input format " + image.format().DebugStr());
  OutputImages outputs(*GetAllocator(), "MirrorNode::MirrorImage");
  ASSIGN_OR_RETURN(const auto mirrored, outputs.Allocate({image.format(), kAllocDefault}, image.GetSideband()));
  // An error returns here, ahead of Send, so a picture that was not fully mirrored is not passed
  // on.
  RETURN_IF_ERROR(outputs.Complete(Mirror(image, *mirrored))) << "Error mirroring image ";
  run.Send(output_, mirrored);
  return OkStatus();
}

}  // namespace rezaz
