#include "rezaz/silo/hardware/socs/ruz_pro/controllers/dpm/ruz_pro_dpm_bandwidth_controller.h"

#include <utility>

#include "rezaz/api/properties/property.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/qmis/dpm/dpm_properties.h"

namespace rezaz {
namespace {

constexpr Property<bool> kVideoCallWar{"vendor.camera.debug.dpm_frontend_clock_video_call_war", true,
                                       "a front-end clock just below an operating level becomes a little higher"};

// Just below these levels a clock has no room for the jitter of a frame.
constexpr int64_t kTightLevels[] = {134'000'000, 332'000'000};
constexpr float kMargin = 0.036f;

int64_t RoundUpPastTightLevel(int64_t frequency) {
  const auto exact = static_cast<float>(frequency);
  const auto with_margin = static_cast<int64_t>(exact + exact * kMargin);
  for (const int64_t level : kTightLevels) {
    if (frequency >= level || with_margin <= level) continue;
    LOG(INFO) << "Required clock (" << frequency << ") is very close to next level. Add some margin to (" << with_margin
              << ") and make it round up to next level ";
    return with_margin;
  }
  return frequency;
}

}  // namespace

RuzProDpmBandwidthController::RuzProDpmBandwidthController(std::unique_ptr<QmisClient> client)
    : DpmBandwidthControllerV1(std::move(client)),
      round_to_operating_level_(kForceDpmFrontendClockWar.Get()),
      add_margin_(kVideoCallWar.Get()) {
  LOG(INFO) << "dpm: pro RuzProDpmBandwidthController";
}

// The receiver clears the flag when a stream's first buffers are programmed, and sets it when it has let go of the
// stream. Only setting it anew leads to a vote.
void RuzProDpmBandwidthController::SetSensorVoteFlag(const CameraId& camera, bool flag) {
  const MutexLock lock(mutex_);
  if (!ChangeVoteFlag(camera, flag) || !flag) return;
  if (const Status status = CalculateAndUpdateRequiredClocksBySensor(); !status.ok()) LOG(ERROR) << status;
}

Status RuzProDpmBandwidthController::CalculateAndUpdateRequiredClocksBySensor() {
  int64_t required = 0;
  for (const auto& [id, sensor] : sensor_state_map_)
    required += sensor.streaming || !sensor.vote_flag ? sensor.csis_clock : 0;
  if (!force_dpm_on_) required = kFixedClock;
  if (round_to_operating_level_) required = RoundDownToOperatingLevel(required);
  if (add_margin_) required = RoundUpPastTightLevel(required);
  VoteFrontendClock(required);
  return OkStatus();
}

}  // namespace rezaz
