// The way to a sensor's registers: submits the driver's transactions, remembers those that may still be cancelled, and
// reads. The kernel runs immediate transactions in the order of their submission. Thread-safe.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string_view>

#include "rezaz/api/memory/ring_buffer.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/drivers/sensors/common/sensor_program.h"
#include "rezaz/drivers/sensors/common/sensor_setup.h"
#include "rezaz/qmis/qmis_client.h"

namespace rezaz {

// The codes of the events that tell of a transaction's end.
enum class SensorTransaction : uint32_t {
  kInitSettings = 1,
  kModeSettings = 2,
  kFrameSettings = 3,
  kTemperature = 4,
  kStreamOn = 5,
  kStreamOff = 6,
  kPrepareStart = 8,
  kCalibration = 9,
  kResume = 11,  // fails with code 12
  kTransition = 14,
  kOther = 99,
};

constexpr EventId SuccessEvent(SensorTransaction kind) { return TxEvent(static_cast<uint32_t>(kind)); }
constexpr EventId ErrorEvent(SensorTransaction kind) {
  return TxErrorEvent(static_cast<uint32_t>(kind) + (kind == SensorTransaction::kResume ? 1 : 0));
}

// A counted occurrence of another device's event.
struct FrameTrigger {
  EventId event;
  uint32_t device_id = 0;
  int64_t count = 0;
  int32_t retry_step = 1;  // when that occurrence has passed, the next so many later is tried; 0: none
};

inline constexpr Duration kSensorIoTimeout = Seconds(2);
inline constexpr uint32_t kIdleFrameCount = 0xFF;

class SensorBus {
 public:
  // A list of settings whose writing takes long enough not to be waited for.
  struct Settings {
    SensorTransaction kind;
    std::string_view stage;     // for the log, both literals: "set mode"
    std::string_view contents;  // "mode settings"
  };

  struct StreamOnResponse {
    int64_t transaction_id = -1;         // of an event that does not say
    std::optional<uint32_t> request_id;  // only for the oldest start that is pending
    bool withdrawn = false;              // the stream was stopped before this was heard
    bool tried_again = false;            // another response will come
  };

  explicit SensorBus(std::unique_ptr<QmisClient> client) : client_(std::move(client)) {}
  virtual ~SensorBus() = default;

  // Before anything else; `setup` outlives the bus.
  void Attach(const SensorSetup& setup);

  QmisClient& client() const { return *client_; }
  SensorProgram NewProgram() const { return SensorProgram(client_.get()); }
  int32_t burst_data_bytes() const { return burst_data_bytes_; }
  bool SupportsTriggerDelay() const { return kernel_supports_transaction_info_; }

  // The result has a completion fence, unless there was nothing to do.
  virtual TransactionSubmitResult SubmitTransactionLocked(SensorTransaction kind, SensorProgram& program);
  // What has not run when the time is over is cancelled.
  Status SubmitTransactionAndWait(SensorTransaction kind, SensorProgram& program, Duration timeout);
  // The same two for writes whose end no event has to tell.
  Status SubmitIoEntries(SensorProgram& program) {
    return SubmitTransactionAndWait(SensorTransaction::kOther, program, kSensorIoTimeout);
  }
  Status SubmitIoEntriesAsync(SensorProgram& program) {
    return SubmitTransactionLocked(SensorTransaction::kOther, program).status;
  }
  // Logs the outcome when it is known, and keeps it for AwaitSettings.
  Status SubmitSettings(const Settings& settings, SensorProgram& program);
  // The result says at which frame it will run.
  virtual TransactionSubmitResult SubmitAtFrame(SensorTransaction kind, SensorProgram& program,
                                                const FrameTrigger& trigger);

  // Waits for those of SubmitSettings. Their first failure is told until it is forgotten.
  Status AwaitSettings();
  void ForgetSettings();

  // Remembers which request a start belongs to, until TrackStreamOnTransactionResponse returns it. That also writes a
  // start again, once, that the sensor did not take: the frames that wait for it would wait for ever. Not one whose
  // `trigger` has failed; that may be null.
  TransactionSubmitResult SubmitStreamOn(SensorProgram& program, uint32_t request_id,
                                         std::shared_ptr<QmisFence> trigger);
  StreamOnResponse TrackStreamOnTransactionResponse(const QmisEvent& event, bool may_try_again);

  void CancelFrameTransactions();    // those of SubmitAtFrame
  void CancelStreamOn();             // those of SubmitStreamOn
  void CancelPendingTransactions();  // all

  // InvalidArgument for another id than the expected one.
  Status ReadSensorId(uint32_t expected);
  // kIdleFrameCount between streams. NotFound on a sensor without the register.
  StatusOr<uint32_t> ReadFrameCount();

  // These two only log what they read.
  Status ReadRegisters(uint64_t first_address, size_t count);
  Status ReadSettingsFromFile();

 private:
  struct PendingStreamOn {
    int64_t transaction_id = 0;
    uint32_t request_id = 0;
    std::shared_ptr<QmisFence> trigger;
    bool is_second_try = false;
  };
  using IdRing = FixedRingBuffer<int64_t, 16>;

  TransactionSubmitResult SubmitTransaction(SensorTransaction kind, SensorProgram& program)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(transaction_mutex_);
  bool TryStreamOnAgain(const PendingStreamOn& failed) ABSL_EXCLUSIVE_LOCKS_REQUIRED(transaction_mutex_);
  void Cancel(int64_t transaction_id, std::string_view failure);
  void CancelAll(IdRing& ring, std::string_view failure) ABSL_EXCLUSIVE_LOCKS_REQUIRED(transaction_mutex_);
  Status LogRegister(uint64_t address);

  const std::unique_ptr<QmisClient> client_;
  const SensorSetup* setup_ = nullptr;
  int32_t burst_data_bytes_ = 0;
  bool kernel_supports_transaction_info_ = false;

  Mutex transaction_mutex_;  // held across a submission, so that no event overtakes its note
  IdRing pending_transactions_ ABSL_GUARDED_BY(transaction_mutex_);
  IdRing pending_frame_transactions_ ABSL_GUARDED_BY(transaction_mutex_);
  IdRing pending_stream_off_transactions_ ABSL_GUARDED_BY(transaction_mutex_);
  FixedRingBuffer<PendingStreamOn, 16> pending_stream_on_transactions_ ABSL_GUARDED_BY(transaction_mutex_);
  int64_t last_withdrawn_stream_on_ ABSL_GUARDED_BY(transaction_mutex_) = -1;
  FixedRingBuffer<std::shared_ptr<QmisFence>, 8> pending_settings_fences_ ABSL_GUARDED_BY(transaction_mutex_);
};

// For SetTriggerExpression: runs when the fence signals success, and fails with it otherwise.
std::shared_ptr<const ExpressionNode> MakeFenceTrigger(std::shared_ptr<QmisFence> fence);

}  // namespace rezaz
