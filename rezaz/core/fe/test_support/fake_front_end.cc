/*
 * Replaces the front end's controller below the nodes, so that they can run without drivers or a
 * simulated machine. The fake writes each call into one string, keeps what it was last given, and
 * answers within the call by signalling the images itself. An error planted by a test is handed
 * out once and then cleared. The rig builds the nodes over one shared fake and allocator, and
 * makes inputs whose sizes agree with the sensor mode it gives them.
 */
#include "rezaz/core/fe/test_support/fake_front_end.h"

#include "rezaz/memory/two_stage_software_fence_helper.h"

namespace rezaz {
namespace {

rezaz_api::SensorModeInfo MakeSensorMode() {
  rezaz_api::SensorModeInfo mode;
  mode.output.image.size = FakeFrontEndRig::kSize;
  mode.output.pd.emplace().size = FakeFrontEndRig::kPdSize;
  // Follows the line that sets the size, so that all three phase detection outputs carry kPdSize.
  mode.output.vertical_pd = mode.output.sparse_pd = mode.output.pd;
  return mode;
}

// `start` stays null for images that come from plain buffers; only the on-the-fly ones tell when
// their exposure began.
RawImageSet MakeRawImages(std::shared_ptr<Buffer> buffer, std::shared_ptr<FencedOptional<int64_t>> start = nullptr) {
  const std::shared_ptr<Image> image =
      *Image::Make(*ImageFormat::Make(FakeFrontEndRig::kSize, HalPixelFormat::RAW10),
                   {.color_filter_arrangement = ColorFilterArrangement::kRggb, .start_of_exposure = std::move(start)},
                   {std::move(buffer)});
  return RawImageSet(ExposureSetBase<std::shared_ptr<Image>>(rezaz_api::ExposureMode::kSingleExposure, {image}));
}

// The fence is settled before the node sees it, with the time 1 or with the error, so no test has
// to play the sensor while a node runs.
std::shared_ptr<FencedOptional<int64_t>> StartOfExposure(const Status& sensor_start) {
  auto start = std::make_shared<FencedOptional<int64_t>>();
  sensor_start.ok() ? start->Set(1) : start->SignalWithError(sensor_start);
  return start;
}

}  // namespace

// The exchange leaves an OK status behind, so a planted error hits one call and the next succeeds.
// The call is noted in either case; a complete and then an incomplete update leave "A
// B(incomplete) " for modes printed as A and B.
Status FakeFrontEnd::UpdatePowerMode(PowerMode mode, int64_t, const PowerModeUpdateInfo&, bool incomplete) {
  calls_ += std::string(PowerModeToString(mode)) + (incomplete ? "(incomplete) " : " ");
  return std::exchange(power_mode_error, {});
}

// Shared by the three forms of Process(), which return its error before they signal or allocate
// anything.
Status FakeFrontEnd::NoteWindow() {
  calls_ += "process ";
  return std::exchange(process_error, {});
}

Status FakeFrontEnd::Flush(bool long_exposure) {
  calls_ += long_exposure ? "flush(long) " : "flush ";
  return OkStatus();
}

Status FakeFrontEnd::Process(std::span<const int64_t>, const CameraInterfaceInput&,
                             std::span<const CameraInterfaceOutput> outputs) {
  // Kept before the error is looked at, so a test can examine the outputs of a refused call as
  // well. Their fences are then left for the caller to deal with.
  captured.assign(outputs.begin(), outputs.end());
  RETURN_IF_ERROR(NoteWindow());
  for (const CameraInterfaceOutput& output : outputs) {
    SignalImages(output.bayer, OkStatus());
    for (const auto& [type, images] : output.pd) SignalImages(images, OkStatus());
  }
  return OkStatus();
}

Status FakeFrontEnd::Process(std::span<const RawPreprocessorInputs> inputs, std::span<const int64_t>,
                             std::span<RawPreprocessorOutputs> outputs) {
  // Only the first exposure is looked at, so the spans must not be empty.
  raw_inputs = inputs[0];
  RETURN_IF_ERROR(NoteWindow());
  // The settings come back unchanged, as if the hardware had applied just what was asked for.
  outputs[0].applied_settings = inputs[0].settings;
  SignalImages(outputs[0].images, OkStatus());
  // Tells the producer of the raw image that its reader is ready. This happens only on success;
  // after a planted error the input's fence is not touched here.
  return TwoStageSoftwareFenceHelper::SignalReadyToStart(*inputs[0].raw_image, OkStatus());
}

Status FakeFrontEnd::Process(Allocator& allocator, std::span<const FrontEndControllerInputs> inputs, int64_t,
                             std::span<FrontEndStatsResult> results, CpaHandle) {
  stats_inputs = inputs[0];
  RETURN_IF_ERROR(NoteWindow());
  // The fence factory supplies fences that are already done, since nothing here signals the image
  // later. The scaled image is the only result that is filled in; the statistics stay as the
  // caller passed them.
  const AllocationSpec spec(*ImageFormat::Make(FakeFrontEndRig::kSize, HalPixelFormat::Y8), kAllocDefault,
                            GetDoneFenceFactory());
  ASSIGN_OR_RETURN(results[0].scaled_yuv[0], AllocateImage(allocator, {}, spec, {}));
  return OkStatus();
}

CameraInterfaceConfig FakeFrontEndRig::BayerConfig() const {
  return {.enable_raw_bayer_dma_output = true,
          .dma_bayer_stream_id = kRawStream,
          .raw_bayer_dma_output_format = HalPixelFormat::RAW10,
          .camera = camera_,
          .sensor_mode = MakeSensorMode()};
}

std::shared_ptr<CameraInterfaceNode> FakeFrontEndRig::MakeCameraInterface(const CameraInterfaceConfig& config) {
  const auto node = std::make_shared<CameraInterfaceNode>("camif", front_end, allocator, config);
  // No sensor node exists here to supply these values, so defaults are set at once, before the
  // node first runs.
  node->deferred_camera_config().Set(rezaz_api::SensorStaticProperties());
  node->color_filter_arrangement().Set(ColorFilterArrangement::kRggb);
  return node;
}

// Takes the same config as the camera interface it is to feed, since the buffers it allocates have
// to fit that node's raw output.
std::shared_ptr<FrontendRequestNode> FakeFrontEndRig::MakeRequestNode(const CameraInterfaceConfig& config,
                                                                      FrameworkStreamId secondary_stream) {
  return std::make_shared<FrontendRequestNode>("ahead", ColorFilterArrangement::kRggb, NormalizedCrop(0, 0, 1, 1),
                                               config, secondary_stream, allocator);
}

std::shared_ptr<RawPreprocessorNode> FakeFrontEndRig::MakeRawPreprocessor(RawPreprocessorNodeConfig config) {
  // Overwrites whatever mode the caller passed; the config is a copy, so the caller's own stays as
  // it was.
  config.sensor_mode = MakeSensorMode();
  return std::make_shared<RawPreprocessorNode>("rawpp", front_end, nullptr, allocator, camera_, config,
                                               std::vector<IpConnection>(), std::vector<IpConnection>());
}

std::shared_ptr<StatisticsNode> FakeFrontEndRig::MakeStatistics(const StatisticsNodeConfig& config) {
  const auto node = std::make_shared<StatisticsNode>("stats", StatisticsNode::Controllers{.front_end = front_end},
                                                     allocator, kSize, camera_, config);
  node->sensor_mode().Set(MakeSensorMode());
  node->color_filter_arrangement().Set(ColorFilterArrangement::kRggb);
  // Both sizes equal kSize, which is also the size of the image that the fake's Process()
  // allocates.
  node->scaled_rgb_size().Set(kSize);
  node->target_yuv_output_size().Set(kSize);
  return node;
}

std::shared_ptr<SensorProperties> FakeFrontEndRig::Properties(int64_t sensor_frame, Duration exposure) {
  const auto properties = std::make_shared<SensorProperties>();
  properties->sensor_frame_count = sensor_frame;
  properties->exposure_time = exposure;
  properties->analog_gain = properties->digital_gain = properties->isp_gain = 2;
  return properties;
}

// The images have no memory of their own, only fences from the given factory. An error in
// `sensor_start` makes an exposure that never began.
RawImageSet FakeFrontEndRig::OnTheFlyImages(const FenceFactory& fence_factory, const Status& sensor_start) {
  return MakeRawImages(std::make_shared<VirtualBuffer>(fence_factory), StartOfExposure(sensor_start));
}

// In contrast to OnTheFlyImages(), these are backed by a DMA buffer and carry no start of
// exposure.
RawImageSet FakeFrontEndRig::BayerBuffers(const FenceFactory& fence_factory) {
  return MakeRawImages(MakeEmptyDmaBuffer(1, fence_factory));
}

}  // namespace rezaz
