/*
 * Sharpens the first picture of each batch in its own buffer, with its luma image and the current
 * conditions as guides. ProcessInput hands the run to Sharpen, which sends nothing in standby,
 * forwards the frame untouched where denoising is to be passed by, and otherwise lets the context
 * change the image and sends that same image on. The frame size must be assigned before the start,
 * since the context is acquired for it. For debugging, copies of the input and data from the
 * filter can go out through a separate port.
 */
#include "rezaz/core/software_post_sharpen/software_post_sharpen_node.h"

#include <algorithm>
#include <utility>

#include "fmt/format.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/core/node_utils/noise_reduction.h"

namespace rezaz {
namespace {

using Formats = FrameTypePattern::Formats;

// Shared by input and output, which must agree because the same image leaves that came in.
const HalImageFormat kYuvFormat(HalPixelFormat::YCBCR_10_PACKED, /*stride_alignment=*/64);

}  // namespace

StatusOr<std::shared_ptr<SoftwarePostSharpenNode>> SoftwarePostSharpenNode::Make(
    std::string_view name, const DeviceContext& device_context, std::shared_ptr<Allocator> allocator,
    const SoftwarePostSharpenNodeConfig& config) {
  const PerfTrace trace(0, "SoftwarePostSharpenNode::Make");
  // Both controllers are required: if either is missing, no node is made and the error goes to the
  // caller.
  ASSIGN_OR_RETURN(auto controller, device_context.GetController<SoftwarePostSharpenController>(),
                   "SoftwarePostSharpenNode failed to get SoftwarePostSharpenController");
  ASSIGN_OR_RETURN(auto throttle, device_context.GetController<PowerThrottleController>(),
                   "SoftwarePostSharpenNode failed to get PowerThrottleController");
  return std::make_shared<SoftwarePostSharpenNode>(name, config, std::move(controller), std::move(throttle),
                                                   std::move(allocator));
}

// All inputs step by batch_size: with 4, a run takes the pictures of frames 0, 4, 8 and so on.
SoftwarePostSharpenNode::SoftwarePostSharpenNode(std::string_view name, const SoftwarePostSharpenNodeConfig& config,
                                                 std::shared_ptr<SoftwarePostSharpenController> controller,
                                                 std::shared_ptr<PowerThrottleController> throttle,
                                                 std::shared_ptr<Allocator> allocator)
    : Node(name, /*instance_parallelizable=*/false, std::move(allocator)),
      config_(config),
      controller_(std::move(controller)),
      power_mode_(config.camera_id, std::move(throttle)),
      yuv_image_("yuv_image", FrameTypePattern::ForImage(Formats{kYuvFormat}), {.skip = config.batch_size}),
      y_image_("y_image", FrameTypePattern::ForImage(Formats{HalPixelFormat::Y_HIGH_BIT_DEPTH}),
               {.skip = config.batch_size}),
      conditions_(config.batch_size),
      dpm_mode_("dpm_mode", FrameTypePattern::ForControlType(DpmFrame::control_type_id()), {.skip = config.batch_size}),
      sharp_yuv_image_("sharp_yuv_image", yuv_image_, FrameTypePattern::ForImage(Formats{kYuvFormat})) {
  // The sensor properties are an input only if the config wants them, so a graph without them need
  // not feed the port.
  std::vector<InputPort*> inputs = conditions_.GetPorts(config.use_sensor_properties);
  inputs.insert(inputs.end(), {&yuv_image_, &y_image_, &dpm_mode_});
  // The dump output exists if at least one dump flag is set.
  AddInputGroup(
      inputs, EnabledOutputs({{&sharp_yuv_image_}, {&software_post_sharpen_node_dump_data_, config.dump_flags.any()}}),
      {.thread_config = {.priority = Priority::kHigh}});
}

Status SoftwarePostSharpenNode::StartImpl() {
  // A size that was never assigned is a mistake in building the graph, so it stops the process and
  // is not returned as an error.
  CHECK(tnr_input_size_.HasValue()) << "SPS node tnr_input_size unset";
  ASSIGN_OR_RETURN(context_, controller_->AcquireContext(tnr_input_size_.Get()));
  return OkStatus();
}

Status SoftwarePostSharpenNode::StopImpl() {
  context_.reset();
  // The mode is tracked across frames, and one from before the stop must not affect the next
  // start.
  power_mode_.Reset();
  return OkStatus();
}

Status SoftwarePostSharpenNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, yuv_image_);
  return run.Finish(Sharpen(run));
}

Status SoftwarePostSharpenNode::Sharpen(NodeRun& run) {
  // Update comes first, because the check below reads the mode that it has just stored.
  if (power_mode_.Update(*run.GetFrame(dpm_mode_)) == PowerMode::kStandby) return OkStatus();
  // Decided before the inputs are checked, so a frame can be forwarded even without its luma
  // image. The request may still be null at this point.
  if (PassesDenoisingBy(power_mode_, run.frame_number(), run.Get(conditions_.request))) {
    run.Forward(sharp_yuv_image_, *run.GetFrame(yuv_image_));
    return OkStatus();
  }
  const std::shared_ptr<Image> image = run.GetShared<Image>(yuv_image_);
  const std::shared_ptr<Image> luma = run.GetShared<Image>(y_image_);
  if (image == nullptr || luma == nullptr || run.Get(conditions_.request) == nullptr) return OkStatus();

  CamDataDump dump;
  if (config_.dump_flags.yuv) {
    // The copy must be made before Process, which overwrites the image; later it would show the
    // sharpened picture. If copying fails, the frame fails with it.
    ASSIGN_OR_RETURN(const auto copy, CopyImage(*image));
    const int64_t frame = run.frame_number();
    dump.image_dumps.push_back({fmt::format("SoftwarePostSharpenYuvImageInput_frame_{}.yuv", frame), copy, true});
    // The luma image goes in as it is, without a copy, since Process takes it as an input.
    dump.image_dumps.push_back({fmt::format("SoftwarePostSharpenYImageInput_frame_{}.y", frame), luma, true});
  }
  // The filter gets a place for its own data only with the proto flag. On an error the function
  // returns before the send, so a partly changed image is not passed on.
  RETURN_IF_ERROR(
      context_->Process({.frame_number = run.frame_number(), .luma_image = luma, .conditions = conditions_.Read(run)},
                        *image, config_.dump_flags.proto ? &dump : nullptr))
      << "Software post sharpen producing frame drop due to controller error";
  run.Send(sharp_yuv_image_, image);
  // The dump stays empty unless a flag is set, so nothing is sent to a port that is not in the
  // group.
  if (!dump.IsEmpty()) run.Send(software_post_sharpen_node_dump_data_, std::move(dump));
  return OkStatus();
}

// Gives the copy the same format and sideband, then copies each buffer whole, padding included. A
// failure at any step discards the copy.
StatusOr<std::shared_ptr<Image>> SoftwarePostSharpenNode::CopyImage(const Image& image) const {
  ASSIGN_OR_RETURN(std::shared_ptr<Image> copy,
                   AllocateImage(*GetAllocator(), GetDoneFenceFactory(), image.GetSideband(),
                                 {image.format(), kAllocDefault}, {"SoftwarePostSharpenNode::CopyImage"}));
  for (int i = 0; i < image.GetNumBuffers(); ++i) {
    ASSIGN_OR_RETURN(const auto from,
                     image.buffers()[i]->Map(0, image.buffers()[i]->GetSize(), BufferAccessMode::kRead));
    // Maps as many bytes as the source has; buffer i of the copy has to hold them, which follows
    // from the equal format.
    ASSIGN_OR_RETURN(const auto to, copy->buffers()[i]->Map(0, from->GetSize(), BufferAccessMode::kWrite));
    std::copy_n(from->GetData(), from->GetSize(), to->GetData());
  }
  return copy;
}

}  // namespace rezaz
