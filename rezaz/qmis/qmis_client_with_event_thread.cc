/*
 * Gives a client a thread that pushes the events of its device to handlers, and a watchdog for
 * events that fail to come. Create builds the client, its thread and its watchdog;
 * AcquireEventThread then stores the handlers and returns a handle, which adds the client to the
 * thread and removes it when destroyed. Watches go to the watchdog first, and the thread's poll is
 * interrupted afterwards. Device errors go to the driver's optional handlers or else to
 * QmisClient. The free functions at the end read queued events directly.
 */
#include "rezaz/qmis/qmis_client_with_event_thread.h"

#include <utility>

#include "rezaz/api/properties/property.h"
#include "rezaz/api/properties/system_properties.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/qmis/qmis_event_thread.h"

namespace rezaz {
namespace {

constexpr Property<bool> kEventWatchdog{
    "vendor.camera.debug.qmis_event_watchdog_enable", false,
    "+ \".\" and the name of a device: reports interrupts of the device that do not come in time"};

constexpr uint32_t kDefaultIoEntryCacheCount = 256;

}  // namespace

EventThreadHandle::EventThreadHandle(QmisClientWithEventThread* client, std::shared_ptr<QmisEventThread> thread)
    : client_(client), thread_(std::move(thread)) {
  CHECK(thread_ != nullptr) << "Null EventThread provided to EventThreadHandle";
  thread_->AddQmisClientToThread(client_);
}

// The client may be gone already, since its destructor takes it off the thread while a handle is
// left. The pointer must then serve as no more than a key; the shared thread_ is what remains
// valid.
EventThreadHandle::~EventThreadHandle() { thread_->RemoveQmisClientFromThread(client_); }

StatusOr<std::unique_ptr<QmisClientWithEventThread>> QmisClientWithEventThread::Create(
    std::unique_ptr<Device> device, uint32_t io_entry_cache_count, std::string thread_name, std::string device_name,
    Priority priority, SyscallFactory syscalls) {
  if (device == nullptr) return InvalidArgumentError("Device is null");
  Status status;
  std::unique_ptr<QmisClientWithEventThread> client(
      new QmisClientWithEventThread(std::move(device), device_name, io_entry_cache_count, syscalls, &status));
  // A constructor cannot return an error, so it comes through `status`. The client dropped here
  // has no event thread yet, which is why the destructor tests for null.
  RETURN_IF_ERROR(status) << "QmisClientWithEventThread creation failed";

  // The constructor was given the name as the caller wrote it; the fallback serves the property
  // and the thread name.
  if (device_name.empty()) device_name = client->GetDeviceName();
  // Read once, at creation. For a device named mcsc the property is
  // "vendor.camera.debug.qmis_event_watchdog_enable.mcsc".
  client->watchdog_enabled_ =
      GetBoolProperty(StrCat(kEventWatchdog.name, ".", device_name), kEventWatchdog.default_value);
  if (thread_name.empty()) {
    LOG(INFO) << client->GetInstanceName()
              << ": No thread name provided to QmisClientWithEventThread. Using device name " << device_name
              << " as the event thread name.";
    thread_name = device_name;
  }
  ASSIGN_OR_RETURN(std::unique_ptr<PollInterrupt> interrupt, PollInterrupt::Create(syscalls()));
  client->event_thread_ =
      std::make_shared<QmisEventThread>(std::move(interrupt), std::move(thread_name), priority, syscalls());
  // Set even when the property is off, because DeviceDisable and Abort clear the watchdog without
  // asking.
  client->watchdog_ = client->event_thread_->GetWatchdog();
  return client;
}

StatusOr<std::unique_ptr<QmisClientWithEventThread>> QmisClientWithEventThread::Create(std::unique_ptr<Device> device,
                                                                                       std::string thread_name,
                                                                                       std::string device_name,
                                                                                       Priority priority,
                                                                                       SyscallFactory syscalls) {
  return Create(std::move(device), kDefaultIoEntryCacheCount, std::move(thread_name), std::move(device_name), priority,
                std::move(syscalls));
}

QmisClientWithEventThread::QmisClientWithEventThread(std::unique_ptr<Device> device, std::string name,
                                                     uint32_t io_entry_cache_count, SyscallFactory syscalls,
                                                     Status* status)
    : QmisClient(std::move(device), std::move(name), io_entry_cache_count, std::move(syscalls), status) {}

QmisClientWithEventThread::~QmisClientWithEventThread() {
  if (event_thread_ == nullptr || !event_thread_->IsHandlingClient(this)) return;
  LOG(ERROR) << "EventThreadHandle is still active, force dropping client " << GetInstanceName()
             << " from event thread " << event_thread_->GetName();
  // Has to happen in this destructor, while handlers_ and the overrides still exist; otherwise the
  // thread could call into a client that is partly destroyed.
  event_thread_->RemoveQmisClientFromThread(this);
}

std::unique_ptr<EventThreadHandle> QmisClientWithEventThread::AcquireEventThread(EventHandlers handlers) {
  // Accepts a handler that was left out or that can be called. An optional that holds an empty
  // function is refused, as the Handle methods test only the optional before they call it.
  const auto absent_or_callable = [](const auto& handler) { return !handler || *handler; };
  // The Handle methods read handlers_ without a lock, so it may be replaced only while the thread
  // does not handle this client.
  CHECK(!event_thread_->IsHandlingClient(this))
      << GetInstanceName() << ": Cannot change event handler while event thread is running";
  CHECK(handlers.event_handler) << "Cannot set a null event handler";
  CHECK(absent_or_callable(handlers.iommu_fault_handler)) << "Cannot set null Iommu fault handler";
  CHECK(absent_or_callable(handlers.event_queue_overflow_handler)) << "Cannot set null event queue overflow handler";
  CHECK(absent_or_callable(handlers.system_suspend_handler)) << "Cannot set null system suspend handler";
  // Stored before the handle is made, since events can be delivered as soon as its constructor
  // adds the client to the thread.
  handlers_ = std::move(handlers);
  return std::make_unique<EventThreadHandle>(this, event_thread_);
}

std::unique_ptr<EventThreadHandle> QmisClientWithEventThread::AcquireEventThread(
    std::function<Status(const QmisEvent&)> event_handler) {
  return AcquireEventThread(EventHandlers{std::move(event_handler)});
}

void QmisClientWithEventThread::DeviceDisable() {
  QmisClient::DeviceDisable();
  // Comes after the disable, so that a watch added while it was running is dropped too.
  watchdog_->Clear();
}

Status QmisClientWithEventThread::Abort() {
  // Comes before the abort, so that watches set earlier are not left waiting for events of a
  // device that is being aborted.
  watchdog_->Clear();
  return QmisClient::Abort();
}

Status QmisClientWithEventThread::WatchEvent(const EventId& event, Duration timeout, WatchdogHandler handler) {
  if (!watchdog_enabled_) return OkStatus();
  return WakeThreadAfter(watchdog_->Watch(this, event, timeout, std::move(handler), /*one_shot=*/false));
}

Status QmisClientWithEventThread::WatchEventOnce(const EventId& event, Duration timeout, WatchdogHandler handler) {
  if (!watchdog_enabled_) return OkStatus();
  return WakeThreadAfter(watchdog_->Watch(this, event, timeout, std::move(handler), /*one_shot=*/true));
}

Status QmisClientWithEventThread::WatchEventSequence(const EventId& start, const EventId& end, Duration time_to_start,
                                                     Duration start_to_end, WatchdogHandler handler) {
  if (!watchdog_enabled_) return OkStatus();
  return WakeThreadAfter(watchdog_->WatchSequence(this, start, end, time_to_start, start_to_end, std::move(handler)));
}

Status QmisClientWithEventThread::UnwatchEvent(const EventId& event) {
  // The thread need not be woken, as taking a watch away cannot bring the next deadline forward.
  return watchdog_enabled_ ? watchdog_->Unwatch(this, event) : OkStatus();
}

Status QmisClientWithEventThread::UnwatchEventSequence(const EventId& start, const EventId& end) {
  return watchdog_enabled_ ? watchdog_->UnwatchSequence(this, start, end) : OkStatus();
}

// The watch is already set when this runs, because the argument is evaluated first. The other way
// round, the thread could wake, find the old deadline and go back to sleep on it. The outcome of
// the watch call is passed on unchanged.
Status QmisClientWithEventThread::WakeThreadAfter(Status watch_status) {
  event_thread_->AbortPollIfRunning().IgnoreError();  // fails when a wake-up is pending already
  return watch_status;
}

QmisEventThread* QmisClientWithEventThread::GetEventThread() const { return event_thread_.get(); }

Device::DevicePlatformType QmisClientWithEventThread::GetDevicePlatformType() const {
  return device().GetDevicePlatformType();
}

void QmisClientWithEventThread::HandleIommuPageFault(const QmisEvent& event) {
  // Without a handler the base class deals with the event; a handler replaces that behavior
  // entirely. The same holds for the two methods below.
  if (!handlers_.iommu_fault_handler) return QmisClient::HandleIommuPageFault(event);
  (*handlers_.iommu_fault_handler)(event);
}

void QmisClientWithEventThread::HandleSystemSuspend(const QmisEvent& event) {
  if (!handlers_.system_suspend_handler) return QmisClient::HandleSystemSuspend(event);
  (*handlers_.system_suspend_handler)(event);
}

void QmisClientWithEventThread::HandleEventQueueOverflow(const QmisEvent& event) {
  if (!handlers_.event_queue_overflow_handler) return QmisClient::HandleEventQueueOverflow(event);
  (*handlers_.event_queue_overflow_handler)(event);
}

StatusOr<QmisEvent> TakePendingEvent(QmisClient* client) {
  Status waited;
  do {
    // A zero timeout looks without blocking. An aborted wait tells nothing about the queue, so the
    // question is repeated.
    waited = client->device().Wait(Device::kReadable, ZeroDuration());
  } while (waited.code() == StatusCode::kAborted);
  RETURN_IF_ERROR(waited);
  return client->EventDequeue();  // once: a driver may go on answering that it was interrupted
}

void DrainPendingEvents(QmisClient* client) {
  // Ends at the first failure, be it an empty queue or a failed dequeue, so a lasting error cannot
  // keep it looping.
  while (TakePendingEvent(client).ok()) {
  }
}

}  // namespace rezaz
