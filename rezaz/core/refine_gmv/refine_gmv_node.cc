/*
 * Refines the global motion that the hardware measured for a frame, using gyroscope samples,
 * stabiliser samples if enabled, and the frame's exposure. ProcessInput follows the power mode,
 * lets Refine compute the motion through the controller, and sends on a changed copy of the
 * statistics, or the measured values when refinement fails. What one frame leaves for the next is
 * kept in history_: the last motion, the end of the exposure, the sensitivity and the measured
 * vector. Frames therefore have to be processed one at a time and in order, and a flush, a standby
 * or a stop clears that state.
 */
#include "rezaz/core/refine_gmv/refine_gmv_node.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "fmt/format.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"

namespace rezaz {
namespace {

// Read once, in the constructor, so a change takes effect only for nodes made afterwards.
constexpr Property<bool> kLogMotion{"vendor.camera.debug.enable_refine_gmv_log", false,
                                    "the refined motion of every 64th frame is logged"};

constexpr int64_t kLogInterval = 64;    // frames
// Counted from the last refined frame: a motion from frame 10 is still used at frame 15 and is
// dropped at frame 16.
constexpr int64_t kForgottenAfter = 6;  // frames

// A measurement compares brightnesses, and is worth nothing when these have changed by more.
constexpr double kMaxBrightening = 1.5;
constexpr double kMaxDarkening = 0.66;

// The statistics hold 8-bit vectors, so 200 becomes 127 and -300 becomes -128, where a bare cast
// would turn 200 into -56. The template argument is spelled out because the two limits have
// different types.
int8_t Saturate(int value) {
  return static_cast<int8_t>(std::clamp<int>(value, std::numeric_limits<int8_t>::min(), INT8_MAX));
}

// A field replaces the single vector, and gmv_x and gmv_y then stay as measured. After a change of
// exposure both are zeroed in either case, while a field and its matrix are kept.
void Apply(const GlobalMotion& motion, bool exposure_changed, TnrAlignStats& stats) {
  if (motion.motion_vector_field) {
    stats.motion_vector_field = motion.motion_vector_field;
    stats.projection_matrix = motion.projection_matrix;
  } else {
    stats.gmv_x = Saturate(motion.global_motion_vector.x);
    stats.gmv_y = Saturate(motion.global_motion_vector.y);
  }
  if (exposure_changed) stats.gmv_x = stats.gmv_y = 0;
  stats.gmv_refined = true;
  stats.gmv_strength = motion.gmv_strength;
}

// Of a field, the vectors at its corners, at the middle of its edges and in its centre.
void LogMotion(int64_t frame, const CameraId& camera, const GlobalMotion& motion, Point measured) {
  const auto& field = motion.motion_vector_field;
  // A field whose vector count differs from width times height counts as empty too, because the
  // indices below are worked out from the size. The size_t factor keeps the product from
  // overflowing an int.
  const bool is_empty =
      field && (field->vectors.empty() || field->vectors.size() != size_t{1} * field->size.width * field->size.height);
  const Point& vector = motion.global_motion_vector;
  LOG(INFO) << fmt::format("RefineGmvNode processed frame {} from camera {}, {}original hw gmv: {}, {}", frame,
                           CameraIdToString(camera),
                           is_empty ? "empty motion vector field. "
                           : field  ? ""
                                    : fmt::format("ComputeGM gmv: {}, {}, ", vector.x, vector.y),
                           measured.x, measured.y);
  if (!field || is_empty) return;
  const auto [width, height] = field->size;
  // In a field of 5 by 3 the rows are 0, 1 and 2, and the indices logged are 0, 2, 4, then 5, 7,
  // 9, then 10, 12, 14.
  for (const int row : {0, height / 2, height - 1}) {
    const auto text = [&, width = width](int column) {
      const int index = row * width + column;
      return fmt::format("lmv[{}]:({}, {})", index, field->vectors[index].x, field->vectors[index].y);
    };
    LOG(INFO) << text(0) << ", " << text(width / 2) << ", " << text(width - 1);
  }
}

}  // namespace

StatusOr<std::shared_ptr<RefineGmvNode>> RefineGmvNode::Make(std::string_view name, const DeviceContext& device_context,
                                                             const Config& config) {
  const PerfTrace trace(0, "RefineGmvNode::Make");
  // Written as a negated test so that NaN is refused along with zero and negative values.
  if (!(config.sensor_width_mm > 0 && config.focal_length_mm > 0)) {
    return InvalidArgumentErrorBuilder() << name << ": a sensor of " << config.sensor_width_mm
                                         << " mm behind a focal length of " << config.focal_length_mm << " mm";
  }
  ASSIGN_OR_RETURN(auto throttle, device_context.GetController<PowerThrottleController>(),
                   "Failed to get power throttle controller, unable to make RefineGmvNode");
  ASSIGN_OR_RETURN(auto motion_sensor, device_context.GetController<MotionSensorController>(),
                   "Failed to get motion sensor controller, unable to make RefineGmvNode");
  ASSIGN_OR_RETURN(auto controller, device_context.GetController<GlobalMotionController>(),
                   "Failed to get global motion controller, unable to make RefineGmvNode");
  return std::make_shared<RefineGmvNode>(name, std::move(controller), std::move(motion_sensor), std::move(throttle),
                                         config);
}

RefineGmvNode::RefineGmvNode(std::string_view name, std::shared_ptr<GlobalMotionController> controller,
                             std::shared_ptr<MotionSensorController> motion_sensor,
                             std::shared_ptr<PowerThrottleController> throttle, const Config& config)
    : Node(name, /*instance_parallelizable=*/false, nullptr, {.async_start = true}),
      config_(config),
      controller_(std::move(controller)),
      motion_sensor_(std::move(motion_sensor)),
      logs_motion_(kLogMotion.Get()),
      power_mode_(config.camera_id, std::move(throttle), std::string(name)) {
  // The stabiliser's input joins the group only if the configuration asks for it; Refine takes a
  // missing packet as an empty list of samples.
  AddInputGroup(EnabledInputs({{&dpm_mode_},
                               {&align_stats_input_},
                               {&shutter_notification_},
                               {&sensor_properties_},
                               {&ois_, config.use_ois}}),
                {&align_stats_output_},
                {.thread_config = {.priority = config.realtime_priority ? Priority::kRealtime : Priority::kNormal}});
}

Status RefineGmvNode::StartImpl() {
  // A missing gyroscope does not keep the node from starting. The pointer stays null, and
  // GetGyroSamples asks again for each frame that needs samples.
  gyro_ = motion_sensor_->GetGyroContext().value_or(nullptr);
  return OkStatus();
}

Status RefineGmvNode::StopImpl() {
  // All that was learned from earlier frames goes, so a restarted node does not measure motion
  // from before the stop.
  gyro_.reset();
  Forget();
  power_mode_.Reset();
  return OkStatus();
}

void RefineGmvNode::Forget() {
  history_ = {};
  // Stands for no frame; DumpState prints it as it is.
  last_processed_frame_ = -1;
}

void RefineGmvNode::DumpState(std::ostream& out) {
  out << GetInstanceName() << " state: \n  last processed frame is #" << last_processed_frame_;
}

// What cannot be refined goes on as it was measured.
Status RefineGmvNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, align_stats_input_);
  // Update returns the mode that held before this frame, which is how the end of a pause is
  // recognised below.
  const PowerMode previous = power_mode_.Update(*run.GetFrame(dpm_mode_));
  // The exchange reads and clears the flag in one step, so a flush takes effect once. It stands
  // first so that the flag is cleared in standby as well.
  if (flushed_.exchange(false) || power_mode_.mode() == PowerMode::kStandby) Forget();
  // The first frame after a pause has none to have moved from; the controller only notes it.
  const bool is_first = previous == PowerMode::kStandby || previous == PowerMode::kUndefined;
  // Only added to, not overwritten: Refine clears it after a success, so if the first frame fails,
  // the next one still asks the controller for a reset.
  history_.needs_reset |= is_first;
  std::shared_ptr<TnrAlignStats> stats = run.GetShared(align_stats_input_);
  if (power_mode_.mode() == PowerMode::kStandby || stats == nullptr) return run.Finish();

  StatusOr<TnrAlignStats> refined = Refine(run, *stats);
  // Has to come after Refine, which still needs the vector of the frame before. It is stored for
  // failed frames as well.
  history_.measured_gmv = stats->GetGlobalMotionVector();
  if (!refined.ok()) {
    // So it is while the gyroscope wakes, and for frames that were lost.
    LOG_EVERY_N_SEC(INFO, 1) << refined.status() << " Skip GMV refinement.";
    // Zero makes the next frame's ratio 1, so it is not compared with an exposure from before the
    // gap. The measured vector goes out with the strength of the last motion kept.
    history_.sensitivity = 0;
    refined = *stats;
    refined->gmv_strength = history_.motion.gmv_strength;
  }
  // The first frame goes on as the input packet itself. For the others a new packet is made,
  // because the input is shared and must not be changed.
  if (!is_first) stats = std::make_shared<TnrAlignStats>(*std::move(refined));
  run.SendToBatch(align_stats_output_, stats);
  last_processed_frame_ = run.frame_number();
  return run.Finish();
}

StatusOr<RefineGmvNode::Exposure> RefineGmvNode::ReadExposure(const NodeRun& run) const {
  const ShutterNotification* const shutter = run.Get(shutter_notification_);
  const SensorProperties* const sensor = run.Get(sensor_properties_);
  if (shutter == nullptr || sensor == nullptr)
    return UnavailableErrorBuilder() << "Failed to get the exposure of frame " << run.frame_number();
  ASSIGN_OR_RETURN(const int64_t start, shutter->GetStartOfExposureTimestamp(),
                   "Failed to get SOE for frame " << run.frame_number());
  const int64_t skew = ToInt64Nanoseconds(sensor->rolling_shutter_skew);
  // The end is that of the last row: a start at 100 ms, 10 ms of exposure and 4 ms of skew give
  // 114 ms. Sensitivity is time multiplied by gain, so 10 ms at a gain of 4 equals 20 ms at a gain
  // of 2 and does not count as a change.
  return Exposure{.start = start,
                  .end = start + ToInt64Nanoseconds(sensor->exposure_time) + skew,
                  .skew = skew,
                  .sensitivity = ToDoubleSeconds(sensor->exposure_time) * sensor->analog_gain * sensor->digital_gain *
                                 sensor->isp_gain};
}

StatusOr<TnrAlignStats> RefineGmvNode::Refine(const NodeRun& run, const TnrAlignStats& measured) {
  const int64_t frame = run.frame_number();
  if (history_.refined_frame != -1 && frame - history_.refined_frame >= kForgottenAfter) {
    LOG(INFO) << "Disregard and reset cached GlobalMotion from frame " << history_.refined_frame
              << " for the processing of frame " << frame;
    history_.refined_frame = -1;
    history_.motion = {};
  }
  // Returning here leaves frame_number as it was, so the next frame does not count as following
  // and measures only its own exposure.
  ASSIGN_OR_RETURN(const Exposure exposure, ReadExposure(run));
  const double change = history_.sensitivity > 0 ? exposure.sensitivity / history_.sensitivity : 1;
  const bool exposure_changed = change > kMaxBrightening || change < kMaxDarkening;
  if (exposure_changed) {
    LOG(INFO) << "[RefineGmvNode] Exposure mismatch detected for frame " << frame
              << ": prev_sensitivity=" << history_.sensitivity << ", current_sensitivity=" << exposure.sensitivity
              << ", ratio=" << change << ". Hardware GP GMV will be bypassed.";
  }

  // Frame numbers advance by the batch size: with batches of 2, frame 12 follows frame 10. If the
  // last exposure ended at 114 ms and this one lasts from 133 to 147, the motion covers 114 to
  // 147, and after a gap only 133 to 147.
  const bool follows = history_.frame_number != -1 && frame == history_.frame_number + config_.batch_size;
  const int64_t motion_start = follows ? history_.end_of_exposure : exposure.start;
  // Stored before the gyroscope is read, so a frame without samples still gives the next one a
  // start for its motion.
  history_.frame_number = frame;
  history_.end_of_exposure = exposure.end;

  const auto gyro = GetGyroSamples(motion_start, exposure.end);
  if (gyro == nullptr || gyro->empty())
    return UnavailableErrorBuilder() << "There are no gyro samples for frame " << frame;
  // The exposure time passed here runs to the end of the last row and so includes the skew.
  GlobalMotionInput input = {.camera_id = config_.camera_id,
                             .soe_timestamp_ns = exposure.start,
                             .exposure_time_ns = exposure.end - exposure.start,
                             .rolling_shutter_skew_duration_ns = exposure.skew,
                             .motion_start_ns = motion_start,
                             .normalized_sensor_crop = config_.normalized_sensor_crop,
                             .sensor_size = config_.sensor_size,
                             .sensor_width_mm = config_.sensor_width_mm,
                             .focal_length_mm = config_.focal_length_mm,
                             .gaussian_pyramid_level = measured.gaussian_pyramid_level,
                             .previous = history_.motion,
                             .reset = history_.needs_reset};
  // After a change of exposure the controller gets neither hardware vector and has to do without
  // their comparison.
  if (!exposure_changed) {
    input.previous_hardware_gmv = history_.measured_gmv;
    input.current_hardware_gmv = measured.GetGlobalMotionVector();
  }
  const OisSamplePacket* const ois = run.Get(ois_);
  // On an error the lines that mark success are not reached: needs_reset stays set and
  // refined_frame keeps its age.
  ASSIGN_OR_RETURN(history_.motion,
                   controller_->ComputeGlobalMotion(
                       input, gyro->samples(),
                       ois != nullptr ? std::span<const OisSample>(ois->samples()) : std::span<const OisSample>()));
  if (logs_motion_ && frame % kLogInterval == 0)
    LogMotion(frame, config_.camera_id, history_.motion, measured.GetGlobalMotionVector());
  history_.refined_frame = frame;
  history_.needs_reset = false;
  history_.sensitivity = exposure.sensitivity;
  // The measured statistics belong to the caller, which stores their vector afterwards, so the
  // result is written to a copy.
  TnrAlignStats refined = measured;
  Apply(history_.motion, exposure_changed, refined);
  return refined;
}

std::shared_ptr<GyroSamplePacket> RefineGmvNode::GetGyroSamples(int64_t from, int64_t to) {
  // Tries again if there was no gyroscope at the start. A null result is not an error here; Refine
  // turns it into one for that frame.
  if (gyro_ == nullptr) gyro_ = motion_sensor_->GetGyroContext().value_or(nullptr);
  return gyro_ != nullptr ? gyro_->GetSamplePacket(from, to) : nullptr;
}

}  // namespace rezaz
