// Tells the front end that a block hangs. Keeps the callback that came with a driver's first context. Thread-safe.
#pragma once

#include <functional>
#include <string_view>

#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/qmis/qmis_event_history.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/driver_event_table.h"

namespace rezaz {

class HangNotifier {
 public:
  // Whether it was taken: it is not empty, and none was kept before.
  bool Adopt(const std::function<void()>& callback);
  void Clear();

  // Calls it with no lock held; false when there is none.
  bool Notify() const;

  // What a watch does about an event that did not come: logs it and the history, and notifies unless `names` lacks the
  // event. Always DeadlineExceeded, which ends the watch.
  Status ReportMissedEvent(std::string_view block, const EventId& missed, const DriverEventTable& names,
                           const QmisEventHistory& history) const;

 private:
  mutable Mutex mutex_;
  std::function<void()> callback_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
