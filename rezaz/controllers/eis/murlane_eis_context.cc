/*
 * Takes the frames of one camera through the library node that all contexts share, in one call for
 * the preview and one for the video. Process pairs the frame with the other camera's input,
 * finishes a merely following camera without the library, then numbers the frame and checks its
 * order under the session mutex. ProcessPreview sends metadata and images and reads back a mesh,
 * crop points and motion status; ProcessVideo sends at most a mask to fill and reads a mesh and
 * two kernels. Waits for the other camera and for its images come before the mutex, because it is
 * held for all work on the node.
 */
#include "rezaz/controllers/eis/murlane_eis_context.h"

#include <algorithm>
#include <string>
#include <utility>

#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/api/tuning/glidder_mode_data.h"
#include "rezaz/controllers/multicam/geometry/metadata_regions.h"
#include "rezaz/murlane/mur_node_dump.h"
#include "rezaz/murlane/utils/bound_images.h"
#include "rezaz/qmis/stretched_timeout.h"
#include "rezaz/utils/rect_utils.h"

namespace rezaz {
namespace {

namespace tags = mur_tags;
using Role = AmurControllerUtils::Role;

constexpr Duration kFollowerTimeout = Milliseconds(90);
constexpr Duration kScaledImageTimeout = Milliseconds(60);
constexpr int32_t kForegroundMaskSide = 32;  // pixels

constexpr PointF kCenter = {0.5f, 0.5f};

constexpr uint32_t kLockMode = 1;
constexpr uint32_t kZoomTrackingMode = 5;

// A request without the tag counts as off, and any mode other than 0 counts as on.
bool IsStabilizationOn(const CameraMetadata& request) {
  return request.GetFirst<uint8_t>(ANDROID_CONTROL_VIDEO_STABILIZATION_MODE).value_or(0) != 0;
}

// None when the request has no valid one.
std::optional<uint32_t> GetGlidderMode(const CameraMetadata& request, const std::optional<MulticamState>& state) {
  constexpr int32_t kTeleFov = 2;
  constexpr uint32_t kZoomTracking = 13;
  const auto bytes = request.GetEntryData<uint8_t>(rezaz_vendor_tags::kGlidderMode);
  if (bytes.empty()) return std::nullopt;
  const StatusOr<GlidderModeData> data = GlidderModeData::FromByteBuffer({bytes.data(), bytes.size()});
  if (!data.ok()) return std::nullopt;
  // Zoom tracking replaces the requested mode with 5, but only if the request carried a mode that
  // parses, as the returns above come first. Without a multi-camera state the requested mode is
  // passed on unchanged.
  const bool tracks_zoom = state && state->current_camera_fov == kTeleFov && state->reserved_2 == kZoomTracking;
  return tracks_zoom ? kZoomTrackingMode : data->mode;
}

// The part of a region that is left without a margin on each side, around a point in fractions of the region.
RectF Shrink(const Rect& region, float margin, PointF center) {
  const auto width = static_cast<float>(region.width());
  const auto height = static_cast<float>(region.height());
  // For a region of 4000x3000 at the origin and a margin of 0.1, the centre point gives left 400,
  // top 300 and a size of 3200x2400. With center.x at 0.6, left becomes 4000 * (0.1 + 0.1) = 800
  // and the right edge 4000. Nothing is clamped, so a point further out moves the window past the
  // region.
  const float left = static_cast<float>(region.left()) + width * (margin + center.x - kCenter.x);
  const float top = static_cast<float>(region.top()) + height * (margin + center.y - kCenter.y);
  return OrderedRect(left, top, left + width * (1 - 2 * margin), top + height * (1 - 2 * margin));
}

MurCropMetadata GetCrops(const EisControllerInput& input) {
  return {.focus_distance = input.af_value,
          .scaler_crop_region = ToMurRect(input.scaler_crop_region),
          .fd_buffer_crop = ToMurRect(input.scaled_yuv_crop),
          .sensor_crop = ToMurRect(input.raw_to_yuv_crop),
          .af_state = input.af_state};
}

StatusOr<HeldMurFrame> ConvertForegroundMask(const Image& mask) {
  ASSIGN_OR_RETURN(HeldMurFrame held, ConvertImageToMurFrame(mask, 1, kMurFormatGray8));
  MurFrame& frame = held.frame;
  // The library is shown a mask of 32x32 whatever size the image states, while the row stride
  // remains the image's own. With a stride of 64 bytes the plane size becomes 32 * 64 = 2048.
  frame.width[0] = frame.height[0] = frame.rows[0] = kForegroundMaskSide;
  frame.plane_size[0] = kForegroundMaskSide * frame.stride[0];
  return held;
}

// For a dropped frame neither the mesh nor the motion statistics are signalled. Otherwise the mesh
// is stored before its fence is signalled, so that whoever waits for the fence finds it filled,
// and video_gmv follows after the mesh.
void PublishMesh(const EisControllerInput& input, std::vector<float> mesh, const EisControllerOutput& output) {
  if (input.is_frame_dropped) return;
  if (output.warp_mesh != nullptr) {
    output.warp_mesh->SetMesh(std::move(mesh));
    output.warp_mesh->Signal(OkStatus());
  }
  if (output.video_gmv != nullptr) output.video_gmv->Signal(OkStatus());
}

// The two points are fractions of the region, of which the margin is cut off on each side.
void PublishResult(const EisControllerInput& input, const Rect& region, float margin, PointF tracked_point,
                   PointF window_center, EisResult& result) {
  const RectF window = Shrink(region, margin, window_center);
  const RectF tracked_window = Shrink(region, margin, tracked_point);
  LOG(VERBOSE) << "cam " << input.physical_camera_id
               << "\n scaler_crop_region_warped_by_tracked_point: " << tracked_window
               << "\n scaler_crop_region_warped_by_crop_window: " << window;
  const Rect& sensor = input.raw_to_yuv_crop;
  // The order is fixed: tracked point x and y, then the window's width and height as fractions of
  // the sensor crop. A window 3200 wide in a sensor crop of 4000 gives 0.8. The max with 1 avoids
  // a division by zero when the crop is empty.
  result.result_values = {tracked_point.x, tracked_point.y,
                          window.width() / static_cast<float>(std::max(sensor.width(), 1)),
                          window.height() / static_cast<float>(std::max(sensor.height(), 1))};
  result.SetCropRoi({.crop_window = window, .tracked_point = tracked_window, .margin = ToOrderedRectF(region)});
  // This comes last, since a waiter may read the values and the crop window as soon as the fence
  // is signalled.
  result.result_fence.Signal(OkStatus());
}

// For a frame that the library does not see: the picture stays in the middle of what the request asks for.
void FinishWithoutLibrary(const EisControllerInput& input, const std::vector<float>& mesh, float margin,
                          const EisControllerOutput& output) {
  PublishMesh(input, mesh, output);
  // The crop result belongs to the preview call, so a video frame gets just its mesh here. A
  // dropped preview frame still gets a result, although PublishMesh skipped it.
  if (output.eis_result == nullptr || input.process_type != EisProcessType::kPreview) return;
  // The request's own crop region is preferred, and the input's is the fallback. Process has
  // already turned away input without metadata, so the pointer is not null here.
  const Rect region = GetCropRegion(*input.request_metadata).value_or(input.scaler_crop_region);
  PublishResult(input, region, margin, kCenter, kCenter, *output.eis_result);
}

void Dump(bool is_input, std::span<const MurMetadataItem> items, const EisControllerOutput& output) {
  if (output.dump_data == nullptr) return;
  output.dump_data->tuning_records.push_back(
      {std::string(MurNodeDataMetadata::kName), MakeMurNodeDataMetadata(is_input, items)});
}

}  // namespace

struct MurlaneEisContext::Frame {
  // Index into last_frames and last_meshes_: 0 for the preview, 1 for the video.
  size_t type() const { return static_cast<size_t>(input.process_type); }

  // Waits for the small images by which the library compares the two cameras of a logical camera.
  void FindScaledImages() {
    // Without a multi-camera state there is nothing to compare, and the video call binds no such
    // images. An image that is missing or late stays null, and BindImages then leaves its port
    // unbound instead of failing the frame. The two waits follow one another, so a frame can wait
    // for twice the limit.
    if (!state || input.process_type != EisProcessType::kPreview) return;
    lead_image = OrNullIfLate(input.scaled_yuv_image);
    if (follower != nullptr && !follower->multicam_sync_bypassed) {
      follower_image = OrNullIfLate(follower->scaled_yuv_image);
    }
  }

  const EisControllerInput& input;
  std::optional<MulticamState> state;
  bool is_stabilized = false;
  // Holds the other camera's input for the whole call, because follower_image is a plain pointer
  // to an image that this input owns.
  std::shared_ptr<const EisControllerInput> follower;
  const Image* lead_image = nullptr;
  const Image* follower_image = nullptr;
  int64_t index = 0;  // the library's

 private:
  static const Image* OrNullIfLate(const std::shared_ptr<Image>& image) {
    const Duration limit = Stretched(kScaledImageTimeout);
    return image != nullptr && Fence::WaitWithTimeout(image.get(), limit).ok() ? image.get() : nullptr;
  }
};

// The items point into the other members.
struct MurlaneEisContext::Preview {
  // Filled in place by ProcessPreview and kept there until the node has processed the frame. A
  // copy would carry items that still point into the original.
  Preview(MurNodeWrapper& node, int64_t frame) : images(node, frame) {}

  void AddElpKnots(const EisControllerInput& input, int32_t position_scale) {
    constexpr size_t kMaxKnots = GetMurTagLimit(tags::kElpKnotLines);
    if (input.elp_keys.empty()) return;
    // Positions may outnumber the keys, but must not be fewer than the knots that are sent, or
    // first() below would run past their end.
    CHECK_GE(input.elp_lens_positions.size(), std::min(input.elp_keys.size(), kMaxKnots));
    const auto lines = std::span(input.elp_keys).first(std::min(input.elp_keys.size(), kMaxKnots));
    for (const RawFocusTarget& position : std::span(input.elp_lens_positions).first(lines.size())) {
      // Positions are scaled to the library's unit: with a scale of 2, the positions 100 and 110
      // are sent as 200 and 220. The vector is filled completely before the item for it is made,
      // since growing it could move the memory that the item points to.
      elp_positions.push_back(position.position * static_cast<float>(position_scale));
    }
    elp_count = static_cast<int32_t>(lines.size());
    items.push_back(MurItem(tags::kElpKnotCount, elp_count));
    items.push_back(MurItem(tags::kElpKnotLines, lines));
    items.push_back(MurItem(tags::kElpKnotPositions, elp_positions));
  }

  AmurControllerUtils::Items items;
  BoundImages images;

  uint32_t is_stabilized = 0;
  std::optional<uint32_t> glidder_mode;
  uint8_t has_video = 0;
  MurExposureMetadata exposure;
  MurCropMetadata crops;
  // Kept apart from crops, because the items of both cameras are sent together and each must find
  // its own values.
  MurCropMetadata follower_crops;
  int32_t elp_count = 0;
  std::vector<float> elp_positions;
  std::array<uint32_t, 3> motion_vector_size{};  // width, height, entries in a row
  uint64_t motion_vector_address = 0;
};

MurlaneEisContext::MurlaneEisContext(std::shared_ptr<EisSession> session, const EisCamera& camera, Size mesh_size,
                                     bool find_follower)
    : session_(std::move(session)), camera_(camera), mesh_size_(mesh_size), find_follower_(find_follower) {
  // The meshes start as zeros, so a frame that comes out of order before any mesh was received
  // gets one without displacement.
  for (std::vector<float>& mesh : last_meshes_) mesh.resize(WarpMesh::ExpectedMeshVectorSize(mesh_size));
}

Status MurlaneEisContext::Process(Allocator& allocator, const EisControllerInput& input,
                                  const EisControllerOutput& output) {
  const PerfTrace trace(0, "MurlaneEisContext::Process");
  if (input.request_metadata == nullptr) return InvalidArgumentError("Invalid input metadata.");
  Frame frame = {.input = input, .is_stabilized = IsStabilizationOn(*input.request_metadata)};
  // If the state cannot be read, the optional stays empty and the camera is treated as working
  // alone.
  if (const StatusOr<MulticamState> state = GetMulticamState(*input.request_metadata); state.ok()) frame.state = *state;
  if (frame.state) {
    LOG(VERBOSE) << "[multicam sync] eis PROCESS req " << input.request_id
                 << " lead camera: " << frame.state->lead_camera_id
                 << " current camera: " << frame.state->current_camera_id
                 << " num camera: " << frame.state->num_active_cameras;
  }
  // This may block until the other camera's context arrives, so it must not run under the session
  // mutex. For a following camera an error here ends the call with nothing signalled.
  ASSIGN_OR_RETURN(frame.follower, FindFollower(frame));

  // An unstabilised frame is reported with its whole region, so no margin is taken off.
  const float margin = frame.is_stabilized ? session_->crop_margin : 0;
  const std::vector<float> no_displacement(WarpMesh::ExpectedMeshVectorSize(mesh_size_));
  const bool is_follower = frame.state && frame.state->lead_camera_id != frame.state->current_camera_id;
  // The lead drives the library for both cameras. The follower has had its chance to hand over its
  // input in FindFollower and leaves before the frame count, so its requests do not make the
  // lead's look out of order.
  if (is_follower) {
    FinishWithoutLibrary(input, no_displacement, margin, output);
    return OkStatus();
  }
  // The fences are waited for before the lock is taken; otherwise one late image would hold up the
  // contexts of all other cameras.
  frame.FindScaledImages();

  const MutexLock lock(session_->mutex);
  if (!session_->first_request_id) session_->first_request_id = input.request_id;
  // The first request to get here, from whichever context, becomes frame 0. If that was 120,
  // request 125 is frame 5. The subtraction is done in 64 bits, so an older request 118 gives -2
  // instead of a huge number, and is caught by the check below.
  frame.index = int64_t{input.request_id} - *session_->first_request_id;
  int64_t& last_frame = session_->last_frames[frame.type()];
  // Preview and video are counted apart, as the video of a frame comes long after its preview. The
  // counters start at -1 so that frame 0 passes. An equal index is refused too, so the node does
  // not get the same frame twice for one type.
  if (frame.index <= last_frame) {
    const std::string type = input.process_type == EisProcessType::kPreview ? "preview" : "video";
    LOG(WARNING) << "Received out-of-order " << type << " request id: " << input.request_id
                 << " cam: " << input.physical_camera_id << " frame_id: " << frame.index
                 << " last frame_id: " << last_frame;
    // Repeating the last mesh of this type keeps the picture where it was, while zeros would make
    // it jump. The call itself succeeds; only those who wait for the foreground mask are told of
    // an error.
    FinishWithoutLibrary(input, last_meshes_[frame.type()], margin, output);
    if (output.foreground_mask != nullptr) {
      output.foreground_mask->SignalFences(InternalError(type + " out-of-order processing"));
    }
    return OkStatus();
  }
  // Recorded before the work is done, so a frame that fails further on has used up its number, and
  // the same request sent again counts as out of order.
  last_frame = frame.index;
  // This must stay ahead of the calls below, which dereference the node: a bypassed session has
  // none.
  if (session_->bypassed) {
    FinishWithoutLibrary(input, no_displacement, margin, output);
    if (output.foreground_mask != nullptr) output.foreground_mask->SignalFences(OkStatus());
    return OkStatus();
  }
  return input.process_type == EisProcessType::kVideo ? ProcessVideo(frame, output)
                                                      : ProcessPreview(frame, allocator, output);
}

StatusOr<std::shared_ptr<const EisControllerInput>> MurlaneEisContext::FindFollower(const Frame& frame) {
  const EisControllerInput& input = frame.input;
  const bool is_alone = !frame.state || frame.state->num_active_cameras <= 1;
  // With the search switched off, even a follower that the caller put into the input is ignored.
  if (!find_follower_) return std::shared_ptr<const EisControllerInput>();
  // Where the cameras are routed, where just one is active, and for the video, the caller's
  // follower_input is taken as it is, and may be null. Past this point the state is known to be
  // present, so it can be dereferenced below.
  if (input.is_multicam || is_alone || input.process_type != EisProcessType::kPreview) {
    return input.follower_input;
  }
  // More than half a frame apart counts as a large lag: at 33 ms for a frame, anything above 16.5
  // ms. Meet is then given no wait limit of ours in place of the 90 ms. If either value is absent,
  // the frame does not count as lagging.
  const bool lags = input.frame_duration && input.sync_lag && *input.sync_lag > *input.frame_duration / 2;
  if (lags) {
    LOG_EVERY_N_SEC(INFO, 1) << "[multicam sync] large sync lag observed:" << *input.sync_lag
                             << " frame duration:" << *input.frame_duration
                             << " framework request id:" << input.request_id
                             << " current camera: " << frame.state->current_camera_id;
  }
  const auto meeting =
      session_->rendezvous.Meet({.request_id = input.request_id,
                                 .state = frame.state,
                                 .wait_limit = lags ? std::nullopt : std::optional(kFollowerTimeout),
                                 .analyzer = input.performance_analyzer ? &*input.performance_analyzer : nullptr},
                                this, input);
  if (!meeting.ok()) {
    LOG_EVERY_N_SEC(WARNING, 1) << "[multicam sync] eis multicam sync failed: req " << input.request_id;
    // The two sides fail differently: the lead goes on alone with a null follower, so that its
    // picture is still stabilised, while the following camera returns the error.
    if (frame.state->lead_camera_id != frame.state->current_camera_id) return meeting.status();
    return std::shared_ptr<const EisControllerInput>();
  }
  return (*meeting)->GetFollower();
}

Status MurlaneEisContext::ProcessVideo(const Frame& frame, const EisControllerOutput& output) {
  const PerfTrace trace(0, "MurlaneEisController::ProcessVideo");
  MurNodeWrapper& node = *session_->node;
  // Declared outside the block so that the converted mask lives until the node has processed the
  // frame and the results are read.
  HeldMurFrame mask;
  if (output.foreground_mask != nullptr) {
    ASSIGN_OR_RETURN(mask, ConvertForegroundMask(*output.foreground_mask));
    RETURN_IF_ERROR(node.BindFrame("fg_mask", frame.index, &mask.frame));
  }
  {
    const PerfTrace library_trace(0, "MurlaneEisController::ProcessFrame");
    // No metadata is sent for the video. The node gets the same frame index that the preview call
    // used for this request, which ties the two calls together.
    MurNodeHALCallProcessFrame(node.node(), frame.index);
  }

  std::vector<float> mesh(WarpMesh::ExpectedMeshVectorSize(mesh_size_));
  std::vector<float> deblur_kernel(2);
  std::vector<float> blur_kernel(2);
  // Nobody takes the mesh of a dropped frame, so it is not fetched. The node has processed the
  // frame all the same, and the kernels are still read and published.
  if (!frame.input.is_frame_dropped) {
    RETURN_IF_ERROR(node.ReceiveData(tags::kVideoGridTransform, frame.index, mesh));
  }
  RETURN_IF_ERROR(node.ReceiveData(tags::kDeblurKernel, frame.index, deblur_kernel));
  RETURN_IF_ERROR(node.ReceiveData(tags::kMotionBlurKernel, frame.index, blur_kernel));
  Dump(/*is_input=*/false,
       std::array{MurItem(tags::kDeblurKernel, deblur_kernel), MurItem(tags::kMotionBlurKernel, blur_kernel)}, output);

  if (output.eis_result != nullptr) {
    // The vectors are moved away here, so the dump, whose items refer to them, has to come before.
    output.eis_result->SetKernels(std::move(deblur_kernel), std::move(blur_kernel));
    output.eis_result->kernel_fence.Signal(OkStatus());
  }
  // The mesh of a dropped frame is still all zeros and must not replace the last real one, which
  // out-of-order frames fall back on. The copy is taken before the mesh is moved into PublishMesh.
  if (!frame.input.is_frame_dropped) last_meshes_[frame.type()] = mesh;
  PublishMesh(frame.input, std::move(mesh), output);
  return OkStatus();
}

Status MurlaneEisContext::ProcessPreview(const Frame& frame, Allocator& allocator, const EisControllerOutput& output) {
  const PerfTrace trace(0, "MurlaneEisController::ProcessPreview");
  const EisControllerInput& input = frame.input;
  MurNodeWrapper& node = *session_->node;
  Preview preview(node, frame.index);
  ConvertData(frame, preview);
  if (frame.follower != nullptr) ConvertFollowerData(frame, preview);
  // Binding the motion vectors also adds items, so it has to come before the dump and SendData.
  // Items and ports are tied to the frame index and must all be in place when ProcessData runs.
  RETURN_IF_ERROR(BindMotionVectors(frame, allocator, preview));
  RETURN_IF_ERROR(BindImages(frame, output, preview));
  Dump(/*is_input=*/true, preview.items, output);
  RETURN_IF_ERROR(node.SendData(preview.items, frame.index));
  {
    const PerfTrace library_trace(0, "MurlaneEisController::ProcessData");
    MurNodeHALCallProcessData(node.node(), kMurEndOfInputMetadata, frame.index);
  }

  std::vector<float> mesh(WarpMesh::ExpectedMeshVectorSize(mesh_size_));
  std::array tracked_point = {0.5f, 0.5f};
  std::array window_center = {0.5f, 0.5f};
  std::vector<float> motion_status(EisResult::kCamMotionStatusSize);
  if (!input.is_frame_dropped) {
    RETURN_IF_ERROR(node.ReceiveData(tags::kRealtimeGridTransform, frame.index, mesh));
  }
  // Read for dropped frames as well, because the crop result below is published for them too.
  RETURN_IF_ERROR(node.ReceiveData(tags::kStabilizationTrackedPoint, frame.index, tracked_point));
  RETURN_IF_ERROR(node.ReceiveData(tags::kStabilizationCenterOfCropWindow, frame.index, window_center));
  RETURN_IF_ERROR(node.ReceiveData(tags::kCamMotionStatus, frame.index, motion_status));
  Dump(/*is_input=*/false,
       std::array{MurItem(tags::kStabilizationTrackedPoint, tracked_point),
                  MurItem(tags::kStabilizationCenterOfCropWindow, window_center),
                  MurItem(tags::kCamMotionStatus, motion_status)},
       output);

  if (!input.is_frame_dropped) {
    last_meshes_[frame.type()] = mesh;
    if (output.foreground_mask != nullptr) output.foreground_mask->SignalFences(OkStatus());
  }
  PublishMesh(frame.input, std::move(mesh), output);
  if (output.eis_result != nullptr) {
    output.eis_result->SetCamMotionStatus(std::move(motion_status));
    // The region here is the input's crop, the same one that was sent to the library, and not the
    // one in the request that FinishWithoutLibrary prefers.
    PublishResult(input, input.scaler_crop_region, frame.is_stabilized ? session_->crop_margin : 0,
                  {tracked_point[0], tracked_point[1]}, {window_center[0], window_center[1]}, *output.eis_result);
  }
  return OkStatus();
}

void MurlaneEisContext::ConvertData(const Frame& frame, Preview& preview) {
  const EisControllerInput& input = frame.input;
  AmurControllerUtils& utils = session_->utils;
  AmurControllerUtils::Items& items = preview.items;
  utils.ConvertMetadata({tags::kCameraId, tags::kFocalLengthMm, tags::kSensorWidthMm, tags::kActiveSensorArraySize,
                         tags::kInputFrameSize, tags::kIsRemosaicked, tags::kGyroAxisToCamera, tags::kGyroSignToCamera},
                        camera_.properties, &camera_.library_id, items);
  if (camera_.lens_distortion) {
    utils.ConvertLensDistortion(
        {tags::kLensDistortionCoefficients, tags::kLensDistortionOpticalCenter, tags::kLensDistortionNormalization,
         tags::kLensDistortionActiveRectangle, tags::kLensDistortionValidRectangle},
        *camera_.lens_distortion, items);
  }
  // Values are first stored in the preview and the items made from there. An item made from a
  // temporary would point to nothing by the time SendData reads it.
  preview.is_stabilized = frame.is_stabilized;
  items.push_back(MurItem(tags::kVideoStabilizationMode, preview.is_stabilized));
  preview.glidder_mode = GetGlidderMode(*input.request_metadata, frame.state);
  // Without a mode the item is left out altogether, rather than sent with a default.
  if (preview.glidder_mode) items.push_back(MurItem(tags::kStabilizationMode, *preview.glidder_mode));
  if (session_->logs_modes && preview.glidder_mode == kLockMode) LOG(INFO) << "Enter lock mode";
  preview.has_video = input.has_tracked_stream;
  items.push_back(MurItem(tags::kVideoStreamOn, preview.has_video));

  preview.exposure = {input.start_of_exposure, input.exposure_time, input.rolling_shutter_skew};
  utils.ConvertExposureMetadata({tags::kSoeAlignedTimestamp, tags::kExposureTime, tags::kRollingShutterSkew},
                                preview.exposure, items);
  if (input.gyro_sample_packet != nullptr) {
    utils.ConvertGyroData(
        {tags::kGyroTimestamp, tags::kGyroAzimuth, tags::kGyroPitch, tags::kGyroRoll, tags::kGyroArrivalTimestamp},
        *input.gyro_sample_packet, items);
  }
  if (input.accel_sample_packet != nullptr) {
    utils.ConvertAccelerometerData({tags::kAccelTimestamp, tags::kAccelX, tags::kAccelY, tags::kAccelZ},
                                   *input.accel_sample_packet, items);
  }
  preview.crops = GetCrops(input);
  utils.ConvertCropMetadata({tags::kFocusDistanceDiopter, tags::kScalerCropRegion, tags::kSensorFdBufferCropInfo,
                             tags::kSensorCropInfo, tags::kControlAfState},
                            preview.crops, items);
  preview.AddElpKnots(input, camera_.position_scale);
  if (input.ois_sample_packet != nullptr) {
    utils.ConvertOisData(
        {tags::kOisXDacReadout, tags::kOisYDacReadout, tags::kOisXReadout, tags::kOisYReadout, tags::kOisTimestamp},
        &input.ois_sample_packet->samples(), input.ois_camera_value, Role::kLead, items);
  }
  if (input.lens_positions) {
    utils.ConvertLensPositions({tags::kLensVcmRaw, tags::kLensVcmPosition, tags::kLensVcmTimestamp},
                               input.lens_positions->positions, input.lens_positions->timestamps, Role::kLead,
                               camera_.position_scale, items);
  }
  if (frame.state) {
    items.push_back(MurItem(tags::kFovMappingFactorX, frame.state->default_to_current.scale.x));
    items.push_back(MurItem(tags::kFovMappingFactorY, frame.state->default_to_current.scale.y));
  }
}

void MurlaneEisContext::ConvertFollowerData(const Frame& frame, Preview& preview) {
  const EisControllerInput& follower = *frame.follower;
  AmurControllerUtils& utils = session_->utils;
  AmurControllerUtils::Items& items = preview.items;
  // The session knows the cameras that have had a context. For any other follower the number and
  // array size are left out, while its samples and crops are still sent.
  if (const auto camera = session_->cameras.find(follower.physical_camera_id); camera != session_->cameras.end()) {
    utils.ConvertMetadata({tags::kCameraIdFollower, tags::kActiveSensorArraySizeSecondary}, camera->second.properties,
                          &camera->second.library_id, items);
  }
  if (follower.ois_sample_packet != nullptr) {
    utils.ConvertOisData({tags::kOisXDacReadoutFollower, tags::kOisYDacReadoutFollower, tags::kOisXPixelFollower,
                          tags::kOisYPixelFollower, tags::kOisTimestampFollower},
                         &follower.ois_sample_packet->samples(), follower.ois_camera_value, Role::kFollower, items);
  }
  if (follower.lens_positions) {
    utils.ConvertLensPositions({tags::kLensVcmRawFollower, tags::kLensVcmTimestampFollower},
                               follower.lens_positions->positions, follower.lens_positions->timestamps, Role::kFollower,
                               camera_.position_scale, items);
  }
  preview.follower_crops = GetCrops(follower);
  utils.ConvertCropMetadata(
      {tags::kFocusDistanceDiopterFollower, tags::kScalerCropRegionSecondary, tags::kSensorFdBufferCropInfoSecondary,
       tags::kSensorCropInfoSecondary, tags::kControlAfStateSecondary},
      preview.follower_crops, items);
}

// The library may read them until the ring comes round. A frame without a map leaves the port unbound.
Status MurlaneEisContext::BindMotionVectors(const Frame& frame, Allocator& allocator, Preview& preview) {
  HeldMurFrame map;
  if (frame.input.align_map != nullptr) {
    ASSIGN_OR_RETURN(map, ConvertAlignmentMapToMurFrame(*frame.input.align_map, allocator));
    preview.motion_vector_size = {map.frame.width[0], map.frame.height[0],
                                  static_cast<uint32_t>(frame.input.align_map->GetRowStride())};
    preview.motion_vector_address = map.frame.plane_address[0];
    preview.items.push_back(MurItem(tags::kZtnrMotionVectorSize, preview.motion_vector_size));
    preview.items.push_back(MurItem(tags::kZtnrMotionVectorPointer, preview.motion_vector_address));
  }
  // The description is copied out before the move, as the node still needs it for binding while
  // the ring takes over what holds the memory.
  const MurFrame description = map.frame;
  // A frame without a map pushes an empty entry, so the ring counts preview frames and not maps.
  // With its 60 places, the 61st push lets go of the first map.
  session_->motion_vectors.Push(std::move(map));
  return session_->node->BindFrame("ztnr_motion_vector_map", frame.index, &description);
}

Status MurlaneEisContext::BindImages(const Frame& frame, const EisControllerOutput& output, Preview& preview) {
  const EisControllerInput& input = frame.input;
  if (frame.lead_image != nullptr) {
    RETURN_IF_ERROR(preview.images.Bind("low_res_yuv_lead", ConvertYuvImageToMurFrame(*frame.lead_image)));
  }
  if (frame.follower_image != nullptr) {
    RETURN_IF_ERROR(preview.images.Bind("low_res_yuv_follower", ConvertYuvImageToMurFrame(*frame.follower_image)));
  }
  if (input.segmentation_mask != nullptr) {
    RETURN_IF_ERROR(preview.images.Bind("external_subject_mask",
                                        ConvertConstImageToMurFrame(*input.segmentation_mask, 1, kMurFormatGray8)));
  }
  if (output.foreground_mask != nullptr) {
    RETURN_IF_ERROR(preview.images.Bind("fg_mask", ConvertForegroundMask(*output.foreground_mask)));
  }
  // An unfinished weight map is left out instead of waited for, since the session mutex is held
  // here.
  if (input.hdr_weight_map != nullptr && input.hdr_weight_map->IsDone()) {
    RETURN_IF_ERROR(preview.images.Bind("zavav_merging_weight_map", ConvertWeightMapToMurFrame(*input.hdr_weight_map)));
  }
  return OkStatus();
}

EisSampleWindows MurlaneEisContext::GetSampleQueryWindows(const FrameTiming& timing,
                                                          std::optional<Duration> gyro_period,
                                                          std::optional<Duration> accelerometer_period) {
  // A window that cannot be worked out becomes an empty optional, so the caller sees no error.
  const auto or_none = [](StatusOr<SampleQueryWindow> window) {
    return window.ok() ? std::optional(*window) : std::nullopt;
  };
  // No lock is taken: the query windows are the one use of the shared utils that does not need the
  // session mutex, and camera_ is this context's own.
  const AmurControllerUtils& utils = session_->utils;
  EisSampleWindows windows;
  windows.gyro = or_none(utils.GetGyroQueryWindow(timing, camera_.properties, true, gyro_period));
  if (session_->has_accelerometer) {
    windows.accelerometer =
        or_none(utils.GetAccelerometerQueryWindow(timing, camera_.properties, true, accelerometer_period));
  }
  return windows;
}

}  // namespace rezaz
