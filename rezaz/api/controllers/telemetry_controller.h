#pragma once

#include <cstdint>
#include <optional>
#include <variant>
#include <vector>

#include "rezaz/api/camera/module_spec.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/profiling/session_stats.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

struct AlgorithmStatsRecord;
struct MLBedrockSessionAtom;
using AfStatsRecord = AlgorithmStatsRecord;  // with 30 lists
using AeStatsRecord = AlgorithmStatsRecord;  // with 3

enum class ModuleDeviceRole : uint32_t { kActuator = 0, kSensor = 1, kEeprom = 2, kOis = 3, kAperture = 4 };

struct ModuleDevice {  // a part of a camera module
  CameraPosition position = CameraPosition::kRear;
  LensType lens_type = LensType::kNormal;
  ModuleDeviceRole role = ModuleDeviceRole::kSensor;
};

enum class BlockDevice : uint32_t {
  kFlash = 0,
  kFrontEnd = 1,
  kBackEnd = 2,
  kSystemLevelCache = 3,
  kDpm = 4,
  kTop = 5,
  kTimeOfFlight = 6,
};

using TelemetryDeviceId = std::variant<std::monostate, ModuleDevice, BlockDevice>;

// How often a kernel device got one command in a session.
struct CommandStat {
  TelemetryDeviceId device;
  uint32_t command = 0;
  uint32_t count = 0;
  uint32_t error_count = 0;
};

// How often a kernel device sent one event in a session.
struct EventStat {
  TelemetryDeviceId device;
  uint16_t event = 0;
  uint32_t count = 0;
  uint32_t error_count = 0;
};

// Here and below, `hal_id` is the random number of a session and has nothing to do with a camera's id.
struct CommandErrorReport {
  std::optional<int64_t> hal_id;
  TelemetryDeviceId device;
  uint32_t command = 0;
  int32_t error = 0;
  bool last_report = false;  // this error will not be reported again
  uint32_t camera_stage = 0;
};

struct EventErrorReport {
  std::optional<int64_t> hal_id;
  TelemetryDeviceId device;
  uint16_t event = 0;
  int32_t error = 0;
  bool last_report = false;
  uint32_t camera_stage = 0;
};

struct SessionInfo {
  std::optional<int64_t> hal_id;  // from the session's performance analyzer
  uint32_t camera_mode = 0;
  uint64_t session_id = 0;
  uint32_t framework_camera_id = 0;
};

struct CameraLatencyAtom {  // milliseconds; -1: not measured
  float open_latency = -1;
  float close_latency = -1;
  std::vector<float> reconfiguration_latencies;
  int32_t configure_stream_count = -1;
};

// Sends what was measured to the platform's statistics service. Thread-safe; a failure is the caller's to log.
class TelemetryController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kTelemetry;

  virtual Status ConnectStatsService() = 0;  // the reports do it themselves
  virtual Status ReportCameraSessionStats(const CameraSessionStats& stats) = 0;
  virtual Status ReportIspStats(const IspStats& stats) = 0;
  virtual Status ReportFmcStats(const FmcStats& stats) = 0;
  virtual Status ReportFmcLogicalStats(const FmcLogicalStats& stats) = 0;
  virtual Status ReportCameraLatency(CameraLatencyAtom latency) = 0;

  virtual Status LogSessionInfo(const SessionInfo& info) = 0;
  virtual Status LogCommandTelemetry(int64_t hal_id, const std::vector<CommandStat>& stats) = 0;
  virtual Status LogEventTelemetry(int64_t hal_id, const std::vector<EventStat>& stats) = 0;
  virtual Status ReportCommandError(const CommandErrorReport& report) = 0;
  virtual Status ReportEventError(const EventErrorReport& report) = 0;

  virtual Status ReportAfStats(const AfStatsRecord& stats) = 0;
  virtual Status ReportAeStats(const AeStatsRecord& stats) = 0;
  virtual Status ReportMlBedrockSessionAtom(const MLBedrockSessionAtom& atom) = 0;

  virtual void SetSessionId(uint64_t session_id) = 0;  // for the atoms that carry none of their own
  virtual void SetNodeFlag(uint32_t node_flag) = 0;    // the session's mode: 1 for the first-party camera application
};

}  // namespace rezaz
