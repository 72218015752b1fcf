/*
 * Turns a request that brings a frame back into a request for the one camera that took it, with
 * the expectation by which its result is merged. The camera is read from the multicam state in the
 * settings and must belong to the session and support reprocessing. Its settings are built as for
 * a live request and then marked as those of a lone lead. Stream ids are translated last. An error
 * returns before the caller gets anything, and the settings passed in are only copied, so a
 * refused request leaves nothing to undo.
 */
#include "rezaz/core/multicam/coordinator/reprocessing_request.h"

#include <algorithm>
#include <cmath>

#include "fmt/format.h"
#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/multicam/geometry/metadata_regions.h"
#include "rezaz/core/multicam/coordinator/camera_scheduler.h"
#include "rezaz/core/multicam/coordinator/physical_settings.h"
#include "rezaz/metadata/camera_characteristics_utils.h"

namespace rezaz {
namespace {

// Who took the frame, and at which zoom.
struct Origin {
  MulticamState state;
  float zoom_ratio = 1;
};

// Both entries must be there, and an infinite or NaN ratio is refused. The ratio read here only
// goes to the log line; the crop and zoom that the camera gets come from the settings themselves.
StatusOr<Origin> ReadOrigin(const CameraMetadata& settings) {
  Origin origin;
  ASSIGN_OR_RETURN(origin.state, GetMulticamState(settings),
                   "MulticamState does not exist in the reprocessing request!");
  const std::optional<float> zoom_ratio = settings.GetFirst<float>(ANDROID_CONTROL_ZOOM_RATIO);
  if (!zoom_ratio) return NotFoundError("ANDROID_CONTROL_ZOOM_RATIO is not in request metadata");
  if (!std::isfinite(*zoom_ratio)) return InvalidArgumentError("The zoom ratio is no number");
  origin.zoom_ratio = *zoom_ratio;
  return origin;
}

StatusOr<CameraId> FindLead(const GraphConfiguration& configuration, uint32_t number) {
  const auto& cameras = configuration.camera_ids();
  const auto lead = std::ranges::find(cameras, number, NumberOf);
  if (lead == cameras.end()) return InvalidArgumentErrorBuilder() << "The session has no physical camera " << number;
  if (!SupportsReprocessing(*lead->GetCameraCharacteristics())) {
    return InvalidArgumentErrorBuilder() << " Physical camera id " << number << " doesn't support reprocessing";
  }
  return *lead;
}

// The camera's nodes are to see a request of this camera alone, at full rate.
void DescribeTurn(const CameraId& lead, MulticamState state, CameraMetadata& settings) {
  // The state still describes the moment of capture, when another camera may have led. A frame
  // from a follower among two active cameras becomes one with itself as lead, one active camera
  // and no followers. The state is passed by value, so the caller's copy keeps the old numbers.
  state.lead_camera_id = NumberOf(lead);
  state.lead_camera_fov = state.current_camera_fov;
  state.num_active_cameras = 1;
  state.num_followers = 0;
  state.fps_decimation_factor = 1;
  state.decimated_cameras = 0;
  CameraTurn{.camera = lead, .power_mode = PowerMode::kNormal, .state = state}.WriteTo(settings);
  settings.Erase(ANDROID_CONTROL_SETTINGS_OVERRIDE);  // a frame that exists takes no later request's zoom
}

}  // namespace

StatusOr<ReprocessingRequest> MakeReprocessingRequest(const LogicalCamera& logical,
                                                      const GraphConfiguration& configuration,
                                                      const InternalStreamManager& streams, GraphRequestParam param) {
  // A live request without settings can fall back on earlier ones. This one cannot, since only its
  // own settings tell which camera took the frame.
  if (param.request_settings == nullptr) return InvalidArgumentError("Invalid logical_param.request_settings");
  const uint32_t frame_number = param.frame_number;
  ASSIGN_OR_RETURN(const Origin origin, ReadOrigin(*param.request_settings),
                   "Cannot get MulticamConsolidatedResult for frame " << frame_number);
  // The current camera is the one that this frame came from; the lead at that time may have been
  // another.
  ASSIGN_OR_RETURN(const CameraId lead, FindLead(configuration, origin.state.current_camera_id));

  // This copy goes to the merger as the logical settings. The physical settings are built from a
  // further copy, so moving the crop for the lead leaves this one in the default camera's pixels.
  const std::shared_ptr<CameraMetadata> logical_settings = CopyOf(*param.request_settings);
  const Size array = logical.ModelOf(logical.default_camera()).size();
  if (!GetCropRegion(*logical_settings).ok()) SetCropRegion({0, 0, array.width, array.height}, *logical_settings);
  const auto own = param.physical_camera_settings.find(lead);
  // With a ratio of 1 the clamp for ratios below 1 is passed over, so the default camera's crop
  // and regions stay as they came. Those of another camera are transformed whatever the ratio.
  const std::shared_ptr<CameraMetadata> settings =
      BuildPhysicalRequestSettings(logical, lead, *logical_settings, /*zoom_ratio=*/1,
                                   {own != param.physical_camera_settings.end() ? own->second.get() : nullptr});
  DescribeTurn(lead, origin.state, *settings);

  ReprocessingRequest request;
  ResultMerger::Expectation& expectation = request.expectation;
  expectation.metadata = {.frame_number = frame_number,
                          .lead = lead,
                          .logical_settings = logical_settings,
                          .active_cameras = {{lead, settings}},
                          .is_reprocessing = true};
  expectation.shutters = {lead};
  // An id unknown to the configuration is a logical stream and is replaced by the lead's internal
  // one. A physical stream of the lead keeps its id. One of another camera is refused, as only the
  // lead gets a request.
  for (const int32_t id : param.requested_output_streams) {
    const StreamInfo* const physical = configuration.FindStream(id);
    if (physical == nullptr) {
      ASSIGN_OR_RETURN(const int32_t own_id, streams.FindInternalStream(id, lead));
      expectation.streams.insert(own_id);
    } else if (physical->camera_id == lead) {
      expectation.metadata.requested_cameras.insert(lead);
      expectation.streams.insert(id);
    } else {
      return InvalidArgumentErrorBuilder() << "[Reprocessing] Not all streams been handled, classfied streams: " << id
                                           << " is of " << CameraIdToString(physical->camera_id);
    }
  }

  // Moved only now, because the streams and the camera's own settings were read from it above.
  GraphRequestParam& physical = request.physical_request = std::move(param);
  physical.physical_camera_id = lead;
  physical.request_settings = settings;
  physical.requested_output_streams = {expectation.streams.begin(), expectation.streams.end()};
  // The set is emptied before it is filled again, so translated ids do not mix with the old ones.
  // Each input needs an internal stream of the lead.
  for (const int32_t id : std::exchange(physical.requested_input_streams, {})) {
    ASSIGN_OR_RETURN(const int32_t own_id, streams.FindInternalStream(id, lead));
    physical.requested_input_streams.insert(own_id);
  }
  LOG(INFO) << fmt::format(
      "******************** Reprocessing lead camera: {}({}), frame number: {}, zoom ratio: {:.2f} *******************",
      NumberOf(lead), CameraIdToString(lead), frame_number, origin.zoom_ratio);
  return request;
}

}  // namespace rezaz
