#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_event_dispatcher.h"

#include <algorithm>
#include <cerrno>
#include <utility>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/format.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/driver_utils.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_link.h"

namespace rezaz {
namespace {

using namespace csi;

constexpr int64_t kMaxToleratedErrors = 99;
constexpr uint32_t kEbufDumpSize = 248;

constexpr std::pair<EventId, std::string_view> kTransactionTexts[] = {
    {kConfigSuccessEvent, "Configuration success!"},
    {kConfigDmaBufSuccessEvent, "Config DMA Buffer success!"},
    {kDisableDmaSuccessEvent, "Disable DMA success!"},
    {kConfigErrorEvent, "Received kConfigErrorEvent."},
    {kConfigDmaBufErrorEvent, "Received kConfigDmaBufErrorEvent."},
    {kDisableDmaErrorEvent, "Received kDisableDmaErrorEvent."},
};

std::string Describe(const QmisEvent& event, const DriverEventInfo& info) {
  return fmt::format("{} Counter: {} Time: {}", info.name, event.counter, event.timestamp_ns);
}

void LogTransactionResult(const QmisEvent& event, const TransactionResponse& response, bool debug_logging) {
  for (const auto& [id, text] : kTransactionTexts) {
    if (id != event.id) continue;
    if (id.Has(QMIS_EVENT_ERROR)) {
      LOG(ERROR) << text << " Transaction ID: " << response.transaction_id << ", Error code: " << response.error_code
                 << " Time: " << event.timestamp_ns;
    } else if (debug_logging) {
      LOG(INFO) << text << " Transaction ID: " << response.transaction_id << " Time: " << event.timestamp_ns;
    }
  }
}

// Such an event was on its way when its context stopped.
Status IgnoreOrphan(const QmisEvent& event, const DriverEventInfo& info) {
  LOG(INFO) << "Can't find process context for event " << info.name << " with context id: " << info.instance
            << " event counter " << event.counter << " timestamp " << event.timestamp_ns;
  return OkStatus();
}

}  // namespace

void CsiEventDispatcher::Add(CsiContext* context) {
  const MutexLock lock(mutex_);
  contexts_.push_back(context);
}

void CsiEventDispatcher::Remove(CsiContext* context) {
  const MutexLock lock(mutex_);
  std::erase(contexts_, context);
}

Status CsiEventDispatcher::Exclusively(absl::FunctionRef<Status()> work) {
  const MutexLock lock(mutex_);
  return work();
}

void CsiEventDispatcher::AdoptHangCallback(const std::function<void()>& callback, bool notify_on_ebuf_full) {
  const MutexLock lock(mutex_);
  // The first callback sets the flag; a later one can only turn it on. The front end gives all its cameras the same.
  notify_on_ebuf_full_ =
      hang_notifier_.Adopt(callback) ? notify_on_ebuf_full : notify_on_ebuf_full_ || notify_on_ebuf_full;
}

void CsiEventDispatcher::OnPowerUp() {
  const MutexLock lock(mutex_);
  ebuf_full_handled_ = link_error_dumped_ = false;
}

Status CsiEventDispatcher::HandleHangDetected(const EventId& missed) const {
  return hang_notifier_.ReportMissedEvent("CSI", missed, GetCsiLinkEventTable(), event_history_);
}

void CsiEventDispatcher::DumpEventHistory(std::ostream& out) const { event_history_.Dump(GetCsiLinkEventTable(), out); }

Status CsiEventDispatcher::HandleEvent(const QmisEvent& event) {
  event_history_.Record(event);
  if (event.id.Has(QMIS_EVENT_TX)) return HandleTransactionResult(event);
  if (const auto* info = FindEvent(CsiEbufEventTable(), event.id)) return HandleEbufEvent(event, *info);

  MutexLock lock(mutex_);
  if (const auto* info = FindEvent(GetCsiLinkEventTable(), event.id)) {
    const StatusOr<bool> is_miscounting = HandleLinkEvent(event, *info);
    lock.unlock();
    if (is_miscounting.value_or(false)) miscount_notifier_.Notify();
    return is_miscounting.status();
  }
  if (const auto* info = FindEvent(CsiZslDmaEventTable(), event.id))
    return HandleDmaEvent(event, *info, GetZslWdmaId(info->instance));
  if (const auto* info = FindEvent(CsiCsisDmaEventTable(), event.id))
    return HandleDmaEvent(event, *info, GetCsisWdmaId(info->instance));
  return UnknownErrorBuilder() << "Unrecognized " << event.id;
}

Status CsiEventDispatcher::HandleTransactionResult(const QmisEvent& event) {
  ASSIGN_OR_RETURN(const TransactionResponse response, QmisClient::ParseTransactionResponse(event));
  const int64_t id = response.transaction_id;
  const bool is_known = device_.transactions().Complete(id);
  if (response.error_code == -ECANCELED) {
    if (device_.settings().debug_logging) LOG(INFO) << "Transaction ID: " << id << " was cancelled";
    return OkStatus();
  }
  LogTransactionResult(event, response, device_.settings().debug_logging);

  const MutexLock lock(mutex_);
  for (CsiContext* context : contexts_) {
    if (event.id == kConfigDmaBufErrorEvent)
      context->HandleTransactionError(id, InternalError(fmt::format("DMA config failed: {}", response.error_code)));
    context->FlushMonitor();
    context->SignalIfIdle();
  }
  if (!is_known) return NotFoundErrorBuilder() << "Unknown transaction " << id << " not accounted for";
  return OkStatus();
}

Status CsiEventDispatcher::HandleEbufEvent(const QmisEvent& event, const DriverEventInfo& info) {
  LOG(ERROR) << "Received EBUF event: " << Describe(event, info);
  dpm_.LogCurrentClocks();
  if (!IsEbufFull(event.id)) return OkStatus();
  {
    const MutexLock lock(mutex_);
    if (std::exchange(ebuf_full_handled_, true)) return OkStatus();
    ReportOverflow();
    if (!notify_on_ebuf_full_) LOG(FATAL) << "############ CSI EBUF FULL #############";
  }
  LOG(ERROR) << "############ CSI EBUF FULL #############";
  if (!hang_notifier_.Notify()) LOG(FATAL) << "CSI EBUF FULL, notification callback is nullptr.";
  return OkStatus();
}

void CsiEventDispatcher::ReportOverflow() {
  DumpPdpMuxStatus(device_.client()).IgnoreError();  // a dump that fails must not keep the recovery from starting
  DumpRegisters("CSI-EBUF", &device_.client(), kEbufBlock, kEbufDumpSize);
  for (CsiContext* context : contexts_) {
    context->AbortOnTimeout();
    const CsiRouting& routing = context->routing();
    if (!routing.HasLink()) continue;
    const std::string path = fmt::format("Camera ID({}) Active path : CSIS LINK({}) -> EBUF CH({})",
                                         routing.GetCameraText(), routing.csis_link, routing.ebuf_channel);
    for (const CsiWdmaDriver* wdma : context->wdmas()) {
      if (wdma->id() >= CsisWdmaId::kCsis0) {
        LOG(INFO) << path << " -> CSIS WDMA(" << wdma->name() << ")";
      } else {
        LOG(INFO) << path << " -> PDP CH(" << routing.pdp_channel << ") -> IPP CH(" << routing.ipp_channel
                  << ") -> ZSL WDMA(" << wdma->name() << ")";
      }
    }
    DumpLinkRegisters(device_.client(), routing);
  }
}

StatusOr<bool> CsiEventDispatcher::HandleLinkEvent(const QmisEvent& event, const DriverEventInfo& info) {
  const uint32_t link = info.instance;
  const auto found = std::ranges::find_if(contexts_, [&](const CsiContext* context) {
    return context->started() && std::cmp_equal(context->routing().csis_link, link);
  });
  if (found == contexts_.end()) {
    RETURN_IF_ERROR(IgnoreOrphan(event, info));
    return false;
  }
  CsiContext& context = **found;

  if (IsLinkError(event.id)) {
    HandleLinkError(event, info, context);
  } else if (device_.settings().debug_logging || device_.settings().event_log) {
    LOG(INFO) << "[FEIRQ] Received CSIS Link " << link << " Event: " << Describe(event, info);
  }
  if (event.id == FrameStartEvent(link)) RETURN_IF_ERROR(context.HandleFrameStart(event));
  const bool is_miscounting = event.id == FrameEndEvent(link) && context.HandleFrameEnd(event);
  context.SignalIfIdle();
  return is_miscounting;
}

void CsiEventDispatcher::HandleLinkError(const QmisEvent& event, const DriverEventInfo& info,
                                         const CsiContext& context) {
  const uint32_t link = info.instance;
  const std::string text = fmt::format("Received CSIS Link {} error event: {}", link, Describe(event, info));
  LOG_EVERY_N_SEC(ERROR, 1) << text;
  if (!std::exchange(link_error_dumped_, true)) DumpLinkRegisters(device_.client(), context.routing());
  LOG(INFO) << text;

  const CsiSettings& settings = device_.settings();
  const bool bypassed = settings.bypass_link_error || (settings.bypass_crc_error && event.id == CrcErrorEvent(link));
  if (!bypassed || event.counter > kMaxToleratedErrors)
    LOG(FATAL) << "############ CSI LINK (" << link << ") ERROR #############";
}

Status CsiEventDispatcher::HandleDmaEvent(const QmisEvent& event, const DriverEventInfo& info, CsisWdmaId id) {
  using Kind = WdmaEventInfo::Kind;
  const Kind kind = LookupWdmaEvent(event.id).kind;
  const bool is_zsl = id < CsisWdmaId::kStrp0;
  if (kind == Kind::kFifoFull && event.counter == 1) {
    LOG(WARNING) << "Received " << (is_zsl ? "zsl" : "csis") << " wdma fifo full, dump current clock:";
    dpm_.LogCurrentClocks();
  }
  const auto text = [&](std::string_view what) {
    return fmt::format("Received {} WDMA {} {}: {} counter: {} time: {}", is_zsl ? "ZSL" : "CSIS", info.instance, what,
                       info.name, event.counter, event.timestamp_ns);
  };
  if (kind != Kind::kFifoFull && kind != Kind::kOtherError) {
    if (device_.settings().debug_logging || device_.settings().event_log) LOG(INFO) << "[FEIRQ] " << text("event");
  } else if (is_zsl) {
    LOG(ERROR) << text("error event");
  } else {
    LOG_EVERY_N_SEC(ERROR, 1) << text("error event");
  }

  for (CsiContext* context : contexts_) {
    for (CsiWdmaDriver* wdma : context->wdmas()) {
      if (wdma->id() != id || !context->started()) continue;
      const Status status = context->HandleWdmaFrameEvent(*wdma, event);
      context->SignalIfIdle();
      return status;
    }
  }
  return IgnoreOrphan(event, info);
}

}  // namespace rezaz
