#include "rezaz/silo/hardware/socs/ruz/controllers/dpm/dpm_bandwidth_controller.h"

#include <algorithm>
#include <functional>
#include <map>
#include <ranges>
#include <utility>
#include <vector>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/qmis/dpm/dpm_properties.h"
#include "rezaz/qmis/qmis_client.h"

namespace rezaz {
namespace {

constexpr Property<bool> kPipClockWar{"vendor.camera.debug.force_dpm_pip_clock_war", true,
                                      "a secure session with a front camera gets the clock for two cameras"};
constexpr Property<bool> kInflightUpdate{"vendor.camera.debug.force_dpm_frontend_clock_inflight_update", true,
                                         "streaming sensors are paused for a change of the front end's clock"};

constexpr int64_t kPictureInPictureClock = 533'000'000;  // Hz

}  // namespace

RuzDpmClockBandwidthManager::RuzDpmClockBandwidthManager(std::unique_ptr<QmisClient> client,
                                                         bool inflight_increase_only)
    : DpmBandwidthControllerV1(std::move(client)),
      triple_camera_war_enabled_(kForceDpmFrontendClockWar.Get()),
      pip_usecase_war_enabled_(kPipClockWar.Get()),
      inflight_update_enabled_(kInflightUpdate.Get()),
      inflight_increase_only_(inflight_increase_only) {
  LOG(INFO) << "dpm: RuzDpmClockBandwidthManager";
}

Status RuzDpmClockBandwidthManager::RegisterSensor(const CameraId& camera, const rezaz_api::SensorModeInfo& mode,
                                                   bool is_virtual, bool secure_session) {
  const int64_t clock = GetRequiredPixelClock(mode) / GetCsisPixelsPerClock();
  const ModuleSpec& module = camera.GetModuleSpec();
  const SensorState state{.camera = camera.GetVorivuCameraHalIdDeprecated(),
                          .csis_clock = clock,
                          .preprocessor_clock = clock,
                          .is_virtual = is_virtual,
                          .is_front = module.position == CameraPosition::kFront,
                          .secure_session = secure_session,
                          .clock_group = module.RealCounterpart(),
                          .vote_flag = false};
  LOG(INFO) << "dpm: camera " << state.camera << ", required_clock: " << clock
            << " (triple-camera WAR enabled: " << triple_camera_war_enabled_
            << ", pip-usecase WAR enabled: " << pip_usecase_war_enabled_ << ")";
  const MutexLock lock(mutex_);
  sensor_state_map_.try_emplace(state.camera, state);
  return CalculateAndUpdateRequiredClocksBySensor();
}

// For the two fastest sensors: no more stream at full rate together.
int64_t RuzDpmClockBandwidthManager::GetRequiredClock() const {
  if (!force_dpm_on_) return kFixedClock;
  std::map<ModuleSpec, int64_t> groups;
  for (const auto& [id, sensor] : sensor_state_map_) {
    LOG(VERBOSE) << "dpm: camera " << id << "is participating";
    groups[sensor.clock_group] = std::max(groups[sensor.clock_group], sensor.csis_clock);
  }
  std::vector<int64_t> clocks;
  for (const auto& [group, clock] : groups) clocks.push_back(clock);
  if (clocks.size() < 2) return clocks.empty() ? 0 : clocks[0];
  std::ranges::sort(clocks, std::greater());
  return triple_camera_war_enabled_ ? RoundDownToOperatingLevel(clocks[0] + clocks[1]) : clocks[0] + clocks[1];
}

Status RuzDpmClockBandwidthManager::CalculateAndUpdateRequiredClocksBySensor() {
  int64_t required = GetRequiredClock();
  LOG(INFO) << "dpm: required_clock is " << required
            << " min_frontend_clock_requirement_: " << min_frontend_clock_requirement_
            << " sensor streaming: " << IsAnySensorStreaming();
  const auto any = [&](bool SensorState::* flag) {
    mutex_.AssertHeld();
    return std::ranges::any_of(sensor_state_map_ | std::views::values, flag);
  };
  if (required != min_frontend_clock_requirement_ && pip_usecase_war_enabled_ && any(&SensorState::is_front) &&
      any(&SensorState::secure_session)) {
    LOG(INFO) << "dpm: There is a secure camera session. Need to assume PIP for frontend clock: "
              << kPictureInPictureClock;
    required = kPictureInPictureClock;
  }
  if (required == min_frontend_clock_requirement_) return OkStatus();
  if (IsAnySensorStreaming()) return VoteInFlight(required);
  LOG(INFO) << "Vote for front-end clock for freq " << required;
  return Vote(required);
}

Status RuzDpmClockBandwidthManager::Vote(int64_t clock) {
  RETURN_IF_ERROR(VoteClock(ClockFamily::kCam, clock));
  min_frontend_clock_requirement_ = clock;
  return OkStatus();
}

Status RuzDpmClockBandwidthManager::VoteInFlight(int64_t clock) {
  LOG(INFO) << "CAM clock needs to be updated but sensors are still streaming, old requirement: "
            << min_frontend_clock_requirement_ << " new requirement: " << clock;
  if (!inflight_update_enabled_ || !notify_sensors_) return OkStatus();
  if (inflight_increase_only_ && clock < min_frontend_clock_requirement_) {
    LOG(INFO) << "SKip CAM clock update to " << clock;
    return OkStatus();
  }
  absl::flat_hash_map<CameraId, std::shared_ptr<Fence>> resume_fences;
  notify_sensors_(/*resume_streaming=*/false, /*full_recovery=*/false, nullptr, &resume_fences);
  const Status status = Vote(clock);
  notify_sensors_(/*resume_streaming=*/true, /*full_recovery=*/false, nullptr, &resume_fences);
  if (status.ok()) LOG(INFO) << "Updated CAM clock to " << clock;
  return status;
}

}  // namespace rezaz
