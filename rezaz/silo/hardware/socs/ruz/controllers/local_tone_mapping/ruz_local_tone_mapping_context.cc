#include "rezaz/silo/hardware/socs/ruz/controllers/local_tone_mapping/ruz_local_tone_mapping_context.h"

#include <algorithm>
#include <limits>
#include <utility>
#include <vector>

#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/time/time.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/core/data_types/allocate_local_tone_mapping_data_v1.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/local_tone_mapping/tone_mapping_images.h"
#include "rezaz_iq/z3_shared/curves/gain_map.h"
#include "rezaz_iq/z3_shared/curves/luma_lsc_grid.h"
#include "rezaz_iq/z3_shared/ruz/translators/translator_debug_records.h"

namespace rezaz {
namespace {

namespace tags = mur_tags;
using Data = LocalToneMappingDataV1;

constexpr Property<bool> kLogs{"vendor.camera.debug.enable_ltm_logging", false,
                               "local tone mapping logs what the flash does"};

constexpr int kTraceLevel = 5;
constexpr float kFilterStrength = 0.75f;  // of the node's smoothing over time
constexpr std::string_view kTunedBlocks[] = {LtmDeltaYOpaqueMetadata::kName};

constexpr size_t kMostMotionSamples = GetMurTagLimit(tags::kGyroTimestamp);  // that the node takes

template <typename T>
std::span<const T> Newest(const std::vector<T>& samples) {
  return std::span(samples).last(std::min(samples.size(), kMostMotionSamples));
}

std::string_view FlashModeToString(int32_t mode) {
  constexpr std::string_view kNames[] = {"off", "single", "torch"};
  return mode >= 0 && mode < std::ssize(kNames) ? kNames[mode] : "unknown_flash_mode";
}

std::vector<int32_t> GetFaceIds(const LocalToneMappingControllerInput& input) {
  constexpr size_t kMostFaces = 10;
  if (input.face_drives_exposure) return {1};
  // A detection that is still in work is not waited for.
  if (input.face_detection == nullptr || !input.face_detection->WaitForDone(ZeroDuration()).has_value()) return {};
  std::vector<int32_t> ids;
  for (const rezaz_api::DetectedFace& face : input.face_detection->face_data()) {
    if (ids.size() < kMostFaces) ids.push_back(face.id);
  }
  return ids;
}

Status ApplyLumaShading(const ResidualLumaShading& shading, Data& result) {
  if (shading.size.width < 1 || shading.size.height < 1 ||
      shading.gains.size() != static_cast<size_t>(shading.size.area())) {
    return InvalidArgumentErrorBuilder() << "Luma shading of " << shading.size << " with " << shading.gains.size()
                                         << " gains";
  }
  const GainMap gains = Eigen::Map<const GainMap>(shading.gains.data(), shading.size.height, shading.size.width);
  const auto [columns, rows, bins, components] = result.grid().GetDesc().sizes;
  const auto width = static_cast<float>(columns);
  const auto height = static_cast<float>(rows);
  GainMap cells;
  RETURN_IF_ERROR(
      ResampleGainMap({width, height, 0.5f, 0.5f, width - 0.5f, height - 0.5f}, {columns, rows}, gains, &cells));
  return ApplyLumaLscToLtmGrid(cells, result.guide_curve(), result.grid(), result.grid());
}

}  // namespace

StatusOr<std::shared_ptr<RuzLocalToneMappingContext>> RuzLocalToneMappingContext::Make(
    std::shared_ptr<TuningController> tuning_controller, std::shared_ptr<GyroContext> gyro_context,
    std::shared_ptr<DebugInterceptController> debug_intercept_controller) {
  ASSIGN_OR_RETURN(std::shared_ptr<Data> identity, HeapAllocateLocalToneMappingDataV1());
  identity->SetIdentity();
  auto context =
      std::make_shared<RuzLocalToneMappingContext>(std::move(tuning_controller), std::move(gyro_context),
                                                   std::move(debug_intercept_controller), std::move(identity));
  RETURN_IF_ERROR(context->node_.UpdateSystemProperties());
  return context;
}

RuzLocalToneMappingContext::RuzLocalToneMappingContext(
    std::shared_ptr<TuningController> tuning_controller, std::shared_ptr<GyroContext> gyro_context,
    std::shared_ptr<DebugInterceptController> debug_intercept_controller, std::shared_ptr<Data> identity)
    : logs_flash_(kLogs.Get()),
      tuning_controller_(std::move(tuning_controller)),
      gyro_context_(std::move(gyro_context)),
      debug_intercept_controller_(std::move(debug_intercept_controller)),
      previous_result_(std::move(identity)),
      last_limited_run_ns_(GetCurrentBootTimeNanos()) {}

Status RuzLocalToneMappingContext::UpdatePowerMode(PowerMode mode) {
  if (mode != PowerMode::kStandby && mode != PowerMode::kUndefined) reset_pending_ = true;
  return OkStatus();
}

StatusOr<std::shared_ptr<Data>> RuzLocalToneMappingContext::Process(Allocator& allocator, const Input& input,
                                                                    CamDataDump* dump) {
  if (IsThrottled(input.throttle)) return previous_result_;
  {
    const PerfTrace trace(kTraceLevel, "RuzLocalToneMappingController-WaitForOk");
    // Frames without statistics are normal while those are throttled.
    if (input.scaled_image == nullptr || !Fence::WaitWithTimeout(input.scaled_image.get(), InfiniteDuration()).ok()) {
      return previous_result_;
    }
  }
  ASSIGN_OR_RETURN(std::shared_ptr<Data> result, AllocateLocalToneMappingDataV1({}, allocator),
                   "Failed to allocate LocalToneMappingDataV1");
  if (const Status status = Compute(input, dump, *result); !status.ok()) {
    LOG_EVERY_N_SEC(WARNING, 1) << status << " (returning previous result)";
    return previous_result_;
  }
  previous_result_ = std::move(result);
  return previous_result_;
}

bool RuzLocalToneMappingContext::IsThrottled(const ThrottleDecision& throttle) {
  const std::optional<float> fps = throttle.frame_rate_limit();
  if (!fps) return false;
  const int64_t now = GetCurrentBootTimeNanos();
  if (Nanoseconds(now - last_limited_run_ns_) < Seconds(1 / *fps)) return true;
  last_limited_run_ns_ = now;
  return false;
}

Status RuzLocalToneMappingContext::Compute(const Input& input, CamDataDump* dump, Data& result) {
  const LtmDeltaYConfig delta_y = GetDeltaY(input, dump);
  ASSIGN_OR_RETURN(const bool has_mask, SendMaskCrop(input));
  RETURN_IF_ERROR(SendMotion(input));
  RETURN_IF_ERROR(SendFrame(input, delta_y));
  const Image& image = *input.scaled_image;
  ASSIGN_OR_RETURN(const HeldMurFrame thumbnail,
                   BindImage("frame_in", input.frame_number, image, ValidateScaledImage(&image)));
  HeldMurFrame mask;
  if (has_mask) {
    ASSIGN_OR_RETURN(mask, BindImage("segmentation_mask_in", input.frame_number, *input.segmentation_mask,
                                     ValidateSegmentationMask(input.segmentation_mask.get())));
  }
  {
    const PerfTrace trace(kTraceLevel, "DezoriV2Node-ProcessFrame");
    MurNodeHALCallProcessFrame(node_.node(), input.frame_number);
  }

  const std::span grid(static_cast<uint16_t*>(result.grid().GetData()), GetMurTagLimit(tags::kDezoriAffineGrid));
  RETURN_IF_ERROR(node_.ReceiveData(tags::kDezoriAffineGrid, input.frame_number, grid)) << "Unable to get grid result";
  const std::span curve(static_cast<float*>(result.guide_curve().GetData()),
                        static_cast<size_t>(result.guide_curve().GetDesc().num_entries));
  RETURN_IF_ERROR(node_.ReceiveData(tags::kDezoriGuideCurve, input.frame_number, curve))
      << "Unable to get guide curve result";
  if (input.residual_luma_shading != nullptr) {
    RETURN_IF_ERROR(ApplyLumaShading(*input.residual_luma_shading, result)) << "Cannot apply ApplyLumaLscToAffineGrid";
  }
  if (debug_intercept_controller_ != nullptr) {
    const Status status =
        debug_intercept_controller_->InterceptLocalToneMappingData(&result, static_cast<uint32_t>(input.frame_number));
    if (!status.ok()) LOG(INFO) << "Unable to inject ltm data from debug_intercept_controller. " << status;
  }
  return OkStatus();
}

LtmDeltaYConfig RuzLocalToneMappingContext::GetDeltaY(const Input& input, CamDataDump* dump) {
  LtmDeltaYConfig delta_y{.lut_size = 17};
  if (input.tuning_point == nullptr) return delta_y;
  const auto bundle = tuning_controller_->CreateTuningBundleAndInterpolate(input.tuning_point, kTunedBlocks);
  if (!bundle.ok()) {
    LOG_EVERY_N_SEC(ERROR, 1) << bundle.status();
    return delta_y;
  }
  const auto block = *bundle != nullptr ? (*bundle)->GetBlock(kTunedBlocks[0]) : nullptr;
  if (block != nullptr && TranslateLtm(*block, &delta_y).ok() && dump != nullptr) {
    dump->tuning_records.push_back(MakeTuningRecord<LtmDeltaYOpaqueMetadata>(*bundle));
  }
  return delta_y;
}

bool RuzLocalToneMappingContext::TakeTemporalReset(const Input& input) {
  if (logs_flash_) {
    LOG_EVERY_N_SEC(INFO, 1) << "flash strength: " << input.flash_strength_level;
    LOG_EVERY_N_SEC(INFO, 1) << "flash mode: " << FlashModeToString(input.flash_mode);
  }
  const std::tuple keys(input.flash_state, input.ae_enabled, input.nibbe_type);
  const std::array flash = {input.flash_mode, input.flash_strength_level};
  const bool torch_has_changed = input.flash_mode == ANDROID_FLASH_MODE_TORCH && flash != flash_;
  const auto& wishes = input.tone_mapping_inputs;
  const bool is_wished = wishes[1] > 1e-6f || wishes[2] != 0 || wishes[5] > 1e-6f;
  const bool resets = reset_pending_ || keys != reset_keys_ || torch_has_changed || is_wished;
  reset_keys_ = keys;
  flash_ = flash;
  reset_pending_ = !input.sensor_properties_valid;  // then the next frame cannot go by this one
  return resets;
}

Status RuzLocalToneMappingContext::SendFrame(const Input& input, const LtmDeltaYConfig& delta_y) {
  constexpr auto kLongest = int64_t{std::numeric_limits<uint32_t>::max()};
  const int32_t enabled = 1;
  const float none = 0;
  const float strength = TakeTemporalReset(input) ? 0 : kFilterStrength;
  const auto exposure_ns =
      static_cast<uint32_t>(std::clamp<int64_t>(ToInt64Nanoseconds(input.exposure_time), 0, kLongest));
  const bool input_uses_gamma = delta_y.input_space_code != LtmDeltaYConfig::InputSpace::kLinear;
  const auto lut_size = static_cast<int32_t>(delta_y.lut_size);
  const uint8_t is_video = input.is_video;
  const std::vector<int32_t> face_ids = GetFaceIds(input);
  const LocalToneMappingCamera& camera = input.camera;
  const std::array array_size = {camera.active_array_size.width, camera.active_array_size.height};
  const std::array crop = {camera.sensor_crop.left(), camera.sensor_crop.top(), camera.sensor_crop.width(),
                           camera.sensor_crop.height()};
  const MurMetadataItem items[] = {
      MurItem(tags::kDezoriEnabled, enabled),
      MurItem(tags::kExposureTime, exposure_ns),
      MurItem(tags::kDigitalGain, input.post_sensor_gain),
      MurItem(tags::kSensorAnalogGain, input.sensor_total_gain),
      MurItem(tags::kZovaAeViewfinderShortTet, input.viewfinder_short_tet),
      MurItem(tags::kZovaAeViewfinderLongTet, input.viewfinder_long_tet),
      MurItem(tags::kFinalPortraitTet, input.viewfinder_portrait_tet),
      MurItem(tags::kIdealPortraitTet, input.ideal_portrait_tet),
      MurItem(tags::kLiveHdrManualShortTet, none),
      MurItem(tags::kLiveHdrManualLongTet, none),
      MurItem(tags::kLiveHdrManualPortraitTet, none),
      MurItem(tags::kDezoriFilterStrengthGrid, strength),
      MurItem(tags::kDezoriFilterStrengthShortTet, strength),
      MurItem(tags::kDezoriFilterStrengthLongTet, strength),
      MurItem(tags::kDezoriFilterStrengthPortraitTet, strength),
      MurItem(tags::kDezoriDeltaYEnable, delta_y.enable),
      MurItem(tags::kDezoriDeltaYInputUseGamma, input_uses_gamma),
      MurItem(tags::kDezoriDeltaYLutSize, lut_size),
      MurItem(tags::kDezoriDeltaYLut, std::span<const float>(delta_y.lut)),
      MurItem(tags::kVideoStreamOn, is_video),
      MurItem(tags::kFaceIds, std::span<const int32_t>(face_ids)),
      MurItem(tags::kFocalLengthMm, camera.focal_length_mm),
      MurItem(tags::kSensorWidthMm, camera.sensor_width_mm),
      MurItem(tags::kActiveSensorArraySize, std::span<const int32_t>(array_size)),
      MurItem(tags::kSensorCropInfo, std::span<const int32_t>(crop)),
  };
  return node_.SendData(items, input.frame_number);
}

Status RuzLocalToneMappingContext::SendMotion(const Input& input) {
  const auto packet = gyro_context_ != nullptr
                          ? gyro_context_->GetSamplePacket(last_gyro_timestamp_, std::numeric_limits<int64_t>::max())
                          : nullptr;
  if (packet != nullptr && !packet->empty()) {
    std::vector<int64_t> times, arrival_times;
    std::vector<float> azimuth, pitch, roll;
    packet->Unpack(&times, &arrival_times, &azimuth, &pitch, &roll);
    last_gyro_timestamp_ = times.back();
    const MurMetadataItem items[] = {
        MurItem(tags::kGyroAzimuth, Newest(azimuth)),
        MurItem(tags::kGyroPitch, Newest(pitch)),
        MurItem(tags::kGyroRoll, Newest(roll)),
        MurItem(tags::kGyroTimestamp, Newest(times)),
        MurItem(tags::kGyroArrivalTimestamp, Newest(arrival_times)),
    };
    RETURN_IF_ERROR(node_.SendData(items, input.frame_number));
  }
  if (input.ois_samples == nullptr) return OkStatus();
  std::vector<float> x, y;
  for (const OisSample& sample : input.ois_samples->samples()) {
    if (!sample.offset) continue;
    x.push_back(sample.offset->x);
    y.push_back(sample.offset->y);
  }
  const MurMetadataItem items[] = {MurItem(tags::kOisXReadout, Newest(x)), MurItem(tags::kOisYReadout, Newest(y))};
  return node_.SendData(items, input.frame_number);
}

// Whether the frame has a mask that the node can use.
StatusOr<bool> RuzLocalToneMappingContext::SendMaskCrop(const Input& input) {
  if (input.segmentation_mask == nullptr) return false;
  const auto& frame_crop = input.scaled_image->GetSideband().crop_region;
  const auto& mask_crop = input.segmentation_mask->GetSideband().crop_region;
  int32_t valid = 0;
  std::array<float, 4> crop = {0, 0, 1, 1};
  if (!Fence::WaitWithTimeout(input.segmentation_mask.get(), InfiniteDuration()).ok()) {
    LOG_EVERY_N_SEC(WARNING, 1) << "segmentation mask timed out";
  } else if (!frame_crop || !mask_crop || !(frame_crop->width() > 0) || !(frame_crop->height() > 0)) {
    LOG_EVERY_N_SEC(WARNING, 1) << "crop(s) missing";
  } else {
    const NormalizedCrop part = mask_crop->RelativeTo(*frame_crop);
    const auto limit = [](float value) { return std::clamp(value, 0.0f, 1.0f); };
    const float left = limit(part.x());
    const float top = limit(part.y());
    crop = {left, top, limit(part.x() + part.width()) - left, limit(part.y() + part.height()) - top};
    valid = 1;
  }
  const MurMetadataItem items[] = {MurItem(tags::kDezoriPBEnabled, valid),
                                   MurItem(tags::kFdNormalizedBufferCropInfo, std::span<const float>(crop))};
  RETURN_IF_ERROR(node_.SendData(items, input.frame_number));
  return valid != 0;
}

StatusOr<HeldMurFrame> RuzLocalToneMappingContext::BindImage(const char* port, int64_t frame, const Image& image,
                                                             const Status& validity) {
  RETURN_IF_ERROR(validity) << "on validating " << port;
  const auto num_planes = static_cast<uint32_t>(image.format().GetNumComponents());
  ASSIGN_OR_RETURN(
      HeldMurFrame held,
      ConvertConstImageToMurFrame(image, num_planes, num_planes == 1 ? kMurFormatGray8 : kMurFormatPlanarRgb16),
      " on mapping " << port);
  WatchBuffer(image.GetSingleBuffer());
  RETURN_IF_ERROR(node_.BindFrame(port, frame, &held.frame)) << " on binding " << port;
  return held;
}

// The library keeps what it has made of a descriptor until it is told that the buffer has gone.
void RuzLocalToneMappingContext::WatchBuffer(Buffer& buffer) {
  const int fd = buffer.GetFd();
  if (fd == -1) return;
  {
    const MutexLock lock(mutex_);
    if (!bound_buffers_.insert(fd).second) return;
  }
  buffer.AddCleanup(
      [weak = weak_from_this(), fd](Buffer&) {
        if (const auto context = weak.lock()) context->ForgetBuffer(fd);
      },
      /*of_memory=*/true);
}

void RuzLocalToneMappingContext::ForgetBuffer(int fd) {
  const MurFrame frame = {.memory_kind = kMurMemoryDescriptors, .num_fds = 1, .fd = {fd}};
  if (const Status status = node_.DetachFrame(&frame); !status.ok()) LOG_EVERY_N_SEC(WARNING, 1) << status;
  const MutexLock lock(mutex_);
  bound_buffers_.erase(fd);
}

}  // namespace rezaz
