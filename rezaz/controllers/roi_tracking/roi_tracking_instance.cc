#include "rezaz/controllers/roi_tracking/roi_tracking_instance.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/diagnosis_properties.h"
#include "rezaz/api/properties/feature_properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/util/saturating_cast.h"
#include "rezaz/controllers/multicam/geometry/roi_transformer.h"
#include "rezaz/controllers/multicam/multicam_controller.h"
#include "rezaz/memory/image_io_write.h"
#include "rezaz/utils/rect_utils.h"

namespace rezaz {
namespace {

constexpr Property<bool> kKeyLog{"vendor.camera.debug.enable_roi_tracking_key_log", false,
                                 "the log has the main events of region tracking"};
constexpr Property<bool> kCropRatio{"vendor.camera.debug.enable_roi_tracking_crop_ratio", true,
                                    "region trackers know how far the picture is cropped"};
constexpr Property<bool> kDumpImages{"vendor.camera.debug.roi_tracking_dump_image", false,
                                     "saves the images of a region tracker's starts and lens changes"};
constexpr Property<bool> kDumpAllImages{"vendor.camera.debug.roi_tracking_dump_image_per_frame", false,
                                        "saves every image that a region tracker sees"};
constexpr Property<bool> kTransfer{"vendor.camera.debug.roi_tracking_fov_switch_transform", true,
                                   "a tracked region is carried over when the lens changes"};
constexpr Property<int32_t> kApplicationDrops{"vendor.camera.debug.roi_tracking_zir_consecutive_frames_missing_allowed",
                                              3, "frames in a row that region tracking for the application may miss"};
constexpr Property<int32_t> kOtherDrops{"vendor.camera.debug.roi_tracking_non_zir_consecutive_frames_missing_allowed",
                                        3, "frames in a row that region tracking for 3A may miss"};

constexpr int32_t kLeastAllowedDrops = 2;
constexpr float kLeastCropRatio = 0.5f;
constexpr float kSelfTestCropRatio = 0.95f;
constexpr double kUpdateToleranceMs = 3;  // by which an image may come early

NormalizedCrop CropOf(const Image& image) { return image.GetSideband().crop_region.value_or(NormalizedCrop()); }

TrackerRoi ToTracker(const RectF& roi, Size active_array, const Image& image) {
  const SizeF array = ToSizeF(active_array);
  const NormalizedCrop crop(roi.left() / array.width, roi.top() / array.height, roi.width() / array.width,
                            roi.height() / array.height);
  const RectF pixels = crop.RelativeTo(CropOf(image)).ToRectF(image.GetSize());
  return {.x = pixels.left(), .y = pixels.top(), .width = pixels.width(), .height = pixels.height(), .confidence = 1};
}

RectF FromTracker(const TrackerRoi& roi, Size active_array, const Image& image) {
  const NormalizedCrop crop = CropOf(image);
  const float x_scale = crop.width() / image.GetWidth();
  const float y_scale = crop.height() / image.GetHeight();
  return NormalizedCrop(crop.x() + roi.x * x_scale, crop.y() + roi.y * y_scale, roi.width * x_scale,
                        roi.height * y_scale)
      .ToRectF(active_array);
}

int64_t TimeOf(const Image& image) {
  const auto& start = image.GetSideband().start_of_exposure;
  return start != nullptr && start->IsSet() ? start->value() : 0;
}

}  // namespace

RoiTrackingSettings RoiTrackingSettings::FromProperties() {
  return {
      .log = kEnableRoiTrackingLog.Get(),
      .log_keys = kKeyLog.Get(),
      .use_crop_ratio = kCropRatio.Get() && kRawToYuvPostScalerDigitalZoom.Get(),
      .dump_images = kDumpImages.Get(),
      .dump_all_images = kDumpAllImages.Get(),
      .transfer_to_new_lens = kTransfer.Get(),
      .allowed_application_drops = std::max(kApplicationDrops.Get(), kLeastAllowedDrops),
      .allowed_other_drops = std::max(kOtherDrops.Get(), kLeastAllowedDrops),
  };
}

Status RoiTrackingInstance::Process(const RoiTrackingContextOptions& options, const RoiTrackingInput& input,
                                    RoiTrackingOutputs& outputs) {
  MutexLock lock(mutex_);
  if (tracker_ == nullptr) return OkStatus();
  if (input.config == nullptr) return InternalError("Input data has null tracking configuration");
  Frame frame = {options, input, outputs, last_timing_, input.config->tracking_request};
  if (!input.config->tracking_roi.empty()) frame.start = input.config->tracking_roi.front();

  const std::optional<CameraId> old_camera = session_ ? std::optional(session_->camera) : std::nullopt;
  RETURN_IF_ERROR(TakeTracker(frame));
  if (input.image == nullptr) {
    Publish(frame, MakeResult(frame, frame.request));
    return InternalError("The input yuv image is null");
  }
  if (old_camera && *old_camera != options.camera) FollowToNewLens(*old_camera, frame);
  if (frame.request == Request::kUpdate && ComesTooSoon(frame)) frame.request = Request::kHold;

  switch (frame.request) {
    case Request::kStart: return Start(frame);
    case Request::kUpdate: return Update(frame);
    case Request::kHold: Hold(frame); return OkStatus();
    case Request::kStop:
      tracker_->StopTracking();
      session_.reset();
      last_results_.clear();
      return OkStatus();
    case Request::kIdle: return OkStatus();
  }
  return OkStatus();
}

Status RoiTrackingInstance::TakeTracker(const Frame& frame) {
  const CameraId& camera = frame.options.camera;
  const Initiator initiator = frame.input.initiator;
  const bool starts = frame.request == Request::kStart;
  if (!session_) {
    if (!starts) {
      return InternalErrorBuilder() << "The tracker session is not available for tracking request = " << frame.request;
    }
    session_ = {.camera = camera, .initiator = initiator};
    return OkStatus();
  }
  const bool same_camera = session_->camera == camera;
  const bool same_initiator = session_->initiator == initiator;
  const bool leads = frame.input.lead_camera.value_or(camera.GetVorivuCameraHalIdDeprecated()) ==
                     camera.GetVorivuCameraHalIdDeprecated();
  const bool may_take =
      (starts && IsApplicationInitiator(initiator)) || (IsApplicationInitiator(session_->initiator) ? same_initiator
                                                        : same_camera                               ? same_initiator
                                                                                                    : starts);
  if (!leads || !may_take) {
    return InternalErrorBuilder() << "The tracker module is used by camera_id = "
                                  << session_->camera.GetVorivuCameraHalIdDeprecated()
                                  << " with roi_tracking_initiator = " << session_->initiator
                                  << ", not for input camera_id = " << camera.GetVorivuCameraHalIdDeprecated()
                                  << " with roi_tracking_initiator = " << initiator;
  }
  session_->camera = camera;
  session_->initiator = initiator;
  return OkStatus();
}

// A start or a stop says itself what to do with the new lens.
void RoiTrackingInstance::FollowToNewLens(const CameraId& old_camera, Frame& frame) {
  const CameraId& camera = frame.options.camera;
  const bool goes_on = frame.request == Request::kUpdate || frame.request == Request::kHold;
  if (!goes_on || !settings_.transfer_to_new_lens) return;
  if (old_camera.GetModuleSpec().lens_type == camera.GetModuleSpec().lens_type) return;
  if (settings_.dump_images) {
    Dump(frame.input.image, "CURRENT", frame.input.frame_number);
    Dump(last_image_, "LAST", frame.input.frame_number);
  }
  const std::optional<RectF> last_roi = std::exchange(session_->last_roi, std::nullopt);
  if (!last_roi) return;
  if (frame.options.multicam == nullptr || !frame.options.logical_camera) return;
  const auto models = frame.options.multicam->GetCameraModelMap(*frame.options.logical_camera);
  if (models == nullptr || !models->contains(old_camera) || !models->contains(camera)) return;
  const CameraModel& source = models->at(old_camera);
  if (!source.camera_fov_mapping_to_others.contains(camera)) {
    LOG_EVERY_N_SEC(WARNING, 1) << "No FOV mapping found in source camera id = "
                                << old_camera.GetVorivuCameraHalIdDeprecated()
                                << " for destination camera id = " << camera.GetVorivuCameraHalIdDeprecated();
    return;
  }
  const RoiTransformer transformer(RoiTransformationType::kFov, source, models->at(camera));
  frame.request = Request::kStart;
  const RectF moved = transformer.TransformRectF(*last_roi);
  const SizeF array = ToSizeF(frame.options.active_array_size);
  const RectF seen(std::max(moved.left(), 0.f), std::max(moved.top(), 0.f), std::min(moved.right(), array.width),
                   std::min(moved.bottom(), array.height));
  // What the new lens does not see is lost, which an empty region says.
  frame.start = TrackingRoi{session_->roi_id, seen.width() > 0 && seen.height() > 0 ? seen : RectF()};
}

bool RoiTrackingInstance::ComesTooSoon(const Frame& frame) const {
  const std::optional<uint32_t>& fps = frame.input.config->fps;
  const int64_t time = TimeOf(*frame.input.image);
  if (!fps || time == 0 || session_->last_update_time == 0) return false;
  const auto pause = SaturatingCast<int32_t>((1000.0 / *fps - kUpdateToleranceMs) * 1e6);
  return time - session_->last_update_time <= pause;
}

Status RoiTrackingInstance::Start(const Frame& frame) {
  session_->drops = 0;
  last_results_.clear();
  if (!frame.start) return InternalError("Failed to start tracking due to empty tracking_roi.");
  const RoiTrackingInput& input = frame.input;
  session_->roi_id = frame.start->id;
  RoiTrackingResult result = MakeResult(frame, Request::kStart);

  const TrackerRoi start = ToTracker(frame.start->roi.value_or(RectF()), frame.options.active_array_size, *input.image);
  const StatusOr<TrackerRoi> started = Show(frame, *input.image, start);
  if (!started.ok()) {
    Publish(frame, result);
    return started.status();
  }
  if (settings_.dump_images || settings_.dump_all_images) Dump(input.image, "START_TRACKING", input.frame_number);
  if (settings_.log || settings_.log_keys) {
    LOG(INFO) << "The instance id = " << name_
              << " Start Tracking completed with camera_id = " << frame.options.camera.GetVorivuCameraHalIdDeprecated()
              << "; current_session_tracking_roi_id = " << frame.start->id << "; roi x_min = " << started->x
              << "; roi y_min = " << started->y << "; roi dx = " << started->width << "; roi dy = " << started->height
              << "; with roi_tracking_initator = " << input.initiator;
  }
  if (input.current_image != nullptr) {  // the application has chosen an older image, so there is something to catch up
    result = MakeResult(frame, Request::kUpdate);
    result.origin = Request::kStart;
    return Track(frame, input.current_image, input.current_frame_number, std::move(result));
  }
  if (started->width > 0 && started->height > 0) {
    result.roi = FromTracker(*started, frame.options.active_array_size, *input.image);
    result.confidence = started->confidence;
    result.is_refreshed = started->is_refreshed;
    result.image_timestamp = TimeOf(*input.image);
  }
  if (settings_.dump_images) last_image_ = input.image;
  Publish(frame, std::move(result));
  return OkStatus();
}

Status RoiTrackingInstance::Update(const Frame& frame) {
  session_->drops = 0;
  return Track(frame, frame.input.image, frame.input.frame_number, MakeResult(frame, Request::kUpdate));
}

void RoiTrackingInstance::Hold(const Frame& frame) {
  session_->drops = 0;
  if (last_results_.empty()) return Publish(frame, MakeResult(frame, Request::kHold));
  RoiTrackingResult held = last_results_.back();
  held.request = Request::kHold;
  frame.outputs.push_back(std::make_shared<RoiTrackingOutput>(RoiTrackingOutput{{held}, {held}}));
}

Status RoiTrackingInstance::Track(const Frame& frame, const std::shared_ptr<Image>& image, int64_t frame_number,
                                  RoiTrackingResult result) {
  const StatusOr<TrackerRoi> found = Show(frame, *image, std::nullopt);
  if (found.ok() && found->width > 0 && found->height > 0) {
    result.roi = FromTracker(*found, frame.options.active_array_size, *image);
    result.confidence = found->confidence;
    result.is_refreshed = found->is_refreshed;
    result.image_timestamp = TimeOf(*image);
    session_->last_update_time = result.image_timestamp;
    const bool completes_start = result.origin == Request::kStart;
    if (settings_.dump_all_images || (completes_start && settings_.dump_images))
      Dump(image, "UPDATE_ROI", frame_number);
    if (settings_.dump_images) last_image_ = image;
  }
  if (settings_.log || settings_.log_keys) {
    LOG(INFO) << "Update Roi completed with camera_id = " << frame.options.camera.GetVorivuCameraHalIdDeprecated()
              << "; current_session_tracking_roi_id = " << result.id << "; roi = " << result.roi.value_or(RectF())
              << "; confidence = " << result.confidence << "; with roi_tracking_initator = " << result.initiator;
  }
  Publish(frame, std::move(result));
  return found.status();
}

StatusOr<TrackerRoi> RoiTrackingInstance::Show(const Frame& frame, const Image& image,
                                               std::optional<TrackerRoi> start) {
  using Content = ImageFormat::ComponentContent;
  ASSIGN_OR_RETURN(const auto mapped, Image::MappedImage::Make(image));
  TrackerFrame shown = DescribeFrame(frame, image);
  for (const auto& [content, plane] :
       {std::pair(Content::kLuma, &shown.y), std::pair(Content::kCb, &shown.cb), std::pair(Content::kCr, &shown.cr)}) {
    ASSIGN_OR_RETURN(const MappedComponent samples, GetComponentFor(*mapped, content));
    *plane = {samples.address + samples.component.pixel_phase, samples.component.row_stride_bytes,
              samples.component.pixel_stride};
  }
  shown.previous = frame.previous_timing;
  if (shown.current.valid) last_timing_ = shown.current;

  TrackerRoi roi = start.value_or(TrackerRoi());
  const bool used = start ? tracker_->StartTracking(shown, roi) : tracker_->UpdateRoi(shown, roi);
  if (!used) return InternalError(start ? "Failed to start tracking" : "Failed to update roi");
  return roi;
}

TrackerFrame RoiTrackingInstance::DescribeFrame(const Frame& frame, const Image& image) const {
  const RoiTrackingContextOptions& options = frame.options;
  const RoiTrackingInput& input = frame.input;
  const NormalizedCrop crop = CropOf(image);
  TrackerFrame shown = {.orientation = input.orientation, .width = image.GetWidth(), .height = image.GetHeight()};
  if (input.operation_mode == RoiTrackingOperationMode::kSelfTestFixedCropRatio) {
    shown.crop_ratio = kSelfTestCropRatio;
  } else if (input.scaler_crop && settings_.use_crop_ratio) {
    const float seen = static_cast<float>(input.scaler_crop->width()) / options.active_array_size.width;
    shown.crop_ratio = std::min(std::max(seen / crop.width(), kLeastCropRatio), 1.f);
  }
  if (input.sensor_properties == nullptr) return shown;

  const int64_t skew = ToInt64Nanoseconds(input.sensor_properties->rolling_shutter_skew);
  const int64_t exposure = ToInt64Nanoseconds(input.sensor_properties->exposure_time);
  const auto row_span = static_cast<int64_t>(skew * crop.height());
  shown.current = {
      .timestamp = input.start_of_exposure.value_or(0) + exposure / 2 + (skew - row_span) / 2,
      .row_span = row_span,
      .crop_width = crop.width() * image.GetWidth(),
      .crop_height = crop.height() * image.GetHeight(),
      .focal_length_pixels =
          options.sensor_width > 0 ? options.focal_length / options.sensor_width * image.GetWidth() / crop.width() : 0,
      .camera_id = options.camera.GetVorivuCameraHalIdDeprecated(),
      .width = image.GetWidth(),
      .height = image.GetHeight(),
      .valid = true,
  };
  return shown;
}

RoiTrackingResult RoiTrackingInstance::MakeResult(const Frame& frame, Request request) const {
  return {.id = session_->roi_id, .initiator = frame.input.initiator, .request = request};
}

void RoiTrackingInstance::Publish(const Frame& frame, RoiTrackingResult result) {
  if (result.roi) session_->last_roi = result.roi;
  std::ranges::reverse(last_results_);
  frame.outputs.push_back(
      std::make_shared<RoiTrackingOutput>(RoiTrackingOutput{{result}, std::exchange(last_results_, {})}));
  last_results_.push_back(std::move(result));
}

void RoiTrackingInstance::Dump(const std::shared_ptr<Image>& image, std::string_view tag, int64_t frame_number) const {
  if (image == nullptr) return;
  const std::string path = StrCat("/data/vendor/camera/FN_", frame_number, "_", tag, "_", image->GetWidth(), "_",
                                  image->GetHeight(), "_", FormatToString(image->GetHalPixelFormat()), ".yuv");
  if (const Status status = WriteImageToFile(image, path); !status.ok()) {
    LOG(ERROR) << name_ << "; frame_number = " << frame_number << ": Not able to save " << tag
               << " scaled yuv image: " << status;
  }
}

void RoiTrackingInstance::NotifyFrameDrop(const CameraId& camera, Initiator initiator) {
  MutexLock lock(mutex_);
  if (!session_ || session_->camera != camera || session_->initiator != initiator) return;
  const int32_t allowed =
      IsApplicationInitiator(initiator) ? settings_.allowed_application_drops : settings_.allowed_other_drops;
  if (session_->drops++ < allowed) return;
  LOG(INFO) << "Session for camera id = " << camera.GetVorivuCameraHalIdDeprecated()
            << ", track_initiator = " << initiator << " is cleaned";
  session_.reset();
}

void RoiTrackingInstance::EndSession(const CameraId& camera) {
  MutexLock lock(mutex_);
  if (!session_ || session_->camera != camera) return;
  session_.reset();
  last_results_.clear();
  last_image_.reset();
}

}  // namespace rezaz
