/*
 * Turns and shrinks semi-planar pictures and centres them on black. Transform reads the three
 * inputs of a frame and either forwards the image or allocates a target of equal size.
 * RotateParams::Make works out the geometry, then RotateAndLetterbox paints the bars, scales into
 * scaled_, and turns by way of rotated_ into the target. Scaling comes before turning, so the turn
 * handles fewer pixels.
 */
#include "rezaz/sw_nodes/geometry/rotate_node.h"

#include <libyuv/convert_from.h>
#include <libyuv/rotate.h>
#include <libyuv/scale.h>

#include <algorithm>
#include <utility>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/core/node_utils/output_images.h"
#include "rezaz/memory/fill_image_with_black.h"
#include "rezaz/memory/semi_planar/mapped_semi_planar.h"

namespace rezaz {
namespace {

// Cuts off the fraction, then the lowest bit: 607.5 becomes 606. Half-size chroma needs even
// sizes.
int32_t Even(float value) { return static_cast<int32_t>(value) & ~1; }

StatusOr<SemiPlanarView> ScaleDown(const SemiPlanarView& from, Size size, std::vector<uint8_t>& memory) {
  // No copy is made here, and the result points into the source. Sizes from RotateParams::Make are
  // even, so a source with an odd side does not end here.
  if (size == from.size) return from;
  memory.resize(size.area() * 3 / 2);
  // The view borrows `memory` and holds only until that vector is next resized.
  const SemiPlanarView to = {size, memory.data(), memory.data() + size.area(), size.width, size.width, from.cr_first};
  if (libyuv::NV12Scale(from.luma, from.luma_stride, from.chroma, from.chroma_stride, from.size.width & ~1,
                        from.size.height & ~1, to.luma, to.luma_stride, to.chroma, to.chroma_stride, size.width,
                        size.height, libyuv::kFilterBox) != 0) {
    return InternalError("Unable to scale image");
  }
  return to;
}

// By way of three planes. The chroma pairs keep their order, whichever that is.
Status RotateInto(const SemiPlanarView& from, const RotateParams& params, std::vector<uint8_t>& memory,
                  const SemiPlanarView& to) {
  const auto [width, height] = params.rotated_size;
  memory.resize(width * height * 3 / 2);
  uint8_t* const luma = memory.data();
  // The luma plane is followed by two chroma planes of a quarter its size. For 606 x 1080 they
  // start at bytes 654480 and 818100.
  uint8_t* const first = luma + width * height;
  uint8_t* const second = first + width * height / 4;
  // The source size is the one before the turn, while the strides of the planes use the width
  // after it. The cast works because the values of RotationMode are the degrees themselves.
  if (libyuv::NV12ToI420Rotate(from.luma, from.luma_stride, from.chroma, from.chroma_stride, luma, width, first,
                               width / 2, second, width / 2, from.size.width, from.size.height,
                               static_cast<libyuv::RotationMode>(params.rotation_degrees)) != 0) {
    return InternalError("Unable to rotate image");
  }
  const auto [x, y] = params.letterbox_offset;
  // The chroma offset takes half of y but all of x, since x / 2 pairs of two bytes are x bytes.
  // This holds only for even offsets.
  if (libyuv::I420ToNV12(luma, width, first, width / 2, second, width / 2, to.luma + y * to.luma_stride + x,
                         to.luma_stride, to.chroma + y / 2 * to.chroma_stride + x, to.chroma_stride, width,
                         height) != 0) {
    return InternalError("Unable to convert to NV12");
  }
  return OkStatus();
}

}  // namespace

RotateParams RotateParams::Make(Size input_size, uint32_t rotation_degrees, float scale) {
  const auto [width, height] = input_size;
  Size scaled = {Even(scale * width), Even(scale * height)};
  Size rotated = scaled;
  if (rotation_degrees % 180 != 0) {
    // The braces select the overload that returns values; with two temporaries as plain arguments,
    // the references returned would dangle.
    const auto [shorter, longer] = std::minmax<float>({static_cast<float>(width), static_cast<float>(height)});
    // The long side must shrink to the short one. 1920 x 1080 becomes 1080 x 606, since 1080 *
    // 1080 / 1920 is 607.5, and is 606 x 1080 after the turn.
    scaled = {Even(scale * shorter), Even(scale * (shorter * shorter) / longer)};
    // The line above assumes a wide picture. For 32 x 64 it gives 32 x 16, swapped here to 16 x
    // 32.
    if (height > width) std::swap(scaled.width, scaled.height);
    rotated = {scaled.height, scaled.width};
  }
  // Division binds tighter than &, so the half is what gets rounded: (1920 - 606) / 2 is 657 and
  // becomes 656.
  return {rotation_degrees, scaled, rotated, {(width - rotated.width) / 2 & ~1, (height - rotated.height) / 2 & ~1}};
}

StatusOr<std::shared_ptr<RotateNode>> RotateNode::Make(std::string_view name, const Config& config,
                                                       std::shared_ptr<Allocator> allocator) {
  return std::make_shared<RotateNode>(name, config, std::move(allocator));
}

RotateNode::RotateNode(std::string_view name, const Config& config, std::shared_ptr<Allocator> allocator)
    : Node(name, /*instance_parallelizable=*/true, std::move(allocator)), config_(config) {
  AddInputGroup({&request_, &image_input_, &scaler_request_}, {&image_});
}

Status RotateNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, image_input_);
  return run.Finish(Transform(run));
}

// A ratio that makes no sense counts as 1.
float RotateNode::GetScale(const RequestPayload& request) const {
  if (!config_.use_zoom_ratio || request.request_metadata() == nullptr) return 1;
  const float ratio = request.request_metadata()->GetFirst<float>(ANDROID_CONTROL_ZOOM_RATIO).value_or(1);
  // Both comparisons are false for NaN, so that gives 1 too, as do 0, -1 and 2.
  return ratio > 0 && ratio < 1 ? ratio : 1;
}

Status RotateNode::Transform(NodeRun& run) {
  const RequestPayload* const request = run.Get(request_);
  const Image* const source = run.Get(image_input_);
  const ScalerRequest* const plan = run.Get(scaler_request_);
  if (request == nullptr || source == nullptr || plan == nullptr) return OkStatus();
  const float scale = GetScale(*request);
  // The exact comparison is fine, because GetScale returns a literal 1 whenever there is nothing
  // to shrink.
  if (plan->rotation == 0 && scale == 1) {
    run.Forward(image_, *run.GetFrame(image_input_));
    return OkStatus();
  }
  // Any angle but 0, 90, 180 and 270 ends the process. The cast to RotationMode later depends on
  // this.
  CHECK(plan->rotation % 90 == 0 && plan->rotation < 360) << "Invalid ScalerRotation " << plan->rotation;
  if (!IsSemiPlanar(source->format())) return InvalidArgumentError("Only interleaved YCBCR_420_888 supported");

  ASSIGN_OR_RETURN(const ImageFormat format, ImageFormat::Make(source->GetSize(), source->GetHalPixelFormat(),
                                                               source->format().GetInterleavedChromaOrder()));
  OutputImages outputs(*GetAllocator(), "RotateNode::RotateAndLetterbox");
  ASSIGN_OR_RETURN(const auto target, outputs.Allocate({format, kAllocDefault}, source->GetSideband()));
  RETURN_IF_ERROR(outputs.Complete(
      RotateAndLetterbox(*source, RotateParams::Make(source->GetSize(), plan->rotation, scale), *target)));
  run.Send(image_, target);
  return OkStatus();
}

Status RotateNode::RotateAndLetterbox(const Image& source, const RotateParams& params, const Image& target) {
  // The bars must be painted before the picture is drawn over them. A picture that fills the
  // target overwrites it all and needs no black.
  if (params.rotated_size != target.GetSize()) RETURN_IF_ERROR(FillImageWithBlack(target));
  // A tiny ratio can round a side down to 0. The black picture is then the result, and libyuv is
  // not called with an empty size.
  if (params.rotated_size.area() == 0) return OkStatus();
  ASSIGN_OR_RETURN(const auto from, MappedSemiPlanar::Make(source, BufferAccessMode::kRead));
  ASSIGN_OR_RETURN(const auto to, MappedSemiPlanar::Make(target, BufferAccessMode::kWrite));
  // `scaled` may point into the mapping `from` or into scaled_, so both must stay untouched until
  // RotateInto is done. That is why the turn has a buffer of its own.
  ASSIGN_OR_RETURN(const SemiPlanarView scaled, ScaleDown(from, params.scaled_size, scaled_));
  return RotateInto(scaled, params, rotated_, to);
}

}  // namespace rezaz
