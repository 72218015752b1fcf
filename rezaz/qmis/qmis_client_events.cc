// The client's events: which are raised and queued, taking them, and the errors that every device can report.
#include <cerrno>
#include <cstring>

#include "absl/container/inlined_vector.h"
#include "rezaz/api/properties/system_properties.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/qmis/command_channel.h"
#include "rezaz/qmis/qmis_client.h"

namespace rezaz {
namespace {

constexpr int kTraceLevel = 5;
constexpr Duration kDefaultEventWait = Milliseconds(250);

// Drivers without the feature "error-event-id" count their error events from here.
constexpr uint32_t kOldPageFaultCode = 0x0800;

static_assert(kEventIrqEnable == QMIS_EVENT_CONTROL_IRQ && kEventQueueEnable == QMIS_EVENT_CONTROL_QUEUE &&
              kEventIrqEnableOnce == QMIS_EVENT_CONTROL_IRQ_ONCE);

Status CheckControl(const EventId& event, uint32_t flags, bool own_device) {
  const bool irq = (flags & kEventIrqEnable) != 0;
  const bool once = (flags & kEventIrqEnableOnce) != 0;
  if (irq && once) return InvalidArgumentError("Cannot set kEventIrqEnable and kEventIrqEnableOnce at the same time");
  if (once && !own_device) return InvalidArgumentError("Cannot set IRQ enable once flag for events for other devices");
  if (irq && !own_device) return InvalidArgumentError("Cannot set IRQ enable flag for events for other devices");
  if ((flags & kEventQueueEnable) != 0 && own_device && event.Has(QMIS_EVENT_HW) && !irq && !once) {
    return InvalidArgumentError("Subscribing to its own device's HW event also need to enable IRQ.");
  }
  return OkStatus();
}

}  // namespace

StatusOr<uint32_t> QmisClient::EventControlGet(uint32_t device_id, const EventId& event) {
  qmis_cmd_event_control_get packet{{QMIS_CMD_ID_EVENT_CONTROL_GET}, {ToKernelEventId(event, device_id)}};
  RETURN_IF_ERROR(channel_->Send("EventControlGet", packet.header));
  return static_cast<uint32_t>(packet.control.control & (kEventIrqEnable | kEventQueueEnable));
}

Status QmisClient::EventControlSet(uint32_t device_id, const EventId& event, uint32_t flags) {
  RETURN_IF_ERROR(UpdateEventControls(device_id, {&event, 1}, flags)) << channel_->FailureText("EventControlSet");
  return OkStatus();
}

Status QmisClient::UpdateEventControls(uint32_t device_id, std::span<const EventId> events, uint32_t flags) {
  absl::InlinedVector<qmis_event_control, 16> controls;
  for (const EventId& event : events) {
    RETURN_IF_ERROR(CheckControl(event, flags, device_id == GetDeviceId()));
    controls.push_back(
        {ToKernelEventId(event, device_id), flags & (kEventIrqEnable | kEventQueueEnable | kEventIrqEnableOnce)});
  }
  const PerfTrace trace(kTraceLevel,
                        [&] { return StrCat(channel_->name(), ": EventControlSet, size=", controls.size()); });
  qmis_cmd_event_control_set packet{{QMIS_CMD_ID_EVENT_CONTROL_SET}, controls.size(), qmis_address(controls.data())};
  return channel_->Send("UpdateEventControls", packet.header);
}

StatusOr<QmisEvent> QmisClient::WaitForEvent(Duration timeout) {
  if (device().GetDevicePlatformType() != Device::DevicePlatformType::kMock) {
    if (Status status = device().Wait(Device::kReadable, timeout); !status.ok()) return status;
  }
  return EventDequeue();
}

StatusOr<QmisEvent> QmisClient::WaitForEvent() { return WaitForEvent(kDefaultEventWait); }

// Asks without a buffer first. The event stays queued until the buffer is large enough, and when another thread takes
// it meanwhile the next one may need more still.
StatusOr<QmisEvent> QmisClient::EventDequeue() {
  QmisEvent event;
  while (true) {
    qmis_cmd_event_dequeue packet{
        {QMIS_CMD_ID_EVENT_DEQUEUE}, event.payload.size(), qmis_address(event.payload.data())};
    const Status status = channel_->Exchange(packet.header);
    const int32_t result = packet.header.ret_code;
    const uint64_t size = packet.payload_size;
    const bool fits = size <= event.payload.size();
    if (!fits && size <= QMIS_MAX_EVENT_PAYLOAD && (status.code() == StatusCode::kUnavailable || result == -EAGAIN)) {
      event.payload.resize(size);
      continue;
    }
    RETURN_IF_ERROR(status) << "EventDequeue failed for " << info_.name;
    if (!fits) return InternalError(StrCat(channel_->FailureText("EventDequeue"), ": payload of ", size, " bytes"));
    if (result != 0)
      return StatusFromErrno(result, StrCat(channel_->FailureText("EventDequeue"), " return code: ", result));

    event.id = {qmis_event_flags(packet.event_id), qmis_event_code(packet.event_id),
                static_cast<int32_t>(qmis_event_device(packet.event_id))};
    event.counter = packet.counter;
    event.timestamp_ns = packet.timestamp_ns;
    event.payload.resize(size);
    HandleErrorEvent(event);
    return event;
  }
}

Status QmisClient::Abort() {
  RETURN_IF_ERROR(device().Abort()) << "Failed to abort for " << channel_->name();
  return OkStatus();
}

Status QmisClient::EventInjection() { return channel_->Send("EventInjection", QMIS_CMD_ID_EVENT_INJECTION); }

void QmisClient::HandleErrorEvent(const QmisEvent& event) {
  switch (has_error_event_ids_ ? event.id.code : event.id.code - kOldPageFaultCode + QMIS_CODE_PAGE_FAULT) {
    case QMIS_CODE_PAGE_FAULT: return HandleIommuPageFault(event);
    case QMIS_CODE_SYSTEM_SUSPEND: return HandleSystemSuspend(event);
    case QMIS_CODE_QUEUE_OVERFLOW: return HandleEventQueueOverflow(event);
  }
  if (!event.id.Has(QMIS_EVENT_HW | QMIS_EVENT_OVERFLOW)) return;
  LOG(WARNING) << "QMIS: " << event.id << " Device: " << info_.name
               << (event.id.device != info_.id ? " (Event came from a different device)" : "");
}

void QmisClient::HandleIommuPageFault(const QmisEvent& event) {
  std::string details = info_.name + " unexpected payload size.";
  if (qmis_page_fault_payload fault; event.payload.size() == sizeof(fault)) {
    std::memcpy(&fault, event.payload.data(), sizeof(fault));
    details = fmt::format("Platform: {} Device: {} IOMMU Page Fault at Address: 0x{:x} Flag: 0x{:x}",
                          SystemProperties::GetInstance().Get("ro.board.platform", "unknown"), info_.name,
                          +fault.address, +fault.flags);
  }
  LOG(ERROR) << "############ QMIS IOMMU PAGE FAULT ############\n"
             << details << "\n###############################################";
}

void QmisClient::HandleSystemSuspend(const QmisEvent&) {
  LOG(ERROR) << channel_->name() << " disabled when system suspend";
}

void QmisClient::HandleEventQueueOverflow(const QmisEvent&) {
  LOG(ERROR) << "QMIS: Kernel event queue overflow in " << channel_->name();
}

}  // namespace rezaz
