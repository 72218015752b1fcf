#include "rezaz/core/hlg_to_sdr/hlg_to_sdr_node.h"

#include <utility>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/core/node_utils/output_images.h"

namespace rezaz {
namespace {

using enum HalPixelFormat;

constexpr int kStrideAlignment = 128;

FrameTypePattern PatternOf(HalPixelFormat format) {
  return FrameTypePattern::ForImage(FrameTypePattern::Formats{format});
}

}  // namespace

StatusOr<std::shared_ptr<HlgToSdrNode>> HlgToSdrNode::Make(std::string_view name, const DeviceContext& device_context,
                                                           std::shared_ptr<Allocator> allocator, Size output_size) {
  const PerfTrace trace(0, "HlgToSdrNode::Make");
  ASSIGN_OR_RETURN(auto controller, device_context.GetController<HlgToSdrController>(),
                   "Cannot find HlgToSdrController in DeviceContext.");
  return std::make_shared<HlgToSdrNode>(name, std::move(controller), std::move(allocator), output_size);
}

HlgToSdrNode::HlgToSdrNode(std::string_view name, std::shared_ptr<HlgToSdrController> controller,
                           std::shared_ptr<Allocator> allocator, Size output_size)
    : Node(name, /*instance_parallelizable=*/true, std::move(allocator)),
      hlg_to_sdr_controller_(std::move(controller)),
      context_size_(output_size),
      hlg_image_("hlg_image", PatternOf(YCBCR_P010)),
      sdr_image_("sdr_image", hlg_image_, PatternOf(YCBCR_420_888)),
      gainmap_("gainmap", hlg_image_, PatternOf(Y8)) {
  AddInputGroup({&hlg_image_}, {&sdr_image_, &gainmap_, &gainmap_metadata_});
}

Status HlgToSdrNode::StartImpl() {
  ASSIGN_OR_RETURN(hlg_to_sdr_context_, hlg_to_sdr_controller_->CreateContext({context_size_}));
  return OkStatus();
}

Status HlgToSdrNode::StopImpl() {
  hlg_to_sdr_context_.reset();
  return OkStatus();
}

Status HlgToSdrNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, hlg_image_);
  return run.Finish(Convert(run));
}

Status HlgToSdrNode::Convert(NodeRun& run) {
  const HlgToSdrInput input = {static_cast<uint32_t>(run.frame_number()), run.GetShared(hlg_image_), GetAllocator()};
  if (input.hlg_image == nullptr) return OkStatus();
  const Size size = input.hlg_image->GetSize();
  const uint32_t shift = hlg_to_sdr_context_->gainmap_scale_shift();
  ASSIGN_OR_RETURN(const ImageFormat sdr_format, ImageFormat::Make(size, {YCBCR_420_888, kStrideAlignment},
                                                                   ImageFormat::InterleavedChromaOrder::kCbCr));
  ASSIGN_OR_RETURN(const ImageFormat gainmap_format,
                   ImageFormat::Make({size.width >> shift, size.height >> shift}, {R_8, kStrideAlignment}));

  OutputImages images(*GetAllocator(), "HlgToSdrNode::ProcessInput");
  HlgToSdrOutput output = {.metadata = std::make_shared<GainmapMetadata>()};
  ASSIGN_OR_RETURN(output.sdr_image, images.Allocate({sdr_format, kAllocGpuAccess}),
                   "Unable to allocate sdr image buffer");
  ASSIGN_OR_RETURN(output.gainmap, images.Allocate({gainmap_format, kAllocGpuAccess}),
                   "Unable to allocate gainmap buffer");
  RETURN_IF_ERROR(images.Complete(hlg_to_sdr_context_->Process(input, output))) << "HLG to SDR conversion fail.";
  run.Send(sdr_image_, output.sdr_image);
  run.Send(gainmap_, output.gainmap);
  run.Send(gainmap_metadata_, output.metadata);
  return OkStatus();
}

}  // namespace rezaz
