#include "rezaz/qmis/dpm/dpm_bandwidth_controller_v1.h"

#include <algorithm>
#include <cmath>
#include <fstream>
#include <utility>

#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/util/file.h"

namespace rezaz {
namespace {

constexpr Property<bool> kForceDpmOn{
    "vendor.camera.debug.force_dpm_on", true,
    "false: all clocks and the memory bandwidth are fixed at high values, whatever the blocks need"};
constexpr Property<bool> kUpdateQos{"vendor.camera.debug.enable_dpm_update_qos", true,
                                    "false: nothing is voted for the blocks; the sensors' votes remain"};
constexpr Property<bool> kMifClockWar{"vendor.camera.debug.force_dpm_mif_clock_war", false,
                                      "a low, fixed memory bandwidth in place of what the blocks need"};
constexpr Property<bool> kForceBandwidthOn{"vendor.camera.debug.force_dpm_bw_on", true,
                                           "false: a high, fixed memory bandwidth in place of what the blocks need"};
constexpr Property<bool> kRealTimeVote{"vendor.camera.debug.force_dpm_rt_vote", true,
                                       "votes say how much of the bandwidth is real-time"};
constexpr Property<bool> kMifFloorWar{"vendor.camera.debug.mif_floor_war", true,
                                      "the memory clock has a floor that rises with the number of streaming sensors"};
constexpr Property<bool> kDpmLog{"vendor.camera.debug.enable_rezaz_dpm_logging", false,
                                 "logs what each block asks for and what is voted then"};

constexpr int64_t kNotGiven = -1;
constexpr int64_t kBytesPerKib = 1024;
constexpr std::string_view kNoBlockName = "INVA";

// KiB per second, while the blocks' own figures are not used.
constexpr int64_t kFixedBandwidth = 8'961'000;
constexpr int64_t kLowFixedBandwidth = 1'500'000;

// Hz, by the number of streaming sensors.
constexpr int64_t kMifFloors[] = {0, 1'000'000'000, 1'539'000'000};
constexpr int64_t kOperatingLevels[] = {465'000'000, 533'000'000};

struct DevfreqNode {
  std::string_view name;
  std::string_view path;
};
constexpr DevfreqNode kDevfreqNodes[] = {
    {"MIF", "/sys/devices/platform/17000010.devfreq_mif/devfreq/17000010.devfreq_mif/cur_freq"},
    {"INT", "/sys/devices/platform/17000020.devfreq_int/devfreq/17000020.devfreq_int/cur_freq"},
    {"CAM", "/sys/devices/platform/17000050.devfreq_cam/devfreq/17000050.devfreq_cam/cur_freq"},
    {"INTCAM", "/sys/devices/platform/17000030.devfreq_intcam/devfreq/17000030.devfreq_intcam/cur_freq"},
    {"TNR", "/sys/devices/platform/17000060.devfreq_tnr/devfreq/17000060.devfreq_tnr/cur_freq"},
};

// A record that changes nothing but the frequency, if one is given.
QosSetting MakeRecord(ClockFamily family, uint32_t device_id, int64_t frequency,
                      std::string_view block_name = kNoBlockName) {
  QosSetting record{frequency, static_cast<int32_t>(family), device_id, kNotGiven, kNotGiven, kNotGiven, kNotGiven};
  block_name.copy(record.block_name, sizeof(record.block_name));
  return record;
}

Status MissingDeviceId(std::string_view requester) {
  return InvalidArgumentError(
      StrCat("Failed to process qos requirement from ", requester, " , device id must be specified"));
}

// Of a requirement or a record.
std::string DescribeFigures(const auto& vote) {
  return StrCat("frequency: ", +vote.frequency, ", bandwidth_read: ", +vote.bandwidth_read,
                ", bandwidth_write: ", +vote.bandwidth_write, ", bandwidth_peak: ", +vote.bandwidth_peak,
                ", bandwidth_rt: ", +vote.bandwidth_rt);
}

void LogVote(std::string_view requester, ClockFamily family, const QosRequirement& requirement,
             const std::vector<QosSetting>& records) {
  LOG(INFO) << StrCat("Dpm UpdateQosRequirements input for device [", requester, "] and clock family [ ", family,
                      "]: [ ", DescribeFigures(requirement), " ]");
  std::string text =
      StrCat("Dpm UpdateQosRequirements output for device [", requester, "] and clock family [", family, "]: { ");
  for (const QosSetting& record : records)
    StrAppend(&text, " [ clock family: ", +record.clock_family, ", ", DescribeFigures(record), " ]");
  LOG(INFO) << text << " }";
}

int64_t ClockFor(int64_t pixel_rate, int32_t pixels_per_clock) {
  return pixels_per_clock != 0 ? pixel_rate / pixels_per_clock : 0;
}

}  // namespace

int64_t RoundDownToOperatingLevel(int64_t frequency) {
  const auto margin = static_cast<int64_t>(static_cast<float>(frequency) / 10);
  for (const int64_t level : kOperatingLevels) {
    if (frequency <= level || frequency >= level + margin) continue;
    LOG(INFO) << "Vote might be too high " << frequency
              << " unnecessarily. Rounding down to the operating level closest.";
    return level;
  }
  return frequency;
}

DpmBandwidthControllerV1::DpmBandwidthControllerV1(std::unique_ptr<QmisClient> client)
    : client_(std::move(client)),
      force_dpm_on_(kForceDpmOn.Get()),
      update_qos_(kUpdateQos.Get()),
      mif_clock_war_(kMifClockWar.Get()),
      vote_bandwidth_(force_dpm_on_ && !mif_clock_war_ && kForceBandwidthOn.Get()),
      vote_real_time_(kRealTimeVote.Get()),
      mif_floor_war_(kMifFloorWar.Get()),
      log_requirements_(kDpmLog.Get()) {
  CHECK(client_ != nullptr);
}

DpmBandwidthControllerV1::~DpmBandwidthControllerV1() = default;

Status DpmBandwidthControllerV1::SetStrategyList(const std::vector<std::string>&) {
  return InvalidArgumentError(
      "There should not be any strategy list in old DpmBandwidthController. Any invocation of this function is wrong");
}

Status DpmBandwidthControllerV1::UpdateClockFamily(std::string_view, int64_t) {
  return UnimplementedError("Should not update string clock family with dpm v1.");
}

void DpmBandwidthControllerV1::SetDynamicClockBoosting(bool) {
  LOG(FATAL) << "DpmBandwidthControllerV1 does not support dynamic clock boosting. Invalid invocation";
}

void DpmBandwidthControllerV1::SetPowerHalController(std::shared_ptr<PowerHalController>) {
  LOG(FATAL) << "DpmBandwidthControllerV1 does not reference PowerHalController. Invalid invocation";
}

Status DpmBandwidthControllerV1::ProcessQosRequirements(std::string_view requester, const QosRequirement& requirement,
                                                        ClockFamily family) {
  if (!update_qos_) {
    LOG(INFO) << "DpmV1 is disabled. ";
    return OkStatus();
  }
  if (requirement.frequency < kNotGiven)
    return InvalidArgumentError(StrCat(" invalid clock rate ", requirement.frequency, " from  ", requester));
  if (requirement.bandwidth_read < kNotGiven || requirement.bandwidth_write < kNotGiven) {
    return InvalidArgumentError(StrCat(" invalid bandwidth read(", requirement.bandwidth_read, ") write(",
                                       requirement.bandwidth_write, ") from  ", requester));
  }
  std::vector<QosSetting> records;
  RETURN_IF_ERROR(AddClockRecords(requester, requirement, family, records))
      << " Failed to process qos clock requirement";
  RETURN_IF_ERROR(AddBandwidthRecord(requester, requirement, records))
      << " Failed to process qos bandwidth requirement";
  std::ranges::sort(records, {}, [](const QosSetting& record) { return record.clock_family; });
  if (log_requirements_) LogVote(requester, family, requirement, records);
  if (records.empty()) return OkStatus();

  const MutexLock lock(mutex_);
  RETURN_IF_ERROR(client_->UpdateQosRequirements(records)) << "Failed to update qos settings";
  return OkStatus();
}

Status DpmBandwidthControllerV1::AddClockRecords(std::string_view requester, const QosRequirement& requirement,
                                                 ClockFamily family, std::vector<QosSetting>& records) const {
  if (requirement.frequency == kNotGiven) return OkStatus();
  if (!requirement.device_id) return MissingDeviceId(requester);
  const int64_t frequency = force_dpm_on_ || requirement.frequency == 0 ? requirement.frequency : kFixedClock;
  const auto add = [&](ClockFamily voted) { records.push_back(MakeRecord(voted, *requirement.device_id, frequency)); };
  switch (family) {
    case ClockFamily::kNone: return InvalidArgumentError(StrCat("Invalid clock family for ", requester));
    case ClockFamily::kCam:
      LOG(VERBOSE) << "Skip CAM clock voting from " << requester << " as CAM voting path has changed.";
      break;
    case ClockFamily::kIntCam:  // their blocks feed each other on the fly
    case ClockFamily::kTnr:
      add(ClockFamily::kIntCam);
      add(ClockFamily::kTnr);
      break;
    default: add(family);
  }
  return OkStatus();
}

Status DpmBandwidthControllerV1::AddBandwidthRecord(std::string_view requester, const QosRequirement& requirement,
                                                    std::vector<QosSetting>& records) const {
  if (requirement.bandwidth_read == kNotGiven && requirement.bandwidth_write == kNotGiven) return OkStatus();
  if (!requirement.device_id) return MissingDeviceId(requester);
  const std::string_view block_name = requirement.block_name.value_or(kNoBlockName);
  CHECK(block_name.size() < QMIS_MAX_NAME_LENGTH)
      << "block name length exceeds limit of " << QMIS_MAX_NAME_LENGTH - 1 << "bytes";

  const int64_t fixed = mif_clock_war_ ? kLowFixedBandwidth : kFixedBandwidth;
  const auto vote = [&](int64_t bytes_per_second) {
    return vote_bandwidth_ || bytes_per_second == 0 ? bytes_per_second / kBytesPerKib : fixed;
  };
  const int64_t read = vote(requirement.bandwidth_read);
  const int64_t write = vote(requirement.bandwidth_write);
  const int64_t peak =
      requirement.bandwidth_peak == kNotGiven ? std::max(read, write) : requirement.bandwidth_peak / kBytesPerKib;
  const int64_t real_time = vote_real_time_ ? requirement.bandwidth_rt / kBytesPerKib : 0;
  LOG(INFO) << "dpm: updating bandwidth for device " << requester << " bandwidth_read: " << read
            << " bandwidth_write: " << write << " bandwidth_peak: " << peak << " bandwidth_rt: " << real_time;

  QosSetting& record =
      records.emplace_back(MakeRecord(ClockFamily::kMif, *requirement.device_id, kNotGiven, block_name));
  record.bandwidth_read = read;
  record.bandwidth_write = write;
  record.bandwidth_peak = peak;
  record.bandwidth_rt = real_time;
  return OkStatus();
}

StatusOr<int64_t> DpmBandwidthControllerV1::GetClockRate(ClockFamily family) {
  QosSetting record = MakeRecord(family, client_->GetDeviceId(), kNotGiven);
  RETURN_IF_ERROR(client_->GetClockRate(record));
  return +record.frequency;
}

void DpmBandwidthControllerV1::LogCurrentClocks() {
  constexpr int kMaxDigits = 10;
  for (const auto& [name, path] : kDevfreqNodes) {
    std::ifstream file(DevicePath(path));
    if (std::string text; !file) {
      LOG(WARNING) << "Failed to open fd of " << name;
    } else if (file >> text) {
      LOG(INFO) << "Current " << name << " clock " << text.substr(0, kMaxDigits);
    } else {
      LOG(ERROR) << "Failed to read current " << name << " clock";
    }
  }
}

Status DpmBandwidthControllerV1::RegisterSensor(const CameraId& camera, const rezaz_api::SensorModeInfo& mode,
                                                bool is_virtual, bool secure_session) {
  const SensorState state{
      .camera = camera.GetVorivuCameraHalIdDeprecated(),
      .csis_clock = ClockFor(GetRequiredPixelClock(mode), GetCsisPixelsPerClock()),
      .preprocessor_clock = ClockFor(GetPreprocessorRequiredPixelClock(mode), GetPreprocessorPixelsPerClock()),
      .is_virtual = is_virtual,
      .secure_session = secure_session};
  LOG(INFO) << "dpm: camera " << state.camera << ", csis_required_clock: " << state.csis_clock
            << ", img_preprocessor_required_clock: " << state.preprocessor_clock;
  const MutexLock lock(mutex_);
  sensor_state_map_.try_emplace(state.camera, state);
  return OkStatus();
}

Status DpmBandwidthControllerV1::UnregisterSensor(const CameraId& camera) {
  const MutexLock lock(mutex_);
  sensor_state_map_.erase(camera.GetVorivuCameraHalIdDeprecated());
  // It may have held votes until now: when it never stopped, or when its front end is released after it.
  const Status floor = UpdateMinimumMifClock();
  RETURN_IF_ERROR(CalculateAndUpdateRequiredClocksBySensor());
  return floor;
}

void DpmBandwidthControllerV1::SetSensorStreaming(const CameraId& camera, bool streaming) {
  const MutexLock lock(mutex_);
  const auto sensor = sensor_state_map_.find(camera.GetVorivuCameraHalIdDeprecated());
  CHECK(sensor != sensor_state_map_.end())
      << "camera id " << camera.GetVorivuCameraHalIdDeprecated() << " is not registered";
  sensor->second.streaming = streaming;
  if (const Status status = UpdateMinimumMifClock(); !status.ok()) LOG(ERROR) << status;
  if (const Status status = CalculateAndUpdateRequiredClocksBySensor(); !status.ok()) LOG(ERROR) << status;
}

bool DpmBandwidthControllerV1::IsSensorStreaming(const CameraId& camera) {
  const MutexLock lock(mutex_);
  const auto sensor = sensor_state_map_.find(camera.GetVorivuCameraHalIdDeprecated());
  return sensor != sensor_state_map_.end() && sensor->second.streaming;
}

void DpmBandwidthControllerV1::SetSensorVoteFlag(const CameraId& camera, bool flag) {
  const MutexLock lock(mutex_);
  ChangeVoteFlag(camera, flag);
}

// The receiver may let go of a stream when its camera has been removed already.
bool DpmBandwidthControllerV1::ChangeVoteFlag(const CameraId& camera, bool flag) {
  const auto sensor = sensor_state_map_.find(camera.GetVorivuCameraHalIdDeprecated());
  if (sensor != sensor_state_map_.end()) return std::exchange(sensor->second.vote_flag, flag) != flag;
  LOG(INFO) << "camera id " << camera.GetVorivuCameraHalIdDeprecated() << " is not registered";
  return false;
}

void DpmBandwidthControllerV1::SetSensorNotification(SensorNotificationFunc notify) {
  const MutexLock lock(mutex_);
  notify_sensors_ = std::move(notify);
}

Status DpmBandwidthControllerV1::CalculateAndUpdateRequiredClocksBySensor() {
  int64_t required = 0;
  for (const auto& [id, sensor] : sensor_state_map_) required += sensor.streaming ? sensor.csis_clock : 0;
  VoteFrontendClock(force_dpm_on_ ? required : kFixedClock);
  return OkStatus();
}

void DpmBandwidthControllerV1::VoteFrontendClock(int64_t required) {
  LOG(INFO) << "dpm: required_clock is " << required
            << " min_frontend_clock_requirement_: " << min_frontend_clock_requirement_
            << " sensor streaming: " << IsAnySensorStreaming();
  if (required == min_frontend_clock_requirement_) return;
  LOG(INFO) << "Vote for front-end clock for freq " << required;
  if (const Status status = VoteClock(ClockFamily::kCam, required); !status.ok()) {
    LOG(ERROR) << "Failed to update front-end clock to freq " << required << ": " << status;
    return;
  }
  min_frontend_clock_requirement_ = required;
}

Status DpmBandwidthControllerV1::UpdateMinimumMifClock() {
  if (!mif_floor_war_) return OkStatus();
  const size_t streaming =
      std::ranges::count_if(sensor_state_map_, [](const auto& entry) { return entry.second.streaming; });
  const int64_t floor = kMifFloors[std::min(streaming, std::size(kMifFloors) - 1)];
  RETURN_IF_ERROR(VoteClock(ClockFamily::kMif, floor)) << "Failed to update MIF clock to " << floor;
  LOG(INFO) << "Update minimum MIF clock to " << floor << " number of active sensor: " << streaming;
  return OkStatus();
}

Status DpmBandwidthControllerV1::VoteClock(ClockFamily family, int64_t frequency) {
  return client_->UpdateQosRequirements({MakeRecord(family, client_->GetDeviceId(), frequency)});
}

bool DpmBandwidthControllerV1::IsAnySensorStreaming() const {
  return std::ranges::any_of(sensor_state_map_, [](const auto& entry) { return entry.second.streaming; });
}

// Everything that passes the link in a frame's time, blanking included, at the highest rate that the session will run
// at.
int64_t DpmBandwidthControllerV1::GetRequiredPixelClock(const rezaz_api::SensorModeInfo& mode) const {
  const rezaz_api::SensorOutput& output = mode.output;
  const auto lines_of = [](const std::optional<rezaz_api::SensorImage>& image) {
    return image ? image->size.height : 0;
  };
  const double line_length = output.image.size.width + mode.horizontal_blanking;
  const double frame_length =
      output.image.size.height + lines_of(output.pd) + lines_of(output.vertical_pd) + mode.vertical_blanking;
  const float requested_rate =
      mode.requested_fps_range.max > 0 ? mode.requested_fps_range.max : mode.frame_rate_range.max;
  return static_cast<int64_t>(
      std::ceil(line_length * frame_length * std::min(mode.frame_rate_range.max, requested_rate)));
}

int64_t DpmBandwidthControllerV1::GetPreprocessorRequiredPixelClock(const rezaz_api::SensorModeInfo& mode) const {
  return GetRequiredPixelClock(mode);
}

}  // namespace rezaz
