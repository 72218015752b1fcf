#include "rezaz/controllers/telemetry/qmis_telemetry.h"

#include <algorithm>
#include <cerrno>
#include <cstddef>
#include <cstring>

#include "platform/android/camera_quor_client.h"
#include "rezaz/api/log/log.h"

namespace rezaz {
namespace {

constexpr uint32_t kMaxReportsPerError = 5;

// An event's key is the flags of its id, without the one that tells failure from success.
constexpr int kEventFlagsShift = 48;

// Answers that are part of the normal conversation with the driver.
struct ExpectedResult {
  uint32_t first_command;
  uint32_t last_command;
  int32_t result;
};

constexpr ExpectedResult kExpectedResults[] = {
    {QMIS_CMD_ID_EVENT_DEQUEUE, QMIS_CMD_ID_EVENT_DEQUEUE, -EAGAIN},
    {QMIS_CMD_ID_TRANSACTION_CANCEL, QMIS_CMD_ID_TRANSACTION_CANCEL, -ENOENT},
    {QMIS_CMD_ID_TRANSACTION_SUBMIT_V0 + 3, QMIS_CMD_ID_TRANSACTION_SUBMIT, -ENOENT},
    {QMIS_CMD_ID_EVENT_CONTROL_SET, QMIS_CMD_ID_EVENT_CONTROL_SET, -EBADFD},
    // A version of the command that this driver does not speak.
    {QMIS_CMD_ID_TRANSACTION_SUBMIT_V0, QMIS_CMD_ID_TRANSACTION_SUBMIT, -ENOSYS},
    {QMIS_CMD_ID_UPDATE_QOS_V2, QMIS_CMD_ID_UPDATE_QOS, -ENOSYS},
    {QMIS_CMD_ID_REGISTER_IO, QMIS_CMD_ID_REGISTER_IO_SKIP_ERROR, -ENOSYS},
    {QMIS_CMD_ID_CREATE_FENCE_V0, QMIS_CMD_ID_CREATE_FENCE, -ENOSYS},
};

int32_t CommandError(const qmis_cmd_header& command) {
  if (command.ret_code == 0) return 0;
  const bool is_expected = std::ranges::any_of(kExpectedResults, [&](const ExpectedResult& row) {
    return command.id >= row.first_command && command.id <= row.last_command && command.ret_code == row.result;
  });
  return is_expected ? 0 : command.ret_code;
}

// A payload too short for an error code has none. Cancelling is no error.
int32_t EventError(const qmis_cmd_event_dequeue& dequeue, uint16_t key) {
  constexpr size_t kOffset = offsetof(qmis_transaction_response_header, error_code);
  int32_t error = 0;
  if (dequeue.buffer == 0 || std::min(+dequeue.payload_size, +dequeue.buffer_size) < kOffset + sizeof(error)) return 0;
  std::memcpy(&error, reinterpret_cast<const std::byte*>(dequeue.buffer) + kOffset, sizeof(error));
  return error == -ECANCELED && (key == QMIS_EVENT_TX || key == QMIS_EVENT_PERIODIC) ? 0 : error;
}

uint32_t CurrentCameraStage() {
  return static_cast<uint32_t>(camera_quor::CameraQuorClient::GetInstance().GetCameraStage());
}

void LogUnreported(std::string_view kind, uint32_t key, int32_t error, const Status& status) {
  LOG(ERROR) << "Unable to log " << kind << "(" << std::hex << key << ") error (" << error
             << ") to Eastholme status=" << status;
}

}  // namespace

QmisTelemetry::QmisTelemetry(std::shared_ptr<TelemetryController> telemetry_controller, std::optional<int64_t> hal_id,
                             TelemetryDeviceId device)
    : telemetry_controller_(std::move(telemetry_controller)), hal_id_(hal_id), device_(device) {
  CHECK(telemetry_controller_ != nullptr) << "telemetry_controller_ is nullptr";
}

void QmisTelemetry::OnCommand(const qmis_cmd_header& command) {
  HandleCmd(command);
  if (command.id != QMIS_CMD_ID_EVENT_DEQUEUE || command.ret_code != 0) return;
  const auto& dequeue = reinterpret_cast<const qmis_cmd_event_dequeue&>(command);
  if (dequeue.payload_size != 0) HandleEvent(dequeue);
}

void QmisTelemetry::HandleCmd(const qmis_cmd_header& command) {
  const int32_t error = CommandError(command);
  const uint32_t occurrence = Count(&QmisTelemetry::commands_, command.id, error);
  if (error == 0 || occurrence > kMaxReportsPerError) return;
  const Status status = telemetry_controller_->ReportCommandError({.hal_id = hal_id_,
                                                                   .device = device_,
                                                                   .command = command.id,
                                                                   .error = error,
                                                                   .last_report = occurrence == kMaxReportsPerError,
                                                                   .camera_stage = CurrentCameraStage()});
  if (!status.ok()) LogUnreported("command", command.id, error, status);
}

void QmisTelemetry::HandleEvent(const qmis_cmd_event_dequeue& dequeue) {
  const auto key = static_cast<uint16_t>((dequeue.event_id >> kEventFlagsShift) & ~QMIS_EVENT_ERROR);
  const int32_t error = EventError(dequeue, key);
  const uint32_t occurrence = Count(&QmisTelemetry::events_, key, error);
  if (error == 0 || occurrence > kMaxReportsPerError) return;
  const Status status = telemetry_controller_->ReportEventError({.hal_id = hal_id_,
                                                                 .device = device_,
                                                                 .event = key,
                                                                 .error = error,
                                                                 .last_report = occurrence == kMaxReportsPerError,
                                                                 .camera_stage = CurrentCameraStage()});
  if (!status.ok()) LogUnreported("event", key, error, status);
}

uint32_t QmisTelemetry::Count(CountsByKey QmisTelemetry::* counts, uint32_t key, int32_t error) {
  if (!hal_id_.has_value()) return 0;
  const MutexLock lock(mutex_);
  Counts& entry = (this->*counts)[key];
  ++entry.all;
  if (error == 0) return 0;
  ++entry.errors;
  return ++entry.by_error[error];
}

std::vector<CommandStat> QmisTelemetry::GetCommandStats() const {
  std::vector<CommandStat> stats;
  const MutexLock lock(mutex_);
  for (const auto& [command, counts] : commands_) stats.push_back({device_, command, counts.all, counts.errors});
  return stats;
}

std::vector<EventStat> QmisTelemetry::GetEventStats() const {
  std::vector<EventStat> stats;
  const MutexLock lock(mutex_);
  for (const auto& [key, counts] : events_)
    stats.push_back({device_, static_cast<uint16_t>(key), counts.all, counts.errors});
  return stats;
}

}  // namespace rezaz
