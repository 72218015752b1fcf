/*
 * Keeps one callback and calls it when a watched event fails to come. Adopt, Clear and Notify
 * share the callback under the lock, and ReportMissedEvent adds the log around Notify.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/common/hang_notifier.h"

#include <sstream>

namespace rezaz {

bool HangNotifier::Adopt(const std::function<void()>& callback) {
  const MutexLock lock(mutex_);
  // The first callback stays until Clear; later ones are turned down, not swapped in.
  if (callback_ || !callback) return false;
  callback_ = callback;
  return true;
}

void HangNotifier::Clear() {
  const MutexLock lock(mutex_);
  callback_ = nullptr;
}

bool HangNotifier::Notify() const {
  std::function<void()> callback;
  {
    const MutexLock lock(mutex_);
    // The copy lets the callback call Adopt or Clear without a deadlock. A Clear that comes after
    // the copy does not stop this call.
    callback = callback_;
  }
  if (callback) callback();
  return callback != nullptr;
}

Status HangNotifier::ReportMissedEvent(std::string_view block, const EventId& missed, const DriverEventTable& names,
                                       const QmisEventHistory& history) const {
  LOG(WARNING) << block << " hang detected at time: " << ToUnixMillis(Now()) << " ms.";
  if (const DriverEventInfo* info = FindEvent(names, missed)) {
    LOG(WARNING) << "Timeout detected for " << info->name;
    if (!Notify()) LOG(WARNING) << "Hang notification callback function is nullptr.";
  } else {
    LOG(WARNING) << "Timeout detected for unknown event.";
  }
  std::ostringstream text;
  history.Dump(names, text);
  LOG(WARNING) << text.str();
  return DeadlineExceededError("");
}

}  // namespace rezaz
