#include "rezaz/controllers/autocal/prebuilt_autocal_controller.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <charconv>
#include <optional>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/diagnosis_properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/properties/system_properties.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/file.h"
#include "rezaz/utils/node_bypass_settings.h"

namespace rezaz {
namespace {

constexpr Property<bool> kDataDump{"vendor.camera.debug.enable_autocal_data_dump", false,
                                   "what the calibration between cameras looks at is written to files"};
constexpr Property<bool> kHigherFrequency{"vendor.camera.debug.enable_autocal_higher_frequency", false,
                                          "the cameras are calibrated every 90 requests, not every 600"};

constexpr char kOwnCalibration[] = "/data/vendor/camera/auto_calibration.combined.proto";
constexpr char kFactoryCalibration[] = "/mnt/vendor/persist/camera/rear/multi_cam_calibration.combined.proto";
constexpr char kFactoryBackup[] = "/mnt/vendor/persist/camera/rear/backup_multi_cam_calibration.combined.proto";
constexpr char kContext[] = "/data/vendor/camera/auto_calibration_context.proto";
constexpr char kAttemptsCount[] = "/data/vendor/camera/auto_calibration_attempts_count.txt";

// In requests.
constexpr uint32_t kShortInterval = 90;  // also before the first run, and after the cameras lost one another
constexpr uint32_t kLongInterval = 600;
constexpr uint32_t kSingleCameraInterval = 2;

constexpr Duration kSyncTimeout = Milliseconds(360);
constexpr size_t kNumCameras = 2;

constexpr struct {
  std::string_view name;
  std::vector<double> CameraCapture::* values;
} kRanges[] = {
    {"object_distance_range", &CameraCapture::object_distance_range},
    {"tof_target_distance", &CameraCapture::tof_target_distance},
    {"multizone_tof_distance", &CameraCapture::multizone_tof_distance},
    {"multizone_tof_af_confidence", &CameraCapture::multizone_tof_af_confidence},
    {"multizone_tof_st_confidence", &CameraCapture::multizone_tof_st_confidence},
};

const char* GetCalibrationPath(uint32_t source) {
  return source == PrebuiltAutocalController::kSourcePersist ? kFactoryCalibration : kOwnCalibration;
}

// Empty without the file, which is missing until the first calibration.
std::string ReadPrevious(const char* path, std::string_view what) {
  StatusOr<std::string> content = ReadFile(DevicePath(path));
  if (content.ok()) return *std::move(content);
  const std::string text =
      fmt::format("Reading of previous calibration {} failed. Could not read {} from {}", what, what, path);
  if (content.status().code() == StatusCode::kNotFound) {
    LOG(INFO) << text;
  } else {
    LOG(WARNING) << text << ": " << content.status();
  }
  return "";
}

Status Write(const char* path, std::string_view content, std::string_view what) {
  const Status status = WriteFileAtomically(DevicePath(path), content);
  if (status.ok()) return status;
  return InternalErrorBuilder() << "Could not write " << what << " to " << path << ": " << status;
}

uint32_t ReadAttemptsCount() {
  const std::string content = ReadFile(DevicePath(kAttemptsCount)).value_or("");
  uint32_t count = 0;
  const auto [end, error] = std::from_chars(content.data(), content.data() + content.size(), count);
  return error == std::errc() && end == content.data() + content.size() ? count : 0;
}

// Of each zone the target that the sensor is surest of, and the later one of two alike.
void AddZones(const RangingResults::MultiTarget& grid, CameraCapture& capture) {
  capture.multizone_tof_distance.resize(grid.zones.size());
  capture.multizone_tof_af_confidence.resize(grid.zones.size());
  capture.multizone_tof_st_confidence.resize(grid.zones.size());
  for (size_t zone = 0; zone < grid.zones.size(); ++zone) {
    const size_t first = zone * grid.targets_per_zone;
    const size_t end =
        std::min(first + std::min(grid.zones[zone].target_count, grid.targets_per_zone), grid.targets.size());
    for (size_t i = first; i < end; ++i) {
      const RangingResults::MultiTarget::Target& target = grid.targets[i];
      if (capture.multizone_tof_af_confidence[zone] > target.confidence) continue;
      const auto signal = static_cast<float>(target.signal_rate);
      const auto ambient = static_cast<float>(grid.zones[zone].ambient_rate);
      capture.multizone_tof_distance[zone] = target.distance;
      capture.multizone_tof_af_confidence[zone] = target.confidence;
      capture.multizone_tof_st_confidence[zone] = signal / std::max(ambient + signal, 1.0F);
    }
  }
}

}  // namespace

class PrebuiltAutocalController::Context final : public AutocalContext {
 public:
  Context(PrebuiltAutocalController& controller, AutocalContextOptions options)
      : options(std::move(options)), controller_(controller) {}
  ~Context() override { controller_.ReleaseContext(); }

  void Process(const AutocalInputData& input, std::string* calibration) override {
    controller_.Process(*this, input, calibration);
  }

  bool Accepts(const AutocalInputData& input) const {
    return input.yuv_image != nullptr && (!options.require_ois || input.ois_samples != nullptr) &&
           (!options.require_af || input.focus_distance.has_value());
  }

  const AutocalContextOptions options;

 private:
  PrebuiltAutocalController& controller_;
};

PrebuiltAutocalController::PrebuiltAutocalController(uint32_t calibration_source)
    : calibration_source_(calibration_source),
      bypassed_(GetNodeBypassSettings().bypass_autocal),
      logs_(kEnableAutocalLog.Get()),
      dumps_data_(kDataDump.Get()),
      engine_interval_(kHigherFrequency.Get() ? kShortInterval : kLongInterval),
      calibration_(ReadPrevious(GetCalibrationPath(calibration_source), "file")) {
  const std::string context = ReadPrevious(kContext, "context");
  if (!bypassed_) {
    library_ = AutocalInitialize(kAutocalInterface, SystemProperties::GetInstance().Get("ro.revision", ""), context);
  }
  if (dumps_data_) attempts_ = ReadAttemptsCount();
}

PrebuiltAutocalController::~PrebuiltAutocalController() {
  if (library_ != nullptr) AutocalDestroy(library_);
}

StatusOr<std::unique_ptr<AutocalContext>> PrebuiltAutocalController::AcquireContext(
    const AutocalContextOptions& options) {
  constexpr uint32_t kOnlyAlgorithm = 1;
  LOG(INFO) << GetName() << ": acquire context for camera " << options.camera_id.GetVorivuCameraHalIdDeprecated();
  if (options.algorithm_type != kOnlyAlgorithm) {
    return InvalidArgumentErrorBuilder() << GetName() << ": No engine found for the given algorithm type.";
  }
  const MutexLock lock(contexts_mutex_);
  ++active_contexts_;
  return std::make_unique<Context>(*this, options);
}

void PrebuiltAutocalController::ReleaseContext() {
  const MutexLock lock(contexts_mutex_);
  --active_contexts_;
  LOG(INFO) << GetName() << ": reset context, after which active_contexts=" << active_contexts_;
  if (active_contexts_ > 0) return;
  rendezvous_.Reset();
  {
    const MutexLock request_lock(request_mutex_);
    last_ = {};
  }
  if (!dumps_data_) return;
  const MutexLock library_lock(library_mutex_);
  const Status status = Write(kAttemptsCount, std::to_string(attempts_), "attempts count");
  if (!status.ok()) LOG(WARNING) << status;
}

void PrebuiltAutocalController::Process(const Context& context, const AutocalInputData& input,
                                        std::string* calibration) {
  if (calibration != nullptr) {
    const MutexLock lock(calibration_mutex_);
    *calibration = calibration_;
  }
  RememberLensPosition(input);
  if (input.follower != nullptr) RememberLensPosition(*input.follower);
  const Status status = TryCalibrating(context, input, calibration);
  if (!status.ok() && logs_) LOG(WARNING) << status;
}

void PrebuiltAutocalController::RememberLensPosition(const AutocalInputData& input) {
  if (input.raw_lens_positions.empty()) return;
  const MutexLock lock(lens_position_mutex_);
  last_lens_positions_[input.camera_id] = static_cast<uint32_t>(input.raw_lens_positions.back());
}

Status PrebuiltAutocalController::TryCalibrating(const Context& context, const AutocalInputData& input,
                                                 std::string* calibration) {
  ASSIGN_OR_RETURN(const CaptureBundle bundle, GatherCaptures(context, input));
  {
    const MutexLock lock(request_mutex_);
    RETURN_IF_ERROR(CheckEngineInterval(input));  // the other camera may have taken the lead meanwhile
    last_.engine = input.framework_request_id;
  }
  const MutexLock library_lock(library_mutex_);
  ++attempts_;
  AutocalOutput output;
  const bool success = !bypassed_ && AutocalProcess(library_, bundle.captures, &output) == 0;
  if (logs_) {
    LOG(INFO) << fmt::format(
        "PrebuiltAutocalContext: status={}, feature_matches_count={}, mean_reprojection_error={:g}, "
        "calibration_confidence={:g}, debug_info=[{}]",
        success ? "success" : "failure", output.feature_matches_count, output.mean_reprojection_error,
        output.calibration_confidence, output.debug_info);
  }
  if (!success || output.calibrations.empty()) return OkStatus();
  const std::string& found = output.calibrations.back();
  {
    const MutexLock lock(calibration_mutex_);
    calibration_ = found;
  }
  if (calibration != nullptr) *calibration = found;
  return Persist(found, output.context);
}

StatusOr<PrebuiltAutocalController::CaptureBundle> PrebuiltAutocalController::GatherCaptures(
    const Context& context, const AutocalInputData& input) {
  if (input.request_metadata == nullptr) {
    rendezvous_.Reset();  // the other camera need not wait
    return InvalidArgumentError("Metadata object is null.");
  }
  std::shared_ptr<const AutocalInputData> follower = input.follower;
  if (follower != nullptr) {
    const MutexLock lock(request_mutex_);
    RETURN_IF_ERROR(CheckEngineInterval(input));
    RETURN_IF_ERROR(CheckPairIntervals(input));
  } else {
    {
      const MutexLock lock(request_mutex_);
      if (!context.Accepts(input)) last_.dropped_input = input.framework_request_id;
      RETURN_IF_ERROR(CheckEngineInterval(input));
      if (input.framework_request_id < last_.sync_error + kShortInterval) {
        return RefuseInterval(input, "last_multicam_sync_manager_error_framework_request_id", last_.sync_error,
                              "multicam sync manager error");
      }
    }
    const auto state = GetMulticamState(*input.request_metadata);
    const bool is_lead = state.ok() && state->lead_camera_id == input.camera_id;
    ASSIGN_OR_RETURN(const auto meeting,
                     MeetOtherCamera(context, input, state.ok() ? std::optional(*state) : std::nullopt));
    if (state.ok() && !is_lead) return Refuse(input, "camera is not the lead camera.");

    const MutexLock lock(request_mutex_);
    if (meeting->size() == 1) last_.single_camera = input.framework_request_id;
    if (meeting->size() != kNumCameras) return Refuse(input, "sync result does not have 2 cameras.");
    RETURN_IF_ERROR(CheckPairIntervals(input));
    follower = meeting->GetFollower();
    if (follower == nullptr) return Refuse(input, "both cameras lead.");
  }
  CaptureBundle bundle;
  RETURN_IF_ERROR(AddCapture(input, bundle));
  RETURN_IF_ERROR(AddCapture(*follower, bundle));
  RETURN_IF_ERROR(Dump(bundle, input.framework_request_id));
  return bundle;
}

// Only the lead waits, for only it goes on with both frames.
StatusOr<std::shared_ptr<const PrebuiltAutocalController::Rendezvous::Meeting>>
PrebuiltAutocalController::MeetOtherCamera(const Context& context, const AutocalInputData& input,
                                           const std::optional<MulticamState>& state) {
  const bool lags = input.frame_duration && input.sync_lag && *input.frame_duration / 2 < *input.sync_lag;
  if (lags) {
    LOG_EVERY_N_SEC(WARNING, 1) << "[multicam sync] large sync lag observed:" << *input.sync_lag
                                << " frame duration:" << *input.frame_duration
                                << " framework request id:" << input.framework_request_id;
  }
  const bool waits = !lags && state && state->lead_camera_id == input.camera_id;
  auto meeting = rendezvous_.Meet({.request_id = input.framework_request_id,
                                   .state = state,
                                   .wait_limit = waits ? std::optional(kSyncTimeout) : std::nullopt,
                                   .analyzer = input.performance_analyzer ? &*input.performance_analyzer : nullptr},
                                  &context, input);
  if (meeting.ok()) return meeting;
  {
    const MutexLock lock(request_mutex_);
    last_.sync_error = input.framework_request_id;
  }
  rendezvous_.Reset();
  return meeting;
}

Status PrebuiltAutocalController::CheckEngineInterval(const AutocalInputData& input) const {
  const uint32_t next = last_.engine == 0 ? kShortInterval : last_.engine + engine_interval_;
  if (input.framework_request_id >= next) return OkStatus();
  return RefuseInterval(input, "last_engine_framework_request_id", last_.engine, "engine moment");
}

Status PrebuiltAutocalController::CheckPairIntervals(const AutocalInputData& input) const {
  if (input.framework_request_id <= last_.dropped_input) {
    return RefuseInterval(input, "last_dropped_input_framework_request_id", last_.dropped_input,
                          "dropped frame moment");
  }
  if (input.framework_request_id < last_.single_camera + kSingleCameraInterval) {
    return RefuseInterval(input, "last_single_camera_framework_request_id", last_.single_camera,
                          "single camera moment");
  }
  return OkStatus();
}

// The text is only made for somebody to read it, for nearly every frame comes here.
Status PrebuiltAutocalController::Refuse(const AutocalInputData& input, std::string_view reason) const {
  if (!logs_) return CancelledError("");
  return InvalidArgumentErrorBuilder() << GetName() << ": physical_camera_id=" << input.camera_id
                                       << ", framework_request_id=" << input.framework_request_id << ", " << reason;
}

Status PrebuiltAutocalController::RefuseInterval(const AutocalInputData& input, std::string_view field, uint32_t last,
                                                 std::string_view moment) const {
  if (!logs_) return CancelledError("");
  return Refuse(input, fmt::format("{}={}, not enough time elapsed since last {}.", field, last, moment));
}

Status PrebuiltAutocalController::AddCapture(const AutocalInputData& input, CaptureBundle& bundle) {
  if (input.yuv_image == nullptr) return Refuse(input, "YUV frame is nullptr.");
  const FenceState state = input.yuv_image->WaitForDone(ZeroDuration());
  if (!state) return Refuse(input, "YUV frame's fence is not signaled.");
  RETURN_IF_ERROR(*state);
  const ImageFormat::Component& luma = input.yuv_image->format().components()[0];
  const Size size = input.yuv_image->GetSize();
  if (luma.row_stride_bytes != size.width) return Refuse(input, "the rows of the YUV frame have gaps.");
  ASSIGN_OR_RETURN(auto image, Image::MappedImage::Make(*input.yuv_image));

  CameraCapture capture = {
      .image_data = image->GetPointer(0),
      .width = static_cast<uint32_t>(size.width),
      .height = static_cast<uint32_t>(size.height),
      .num_bytes = static_cast<uint32_t>(size.width) * static_cast<uint32_t>(size.height),
      .crop_min_x = input.crop.x(),
      .crop_min_y = input.crop.y(),
      .crop_width = input.crop.width(),
      .crop_height = input.crop.height(),
      .focus_distance = input.focus_distance.value_or(0),
      .camera_id = input.camera_id,
      .sensor_temperature = input.sensor_temperature.value_or(0),
  };
  if (input.ois_samples != nullptr) {
    if (input.ois_samples->samples().empty()) return InternalError("OIS samples vector is empty.");
    const OisSample& sample = input.ois_samples->samples().front();
    capture.ois_timestamp = static_cast<int32_t>(GetVsyncAlignedTimestamp(sample));
    capture.ois_x = sample.dac.x;
    capture.ois_y = sample.dac.y;
  }
  if (const auto& range = input.object_distance_range)
    capture.object_distance_range.assign(range->begin(), range->end());
  if (const auto& range = input.tof_target_distance) capture.tof_target_distance.assign(range->begin(), range->end());
  if (input.ranging != nullptr && input.ranging->multi_target.valid) AddZones(input.ranging->multi_target, capture);
  {
    const MutexLock lock(lens_position_mutex_);
    const auto position = last_lens_positions_.find(input.camera_id);
    capture.has_vcm = position != last_lens_positions_.end();
    if (capture.has_vcm) capture.vcm = position->second;
  }
  bundle.images.push_back(std::move(image));
  bundle.captures.push_back(std::move(capture));
  return OkStatus();
}

Status PrebuiltAutocalController::Dump(const CaptureBundle& bundle, uint32_t framework_request_id) {
  if (!logs_ && !dumps_data_) return OkStatus();
  for (const CameraCapture& c : bundle.captures) {
    if (logs_) {
      std::string text = fmt::format(
          "{}: physical_camera_id={}, framework_request_id={}, width={}, height={}, num_bytes={}, crop_region=[{:g} "
          "{:g} {:g} {:g}], ois_x={}, ois_y={}, focus_distance={:g}, has_vcm={:d}, vcm={}, sensor_temperature={}",
          GetName(), c.camera_id, framework_request_id, c.width, c.height, c.num_bytes, c.crop_min_x, c.crop_min_y,
          c.crop_width, c.crop_height, c.ois_x, c.ois_y, c.focus_distance, c.has_vcm, c.vcm, c.sensor_temperature);
      for (const auto& [name, values] : kRanges) {
        if (!(c.*values).empty()) text += fmt::format(", {}=[{:g}]", name, fmt::join(c.*values, ", "));
      }
      LOG(INFO) << text;
    }
    if (!dumps_data_) continue;
    std::string text = fmt::format(
        "ois_x: {}\nois_y: {}\nfocus_distance: {:g}\nhas_vcm: {:d}\nvcm: {}\ncrop_min_x: {:g}\ncrop_min_y: "
        "{:g}\ncrop_width: {:g}\ncrop_height: {:g}\nsensor_temperature: {}\n",
        c.ois_x, c.ois_y, c.focus_distance, c.has_vcm, c.vcm, c.crop_min_x, c.crop_min_y, c.crop_width, c.crop_height,
        c.sensor_temperature);
    for (const auto& [name, values] : kRanges) {
      for (const double value : c.*values) text += fmt::format("{}: {:g}\n", name, value);
    }
    const MutexLock lock(library_mutex_);
    const std::string prefix =
        fmt::format("/data/vendor/camera/auto_calibration_attempt_{}_camera_{}", attempts_, c.camera_id);
    const std::string_view luma(reinterpret_cast<const char*>(c.image_data), c.num_bytes);
    RETURN_IF_ERROR(Write((prefix + "_y_image.bin").c_str(), luma, "image buffer"));
    RETURN_IF_ERROR(Write((prefix + "_metadata.txt").c_str(), text, "metadata"));
  }
  return OkStatus();
}

// The factory's calibration is never overwritten before there is a copy.
Status PrebuiltAutocalController::Persist(const std::string& calibration, const std::string& context) const {
  if (calibration_source_ == kSourcePersist && !ReadFile(DevicePath(kFactoryBackup)).ok()) {
    const auto factory = ReadFile(DevicePath(kFactoryCalibration));
    if (!factory.ok()) return InternalErrorBuilder() << "Could not read calibration from " << kFactoryCalibration;
    RETURN_IF_ERROR(Write(kFactoryBackup, *factory, "calibration"));
  }
  RETURN_IF_ERROR(Write(GetCalibrationPath(calibration_source_), calibration, "calibration"));
  return Write(kContext, context, "context");
}

}  // namespace rezaz
