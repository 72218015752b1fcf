#include "rezaz/testing/graphs/test_sensor_nodes.h"

#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/core/ae/auto_exposure_node.h"
#include "rezaz/core/awb/auto_white_balance_node.h"
#include "rezaz/core/camera_interface/camera_interface_node.h"
#include "rezaz/core/frontend_request/frontend_request_node.h"
#include "rezaz/core/metadata_aggregator/metadata_aggregator_node.h"
#include "rezaz/core/raw_preprocessor/raw_preprocessor_node.h"
#include "rezaz/core/raw_to_yuv/raw_to_yuv_node.h"
#include "rezaz/core/retiming/retiming_node.h"
#include "rezaz/core/scaler/scaler_node.h"
#include "rezaz/core/scaler_request/scaler_request_node.h"
#include "rezaz/core/sensor/sensor_node.h"
#include "rezaz/core/session_context.h"
#include "rezaz/core/stats_parsing/stats_parsing_node.h"
#include "rezaz/core/subgraphs/ruz/isp_plan.h"
#include "rezaz/core/subgraphs/subgraph_build_context.h"
#include "rezaz/core/three_a/three_a_request_node.h"
#include "rezaz/core/tuning/tuning_node.h"
#include "rezaz/memory/quota_allocator.h"
#include "rezaz/memory/recycling_allocator.h"
#include "rezaz/utils/camera_mode/session_parameters.h"

namespace rezaz {
namespace {

constexpr int32_t kMinimumPipelineDelay = 3;
constexpr int32_t kRawImages = 20;
constexpr int32_t kStatisticsGrids = 5;
constexpr int32_t kImagesPerStage = 10;
constexpr rezaz_api::Range<int32_t> kSensitivityBoost = {100, 1599};

class Builder {
 public:
  Builder(const TestSensorGraph::Params& params, RetimingNode& retiming, ProcessingGraph& graph)
      : params_(params), retiming_(retiming), graph_(graph) {}

  Status Build() {
    metadata_.partial_results_enabled = params_.session_context->GetPartialResultCount(camera_) > 1;
    Produce({{s_.request, retiming_.request()}, {s_.dpm_mode, retiming_.dpm_mode()}});
    Consume({{retiming_.shutter_notification(), s_.shutter_notification}});
    for (const auto add : {&Builder::AddSensor, &Builder::AddCameraInterface, &Builder::AddThreeARequest,
                           &Builder::AddStatsParsing, &Builder::AddExposure, &Builder::AddWhiteBalance}) {
      RETURN_IF_ERROR((this->*add)());
    }
    // A pre-processor whose pictures nobody takes would hold up the sensor's start.
    if (has_yuv()) {
      for (const auto add : {&Builder::AddRawPreprocessor, &Builder::AddRawToYuv, &Builder::AddScalerRequest}) {
        RETURN_IF_ERROR((this->*add)());
      }
    }
    RETURN_IF_ERROR(AddTuning());
    return AddMetadataAggregator();
  }

 private:
  bool has_yuv() const { return !params_.yuv_outputs.empty(); }
  const rezaz_api::SensorModeInfo& mode() const { return *sensor_->sensor_mode; }

  template <typename N>
  StatusOr<std::shared_ptr<N>> Add(StatusOr<std::shared_ptr<N>> made) {
    if (made.ok()) graph_.AddNode(*made);
    return made;
  }

  StatusOr<std::shared_ptr<Allocator>> MakeRecycler(std::string name, int32_t items, bool clear_proxy_option = false) {
    ASSIGN_OR_RETURN(std::shared_ptr<Allocator> recycler,
                     RecyclingAllocator::Create(std::move(name), allocator_, ItemQuota{items}, clear_proxy_option,
                                                /*preallocation_count=*/0, InfiniteDuration(), /*max_fps=*/1));
    return recycler;
  }

  Status AddSensor() {
    const SensorOpenRequirements requirements = {
        .camera_id = camera_,
        .size = params_.max_stream_size,
        .frame_rate_range = GetAeTargetFpsRange(params_.graph_configuration.GetSessionParams(camera_)),
        .request_binning_mode = true,
        .only_config_logical_cam_stream = true,
        .require_full_fov = true,
        .is_high_frame_rate = true,
        .require_exact_size = params_.raw_stream_id.has_value(),
    };
    ASSIGN_OR_RETURN(
        const auto node,
        Add(SensorNode::Make("sensor", device_, requirements, {.minimum_pipeline_delay = kMinimumPipelineDelay})),
        "Error making sensor_node");
    sensor_ = SensorNode::GetView(node);
    Consume({
        {node->request(), s_.request},
        {node->dpm_mode(), s_.dpm_mode},
        {node->config(), s_.exposure_config},
        {node->frontend_nodes_ready_to_process(), s_.frontend_nodes_ready_to_process},
    });
    Produce({
        {s_.sensor_properties, node->properties()},
        {s_.shutter_notification, node->shutter_notification()},
        {s_.raw_otf_set, node->raw_otf_set()},
    });
    metadata_.AddFinal(node->properties());
    metadata_.AddFinal(node->shutter_notification());
    return OkStatus();
  }

  Status AddCameraInterface() {
    const CameraInterfaceConfig config = {
        .enable_raw_otf_output = has_yuv(),
        .enable_raw_bayer_dma_output = params_.raw_stream_id.has_value(),
        .dma_bayer_stream_id = params_.raw_stream_id.value_or(-1),
        .raw_bayer_dma_output_format = HalPixelFormat::RAW10,
        .camera = camera_,
        .max_fps = static_cast<uint32_t>(mode().frame_rate_range.max),
        .frame_rate = static_cast<int32_t>(mode().frame_rate_range.min),
        .sensor_mode = mode(),
    };
    ASSIGN_OR_RETURN(const std::shared_ptr<Allocator> quota,
                     QuotaAllocator::Create("camera_interface", allocator_, ItemQuota{kRawImages}),
                     "Failed to create QuotaAllocator for CameraInterfaceNode");
    ASSIGN_OR_RETURN(const auto node, Add(CameraInterfaceNode::Make("camera_interface", device_, quota, config)),
                     "Error making camera_interface_node.");
    node->deferred_camera_config().Set(*sensor_->static_properties);
    node->color_filter_arrangement().Set(sensor_->color_filter_arrangement);
    const auto request_node =
        std::make_shared<FrontendRequestNode>("frontend_request", sensor_->color_filter_arrangement,
                                              sensor_->sensor_crop, node->config(), /*secondary_stream_id=*/-1, quota);
    graph_.AddNode(request_node);

    Consume({
        {request_node->request(), s_.request},
        {request_node->dpm_mode(), s_.dpm_mode},
        {node->request(), s_.request},
        {node->dpm_mode(), s_.dpm_mode},
        {node->frontend_nodes_ready_to_process(), s_.frontend_nodes_ready_to_process},
        {node->sensor_properties(), s_.sensor_properties},
        {node->raw_otf_set_input(), s_.raw_otf_set},
    });
    Produce({{s_.frontend_nodes_ready_to_process, request_node->frontend_nodes_ready_to_process()},
             {announced_raw_set_, node->raw_otf_set_output()}});
    Connect(node->raw_bayer_dma_allocation(), request_node->raw_bayer_dma_allocation());
    if (params_.raw_stream_id) Connect(retiming_.GetInputStreamIndex(*params_.raw_stream_id), node->raw_bayer_dma());
    return OkStatus();
  }

  Status AddThreeARequest() {
    ASSIGN_OR_RETURN(const auto node, Add(ThreeARequestNode::Make("three_a_request", device_,
                                                                  {.sensor_pipeline_delay = sensor_->pipeline_delay},
                                                                  params_.graph_configuration, camera_)));
    node->sensor_mode().Set({.width = mode().active_array_size.width,
                             .height = mode().active_array_size.height,
                             .max_frame_rate = mode().frame_rate_range.max,
                             .max_3a_rate = mode().frame_rate_range.max});
    Consume({
        {node->request(), s_.request},
        {node->power_mode(), s_.dpm_mode},
        {node->sensor_properties(), s_.sensor_properties},
    });
    Produce({
        {s_.ae_request, node->ae_request()},
        {s_.awb_request, node->awb_request()},
        {s_.throttle_control, node->throttle_control()},
        {s_.crop_roi, node->crop_roi()},
        {s_.crop_roi_tracked, node->crop_roi_tracked()},
        {s_.eis_crop_roi_with_margin, node->eis_crop_roi_with_margin()},
    });
    return OkStatus();
  }

  Status AddStatsParsing() {
    const StatsParsingNodeOptions options = {.stats_delay = sensor_->pipeline_delay,
                                             .stats_image_size = mode().output.image.size,
                                             .enable_awb_exposure_stats = false,
                                             .enable_ae_exposure_stats = false};
    ASSIGN_OR_RETURN(const auto allocator,
                     MakeRecycler("stats_parsing_awb", kStatisticsGrids, /*clear_proxy_option=*/true),
                     "Failed to create RecyclingAllocator for stats_parsing");
    ASSIGN_OR_RETURN(const auto node,
                     Add(StatsParsingNode::Make("stats_parsing", device_, allocator, options, camera_)));
    node->sensor_mode().Set(mode());
    Consume({
        {node->ae_request(), s_.ae_request},
        {node->ae_throttle_control(), s_.throttle_control},
        {node->ae_sensor_properties(), s_.sensor_properties},
        {node->parsed_ae_feedback_input(), s_.parsed_ae_feedback},
        {node->crop_roi(), s_.crop_roi},
        {node->crop_roi_tracked(), s_.crop_roi_tracked},
        {node->eis_crop_roi_with_margin(), s_.eis_crop_roi_with_margin},
        {node->awb_request(), s_.awb_request},
        {node->awb_throttle_control(), s_.throttle_control},
        {node->awb_parsing_param_input(), s_.awb_parsing_params},
    });
    Produce({{s_.parsed_ae, node->ae_parsed_output()}, {s_.parsed_awb, node->awb_parsed_output()}});
    return OkStatus();
  }

  Status AddExposure() {
    const AutoExposureNode::InputSpec spec = {.sensor_pipeline_delay = sensor_->pipeline_delay,
                                              .enable_shutter_notification = true,
                                              .enable_awb_inputs = true,
                                              .ae_region_size = mode().output.image.size};
    ASSIGN_OR_RETURN(const auto node, Add(AutoExposureNode::Make("ae", device_, spec, camera_)));
    node->sensor_mode().Set(mode());
    node->sensor_static_properties().Set(*sensor_->static_properties);
    Consume({
        {node->request(), s_.ae_request},
        {node->throttle_control(), s_.throttle_control},
        {node->parsed_ae(), s_.parsed_ae},
        {node->sensor_properties(), s_.sensor_properties},
        {node->shutter_notification(), s_.shutter_notification},
        {node->awb_data_for_last_frame(), s_.awb_data},
        {node->awb_data_for_stats_frame(), s_.awb_data},
        {node->white_balance_config_for_last_frame(), s_.white_balance_config},
        {node->white_balance_config_for_stats_frame(), s_.white_balance_config},
    });
    Connect(node->ae_throttle_hint(), node->ae_throttle_hint_output());
    Produce({
        {s_.exposure_config, node->exposure_config()},
        {s_.ae_data, node->ae_data()},
        {s_.parsed_ae_feedback, node->parsed_ae_feedback_output()},
    });
    metadata_.AddEarly(node->ae_data());
    return OkStatus();
  }

  Status AddWhiteBalance() {
    const AutoWhiteBalanceNode::InputSpec spec = {.sensor_pipeline_delay = sensor_->pipeline_delay,
                                                  .enable_ae_data = true,
                                                  .enable_ae_exposure_config = true,
                                                  .awb_region_size = mode().output.image.size};
    ASSIGN_OR_RETURN(const auto node, Add(AutoWhiteBalanceNode::Make("awb", device_, spec, camera_)));
    node->sensor_mode().Set(mode());
    Consume({
        {node->request(), s_.awb_request},
        {node->throttle_control(), s_.throttle_control},
        {node->sensor_properties(), s_.sensor_properties},
        {node->ae_data(), s_.ae_data},
        {node->ae_exposure_config(), s_.exposure_config},
        {node->crop_roi(), s_.crop_roi},
        {node->parsed_awb(), s_.parsed_awb},
    });
    Produce({
        {s_.white_balance_config, node->white_balance_config()},
        {s_.awb_data, node->awb_data()},
        {s_.awb_parsing_params, node->awb_parsing_params()},
    });
    metadata_.AddEarly(node->response());
    return OkStatus();
  }

  Status AddRawPreprocessor() {
    const RawPreprocessorNodeConfig config = {
        .tuning_point_set_enabled = true, .post_raw_sensitivity_boost_range = kSensitivityBoost, .sensor_mode = mode()};
    ASSIGN_OR_RETURN(const auto allocator, MakeRecycler("raw_preprocessor", kImagesPerStage),
                     "Failed to create RecyclingAllocator for RawPreprocessorNode");
    ASSIGN_OR_RETURN(const auto node,
                     Add(RawPreprocessorNode::Make("raw_preprocessor", device_, allocator, camera_, config)));
    Consume({
        {node->request(), s_.request},
        {node->dpm_mode(), s_.dpm_mode},
        {node->raw_otf_image_set(), announced_raw_set_},
        {node->sensor_properties(), s_.sensor_properties},
        {node->white_balance_config(), s_.white_balance_config},
        {node->tuning_point_set(), s_.tuning_point_set},
    });
    Produce({{s_.processed_image_set, node->processed_image_set()}, {s_.applied_gain_set, node->applied_gain_set()}});
    return OkStatus();
  }

  // With the scaler behind it.
  Status AddRawToYuv() {
    const bool has_420 = RawToYuvNode::IsOutputFormatSupported(device_, HalPixelFormat::YCBCR_420_888);
    const RawToYuvNodeConfig config = {
        .name = "raw_to_yuv",
        .camera = camera_,
        .tuning_point_set_enabled = true,
        .output_format = has_420 ? HalPixelFormat::YCBCR_420_888 : HalPixelFormat::YCBCR_422_I,
        .pipeline_info = MakePipelineInfo(PipelineInfo::IpType::kRawToYuv, PipelineUseCase::kRealtime),
    };
    ASSIGN_OR_RETURN(const auto allocator, MakeRecycler("raw_to_yuv", kImagesPerStage),
                     "Failed to create RecyclingAllocator for RawToYuvNode");
    ASSIGN_OR_RETURN(const auto node, Add(RawToYuvNode::Make(device_, allocator, config)),
                     "Failed to create RawToYuvNode");
    node->max_frame_rate().Set(mode().frame_rate_range.max);
    node->active_array_size().Set(mode().active_array_size);
    node->sensor_crop_offset().Set(mode().crop_offset);
    node->input_image_size().Set(mode().output.image.size);
    node->output_image_size().Follow(node->input_image_size());
    Consume({
        {node->request(), s_.request},
        {node->dpm_mode(), s_.dpm_mode},
        {node->raw_image_set(), s_.processed_image_set},
        {node->post_sensor_gain_set(), s_.applied_gain_set},
        {node->white_balance_config(), s_.white_balance_config},
        {node->awb_data(), s_.awb_data},
        {node->ae_data(), s_.ae_data},
        {node->exposure_config(), s_.exposure_config},
        {node->tuning_point_set(), s_.tuning_point_set},
    });
    metadata_.AddFinal(node->metadata());
    return AddScaler(*node);
  }

  Status AddScaler(RawToYuvNode& source) {
    const std::vector<ScalerOutputSpec>& outputs = params_.yuv_outputs;
    const ScalerNodeConfig config = {
        .camera = camera_,
        .num_outputs = static_cast<int32_t>(outputs.size()),
        .pipeline_infos = {MakePipelineInfo(PipelineInfo::IpType::kScaler, PipelineUseCase::kRealtime, outputs.size())},
        .scaler_crop_enabled = true,
        .crop_space_size = mode().active_array_size,
        .exposure_config_enabled = true,
    };
    ASSIGN_OR_RETURN(const auto node, Add(ScalerNode::Make("scaler", device_, allocator_, config)),
                     "Error making scaler_node.");
    node->max_frame_rate().Set(mode().frame_rate_range.max);
    node->input_size().Follow(source.output_image_size());
    Connect(node->input_image(), source.yuv_image());
    Consume({
        {node->request(), s_.request},
        {node->dpm_mode(), s_.dpm_mode},
        {node->exposure_config(), s_.exposure_config},
        {node->scaler_request(), s_.preview_scaler_request},
        {node->scaler_crop_input(), s_.scaler_crop},
    });
    for (size_t i = 0; i < outputs.size(); ++i)
      Connect(retiming_.GetInputStreamIndex(outputs[i].stream_id), node->image(i));
    metadata_.AddFinal(node->scaler_crop());
    return OkStatus();
  }

  Status AddScalerRequest() {
    const ScalerRequestNode::Config config = {.construction_specs = {{params_.yuv_outputs, "scaler_request"}},
                                              .active_array_size = mode().active_array_size};
    ASSIGN_OR_RETURN(const auto node, Add(ScalerRequestNode::Make("scaler_request", config)));
    Consume({{node->request(), s_.request}});
    Produce({{s_.preview_scaler_request, node->scaler_request(0)}, {s_.scaler_crop, node->scaler_crop()}});
    return OkStatus();
  }

  Status AddTuning() {
    ASSIGN_OR_RETURN(const auto node,
                     Add(TuningNode::Make("tuning", device_, params_.graph_configuration,
                                          {.has_preview_scaler_request = has_yuv()}, camera_, std::nullopt)));
    node->sensor_mode_info().Set({.output_image_size = mode().output.image.size,
                                  .frame_rate_range = mode().frame_rate_range,
                                  .requested_fps_range = mode().requested_fps_range,
                                  .binning_factor = mode().binning_factor,
                                  .sensor_crop = sensor_->sensor_crop});
    Consume({
        {node->request(), s_.request},
        {node->dpm_mode(), s_.dpm_mode},
        {node->ae_frame_data(), s_.ae_data},
        {node->awb_frame_data(), s_.awb_data},
        {node->exposure_configs(), s_.exposure_config},
        {node->preview_scaler_request(), s_.preview_scaler_request},
        {node->sensor_per_frame_property(), s_.sensor_properties},
    });
    s_.tuning_point_set.SetOutput(node->tuning_point_set());
    return OkStatus();
  }

  Status AddMetadataAggregator() {
    const auto& [early, final] = std::tie(metadata_.early, metadata_.final);
    const MetadataAggregatorNode::Spec spec = {.metadata_source = camera_,
                                               .num_early_metadata_inputs = static_cast<int32_t>(early.size()),
                                               .num_final_metadata_inputs = static_cast<int32_t>(final.size())};
    ASSIGN_OR_RETURN(const auto node, Add(MetadataAggregatorNode::Make("metadata_aggregator", spec)));
    node->mandatory_metadata().Set(std::make_shared<CameraMetadataImplementation>());
    s_.request.AddInput(node->request());
    for (size_t i = 0; i < early.size(); ++i) Connect(node->GetEarlyMetadataInputPort(i), early[i]);
    for (size_t i = 0; i < final.size(); ++i) Connect(node->GetFinalMetadataInputPort(i), final[i]);
    Connect(retiming_.early_metadata_response(), node->early_metadata());
    Connect(retiming_.metadata_response(), node->final_metadata());
    return OkStatus();
  }

  const TestSensorGraph::Params& params_;
  RetimingNode& retiming_;
  ProcessingGraph& graph_;
  const DeviceContext& device_ = *params_.session_context->GetDeviceContext();
  const CameraId camera_ = *params_.graph_configuration.camera_ids().begin();
  const std::shared_ptr<Allocator> allocator_ = params_.session_context->GetGraphAllocator();

  std::shared_ptr<SensorNodeView> sensor_;
  CameraSignals s_ = CameraSignals();
  DeferredPort announced_raw_set_;  // by the camera interface, to the pre-processor
  MetadataSources metadata_;
};

}  // namespace

Status AddTestSensorNodes(const TestSensorGraph::Params& params, RetimingNode& retiming, ProcessingGraph& graph) {
  return Builder(params, retiming, graph).Build();
}

}  // namespace rezaz
