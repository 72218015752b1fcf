/*
 * Stands in for the graph around a request splitter and a result merger, so that whole requests
 * can run in one thread. The constructor describes a rear camera, sets up streams for two of its
 * three physical cameras and builds both parts over one stream manager. Run passes a request
 * through the splitter, tells the merger what to expect and answers at once for each chosen camera
 * with a shutter, a result and images. The merger's output comes back through the overridden
 * session methods, which fill the public fields that a test reads.
 */
#include "rezaz/core/multicam/coordinator/coordinator_rig_test_util.h"

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/log/log.h"
#include "rezaz/controllers/multicam/geometry/metadata_regions.h"
#include "rezaz/core/multicam/coordinator/physical_settings.h"
#include "rezaz/metadata/camera_metadata_utils.h"
#include "rezaz/metadata/default_request_metadata.h"
#include "rezaz/products/vistelpro/camera_characteristics.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/multicam/ruz_pro_multicam_controller.h"

namespace rezaz {
namespace {

// Frame n starts at n times this, so frame 3 starts at 99,999,999 ns and times rise with the frame
// number.
constexpr int64_t kFrameDurationNs = 33'333'333;

// Those of a whole phone, so that there are as many as in practice.
std::shared_ptr<CameraMetadata> MakeDefaultSettings() {
  const std::unique_ptr<CameraCharacteristics> camera = BuildRearCameraCharacteristics({}, {}, {});
  // A reference into `camera`, which must therefore outlive the building of the settings.
  const std::vector<uint32_t>& keys = camera->request.available_request_keys;
  const auto settings = std::make_shared<CameraMetadataImplementation>();
  CHECK_EQ(BuildDefaultRequestMetadata(*BuildDefaultRequestMap(*camera).at(RequestTemplate::kPreview),
                                       {keys.begin(), keys.end()}, settings.get()),
           OkStatus());
  SetCropRegion({0, 0, 2560, 1920}, *settings);
  return settings;
}

}  // namespace

LogicalCamera DescribeRearCamera(const SelectionPhone& phone) {
  LogicalCamera logical = {.id = phone.Camera(0),
                           .physical_cameras = {phone.Camera(2), phone.Camera(3), phone.Camera(4)}};
  // Only after the physical cameras are set, because default_camera() is the first of them. Their
  // order matters too: camera 2 is the default one because it stands at the front.
  logical.models = std::make_shared<CameraModelMap>(
      BuildCameraModelMap(logical.physical_cameras, *logical.id.GetCameraCharacteristics(), logical.default_camera()));
  return logical;
}

CoordinatorRig::CoordinatorRig(bool with_group)
    : ForwardingSessionContext(nullptr),
      selection_(std::make_shared<RuzProMulticamController>(phone_, std::vector<ClientPriority>()), *phone_),
      default_settings_(MakeDefaultSettings()),
      logical_(DescribeRearCamera(*phone_)) {
  const StreamInfo stream = {.format = HalPixelFormat::YCBCR_420_888, .width = 640, .height = 480};
  for (const uint32_t camera : {2, 4}) {
    StreamInfo own = stream;
    // Both cameras' streams are registered for the one kStream, in the manager that the splitter
    // and the merger also get.
    own.stream_id = *streams_->RegisterInternalStream(kStream, phone_->Camera(camera));
    CHECK_EQ(configuration_.AddStream(phone_->Camera(camera), own), OkStatus());
  }
  StreamInfo physical = stream;
  physical.is_framework_physical_stream = true;
  if (with_group) {
    physical.group_id = 7;
    physical.concurrent_multi_resolution = true;
    physical.stream_id = kWideStream;
    CHECK_EQ(configuration_.AddStream(phone_->Camera(2), physical), OkStatus());
    // A copy, so that the input type does not stick to `physical`, which serves the tele below.
    StreamInfo input = physical;
    input.stream_id = kWideInput;
    input.stream_type = rezaz_api::StreamType::kInput;
    CHECK_EQ(configuration_.AddStream(phone_->Camera(2), input), OkStatus());
  }
  // With a group, `physical` still carries its id and flag from above, which puts the tele's
  // stream in the same group as the wide's.
  physical.stream_id = kTeleStream;
  CHECK_EQ(configuration_.AddStream(phone_->Camera(4), physical), OkStatus());

  selection_.streams = OfEach({2, 3, 4}, Yuv(640, 480));
  splitter_.emplace(logical_, configuration_, *streams_, *selection_.MakeContext(), nullptr, 0);
  merger_.emplace(this, logical_, streams_, ResultMerger::Listeners{[](auto&&...) {}, [](auto&&...) {}});
}

// Gives back the first error of the splitter or the merger. A request that Check refuses uses up a
// frame number and returns before the fields are reset, so they still show the request before it.
Status CoordinatorRig::Run(float zoom_ratio, const Request& request) {
  const std::shared_ptr<CameraMetadata> settings = CopyOf(*default_settings_);
  UpdateMetadataOrDie(ANDROID_CONTROL_ZOOM_RATIO, zoom_ratio, settings.get());
  // After the zoom ratio is written, so that a test can replace or erase that too.
  if (request.change_settings) request.change_settings(*settings);
  ASSIGN_OR_RETURN(const CheckedRequest checked, splitter_->Check({.frame_number = ++frame_number_,
                                                                   .requested_output_streams = request.streams,
                                                                   .request_settings = settings},
                                                                  /*device_state=*/0));
  SplitRequest split = splitter_->Split(checked);
  merger_->Expect(std::move(split.expectation));

  // `result` and `physical_results` are not reset here; they change when the next metadata
  // arrives.
  cameras.clear();
  shutters = results = 0;
  images = split.unserved_streams;
  const int64_t time = frame_number_ * kFrameDurationNs;
  for (const GraphRequestParam& physical : split.physical_requests) {
    const CameraId& camera = physical.physical_camera_id;
    cameras.push_back(NumberOf(camera));
    RETURN_IF_ERROR(merger_->OnShutterNotify(frame_number_, {time, time + kFrameDurationNs}, camera));
    std::shared_ptr<const CameraMetadata> answer = physical.request_settings;
    // The camera was added just above, so a size of 1 means the first request of the split, the
    // lead's. Its settings are shared and const, hence the copy.
    if (request.change_result && cameras.size() == 1) {
      const std::shared_ptr<CameraMetadata> changed = CopyOf(*answer);
      request.change_result(*changed);
      answer = changed;
    }
    // The number of the last partial result, which makes this answer the final one.
    RETURN_IF_ERROR(merger_->OnMetadataFrameDone(answer, frame_number_, camera, logical_.partial_result_count, {}));
    for (const int32_t stream : physical.requested_output_streams) {
      RETURN_IF_ERROR(merger_->OnImageFrameDone({}, stream, frame_number_, std::nullopt));
    }
  }
  return OkStatus();
}

Status CoordinatorRig::OnShutterNotify(uint32_t, const ShutterInfo& shutter, const CameraId&) {
  shutters += !shutter.IsDrop();
  return OkStatus();
}

Status CoordinatorRig::OnMetadataFrameDone(std::shared_ptr<const CameraMetadata>& metadata, uint32_t, const CameraId&,
                                           uint32_t, const PhysicalMetadata& physical_metadata) {
  ++results;
  result = metadata;
  physical_results = physical_metadata;
  return OkStatus();
}

Status CoordinatorRig::OnImageFrameDone(std::vector<int32_t>, int32_t stream, uint32_t, std::optional<int64_t>) {
  images.push_back(stream);
  return OkStatus();
}

}  // namespace rezaz
