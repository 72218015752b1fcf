/*
 * Runs the work of a camera's roles on the shared drivers and keeps it apart from a recovery. Work
 * on a frame window is done under a use of the camera's hardware and between two checks with the
 * recovery; the other methods fit a single driver call to the process-frame-number setting or to
 * the tuning point.
 */
#include "rezaz/silo/hardware/socs/ruz/controllers/front_end/front_end_context.h"

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/front_end_properties.h"

namespace rezaz {
namespace {

constexpr PdpFrameConfig kPdpFrameConfig{.yextr_clip_left = 1023,
                                         .yextr_clip_right = 1023,
                                         .yextr_yshift = 1,
                                         .i_wdr_coef_long = 466,
                                         .i_wdr_coef_short = 336,
                                         .i_ob_value = 737,
                                         .crop_bypass = true};

}  // namespace

RuzFrontEndContext::RuzFrontEndContext(const FrontEndDrivers& drivers, FrontEndArbiter& arbiter,
                                       FrontEndRecovery& recovery, const CameraId& camera)
    : drivers_(drivers),
      arbiter_(arbiter),
      recovery_(recovery),
      process_frame_number_(kProcessFrameNumber.Get()),
      hardware_(drivers, camera, [&recovery] { recovery.OnFrontEndHang(); }, recovery.enabled()) {}

Status RuzFrontEndContext::ProgramWindow(std::string_view role, const SensorTarget& target, int64_t frame_number,
                                         absl::FunctionRef<Status(const CameraHardware::Use&)> work) {
  // Taken before the check: a recovery waits for all uses to end before it configures the blocks
  // again, so a window that has passed cannot slip in behind it.
  const CameraHardware::Use use(hardware_);
  RETURN_IF_ERROR(recovery_.CheckWindow(target));
  if (recovery_.IsWaitingForWarmUp()) {
    LOG(INFO) << "[Hang Recovery] " << role
              << " process still waiting for warm up, target frame = " << target.frame_count
              << ", abs_frame: " << frame_number;
  }
  const Status status = work(use);
  // A reset can make running work fail with any driver error. The second check turns that into
  // Aborted; without a recovery the work's own status is returned.
  if (!status.ok()) RETURN_IF_ERROR(recovery_.CheckWindow(target));
  return status;
}

std::optional<int64_t> RuzFrontEndContext::GetTargetFrame(const SensorTarget& target) const {
  // A count of 0 names no frame, so it gives an empty result even when the setting is on.
  return process_frame_number_ && target.frame_count > 0 ? std::optional(target.frame_count) : std::nullopt;
}

Status RuzFrontEndContext::RunPdp(RuzPdpProcessingContext* context, int64_t frame_number) const {
  if (context == nullptr) return OkStatus();
  return drivers_.pdp->Process(context, kPdpFrameConfig, {}, /*async=*/false,
                               process_frame_number_ ? std::optional(frame_number) : std::nullopt);
}

StatusOr<std::shared_ptr<TuningBundle>> RuzFrontEndContext::Interpolate(
    const std::shared_ptr<const TuningPoint>& point, std::span<const std::string_view> block_names) const {
  // Ends the process, as a point without a controller breaks the contract of the drivers' struct.
  CHECK(drivers_.tuning != nullptr) << "A tuning point without a tuning controller";
  ASSIGN_OR_RETURN(std::shared_ptr<TuningBundle> bundle,
                   drivers_.tuning->CreateTuningBundleAndInterpolate(point, block_names),
                   "RuzFrontEndController failed to CreateTuningBundleAndInterpolate.");
  if (bundle == nullptr) return InternalError("CreateTuningBundleAndInterpolate succeeded but returned a nullptr.");
  return bundle;
}

}  // namespace rezaz
