// The client of every driver that handles events or watches for hangs.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "rezaz/api/thread/thread_schedule.h"
#include "rezaz/qmis/event_watchdog.h"
#include "rezaz/qmis/qmis_client.h"

namespace rezaz {

class QmisClientWithEventThread;
class QmisEventThread;

// What a driver does with the events of its device, on the event thread. Only the first is required.
struct EventHandlers {
  std::function<Status(const QmisEvent&)> event_handler;  // an error is logged
  std::optional<std::function<void(const QmisEvent&)>> iommu_fault_handler = {};
  std::optional<std::function<void(const QmisEvent&)>> system_suspend_handler = {};
  std::optional<std::function<void(const QmisEvent&)>> event_queue_overflow_handler = {};
};

// Events are delivered while it exists. Its destructor waits for a running handler: destroy it neither in a handler nor
// with a lock held that a handler takes.
class EventThreadHandle {
 public:
  EventThreadHandle(QmisClientWithEventThread* client, std::shared_ptr<QmisEventThread> thread);
  ~EventThreadHandle();
  EventThreadHandle(const EventThreadHandle&) = delete;
  EventThreadHandle& operator=(const EventThreadHandle&) = delete;

 private:
  QmisClientWithEventThread* const client_;
  const std::shared_ptr<QmisEventThread> thread_;
};

// A client whose events are pushed to the driver:
//   event_thread_ = client->AcquireEventThread([this](const QmisEvent& event) { return OnEvent(event); });
class QmisClientWithEventThread : public QmisClient {
 public:
  // An empty thread name is replaced by the device name.
  static StatusOr<std::unique_ptr<QmisClientWithEventThread>> Create(std::unique_ptr<Device> device,
                                                                     uint32_t io_entry_cache_count,
                                                                     std::string thread_name, std::string device_name,
                                                                     Priority priority = Priority::kNormal,
                                                                     SyscallFactory syscalls = MakeSyscallInterface);
  static StatusOr<std::unique_ptr<QmisClientWithEventThread>> Create(std::unique_ptr<Device> device,
                                                                     std::string thread_name, std::string device_name,
                                                                     Priority priority = Priority::kNormal,
                                                                     SyscallFactory syscalls = MakeSyscallInterface);
  ~QmisClientWithEventThread() override;

  std::unique_ptr<EventThreadHandle> AcquireEventThread(EventHandlers handlers);  // one at a time
  std::unique_ptr<EventThreadHandle> AcquireEventThread(std::function<Status(const QmisEvent&)> event_handler);

  // Both also end all watches.
  void DeviceDisable() override;
  Status Abort() override;

  // The watchdog: calls the handler, or logs an error, when an event does not arrive in time. Does nothing, and answers
  // OK, unless it is switched on for this device by "vendor.camera.debug.qmis_event_watchdog_enable." and the device
  // name.
  virtual Status WatchEvent(const EventId& event, Duration timeout, WatchdogHandler handler = nullptr);  // repeats
  virtual Status UnwatchEvent(const EventId& event);
  virtual Status WatchEventOnce(const EventId& event, Duration timeout, WatchdogHandler handler = nullptr);
  // The start event within the first time from now, then the end event within the second.
  virtual Status WatchEventSequence(const EventId& start, const EventId& end, Duration time_to_start,
                                    Duration start_to_end, WatchdogHandler handler = nullptr);
  virtual Status UnwatchEventSequence(const EventId& start, const EventId& end);
  virtual QmisEventThread* GetEventThread() const;
  virtual Device::DevicePlatformType GetDevicePlatformType() const;

 protected:
  void HandleIommuPageFault(const QmisEvent& event) override;
  void HandleSystemSuspend(const QmisEvent& event) override;
  void HandleEventQueueOverflow(const QmisEvent& event) override;

 private:
  friend class QmisEventThread;

  QmisClientWithEventThread(std::unique_ptr<Device> device, std::string name, uint32_t io_entry_cache_count,
                            SyscallFactory syscalls, Status* status);

  Status WakeThreadAfter(Status watch_status);  // so that it sees the new deadline

  std::shared_ptr<QmisEventThread> event_thread_;
  std::shared_ptr<EventWatchdog> watchdog_;
  bool watchdog_enabled_ = false;
  EventHandlers handlers_;  // change only while the thread does not handle this client
};

// An event that is queued already. It passes over aborts that nobody waited for. The driver is only asked when there is
// one, as asking in vain counts as a failed command.
StatusOr<QmisEvent> TakePendingEvent(QmisClient* client);
void DrainPendingEvents(QmisClient* client);  // drops what is queued

}  // namespace rezaz
