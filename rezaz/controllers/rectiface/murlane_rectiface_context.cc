/*
 * Turns a frame's picture and sensor data into a warp mesh by way of two nodes: the first gives
 * rectified grid positions, the second takes these and gives stabilised displacements. Process
 * looks for the companion camera's frame first, then holds the session's mutex to its end. A lead
 * camera's frame goes through Rectify, Stabilise and Publish; a follower's repeats the last mesh
 * of its own camera. The contexts share the session with its nodes, cameras and frame count, so
 * the frame index has to rise across them and not just within one.
 */
#include "rezaz/controllers/rectiface/murlane_rectiface_context.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "platform/algorithms/mesh_adapter/mesh_adapter.h"
#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/eis/camera_fov_records.h"
#include "rezaz/metadata/camera_metadata_utils.h"
#include "rezaz/murlane/utils/bound_images.h"
#include "rezaz/murlane/utils/mur_frame_conversion.h"
#include "rezaz/utils/rect_utils.h"

namespace rezaz {
namespace {

namespace tags = mur_tags;
using Items = AmurControllerUtils::Items;
using Role = AmurControllerUtils::Role;
using Tags = AmurControllerUtils::Tags;

constexpr Duration kFollowerTimeout = Milliseconds(90);
constexpr PointF kCenter = {0.5f, 0.5f};

// Of rezaz_vendor_tags::kMeshWarpMode.
constexpr int32_t kPublishMesh = 1;
// Process puts this in place of the request's mode when the session is secure. As it differs from
// kPublishMesh, Publish then gives out no mesh for front and main cameras.
constexpr int32_t kSecureMesh = 2;

// Beyond this zoom the subject of a tele picture is looked for in a wider one.
constexpr float kSaliencyZoomThreshold = 12;
constexpr float kSaliencyZoomRatio = 5;

// What the two nodes are told of a camera and its frame.
struct StageTags {
  Tags camera;
  Tags faces;
  Tags ois;
  // The lists for the follower are used when the frame has one, and those for OIS and lens when
  // the follower brings such samples.
  Tags follower_ois;
  Tags crops;
  Tags follower_crops;
  Tags lens;
  Tags follower_lens;
};
// For the first node, which gives positions. It is told the crop of the fd buffer and the lens
// timestamps, which the second node is not.
constexpr StageTags kRectifying = {
    .camera = {tags::kCameraId, tags::kActiveSensorArraySize, tags::kSensorBinningFactor, tags::kFocalLengthMm,
               tags::kSensorWidthMm, tags::kIsRemosaicked},
    .faces = {tags::kFaceIds, tags::kFaceRects},
    .ois = {tags::kOisXDacReadout, tags::kOisYDacReadout, tags::kOisTimestamp},
    .follower_ois = {tags::kOisXDacReadoutFollower, tags::kOisYDacReadoutFollower, tags::kOisTimestampFollower},
    .crops = {tags::kFocusDistanceDiopter, tags::kScalerCropRegion, tags::kSensorFdBufferCropInfo,
              tags::kSensorCropInfo, tags::kControlAfState},
    .follower_crops = {tags::kFocusDistanceDiopterFollower, tags::kScalerCropRegionSecondary,
                       tags::kSensorFdBufferCropInfoSecondary, tags::kSensorCropInfoSecondary,
                       tags::kControlAfStateSecondary},
    .lens = {tags::kLensVcmRaw, tags::kLensVcmTimestamp},
    .follower_lens = {tags::kLensVcmRawFollower, tags::kLensVcmTimestampFollower},
};
// For the second node, which gives displacements. It is told more of movement: how the gyro's axes
// lie to the camera, further OIS readouts, and the pose and landmarks of faces.
constexpr StageTags kStabilising = {
    .camera = {tags::kCameraId, tags::kInputFrameSize, tags::kActiveSensorArraySize, tags::kSensorBinningFactor,
               tags::kFocalLengthMm, tags::kSensorWidthMm, tags::kIsRemosaicked, tags::kGyroAxisToCamera,
               tags::kGyroSignToCamera},
    .faces = {tags::kFaceIds, tags::kFaceRects, tags::kFace3dPose, tags::kFaceNumLandmarks, tags::kFaceLandmarksXy},
    .ois = {tags::kOisXDacReadout, tags::kOisYDacReadout, tags::kOisXReadout, tags::kOisYReadout, tags::kOisTimestamp},
    .follower_ois = {tags::kOisXDacReadoutFollower, tags::kOisYDacReadoutFollower, tags::kOisXPixelFollower,
                     tags::kOisYPixelFollower, tags::kOisTimestampFollower},
    .crops = {tags::kFocusDistanceDiopter, tags::kScalerCropRegion, tags::kSensorCropInfo, tags::kControlAfState},
    .follower_crops = {tags::kFocusDistanceDiopterFollower, tags::kScalerCropRegionSecondary,
                       tags::kSensorCropInfoSecondary, tags::kControlAfStateSecondary},
    .lens = {tags::kLensVcmRaw, tags::kLensVcmPosition},
    .follower_lens = {tags::kLensVcmRawFollower},
};

// Used whole when there are tracking results or a focus region to follow; otherwise AddTracking
// sends the mode tag alone.
constexpr Tags kTracking = {tags::kStabilizationMode, tags::kStabilizationTrackedPoint,
                            tags::kStabilizationTrackedRoiSize, tags::kStabilizationTrackedPointConfidence};

// An absent value adds no item, so the node is not given a made-up zero. Pass a value that lives
// until the items are sent, not a temporary, because items may point to what they were made from.
template <typename T>
void AddIfKnown(MurTag<T> tag, const std::optional<T>& value, Items& items) {
  if (value) items.push_back(MurItem(tag, *value));
}

MurCropMetadata GetCrops(const RectifaceControllerInput& input) {
  return {.focus_distance = input.af_value,
          .scaler_crop_region = ToMurRect(input.scaler_crop_region),
          .fd_buffer_crop = ToMurRect(input.reference_region),
          .sensor_crop = ToMurRect(input.raw_to_yuv_crop),
          .af_state = input.af_state};
}

// Asks with a wait of zero, so it does not block. Null, unfinished and failed objects all count as
// not ready, and callers go on without them.
bool IsReady(const FencedObject* object) {
  if (object == nullptr) return false;
  const FenceState state = object->WaitForDone(ZeroDuration());
  return state.has_value() && state->ok();
}

// Lays an even grid over the mesh space, all x values first and then all y values. In a grid 35
// wide, vertex 36 is column 1 of row 1, so its x is 1/34 of the way across. Both sides must be at
// least 2, or the division is by zero.
std::vector<float> MakeIdentityPositions(Size size) {
  // The leading size_t makes the whole product a size_t instead of an int.
  const size_t count = size_t{1} * size.width * size.height;
  std::vector<float> positions(2 * count);
  for (size_t i = 0; i < count; ++i) {
    positions[i] = static_cast<float>(i % size.width) * (kMeshSpace.width - 1) / static_cast<float>(size.width - 1);
    positions[count + i] =
        static_cast<float>(i / size.width) * (kMeshSpace.height - 1) / static_cast<float>(size.height - 1);
  }
  return positions;
}

// The window whose middle lies at `center`, in fractions of the one that is in the middle; never left of the array.
RectF MoveWindow(const RectF& window, PointF center) {
  // Size is kept and just the position moves. A window at 100 of width 800 goes to 180 for a
  // centre of 0.6; for 0.3 it would go to -60 and is held at 0.
  const float left = std::max(window.left() + window.width() * (center.x - kCenter.x), 0.0f);
  const float top = std::max(window.top() + window.height() * (center.y - kCenter.y), 0.0f);
  return {left, top, left + window.width(), top + window.height()};
}

// The tracked point as the application sees it: the tele's pictures of one aspect ratio are turned by a quarter.
PointF TurnAsShown(PointF tracked_point, const ModuleSpec& module, const RectF& sensor, float turned_aspect_ratio) {
  constexpr float kTolerance = 0.1f;
  const bool is_rear_tele = module.position == CameraPosition::kRear && module.lens_type == LensType::kTele;
  // A ratio of 0 or less switches turning off, and the test of the height guards the division.
  // With a ratio of 0.75, a sensor of 3000 by 4000 is turned and one of 4000 by 3000 is not.
  const bool is_turned = turned_aspect_ratio > 0 && is_rear_tele && sensor.height() > 0 &&
                         std::abs(sensor.width() / sensor.height() - turned_aspect_ratio) < kTolerance;
  // A quarter turn about the middle: (0.2, 0.7) becomes (0.3, 0.2), and (0.5, 0.5) stays.
  return is_turned ? PointF{1 - tracked_point.y, tracked_point.x} : tracked_point;
}

// What the application asks of the region that focus follows.
struct FocusRegion {
  RectF rect;
  int32_t weight;
};
// Reads the first region of the entry: four corner coordinates, then the weight. With fewer than
// five values there is no region; further regions are ignored.
std::optional<FocusRegion> GetFocusRegion(const CameraMetadata& request) {
  const auto values = request.GetEntryData<int32_t>(ANDROID_CONTROL_AF_REGIONS);
  if (values.size() < 5) return std::nullopt;
  return FocusRegion{OrderedRect<float>(values[0], values[1], values[2], values[3]), values[4]};
}

}  // namespace

// Lives for one call of Process. It refers to the input and to cameras in the session, so it may
// be used only while the session's mutex is held.
struct MurlaneRectifaceContext::Frame {
  const RectifaceControllerInput& input;
  RectifaceCamera& camera;
  std::optional<MulticamState> state;
  std::shared_ptr<const RectifaceControllerInput> follower;
  const RectifaceCamera* follower_camera;  // null: none, or it has had no context
  int32_t mesh_warp_mode;
  int64_t index;  // the library's
};

// The items point into the other members.
struct MurlaneRectifaceContext::Stage {
  static constexpr size_t kUsualItems = 48;

  // Copies the frame's modes into members, so that the items have something to point to that lives
  // as long as they do. Each node gets a stage of its own, with images tied to that node and the
  // frame's index.
  Stage(const Frame& frame, MurNodeWrapper& node, bool is_stabilized)
      : images(node, frame.index),
        mesh_warp_mode(frame.mesh_warp_mode),
        distortion_correction(frame.input.distortion_correction_mode),
        video_stabilization(is_stabilized),
        video_stream_on(frame.input.video_mode),
        motion_deblur(frame.input.rear_wide_vendor_flag) {
    items.reserve(kUsualItems);
    // Without a multicam state both factors stay empty, and Add leaves their tags out.
    if (frame.state && frame.state->lead_camera_id == frame.state->current_camera_id) {
      fov_factor_x = frame.state->default_to_current.scale.x;
      fov_factor_y = frame.state->default_to_current.scale.y;
    }
  }

  // The library id is taken by reference because its address is passed on. Give it a field that
  // outlives the sending of the items, as the callers do with the session's cameras.
  void Add(const Frame& frame, const StageTags& stage, const uint32_t& library_id, AmurControllerUtils& utils);
  void AddTracking(const Frame& frame, bool log, AmurControllerUtils& utils);

  Items items;
  BoundImages images;

  // Add fills this and the two crops before it makes items from them. They belong to the stage
  // since the items are sent after Add has returned.
  MurExposureMetadata exposure;
  MurCropMetadata crops;
  MurCropMetadata follower_crops;
  const uint32_t mesh_warp_mode;
  const uint32_t distortion_correction;
  const uint32_t video_stabilization;
  const uint8_t video_stream_on;
  const bool motion_deblur;
  std::optional<float> fov_factor_x;
  std::optional<float> fov_factor_y;
};

// Collects what both nodes are told, the lead's data first and then the follower's. The caller
// chooses the tags and the library id for its node. Optional data that the input lacks is left out
// and is no error.
void MurlaneRectifaceContext::Stage::Add(const Frame& frame, const StageTags& stage, const uint32_t& library_id,
                                         AmurControllerUtils& utils) {
  const RectifaceControllerInput& input = frame.input;
  const RectifaceCamera& camera = frame.camera;
  utils.ConvertMetadata(stage.camera, camera.properties, &library_id, items);
  // A follower's frame can be there without its camera being known to the session. Then its id and
  // array size are left out, while its crops and samples below are still added.
  if (frame.follower_camera != nullptr) {
    utils.ConvertMetadata({tags::kCameraIdFollower, tags::kActiveSensorArraySizeSecondary},
                          frame.follower_camera->properties, &frame.follower_camera->library_id, items);
  }
  // Faces that are still being detected are left out for this frame, not waited for.
  if (IsReady(input.face_detection != nullptr ? input.face_detection->GetFence() : nullptr)) {
    utils.ConvertFaces(stage.faces, input.face_detection->face_data(), /*keep_previous=*/false, items);
  }
  crops = GetCrops(input);
  utils.ConvertCropMetadata(stage.crops, crops, items);
  if (input.lens_positions) {
    utils.ConvertLensPositions(stage.lens, input.lens_positions->positions, input.lens_positions->timestamps,
                               Role::kLead, camera.position_scale, items);
  }
  if (camera.lens_distortion) {
    utils.ConvertLensDistortion(
        {tags::kLensDistortionCoefficients, tags::kLensDistortionOpticalCenter, tags::kLensDistortionNormalization,
         tags::kLensDistortionActiveRectangle, tags::kLensDistortionValidRectangle},
        *camera.lens_distortion, items);
  }
  exposure = {input.start_of_exposure_timestamp, input.exposure_time, input.rolling_shutter_skew};
  utils.ConvertExposureMetadata({tags::kSoeAlignedTimestamp, tags::kExposureTime, tags::kRollingShutterSkew}, exposure,
                                items);
  if (input.ois_sample_packet != nullptr) {
    utils.ConvertOisData(stage.ois, &input.ois_sample_packet->samples(), input.ois_camera_value, Role::kLead, items);
  }

  if (const RectifaceControllerInput* const follower = frame.follower.get()) {
    follower_crops = GetCrops(*follower);
    utils.ConvertCropMetadata(stage.follower_crops, follower_crops, items);
    if (follower->ois_sample_packet != nullptr) {
      utils.ConvertOisData(stage.follower_ois, &follower->ois_sample_packet->samples(), follower->ois_camera_value,
                           Role::kFollower, items);
    }
    if (follower->lens_positions) {
      utils.ConvertLensPositions(stage.follower_lens, follower->lens_positions->positions,
                                 follower->lens_positions->timestamps, Role::kFollower, camera.position_scale, items);
    }
  }
  items.push_back(MurItem(tags::kVideoStabilizationMode, video_stabilization));
  AddIfKnown(tags::kFovMappingFactorX, fov_factor_x, items);
  AddIfKnown(tags::kFovMappingFactorY, fov_factor_y, items);
}

// Stabilisation may keep a subject in its place: one that the application has tracked, or the focus region.
void MurlaneRectifaceContext::Stage::AddTracking(const Frame& frame, bool log, AmurControllerUtils& utils) {
  // The two values tell the node whether the subject was touched by the user or found in another
  // way; is_touched below picks between them.
  constexpr uint32_t kFollowSubject = 2;
  constexpr uint32_t kFollowTouchedSubject = 6;
  const RectifaceControllerInput& input = frame.input;
  const std::vector<RoiTrackingResult>* tracked = nullptr;
  // The test for empty must come before front(). The first entry alone is used, and a null
  // `tracked` means that there are no results.
  if (input.roi_tracking_data != nullptr && !input.roi_tracking_data->empty()) {
    tracked = &input.roi_tracking_data->front()->results;
  }
  const bool is_touched = tracked != nullptr && AmurControllerUtils::IsZirInitiatedRoiTracking(*tracked, log);
  const auto region = GetFocusRegion(*input.request_metadata);
  // A touched subject goes before the focus region. The region counts if its weight is 1 or 2 and
  // the request has no tracking tag of its own, so one of weight 0 or 1000 is passed over.
  const bool follows_focus = !is_touched && region && (region->weight == 1 || region->weight == 2) &&
                             !AmurControllerUtils::IsTrackingVendorTagSet(*input.request_metadata);
  Status status;
  if (follows_focus) {
    status = utils.ConvertAfRoiTracking(
        kTracking, region->rect, ToOrderedRectF(input.scaler_crop_region),
        input.request_metadata->GetFirst<float>(rezaz_vendor_tags::kStabilizationResult), log, items);
  } else {
    const MurRect& crop = frame.camera.properties.crop;
    // Also taken when nothing is tracked: the node is then given the mode tag without a point or
    // size.
    status = utils.ConvertRoiTrackingOutput(tracked != nullptr ? kTracking : Tags{tags::kStabilizationMode}, tracked,
                                            {crop[2], crop[3]}, is_touched ? kFollowTouchedSubject : kFollowSubject,
                                            log, items);
  }
  // Not an error for the frame: stabilisation goes on without a subject.
  if (!status.ok()) LOG(VERBOSE) << "No subject for stabilisation: " << status;
}

// Must be called without the session's mutex, which it takes itself. An error gives no output, and
// the mesh kept for the camera stays as it was.
StatusOr<RectifaceControllerOutput> MurlaneRectifaceContext::Process(const RectifaceControllerInput& input) {
  const PerfTrace trace(5, "MurlaneRectifaceCoreProcessor::Process");
  // Comes before everything else, so a dropped request neither waits for initialization nor sets
  // the first request id or the last frame index.
  if (input.is_frame_dropped) {
    session_->rendezvous.Reset();
    return AbortedError("The request was dropped");
  }
  if (input.request_metadata == nullptr) return InvalidArgumentError("Invalid input metadata.");
  // Comes before the cameras and nodes are used. A failed initialization ends the call here.
  RETURN_IF_ERROR(session_->initialization.WaitAndTakeError());
  std::optional<MulticamState> state;
  // A request without this state is no error; it is handled as the frame of a lead camera.
  if (const auto found = GetMulticamState(*input.request_metadata); found.ok()) state = *found;
  // Has to come before the lock. ShouldSynchronise takes the same mutex, and the companion's call
  // must get through it to reach the meeting, so a lock held here would stop both.
  std::shared_ptr<const RectifaceControllerInput> follower = FindFollower(input, state);

  // Held to the end of the call, so the nodes work on one frame of the session at a time.
  const MutexLock lock(session_->mutex);
  // Sets the zero of the frame indexes for all cameras of the session. If the first request is
  // 1000, request 1003 has index 3.
  if (!session_->first_request_id) session_->first_request_id = input.request_id;
  // The end of the map stands both for no follower and for one whose camera the session does not
  // know.
  const auto follower_camera =
      follower != nullptr ? session_->cameras.find(NumberOf(follower->camera_id)) : session_->cameras.end();
  Frame frame = {
      .input = input,
      .camera = session_->cameras.at(camera_number_),
      .state = state,
      .follower = std::move(follower),
      .follower_camera = follower_camera != session_->cameras.end() ? &follower_camera->second : nullptr,
      .mesh_warp_mode = session_->is_secure
                            ? kSecureMesh
                            : input.request_metadata->GetFirst<int32_t>(rezaz_vendor_tags::kMeshWarpMode).value_or(0),
      .index = int64_t{input.request_id} - *session_->first_request_id};
  // A session without the first node does no warping of its own: it repeats the mesh, and the
  // region it reports is the plain scaler crop without a margin.
  if (session_->rectiface_node == nullptr) {
    RectifaceControllerOutput output = RepeatLastMesh(frame);
    // In the order that Publish uses: the point in the middle, then a share of one half each way.
    UpdateMetadataOrDie(rezaz_vendor_tags::kStabilizationResult, std::array{0.5f, 0.5f, 0.5f, 0.5f},
                        output.warp_mesh_metadata.get());
    const RectF region = ToOrderedRectF(input.scaler_crop_region);
    output.eis_result = std::make_shared<EisResult>();
    output.eis_result->SetCropRoi({.crop_window = region, .tracked_point = region, .margin = region});
    output.eis_result->result_fence.Signal(OkStatus());
    return output;
  }
  // A follower's frame goes to neither node here. Its data reaches them through the lead's frame,
  // which has it as frame.follower.
  const bool is_follower = state && state->lead_camera_id != state->current_camera_id;
  return is_follower ? RepeatLastMesh(frame) : ProcessLead(frame);
}

std::shared_ptr<const RectifaceControllerInput> MurlaneRectifaceContext::FindFollower(
    const RectifaceControllerInput& input, const std::optional<MulticamState>& state) {
  // The caller has already paired the frames, so there is no meeting. The data may be null, which
  // means no follower.
  if (input.multicam_sync_enabled) return input.multicam_sync_data;
  if (!ShouldSynchronise(state)) return nullptr;
  // Late is more than three quarters of a frame: at 40 ms a frame, a lag of 31 ms is late and one
  // of 30 ms is not. If either value is unknown, the frame counts as on time.
  const bool lags = input.frame_duration && input.sync_lag && *input.sync_lag > *input.frame_duration * 3 / 4;
  if (lags) {
    // The state can be read without a test here, since ShouldSynchronise gives true only when
    // there is one.
    LOG_EVERY_N_SEC(INFO, 1) << "[multicam sync] large sync lag observed: " << *input.sync_lag
                             << " frame duration: " << *input.frame_duration << " req: " << input.request_id
                             << " current camera: " << state->current_camera_id;
  }
  // A frame on time passes kFollowerTimeout as its limit; a late one passes none.
  const auto meeting =
      session_->rendezvous.Meet({.request_id = input.request_id,
                                 .state = state,
                                 .wait_limit = lags ? std::nullopt : std::optional(kFollowerTimeout),
                                 .analyzer = input.performance_analyzer ? &*input.performance_analyzer : nullptr},
                                this, input);
  // A failed meeting costs this frame its follower and nothing more; the lead's own data is still
  // processed.
  if (!meeting.ok()) {
    LOG_EVERY_N_SEC(WARNING, 1) << "[multicam sync] rectiface failed synced multicam on frame: " << input.request_id
                                << ", status: " << meeting.status();
    return nullptr;
  }
  // With fewer than two frames the companion did not come, so there is no follower.
  return (*meeting)->size() >= 2 ? (*meeting)->GetFollower() : nullptr;
}

// A camera whose companion has no context would wait for it in vain, now and later.
bool MurlaneRectifaceContext::ShouldSynchronise(const std::optional<MulticamState>& state) {
  // One active camera is no reason to stop for good, so this returns before the session's flag is
  // touched.
  if (state && state->num_active_cameras <= 1) return false;
  // The caller does not hold the mutex yet, as this runs before Process locks it.
  const MutexLock lock(session_->mutex);
  if (!session_->synchronises) return false;
  if (state) {
    const bool is_lead = state->lead_camera_id == state->current_camera_id;
    const uint32_t partner = is_lead ? state->first_follower() : state->lead_camera_id;
    // A nonzero flag skips the meeting for this frame but leaves synchronising on for the next.
    if (session_->cameras.contains(partner)) return state->adaptive_stream_flag == 0;
  }
  // Reached with no state as well as with an unknown partner. The flag belongs to the session, so
  // it holds for the other cameras too.
  session_->synchronises = false;
  return false;
}

// Photos of the tele camera are stabilised while some camera wants it, and the phone is not too hot.
Status MurlaneRectifaceContext::UpdateTeleStabilization(const RectifaceControllerInput& input) {
  if (!session_->photo_tele_active) return OkStatus();
  // The last request has gone: stabilisation is switched off once, and with the active flag
  // cleared later frames return at the test above.
  if (!session_->photo_tele_requested) {
    session_->photo_tele_active = false;
    return SetTeleStabilization(false, *session_->eis_node);
  }
  // The node is told of changes only. Its property is the opposite of throttling, so a mesh bypass
  // of true sends false.
  if (session_->photo_tele_throttled == input.rectiface_mesh_bypassed) return OkStatus();
  session_->photo_tele_throttled = input.rectiface_mesh_bypassed;
  LOG(INFO) << "Photo tele eis throttling status set to " << session_->photo_tele_throttled;
  return session_->eis_node->SetProperty(kForceTeleProperty, !session_->photo_tele_throttled);
}

// Once, with the first frame, since by then the logical camera knows it.
void MurlaneRectifaceContext::SendCameraMapping() {
  // Taking the pointer out leaves null behind, so each later call returns at the next test.
  const auto multicam = std::exchange(session_->multicam_controller, nullptr);
  if (multicam == nullptr) return;
  for (const auto& [number, camera] : session_->cameras) {
    const ModuleSpec& module = camera.id.GetModuleSpec();
    // Mappings are built for real cameras with a normal lens; others are passed over.
    if (module.lens_type != LensType::kNormal || module.instance != SensorInstance::kReal) continue;
    // A mapping that cannot be built is logged and the loop goes on; the records are sent
    // afterwards in either case.
    auto mapping = BuildFovMapping(*multicam, camera.logical_id, camera.id);
    if (mapping.ok()) {
      session_->fov_records[GetFovRecordId(module)].mapping = *std::move(mapping);
    } else {
      LOG(WARNING) << "The camera FOV mapping parameters are not available: " << mapping.status();
    }
  }
  const Status status =
      AmurControllerUtils::SendPerCameraSpecData(kCameraFovProperty, session_->fov_records, *session_->rectiface_node);
  if (!status.ok()) LOG(WARNING) << "Error trying to send the per camera spec data to AMUR: " << status;
}

// Builds a new mesh from the camera's kept one, with empty metadata and no EIS result. The camera
// must have a mesh already, even before its first frame as lead.
RectifaceControllerOutput MurlaneRectifaceContext::RepeatLastMesh(const Frame& frame) const {
  return {.warp_mesh = std::make_shared<WarpMesh>(session_->mesh_size, frame.camera.mesh->mesh()),
          .warp_mesh_metadata = std::make_shared<CameraMetadataImplementation>()};
}

StatusOr<RectifaceControllerOutput> MurlaneRectifaceContext::ProcessLead(Frame& frame) {
  const RectifaceControllerInput& input = frame.input;
  // These two come before the checks that may end the frame early, so a repeated mesh does not
  // hold back a change of throttling or the camera mapping.
  RETURN_IF_ERROR(UpdateTeleStabilization(input));
  SendCameraMapping();
  // Indexes must rise strictly. After frame 7, another 7 or a late 5 repeats the last mesh, and 8
  // goes on.
  if (frame.index <= session_->last_frame) {
    LOG(WARNING) << "Received out-of-order framework request id: " << input.request_id << " cam: " << camera_number_
                 << " frame_id: " << frame.index << " first_request_id_: " << *session_->first_request_id
                 << " last_frame_id_: " << session_->last_frame;
    return RepeatLastMesh(frame);
  }
  // Set before the work is done, so a frame that fails or has no picture has still used up its
  // index.
  session_->last_frame = frame.index;
  // The picture is not waited for. Both nodes rely on this test when they bind it.
  if (!IsReady(input.yuv_image.get())) return RepeatLastMesh(frame);

  RectifaceControllerOutput output = {.warp_mesh_metadata = std::make_shared<CameraMetadataImplementation>()};
  std::vector<float> positions;
  // The first frame must not wait for an algorithm that starts slowly.
  const bool is_first = frame.index == 0 && !frame.camera.is_first_party;
  if (is_first) LOG(INFO) << "Bypass rectiface algo processing for the first frame";
  // A bypass leaves out the first node only. The second still runs, on an even grid in place of
  // rectified positions.
  if (is_first || input.rectiface_mesh_bypassed) {
    positions = MakeIdentityPositions(session_->mesh_size);
  } else {
    RETURN_IF_ERROR(Rectify(frame, positions, output));
  }
  std::vector<float> mesh;
  ASSIGN_OR_RETURN(const PointF tracked_point, Stabilise(frame, positions, mesh));
  // Has to come before the mesh is moved into the output below, which leaves the vector without
  // its values.
  Publish(frame, tracked_point, mesh, output);
  output.warp_mesh = std::make_shared<WarpMesh>(session_->mesh_size, std::move(mesh));
  // Kept for later frames that repeat it, be they followers, out of order or without a picture.
  frame.camera.mesh = output.warp_mesh;
  return output;
}

Status MurlaneRectifaceContext::Rectify(Frame& frame, std::vector<float>& positions,
                                        RectifaceControllerOutput& output) {
  const RectifaceControllerInput& input = frame.input;
  MurNodeWrapper& node = *session_->rectiface_node;
  Stage stage(frame, node, session_->always_stabilises || input.video_stabilization_mode != 0);
  // ProcessLead has made sure that this picture is there and done. Unlike the mask and the
  // follower's picture below, the node gets it in each frame, and a failure to bind it ends the
  // frame.
  RETURN_IF_ERROR(stage.images.Bind("frame_in", ConvertYuvImageToMurFrame(*input.yuv_image)));
  if (IsReady(input.segmentation_mask.get())) {
    RETURN_IF_ERROR(stage.images.Bind("external_subject_mask",
                                      ConvertConstImageToMurFrame(*input.segmentation_mask, 1, kMurFormatGray8)));
  }
  // A bypassed follower keeps its picture to itself, but its crops and samples are still sent by
  // Add.
  const bool shows_follower = frame.follower != nullptr && !frame.follower->multicam_sync_bypassed;
  if (shows_follower && IsReady(frame.follower->yuv_image.get())) {
    RETURN_IF_ERROR(stage.images.Bind("frame_in_follower", ConvertYuvImageToMurFrame(*frame.follower->yuv_image)));
  }
  // The mask is an output of the node. It is asked for when the session has a size for it and an
  // allocator to make it with; otherwise output.blending_mask stays null.
  if (session_->blending_mask_size && session_->allocator != nullptr) {
    ASSIGN_OR_RETURN(const ImageFormat format,
                     ImageFormat::Make(*session_->blending_mask_size, HalPixelFormat::YCBCR_420_888));
    ASSIGN_OR_RETURN(output.blending_mask,
                     AllocateImage(*session_->allocator, {}, AllocationSpec(format, kAllocGpuAccess),
                                   {"MurlaneRectifaceCoreProcessor::Process"}),
                     "Failed to allocate blending mask");
    RETURN_IF_ERROR(
        stage.images.Bind("fluxscope_blending_mask", ConvertImageToMurFrame(*output.blending_mask, 2, kMurFormatNv12)));
  }

  // This node has its own id for the camera; Stabilise passes library_id instead.
  stage.Add(frame, kRectifying, frame.camera.rectifying_library_id, session_->utils);
  stage.items.push_back(MurItem(tags::kLensFacing, frame.camera.properties.lens_facing));
  stage.items.push_back(MurItem(tags::kMeshWarpMode, stage.mesh_warp_mode));
  stage.items.push_back(MurItem(tags::kDistortionCorrectionMode, stage.distortion_correction));
  AddIfKnown(tags::kDeviceOrientation, input.device_orientation, stage.items);
  stage.items.push_back(MurItem(tags::kMotionDeblurEnabled, stage.motion_deblur));
  if (!input.target_focus_types.empty()) {
    // Cut to what the tag can hold: with a limit of 4, six types become the first four. The span
    // refers to the input's own list, which outlives the sending.
    const size_t count = std::min(input.target_focus_types.size(), GetMurTagLimit(tags::kTargetFocusTypes));
    stage.items.push_back(MurItem(tags::kTargetFocusTypes, std::span(input.target_focus_types).first(count)));
  }
  // Images and data must be with the node before it processes the frame, and all the calls must
  // name the same index.
  RETURN_IF_ERROR(node.SendData(stage.items, frame.index));
  {
    const PerfTrace trace(5, "MurlaneRectifaceCoreProcessor::ProcessFrame");
    MurNodeHALCallProcessFrame(node.node(), frame.index);
  }
  // The node has written the mask by the time its call returns, so its readers may go on.
  if (output.blending_mask != nullptr) output.blending_mask->SignalFences(OkStatus());
  // Sized beforehand, as the result is written into the existing elements.
  positions.resize(WarpMesh::ExpectedMeshVectorSize(session_->mesh_size));
  return node.ReceiveData(tags::kRealtimeGridTransform, frame.index, positions);
}

// Takes positions and gives displacements, with the point that is kept in its place.
StatusOr<PointF> MurlaneRectifaceContext::Stabilise(Frame& frame, const std::vector<float>& positions,
                                                    std::vector<float>& mesh) {
  const RectifaceControllerInput& input = frame.input;
  MurNodeWrapper& node = *session_->eis_node;
  AmurControllerUtils& utils = session_->utils;
  // A second stage for the same frame, since the images and tags belong to the other node.
  Stage stage(frame, node, session_->always_stabilises || input.video_stabilization_mode != 0);
  stage.Add(frame, kStabilising, frame.camera.library_id, utils);
  // The camera keeps the id of the last saliency result from frame to frame, and the conversion is
  // given it along with the new data.
  if (input.saliency_data != nullptr) {
    utils
        .ConvertSaliency({tags::kSaliencyRoiRaw, tags::kSaliencyRoiFiltered}, *input.saliency_data,
                         frame.camera.last_saliency_id, session_->logs_tracking, stage.items)
        .IgnoreError();  // logged there
  }
  stage.AddTracking(frame, session_->logs_tracking, utils);
  if (input.gyro_sample_packet != nullptr) {
    utils.ConvertGyroData(
        {tags::kGyroTimestamp, tags::kGyroAzimuth, tags::kGyroPitch, tags::kGyroRoll, tags::kGyroArrivalTimestamp},
        *input.gyro_sample_packet, stage.items);
  }
  stage.items.push_back(MurItem(tags::kVideoStreamOn, stage.video_stream_on));
  if (input.af_region) stage.items.push_back(MurItem(tags::kAfRoi, *input.af_region));
  AddIfKnown(tags::kSensorAnalogGain, input.gain_factor, stage.items);
  AddIfKnown(tags::kDigitalGain, input.combined_gain_factor, stage.items);
  // The link between the two nodes: the positions from Rectify, or the even grid, go in as the
  // rectified grid.
  stage.items.push_back(MurItem(tags::kRectifiedGridTransform, positions));
  RETURN_IF_ERROR(node.SendData(stage.items, frame.index));

  RETURN_IF_ERROR(stage.images.Bind("frame_in", ConvertYuvImageToMurFrame(*input.yuv_image)));
  // Converting the map takes an allocator, so without one the node works without motion vectors.
  if (input.alignment_map != nullptr && session_->allocator != nullptr) {
    RETURN_IF_ERROR(stage.images.Bind("ztnr_motion_vector_map",
                                      ConvertAlignmentMapToMurFrame(*input.alignment_map, *session_->allocator)));
  }
  MurNodeHALCallProcessFrame(node.node(), frame.index);
  // One displacement for each position, so the length is the same: two floats a vertex.
  mesh.resize(positions.size());
  RETURN_IF_ERROR(node.ReceiveData(tags::kVideoGridTransform, frame.index, mesh));
  // Starts in the middle, the point at which MoveWindow moves nothing.
  std::array tracked_point = {kCenter.x, kCenter.y};
  RETURN_IF_ERROR(node.ReceiveData(tags::kStabilizationTrackedPoint, frame.index, tracked_point));
  return PointF{tracked_point[0], tracked_point[1]};
}

// Tells the application and the later stages where the picture has been cropped and what is
// followed. When it returns early, the metadata stays empty and eis_result null.
void MurlaneRectifaceContext::Publish(const Frame& frame, PointF tracked_point, const std::vector<float>& mesh,
                                      RectifaceControllerOutput& output) const {
  const RectifaceControllerInput& input = frame.input;
  // Set before the early return, so it holds for each camera. A zoom of 15 gives a ratio of 5;
  // exactly 12 gives none.
  if (frame.state && frame.state->zoom_ratio > kSaliencyZoomThreshold) output.saliency_zoom_ratio = kSaliencyZoomRatio;
  // The application knows where the main camera's picture is by itself, unless it asks.
  const ModuleSpec& module = frame.camera.id.GetModuleSpec();
  // Rear cameras with another lens than the normal one publish in whatever mode, a secure one
  // included.
  const bool is_other_rear = module.position == CameraPosition::kRear && module.lens_type != LensType::kNormal;
  if (frame.mesh_warp_mode != kPublishMesh && !is_other_rear) return;

  const RectF region = ToOrderedRectF(input.scaler_crop_region);
  const RectF sensor = ToOrderedRectF(input.raw_to_yuv_crop);
  // Taken off on each side. With 0.1, a region 1000 wide starting at 0 is shown from 100 and is
  // 800 wide.
  const float margin = frame.camera.crop_ratio;
  const float left = region.left() + region.width() * margin;
  const float top = region.top() + region.height() * margin;
  const RectF shown = {left, top, left + region.width() * (1 - 2 * margin), top + region.height() * (1 - 2 * margin)};
  // How much of the sensor's crop is shown, as a fraction: 800 of 4000 gives 0.2. The lower bound
  // of 1 keeps an empty crop from dividing by zero.
  const SizeF share = {shown.width() / std::max(sensor.width(), 1.0f),
                       shown.height() / std::max(sensor.height(), 1.0f)};

  namespace vendor = rezaz_vendor_tags;
  CameraMetadata* const metadata = output.warp_mesh_metadata.get();
  UpdateMetadataOrDie(vendor::kMeshWarpMode, frame.mesh_warp_mode, metadata);
  UpdateMetadataOrDie(vendor::kMeshWarpSize, std::array{session_->mesh_size.width, session_->mesh_size.height},
                      metadata);
  const bool at_full_resolution = input.request_metadata->GetFirst<uint8_t>(ANDROID_SENSOR_PIXEL_MODE) ==
                                  ANDROID_SENSOR_PIXEL_MODE_MAXIMUM_RESOLUTION;
  // In the maximum resolution mode coordinates count twice as many pixels, so a crop of 2000 by
  // 1500 is given as 4000 by 3000.
  const int32_t scale = at_full_resolution ? 2 : 1;
  const Rect& crop = input.raw_to_yuv_crop;
  const std::array scaled_crop = {scale * crop.left(), scale * crop.top(), scale * crop.width(), scale * crop.height()};
  if (frame.mesh_warp_mode == kPublishMesh) {
    UpdateMetadataOrDie(vendor::kMeshWarpSensorCrop, scaled_crop, metadata);
    UpdateMetadataOrDie(vendor::kMeshWarpFlag, uint8_t{0}, metadata);
  }
  // A request that does not say gets displacements, the form in which the mesh already is; 0 asks
  // for positions.
  const bool is_delta = input.request_metadata->GetFirst<uint8_t>(vendor::kMeshWarpIsDelta).value_or(1) != 0;
  const auto [x, y, width, height] = scaled_crop;
  std::vector<float> published(mesh.size());
  // A failed conversion leaves out the mesh data and its form, but the crop and tracking results
  // below are still given.
  if (ConvertDeltaMeshToCamera2(mesh, session_->mesh_size, kMeshSpace.width, kMeshSpace.height, x, y, width, height,
                                published.data(), is_delta)) {
    UpdateMetadataOrDie(vendor::kMeshWarpData, published, metadata);
    UpdateMetadataOrDie(vendor::kMeshWarpIsDelta, uint8_t{is_delta}, metadata);
  } else {
    LOG(WARNING) << "rectiface mesh conversion failed";
  }
  // Two points from here on: the turned one for the application and the tracked region, the
  // unturned one for the crop window.
  const PointF seen_point = TurnAsShown(tracked_point, module, sensor, session_->turned_aspect_ratio);
  const std::array result = {seen_point.x, seen_point.y, share.width, share.height};
  UpdateMetadataOrDie(vendor::kStabilizationResult, result, metadata);

  const RectF window = MoveWindow(shown, tracked_point);
  const SizeF tracked = {sensor.width() * share.width, sensor.height() * share.height};
  // The region lies around the point. With a sensor crop 4000 wide from 0, a point at 0.5 and a
  // share of 0.2, it runs from 1600 to 2400.
  const float tracked_left = std::max(sensor.left() + sensor.width() * (seen_point.x - share.width / 2), 0.0f);
  const float tracked_top = std::max(sensor.top() + sensor.height() * (seen_point.y - share.height / 2), 0.0f);
  output.eis_result = std::make_shared<EisResult>();
  output.eis_result->SetCropRoi(
      {.crop_window = window,
       .tracked_point = window,
       .margin = region,
       .track_region = RectF(tracked_left, tracked_top, tracked_left + tracked.width, tracked_top + tracked.height)});
  // Signalled after the regions are set, so that whoever waits for the fence finds them filled in.
  output.eis_result->result_fence.Signal(OkStatus());
}

std::optional<SampleQueryWindow> MurlaneRectifaceContext::GetGyroQueryInterval(const FrameTiming& timing,
                                                                               std::optional<Duration> gyro_period) {
  // Waits while any camera of the session is in the locked part of Process, and must not be called
  // with the mutex held.
  const MutexLock lock(session_->mutex);
  const StatusOr<SampleQueryWindow> window = session_->utils.GetGyroQueryWindow(
      timing, session_->cameras.at(camera_number_).properties, /*continue_after_last=*/true, gyro_period);
  // A camera that has just taken the lead may be a little behind the other, which has had the samples. The few that
  // come until the end of this frame go with the next.
  const int64_t shortest = ToInt64Nanoseconds(gyro_period.value_or(Nanoseconds(1)));
  // A window shorter than one gyro period holds no sure sample: with a period of 5 ms, one of 3 ms
  // gives none. Without a known period the limit is 1 ns, which turns away just empty or reversed
  // windows. A failed query gives none either.
  return window.ok() && window->end - window->start >= shortest ? std::optional(*window) : std::nullopt;
}

}  // namespace rezaz
