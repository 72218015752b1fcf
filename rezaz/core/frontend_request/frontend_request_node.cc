#include "rezaz/core/frontend_request/frontend_request_node.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/memory/allocation_spec.h"
#include "rezaz/api/profiling/node_performance_analyzer.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/core/data_types/dpm.h"

namespace rezaz {
namespace {

constexpr auto kFirstChipThatSpoilsFrames = static_cast<ChipRevision>(8);
constexpr int64_t kSpoiledFrames = 2;

bool DropsFirstFrames(const CameraInterfaceConfig& config) {
  return config.drop_first_frames && kChipRevision >= kFirstChipThatSpoilsFrames &&
         config.sensor_mode.post_process != rezaz_api::kPostProcessQuadBayer;
}

}  // namespace

// Where the images of one output go.
struct FrontendRequestNode::Destination {
  std::optional<AllocationSpec> own_buffers;  // else the framework's, of the stream
  FrameworkStreamId stream_id = -1;
  Image::Sideband sideband;
};

FrontendRequestNode::FrontendRequestNode(std::string_view name, ColorFilterArrangement color_filter_arrangement,
                                         const NormalizedCrop& sensor_crop, const CameraInterfaceConfig& config,
                                         FrameworkStreamId secondary_stream_id, std::shared_ptr<Allocator> allocator)
    : Node(name, /*instance_parallelizable=*/false, {.should_start_first = true}),
      camera_interface_config_(config),
      default_sideband_{.color_filter_arrangement = color_filter_arrangement, .crop_region = sensor_crop},
      secondary_stream_id_(secondary_stream_id),
      allocator_(std::move(allocator)),
      drop_first_frames_(DropsFirstFrames(config)),
      front_end_event_log_enabled_(IsFrontEndEventLogEnabled()),
      request_("request", MetadataAccessList(absl::flat_hash_set<uint32_t>()), WholeBatch(config.frames_per_request)),
      dpm_mode_("dpm_mode", MakePowerModePattern(), WholeBatch(config.frames_per_request)),
      bayer_wdma_crop_rect_("bayer_wdma_crop_rect", FirstOfBatch(config.frames_per_request)),
      frontend_nodes_ready_to_process_("frontend_nodes_ready_to_process", request_),
      raw_bayer_dma_allocation_("raw_bayer_dma_allocation", request_,
                                MakeRawImageSetPattern(BufferTransport::kDmaBuf, config.exposure_mode)),
      raw_secondary_bayer_dma_allocation_("raw_secondary_bayer_dma_allocation", request_,
                                          MakeRawImageSetPattern(BufferTransport::kDmaBuf, config.exposure_mode)) {
  AddInputGroup(EnabledInputs({{&request_}, {&dpm_mode_}, {&bayer_wdma_crop_rect_, config.bayer_wdma_crop_enabled}}),
                EnabledOutputs({{&frontend_nodes_ready_to_process_},
                                {&raw_bayer_dma_allocation_},
                                {&raw_secondary_bayer_dma_allocation_, secondary_stream_id != -1}}),
                kFrontEndScheduling);
}

Status FrontendRequestNode::StopImpl() {
  last_power_mode_ = PowerMode::kStandby;
  return OkStatus();
}

Status FrontendRequestNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, request_);
  const bool was_in_standby = last_power_mode_ == PowerMode::kStandby;
  if (const PowerMode mode = GetPowerModeFromFrame(*run.GetFrame(dpm_mode_)); mode != PowerMode::kUndefined) {
    last_power_mode_ = mode;
  }
  return run.Finish(AllocateForCameraInterfaceNode(run, was_in_standby && last_power_mode_ != PowerMode::kStandby));
}

Status FrontendRequestNode::AllocateForCameraInterfaceNode(NodeRun& run, bool leaves_standby) {
  const RequestPayload* const request = run.Get(request_);
  if (request == nullptr || (drop_first_frames_ && run.frame_number() < kSpoiledFrames)) return OkStatus();
  const Rect* const crop = run.Get(bayer_wdma_crop_rect_);
  if (crop != nullptr) RETURN_IF_ERROR(CheckCrop(*crop));
  ASSIGN_OR_RETURN(const std::optional<Destination> primary, ChoosePrimary(*request, crop));
  ASSIGN_OR_RETURN(const std::optional<Destination> secondary, ChooseSecondary(*request, crop));

  // A sensor that has to start waits for the front end anyway, and can get ready meanwhile.
  if (leaves_standby) SendReady(run);
  if (primary.has_value()) AllocateAndSend(run, *primary, raw_bayer_dma_allocation_);
  if (secondary.has_value()) AllocateAndSend(run, *secondary, raw_secondary_bayer_dma_allocation_);
  if (!leaves_standby) SendReady(run);
  return OkStatus();
}

Status FrontendRequestNode::CheckCrop(const Rect& crop) const {
  if (front_end_event_log_enabled_) {
    LOG(INFO) << "Bayer WDMA Crop enabled, crop offset: " << Point(crop.left(), crop.top())
              << ", window size: " << Size(crop.width(), crop.height());
  }
  const Size size = camera_interface_config_.sensor_mode.output.image.size;
  if (crop.left() >= 0 && crop.top() >= 0 && crop.right() <= size.width && crop.bottom() <= size.height)
    return OkStatus();
  return InvalidArgumentErrorBuilder() << "Invalid bayer_wdma_crop_rect: [" << crop.left() << ", " << crop.top() << ", "
                                       << crop.right() << ", " << crop.bottom()
                                       << "], exceeds sensor output size bounds: " << size.width << "x" << size.height;
}

auto FrontendRequestNode::ChoosePrimary(const RequestPayload& request, const Rect* crop) const
    -> StatusOr<std::optional<Destination>> {
  const CameraInterfaceConfig& config = camera_interface_config_;
  const bool to_framework =
      config.enable_raw_bayer_dma_output && request.requested_output_streams().contains(config.dma_bayer_stream_id);
  if (crop != nullptr && config.enable_raw_bayer_dma_output) {
    if (to_framework) return InvalidArgumentError("Cropping framework buffer is not supported.");
    const rezaz_api::SensorImage& image = config.sensor_mode.output.image;
    ASSIGN_OR_RETURN(const ImageFormat format,
                     ImageFormat::Make({crop->width(), crop->height()}, GetRawPixelFormat(image.data_type)));
    const SizeF size(image.size.width, image.size.height);
    return Destination{
        .own_buffers = AllocationSpec(format, kAllocDefault, GetSoftwareFenceFactory()),
        .sideband = {.color_filter_arrangement = default_sideband_.color_filter_arrangement,
                     .crop_region = NormalizedCrop(crop->left() / size.width, crop->top() / size.height,
                                                   crop->width() / size.width, crop->height() / size.height)}};
  }
  if (to_framework) return Destination{std::nullopt, config.dma_bayer_stream_id, default_sideband_};
  if (!config.dump_options.sensor_raw) return std::nullopt;
  ASSIGN_OR_RETURN(Destination full_size, MakeFullSizeDestination());
  return full_size;
}

auto FrontendRequestNode::ChooseSecondary(const RequestPayload& request, const Rect* crop) const
    -> StatusOr<std::optional<Destination>> {
  const CameraInterfaceConfig& config = camera_interface_config_;
  if (secondary_stream_id_ == -1) return std::nullopt;
  if (crop != nullptr && config.enable_raw_bayer_dma_output && config.dump_options.sensor_raw) {
    ASSIGN_OR_RETURN(Destination full_size, MakeFullSizeDestination());
    return full_size;
  }
  if (!request.requested_output_streams().contains(secondary_stream_id_)) return std::nullopt;
  return Destination{std::nullopt, secondary_stream_id_, default_sideband_};
}

auto FrontendRequestNode::MakeFullSizeDestination() const -> StatusOr<Destination> {
  ASSIGN_OR_RETURN(const ImageFormat format, MakeFullBayerFormat(camera_interface_config_));
  return Destination{.own_buffers = AllocationSpec(format, kAllocDefault, GetSoftwareFenceFactory()),
                     .sideband = default_sideband_};
}

void FrontendRequestNode::AllocateAndSend(NodeRun& run, const Destination& destination,
                                          TypedOutputPort<RawImageSet>& port) {
  const bool secondary = &port == &raw_secondary_bayer_dma_allocation_;
  const rezaz_api::ExposureMode mode = camera_interface_config_.exposure_mode;
  for (int32_t index = 0; index < run.batch_size(); ++index) {
    const RequestPayload* const request = run.Get(request_, index);
    if (request == nullptr) continue;
    const AllocationSpec spec = destination.own_buffers.value_or(
        AllocationSpec(FrameworkImageRequest{request->request_id(), destination.stream_id}));
    const auto timer = NodePerformanceAnalyzer(performance_analyzer(), run.inputs().key, run.frame_number(index))
                           .StartScopedTimer(secondary ? "allocate-secondary-dma-image" : "allocate-dma-image");
    absl::InlinedVector<std::shared_ptr<Image>, 2> images;
    while (images.size() < GetExposureCount(mode)) {
      StatusOr<std::shared_ptr<Image>> image =
          AllocateImage(*allocator_, destination.sideband, spec,
                        {"FrontendRequestNode::AllocateForCameraInterfaceNode", run.frame_number(index)});
      if (!image.ok()) {
        if (image.status().code() != StatusCode::kAborted) {  // by a flush
          LOG(WARNING) << (secondary ? "Failed to allocate secondary DMA buffers: "
                                     : "Failed to allocate DMA buffers: ")
                       << spec << ", producing frame drop, error: " << image.status();
        }
        SignalImages(images, image.status());
        break;
      }
      images.push_back(*std::move(image));
    }
    if (images.size() == GetExposureCount(mode))
      run.Send(port, RawImageSet(ExposureSetBase(mode, std::move(images))), index);
  }
}

void FrontendRequestNode::SendReady(NodeRun& run) {
  run.SendToBatch(frontend_nodes_ready_to_process_, ReadySignal{true});
}

}  // namespace rezaz
