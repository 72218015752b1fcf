// Takes every event of the receiver to the context that it belongs to, and decides what link errors, overflows and
// missing events lead to. HandleEvent runs on the event thread; the rest is for the driver.
#pragma once

#include <functional>
#include <ostream>
#include <vector>

#include "absl/functional/function_ref.h"
#include "rezaz/qmis/qmis_event_history.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/hang_notifier.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_context.h"

namespace rezaz {

class CsiEventDispatcher {
 public:
  CsiEventDispatcher(CsiDevice* device, DpmBandwidthController* dpm) : device_(*device), dpm_(*dpm) {}

  Status HandleEvent(const QmisEvent& event);
  Status HandleHangDetected(const EventId& missed) const;
  void DumpEventHistory(std::ostream& out) const;

  void Add(CsiContext* context);
  void Remove(CsiContext* context);  // no handler looks at it afterwards

  // Runs `work` under the event lock, while no event is handled.
  Status Exclusively(absl::FunctionRef<Status()> work);

  // The first callback counts, until it is forgotten. With `notify_on_ebuf_full` an overflow is a hang, and not fatal.
  void AdoptHangCallback(const std::function<void()>& callback, bool notify_on_ebuf_full);
  void ForgetHangCallback() { hang_notifier_.Clear(); }

  // Called without a lock when a lost interrupt has put a link's count out of step. While there is no context.
  void SetMiscountCallback(const std::function<void()>& callback) {
    miscount_notifier_.Clear();
    miscount_notifier_.Adopt(callback);
  }

  void OnPowerUp();  // the first overflow and the first link error are reported in full again

 private:
  Status HandleTransactionResult(const QmisEvent& event);
  Status HandleEbufEvent(const QmisEvent& event, const DriverEventInfo& info);
  void ReportOverflow() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  // Gives whether the link's count is out of step.
  StatusOr<bool> HandleLinkEvent(const QmisEvent& event, const DriverEventInfo& info)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void HandleLinkError(const QmisEvent& event, const DriverEventInfo& info, const CsiContext& context)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status HandleDmaEvent(const QmisEvent& event, const DriverEventInfo& info, CsisWdmaId id)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  CsiDevice& device_;
  DpmBandwidthController& dpm_;
  QmisEventHistory event_history_{"CSI", 100, 50, QmisEventHistory::ThreadSafety::kThreadSafe};
  HangNotifier hang_notifier_;
  HangNotifier miscount_notifier_;

  Mutex mutex_;  // the event lock
  std::vector<CsiContext*> contexts_ ABSL_GUARDED_BY(mutex_);
  bool notify_on_ebuf_full_ ABSL_GUARDED_BY(mutex_) = false;
  bool ebuf_full_handled_ ABSL_GUARDED_BY(mutex_) = false;
  bool link_error_dumped_ ABSL_GUARDED_BY(mutex_) = false;
};

}  // namespace rezaz
