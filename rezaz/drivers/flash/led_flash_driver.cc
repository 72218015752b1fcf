#include "rezaz/drivers/flash/led_flash_driver.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>
#include <vector>

#include "platform/imaging_driver/flash_registers.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/time/time.h"
#include "rezaz/qmis/qmis_client.h"
#include "rezaz/qmis/stretched_timeout.h"
#include "rezaz/qmis/transaction_builder.h"

namespace rezaz {
namespace {

namespace registers = imaging_driver::flash_registers;

constexpr Duration kLongestWrite = Milliseconds(10);

struct Output {
  uint32_t mode = registers::kOff;
  float milliamps = 0;

  friend bool operator==(const Output&, const Output&) = default;
};

Output ToOutput(const FlashLed& led, const FlashSetting& setting) {
  const auto current = [&](float otherwise, float min, float max) {
    const bool is_given = !setting.currents.empty() && std::isfinite(setting.currents.front());
    return is_given ? std::clamp(setting.currents.front(), min, max) : otherwise;
  };
  const rezaz_api::FlashDeviceSpec& spec = led.spec;
  const float strobe = current(led.default_strobe_current, spec.min_strobe_current, spec.max_strobe_current);
  switch (setting.mode) {
    case FlashControlMode::kOff: break;
    case FlashControlMode::kFlash: return {registers::kPulse, strobe};
    case FlashControlMode::kStrobeControlled: return {registers::kStrobe, strobe};
    case FlashControlMode::kTorch:
      return {registers::kTorch, current(led.default_torch_current, spec.min_torch_current, spec.max_torch_current)};
  }
  return {};
}

int64_t Microamps(const Output& output) { return std::lround(output.milliamps * 1000); }

class LedFlashDriver : public FlashDriver {
 public:
  LedFlashDriver(std::unique_ptr<QmisClient> client, const FlashLed& led) : client_(std::move(client)), led_(led) {}

  std::string GetName() const override { return client_->GetDeviceName(); }
  const rezaz_api::FlashDeviceSpec& GetDeviceSpec() const override { return led_.spec; }

  Status PowerUp() override {
    MutexLock lock(mutex_);
    return client_->DeviceEnable();
  }

  Status PowerDown() override {
    MutexLock lock(mutex_);
    CancelWaitingWrites();
    client_->DeviceDisable();
    output_ = {};
    return OkStatus();
  }

  StatusOr<ApplyDetail> Apply(const FlashSetting& setting) override {
    const Output wanted = ToOutput(led_, setting);
    MutexLock lock(mutex_);
    RETURN_IF_ERROR(NoticeEndOfPulse());
    if (wanted == output_ && wanted.mode != registers::kPulse) return ApplyDetail();
    // A pulse ends by itself. Lenses that take turns decide out of step, so this may be for a frame before its own.
    if (wanted.mode == registers::kOff && output_.mode == registers::kPulse) return ApplyDetail();
    // One that still waits is another lens's, and both pictures need their light: then no frame's end puts it out.
    const bool is_shared = wanted.mode == registers::kPulse && !waiting_pulses_.empty();
    is_shared ? CancelEnd() : CancelWaitingWrites();
    const int64_t begin = GetCurrentBootTimeNanos();
    std::optional<WaitingWrite> waiting_pulse;
    if (wanted.mode == registers::kPulse) {
      if (setting.fires_after != nullptr) {
        waiting_pulse = WriteAfter(setting.fires_after, wanted);
      } else if (setting.fires_at) {
        waiting_pulse = WriteAt(*setting.fires_at, wanted);
      }
      if (setting.ends_at && !is_shared) waiting_end_ = WriteAt(*setting.ends_at, {});
    }
    if (waiting_pulse) {
      waiting_pulses_.push_back(*std::move(waiting_pulse));
    } else {
      RETURN_IF_ERROR(Write(wanted));
    }
    const Output previous = std::exchange(output_, wanted);

    const std::pair interval(begin, GetCurrentBootTimeNanos());
    if (wanted.mode == registers::kTorch) return ApplyDetail{ApplyDetail::Event::kTorchOn, interval, wanted.milliamps};
    if (wanted.mode == registers::kPulse) return ApplyDetail{ApplyDetail::Event::kFlash, interval};
    return previous.mode == registers::kTorch ? ApplyDetail{ApplyDetail::Event::kTorchOff, interval} : ApplyDetail();
  }

  StatusOr<uint32_t> GetState() override {
    MutexLock lock(mutex_);
    RETURN_IF_ERROR(NoticeEndOfPulse());
    const bool lit = output_.mode == registers::kPulse || output_.mode == registers::kTorch;
    return uint32_t{lit ? ANDROID_FLASH_STATE_FIRED : ANDROID_FLASH_STATE_READY};
  }

 private:
  struct WaitingWrite {
    int64_t transaction_id = 0;
    std::shared_ptr<QmisFence> done;
  };

  Status Write(const Output& output) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_) {
    RETURN_IF_ERROR(client_->RegisterWrite(0, registers::kMicroamps, Microamps(output)));
    return client_->RegisterWrite(0, registers::kMode, output.mode);
  }

  // These give nothing when the event has happened already, or the kernel refuses.
  std::optional<WaitingWrite> WriteAt(const SensorProperties::FrameEvent& event, const Output& output)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_) {
    TransactionBuilder transaction(client_.get());
    transaction.SetTriggerEventId(EventId{event.flags, event.code})
        .SetTriggerEventDeviceId(event.device_id)
        .SetTriggerEventCounter(event.sensor_frame_count);
    return Submit(transaction, output);
  }
  std::optional<WaitingWrite> WriteAfter(std::shared_ptr<QmisFence> fence, const Output& output)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_) {
    TransactionBuilder transaction(client_.get());
    transaction.SetTriggerExpression(
        std::make_shared<const ExpressionNode>(ExpressionNode{.trigger_fence = std::move(fence)}));
    return Submit(transaction, output);
  }
  std::optional<WaitingWrite> Submit(TransactionBuilder& transaction, const Output& output)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_) {
    transaction.SetCreateCompletionFence(true)
        .Write(0, {.offset = registers::kMicroamps}, Microamps(output))
        .Write(0, {.offset = registers::kMode}, output.mode);
    TransactionSubmitResult result = transaction.Submit(client_.get());
    if (!result.status.ok()) return std::nullopt;
    return WaitingWrite{result.transaction_id, std::move(result.completion_fence)};
  }

  // One that is just being carried out must not come after what is written next.
  void Withdraw(const WaitingWrite& write) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_) {
    if (!client_->TransactionCancel(write.transaction_id).ok()) write.done->WaitForDone(Stretched(kLongestWrite));
  }
  void CancelEnd() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_) {
    if (waiting_end_) Withdraw(*std::exchange(waiting_end_, std::nullopt));
  }
  void CancelWaitingWrites() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_) {
    CancelEnd();
    for (const WaitingWrite& pulse : std::exchange(waiting_pulses_, {})) Withdraw(pulse);
  }

  // One that still waits has not ended.
  Status NoticeEndOfPulse() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_) {
    if (output_.mode != registers::kPulse) return OkStatus();
    std::erase_if(waiting_pulses_,
                  [](const WaitingWrite& pulse) { return pulse.done->WaitForDone(ZeroDuration()).has_value(); });
    if (!waiting_pulses_.empty()) return OkStatus();
    ASSIGN_OR_RETURN(const uint64_t mode, client_->RegisterRead(0, registers::kMode));
    if (mode == registers::kPulse) return OkStatus();
    // The sensor has stopped before the frame that the pulse was for, and the torch of the preflash still burns.
    if (mode != registers::kOff) RETURN_IF_ERROR(Write({}));
    output_ = {};
    return OkStatus();
  }

  const std::unique_ptr<QmisClient> client_;
  const FlashLed led_;
  Mutex mutex_;
  Output output_ ABSL_GUARDED_BY(mutex_);
  std::vector<WaitingWrite> waiting_pulses_ ABSL_GUARDED_BY(mutex_);  // which output_ is already
  std::optional<WaitingWrite> waiting_end_ ABSL_GUARDED_BY(mutex_);   // of the latest pulse, which may end sooner
};

}  // namespace

StatusOr<std::unique_ptr<FlashDriver>> MakeLedFlashDriver(std::unique_ptr<QmisClient> client, const FlashLed& led) {
  return std::unique_ptr<FlashDriver>(std::make_unique<LedFlashDriver>(std::move(client), led));
}

}  // namespace rezaz
