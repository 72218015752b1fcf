/*
 * Runs the device's DSNR filter on luma images and sends the result as a Y8 image. Make fetches
 * the controllers, StartImpl acquires the context for the input size, and ProcessInput hands the
 * frames of a run to Filter and the resulting status to Finish. Filter first settles whether the
 * frame is to be filtered at all, then checks its inputs, and only then allocates and processes.
 * The context and the power mode live from start to stop, so both sizes have to be set before the
 * start.
 */
#include "rezaz/core/dsnr/dsnr_node.h"

#include <utility>

#include "fmt/format.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/core/node_utils/noise_reduction.h"
#include "rezaz/core/node_utils/output_images.h"

namespace rezaz {
namespace {
using Formats = FrameTypePattern::Formats;
}  // namespace

StatusOr<std::shared_ptr<DsnrNode>> DsnrNode::Make(std::string_view name, const DeviceContext& device_context,
                                                   const DsnrNodeConfig& config, std::shared_ptr<Allocator> allocator) {
  const PerfTrace trace(0, "DsnrNode::Make");
  // Both controllers are required: a device that lacks one gets an error here and no node.
  ASSIGN_OR_RETURN(auto controller, device_context.GetController<DsnrController>(),
                   "DsnrNode failed to get DsnrController");
  ASSIGN_OR_RETURN(auto throttle, device_context.GetController<PowerThrottleController>(),
                   "DsnrNode failed to get PowerThrottleController");
  return std::make_shared<DsnrNode>(name, config, std::move(controller), std::move(throttle), std::move(allocator));
}

DsnrNode::DsnrNode(std::string_view name, const DsnrNodeConfig& config, std::shared_ptr<DsnrController> controller,
                   std::shared_ptr<PowerThrottleController> throttle, std::shared_ptr<Allocator> allocator)
    : Node(name, /*instance_parallelizable=*/false, std::move(allocator), {.async_start = true}),
      config_(config),
      controller_(std::move(controller)),
      power_mode_(config.camera_id, std::move(throttle)),
      y_image_("y_image", FrameTypePattern::ForImage(Formats{HalPixelFormat::Y_HIGH_BIT_DEPTH}),
               {.skip = config.batch_size}),
      conditions_(config.batch_size),
      dpm_mode_("dpm_mode", FrameTypePattern::ForControlType(DpmFrame::control_type_id()), {.skip = config.batch_size}),
      mcsegmentor_skin_mask_("mcsegmentor_skin_mask", {.skip = config.batch_size}),
      fe_stat_("fe_stat", {.skip = config.batch_size}),
      image_high_frequency_output_("image_high_frequency_output", y_image_,
                                   FrameTypePattern::ForImage(Formats{HalPixelFormat::Y8})) {
  // The skin mask and the statistics join the group only together, and the dump output only if a
  // dump flag is set. A port left out of the group brings no frame, so Filter has to cope with
  // null there.
  std::vector<InputPort*> inputs = conditions_.GetPorts(config.use_sensor_properties);
  inputs.insert(inputs.end(), {&y_image_, &dpm_mode_});
  if (config.use_skin_mask) inputs.insert(inputs.end(), {&mcsegmentor_skin_mask_, &fe_stat_});
  AddInputGroup(inputs,
                EnabledOutputs({{&image_high_frequency_output_}, {&dsnr_node_dump_data_, config.dump_flags.any()}}),
                {.thread_config = {.process_group = ProcessGroup::kCameraServicePower}});
}

Status DsnrNode::StartImpl() {
  ASSIGN_OR_RETURN(context_, controller_->AcquireContext(input_image_size_.Get()));
  return OkStatus();
}

Status DsnrNode::StopImpl() {
  context_.reset();
  // Forgets the last power mode, so that a restart does not begin in a standby left over from the
  // previous run.
  power_mode_.Reset();
  return OkStatus();
}

Status DsnrNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, y_image_);
  // Filter returns OK for the frames it drops on purpose too, so OK does not mean that an image
  // was sent.
  return run.Finish(Filter(run));
}

Status DsnrNode::Filter(NodeRun& run) {
  // The update comes before the other checks so that a power mode arriving with a dropped frame is
  // not lost. The request may still be null at this point; it is checked further down.
  const bool stands_by = power_mode_.Update(*run.GetFrame(dpm_mode_)) == PowerMode::kStandby;
  if (stands_by || PassesDenoisingBy(power_mode_, run.frame_number(), run.Get(conditions_.request))) return OkStatus();
  DsnrInput input = {.frame_number = run.frame_number(),
                     .luma_image = run.GetShared<Image>(y_image_),
                     .input_size = input_image_size_.Get(),
                     .conditions = conditions_.Read(run),
                     .skin_mask = run.GetShared(mcsegmentor_skin_mask_),
                     .statistics_image = run.GetShared(fe_stat_)};
  // With the skin mask in use, missing statistics drop the frame. A missing mask does not: the
  // controller gets it as null.
  const bool lacks_statistics = config_.use_skin_mask && input.statistics_image == nullptr;
  if (input.luma_image == nullptr || run.Get(conditions_.request) == nullptr || lacks_statistics) return OkStatus();

  ASSIGN_OR_RETURN(const ImageFormat format, ImageFormat::Make(output_image_size_.Get(), HalPixelFormat::Y8));
  OutputImages outputs(*GetAllocator(), "DsnrNode::ProcessInput");
  ASSIGN_OR_RETURN(const auto detail, outputs.Allocate({format, kAllocDefault}, input.luma_image->GetSideband()),
                   "DsnrNode failed to allocate high-frequency output image");
  // The image is sent only after this succeeds, so a failed filter run never passes on a
  // half-written image.
  RETURN_IF_ERROR(outputs.Complete(context_->Process(input, *detail)))
      << "DSNR producing frame drop due to controller error";
  run.Send(image_high_frequency_output_, detail);

  CamDataDump dump;
  if (config_.dump_flags.yuv) {
    // The frame number keeps the dumps apart: frame 7 gives DsnrYImageInput_frame_7.y. Input and
    // output are shared with the dump, not copied.
    dump.image_dumps.push_back({fmt::format("DsnrYImageInput_frame_{}.y", run.frame_number()), input.luma_image, true});
    dump.image_dumps.push_back({fmt::format("DsnrHfImageOutput_frame_{}.y8", run.frame_number()), detail, true});
  }
  if (config_.dump_flags.proto) context_->AddDumpData(dump);
  if (!dump.IsEmpty()) run.Send(dsnr_node_dump_data_, std::move(dump));
  return OkStatus();
}

}  // namespace rezaz
