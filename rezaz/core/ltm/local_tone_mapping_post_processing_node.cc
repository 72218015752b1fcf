/*
 * Has a controller context rework the local tone mapping grid of each batch, using lens shading,
 * white balance and exposure data, and sends the result on. If the controller fails, the incoming
 * grid is sent unchanged, so an error costs the correction and not the batch. StartImpl creates
 * the context and StopImpl drops it; ProcessInput uses it unchecked and so may run only between
 * the two. With dumps on, each grid sent is accompanied by a record of the frame number and, once
 * it is known, the crop.
 */
#include "rezaz/core/ltm/local_tone_mapping_post_processing_node.h"

#include <utility>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz_iq/cam_data_dump/cam_data_dump_utils.h"
#include "rezaz_iq/z3_shared/protos/debug/tuning_debug_metadata.pb.h"

namespace rezaz {

StatusOr<std::shared_ptr<LocalToneMappingPostProcessingNode>> LocalToneMappingPostProcessingNode::Make(
    std::string_view name, const DeviceContext& device_context, std::shared_ptr<Allocator> allocator,
    const Config& config) {
  const PerfTrace trace(0, "LocalToneMappingPostProcessingNode::Make");
  ASSIGN_OR_RETURN(auto controller, device_context.GetController<LocalToneMappingPostProcessingV1Controller>(),
                   "LocalToneMappingPostProcessingNode failed to get LocalToneMappingPostProcessingV1Controller");
  return std::make_shared<LocalToneMappingPostProcessingNode>(name, std::move(controller), std::move(allocator),
                                                              config);
}

LocalToneMappingPostProcessingNode::LocalToneMappingPostProcessingNode(
    std::string_view name, std::shared_ptr<LocalToneMappingPostProcessingV1Controller> controller,
    std::shared_ptr<Allocator> allocator, const Config& config)
    : Node(name, /*instance_parallelizable=*/false, std::move(allocator)),
      ltm_pp_controller_(std::move(controller)),
      config_(config) {
  AddInputGroup(EnabledInputs({{&request_},
                               {&lsc_stats_},
                               {&grid_input_},
                               {&factored_lsc_residual_, config_.use_factored_lsc_residual},
                               {&white_balance_config_},
                               {&ae_data_}}),
                EnabledOutputs({{&grid_output_}, {&dump_data_, config_.enable_dump}}));
}

Status LocalToneMappingPostProcessingNode::StartImpl() {
  // The allocator is handed over here once, so Process needs none for each batch.
  ASSIGN_OR_RETURN(context_, ltm_pp_controller_->CreateContext(GetAllocator()));
  return OkStatus();
}

Status LocalToneMappingPostProcessingNode::StopImpl() {
  context_.reset();
  return OkStatus();
}

Status LocalToneMappingPostProcessingNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, request_);
  const std::shared_ptr<LocalToneMappingDataV1> input_grid = run.GetShared(grid_input_);
  // Without a request or a grid there is nothing to work on, and the run finishes without sending
  // anything. The other inputs aren't checked here but go to the controller as they come.
  if (run.Get(request_) == nullptr || input_grid == nullptr) return run.Finish();
  auto result = context_->Process({.frame_number = run.frame_number(),
                                   .input_grid = input_grid,
                                   .lsc_stats = run.Get(lsc_stats_),
                                   .luma_lsc = run.Get(factored_lsc_residual_),
                                   .white_balance_config = run.Get(white_balance_config_),
                                   .ae_data = run.Get(ae_data_)});
  if (!result.ok()) {
    LOG_EVERY_N_SEC(WARNING, 1) << GetInstanceName() << " passes the grid on as it is: " << result.status();
    // The status has to be logged before this line overwrites it. Afterwards result holds a value
    // on either path, which is what makes the dereference below valid.
    result = input_grid;
  }
  run.SendToBatch(grid_output_, *result);
  // Null when dumps are off, in which case the constructor hasn't enabled this output.
  run.SendToBatch(dump_data_, MakeDump(run.frame_number()));
  return run.Finish();
}

std::shared_ptr<CamDataDump> LocalToneMappingPostProcessingNode::MakeDump(int64_t frame_number) const {
  constexpr uint32_t kInputsDumpType = 0x141;
  if (!config_.enable_dump) return nullptr;
  using Holder = TuningMetadataHolder<zeruzeve::LtmPostProcessingControllerInputs>;
  auto holder = std::make_shared<Holder>(kInputsDumpType, /*exposure=*/0);
  holder->payload.set_request_frame_number(frame_number);
  // Always -1, since this node is given no frame number for the shading data.
  holder->payload.set_shading_frame_number(-1);
  // The crop may be supplied after the node is built. Until then the record goes out without crop
  // information instead of with zeros.
  if (crop_.HasValue()) {
    zeruzeve::CropInfo& crop = *holder->payload.mutable_crop_info();
    crop.set_image_width(crop_.Get().image_size().width);
    crop.set_image_height(crop_.Get().image_size().height);
    RectToRoi(crop_.Get().crop_rect(), crop.mutable_crop_roi());
  }
  auto dump = std::make_shared<CamDataDump>();
  dump->metadata.push_back(std::move(holder));
  return dump;
}

}  // namespace rezaz
