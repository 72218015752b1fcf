#include "rezaz/silo/hardware/socs/ruz/drivers/itp/events/itp_event_handler.h"

#include <cerrno>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/front_end_properties.h"

namespace rezaz {
namespace {

constexpr Property<bool> kLogAllEvents{"vendor.camera.debug.enable_itp_debug_event_logging", false,
                                       "logs every event of the image pipe"};
constexpr Property<bool> kTraceFrames{"vendor.camera.debug.enable_itp_tracing", false,
                                      "traces the image pipe's frames from interrupt to interrupt"};
constexpr Property<float> kFrameEndExtraDelayMs{"vendor.camera.debug.itsc_ruz_frame_end_extra_delay_ms", 0.2f,
                                                "ms by which the older chip's frame end precedes its last write"};

constexpr EventId kMergeFrameStart = HwEvent(0);
constexpr EventId kMergeFrameEnd = HwEvent(1);

// Of the older chip.
constexpr EventId kWdmaYuv = HwEvent(0x12);
constexpr EventId kInputFrameCrush = HwEvent(0x4C);

constexpr char kProfiledSection[] = "ITP HW Frame processing";
constexpr char kTracedSection[] = "Itp Frame (IRQ)";

}  // namespace

ItpEventHandler::ItpEventHandler(ChipRevision chip_revision, QmisClientWithEventThread* client,
                                 std::optional<uint32_t> ztnr_merge_device_id, ItpEventCallbacks callbacks,
                                 bool log_frame_times)
    : chip_revision_(chip_revision),
      is_pro_(IsPro(chip_revision)),
      pacing_(itp::GetPacingEvents(chip_revision)),
      client_(client),
      ztnr_merge_device_id_(ztnr_merge_device_id),
      callbacks_(std::move(callbacks)),
      log_all_events_(kLogAllEvents.Get()),
      log_frame_times_(log_frame_times),
      trace_frames_(kTraceFrames.Get()),
      watches_frames_(is_pro_ || kIspFeEventWatchdog.Get()),
      frame_end_extra_delay_(is_pro_ ? ZeroDuration() : Milliseconds(kFrameEndExtraDelayMs.Get())) {
  const PerfTrace trace(5, "ItpDriver-Thread Enable");
  registration_ = client_->AcquireEventThread([this](const QmisEvent& event) { return HandleEvent(event); });
}

ItpEventHandler::~ItpEventHandler() {
  const PerfTrace trace(5, "ItpDriver-Thread Join");
  registration_.reset();
}

Status ItpEventHandler::EnableEvents() {
  RETURN_IF_ERROR(DisableEvents());
  {
    const MutexLock lock(mutex_);
    state_ = {.enabled_ns = GetCurrentBootTimeNanos()};
  }
  may_be_enabled_ = true;
  return SetEventsEnabled(true);
}

Status ItpEventHandler::DisableEvents() {
  if (may_be_enabled_) RETURN_IF_ERROR(SetEventsEnabled(false));
  may_be_enabled_ = false;
  return OkStatus();
}

Status ItpEventHandler::SetEventsEnabled(bool enabled) {
  const uint32_t device = client_->GetDeviceId();
  const uint32_t queued = enabled ? kEventQueueEnable : 0;
  RETURN_IF_ERROR(client_->UpdateEventControls(device, GetEnabledEvents(itp::GetInterruptEvents(chip_revision_)),
                                               enabled ? kEventIrqEnable | queued : 0));
  if (ztnr_merge_device_id_) {
    const EventId of_merge_block[] = {kMergeFrameStart, kMergeFrameEnd};
    RETURN_IF_ERROR(client_->UpdateEventControls(*ztnr_merge_device_id_, of_merge_block, queued));
  }
  return client_->UpdateEventControls(device, GetEnabledEvents(itp::ItpSoftwareEvents()), queued);
}

void ItpEventHandler::SetProfiler(std::shared_ptr<CommonProfilerAdapter> profiler) {
  const MutexLock lock(mutex_);
  profiler_.swap(profiler);
}

std::shared_ptr<CommonProfilerAdapter> ItpEventHandler::profiler() {
  const MutexLock lock(mutex_);
  return profiler_;
}

Status ItpEventHandler::WatchFrameEvents(Duration to_start, Duration start_to_end, WatchdogHandler on_missed) {
  if (!watches_frames_) return OkStatus();
  return client_->WatchEventSequence(pacing_.frame_start, pacing_.watched_frame_end, to_start, start_to_end,
                                     std::move(on_missed));
}

Status ItpEventHandler::UnwatchFrameEvents() {
  return client_->UnwatchEventSequence(pacing_.frame_start, pacing_.watched_frame_end);
}

bool ItpEventHandler::TakeHeldFrame() {
  const MutexLock lock(mutex_);
  return std::exchange(state_.waits_for_merge, false);
}

Status ItpEventHandler::HandleEvent(const QmisEvent& event) {
  const bool of_merge_block = ztnr_merge_device_id_ == static_cast<uint32_t>(event.id.device);
  if (log_all_events_ || (!is_pro_ && event.counter == 1)) LogEvent(event, of_merge_block);
  if (of_merge_block) return OnMergeEvent(event.id);
  return itp::ItpSoftwareEvents().contains(event.id) ? OnTransactionEvent(event) : OnInterrupt(event);
}

void ItpEventHandler::LogEvent(const QmisEvent& event, bool of_merge_block) const {
  const std::string_view received = is_pro_ ? "Received ITP " : "Received ";
  std::string text;
  if (of_merge_block && (event.id == kMergeFrameStart || event.id == kMergeFrameEnd)) {
    text = fmt::format("Received ZTNR Merge Hw event: ZtnrMerge.{}.{}", is_pro_ ? "Int0" : "Int",
                       event.id == kMergeFrameStart ? "FrameStart"
                       : is_pro_                    ? "FrameEnd"
                                                    : "AllFrameDone");
  } else if (of_merge_block) {
    text = fmt::format("Received unexpected ZTNR Merge event: {}", event.id);
  } else if (const DriverEventInfo* interrupt = FindEvent(itp::GetInterruptEvents(chip_revision_), event.id)) {
    text = fmt::format("{}Hw event: {}", received, interrupt->name);
  } else if (const DriverEventInfo* software = FindEvent(itp::ItpSoftwareEvents(), event.id)) {
    text = fmt::format("{}Sw event: {}", received, software->name);
  } else {
    text = fmt::format("{}{}", received, event.id);
  }
  LOG(INFO) << text << " counter " << event.counter;
}

Status ItpEventHandler::OnMergeEvent(const EventId& id) {
  if (id != kMergeFrameStart && id != kMergeFrameEnd)
    return NotFoundErrorBuilder() << "Unrecognized ZTNR event: " << id;
  {
    const MutexLock lock(mutex_);
    state_.ztnr_merge_frame_started = id == kMergeFrameStart;
    if (id == kMergeFrameEnd || !std::exchange(state_.waits_for_merge, false)) return OkStatus();
  }
  return callbacks_.on_submit_one_shot();
}

Status ItpEventHandler::OnInterrupt(const QmisEvent& event) {
  const EventId& id = event.id;
  const DriverEventInfo* const known = FindEvent(itp::GetInterruptEvents(chip_revision_), id);
  if (known == nullptr) return UnknownErrorBuilder() << "Unrecognized " << id;
  if (id == pacing_.frame_end) return OnFrameEnd(static_cast<int32_t>(event.counter));
  if (id == pacing_.itp_corex_end || id == pacing_.dns_corex_end) return OnCorexEnd(event);
  if (id == pacing_.frame_start) {
    OnFrameStart(static_cast<int32_t>(event.counter));
  } else if (id == pacing_.watched_frame_end) {
    callbacks_.on_frame_developed();
  } else if (itp::IsErrorInterrupt(chip_revision_, id.code)) {
    LOG(ERROR) << "Received error: " << known->name;
  } else if (!is_pro_ && id == kWdmaYuv) {
    LOG(WARNING) << "Did not expect to receive " << known->name;
  } else if (!is_pro_ && id == kInputFrameCrush) {
    LOG_EVERY_N_SEC(WARNING, 1) << "Received warning for bus back presure: " << known->name;
  }
  return OkStatus();
}

Status ItpEventHandler::OnTransactionEvent(const QmisEvent& event) {
  const bool paces = is_pro_ && event.id == itp::kCopyShadowSuccessEvent;
  if (!paces && !event.id.Has(QMIS_EVENT_ERROR)) return OkStatus();
  const std::string& name = itp::ItpSoftwareEvents().at(event.id).name;
  ASSIGN_OR_RETURN(const TransactionResponse response, QmisClient::ParseTransactionResponse(event),
                   "Getting transaction response failed for error: " << name);
  if (paces) {
    // The answer for a frame that was flushed meanwhile must not start another.
    const auto frame = callbacks_.oldest_pending_frame();
    if (!frame || frame->copy_shadow_transaction_id != response.transaction_id) return OkStatus();
    return OnReadyForNextFrame(frame->votf_output_enabled);
  }
  if (response.error_code == -ECANCELED) {
    LOG(INFO) << "Transaction (id:" << response.transaction_id << ") was cancelled";
  } else {
    LOG(ERROR) << "Received SW error:" << name << " transaction_id:" << response.transaction_id
               << " error:" << response.error_code;
  }
  return OkStatus();
}

void ItpEventHandler::OnFrameStart(int32_t cookie) {
  if (const auto timing = profiler()) timing->BeginInterval(kProfiledSection, cookie);
  if (log_frame_times_) LOG(INFO) << "ITP frame start at time: " << ToUnixMillis(Now()) << " ms";
  if (trace_frames_) BeginAsyncTrace(kTracedSection, cookie);
  callbacks_.on_frame_start();
}

Status ItpEventHandler::OnFrameEnd(int32_t cookie) {
  if (const auto timing = profiler()) timing->EndInterval(kProfiledSection, cookie);
  if (log_frame_times_) LOG(INFO) << "ITP frame end at time: " << ToUnixMillis(Now()) << " ms";
  if (!is_pro_) {
    if (log_frame_times_) LOG(INFO) << "Waiting for " << frame_end_extra_delay_ << " for the last write to land";
    SleepFor(frame_end_extra_delay_);
  }
  if (trace_frames_) EndAsyncTrace(kTracedSection, cookie);
  return callbacks_.on_frame_end();
}

// The first end of each engine answers the initialisation. On the older chip the later ones pace the frames.
Status ItpEventHandler::OnCorexEnd(const QmisEvent& event) {
  const bool of_itp = event.id == pacing_.itp_corex_end;
  bool both_ended = false;
  {
    const MutexLock lock(mutex_);
    if (event.timestamp_ns < state_.enabled_ns) return OkStatus();  // of a start that was given up
    if (event.counter == 1) {
      LOG(INFO) << "itp_corex_initialized_ was " << state_.itp_corex_initialized << " dns_corex_initialized_ was "
                << state_.dns_corex_initialized;
      (of_itp ? state_.itp_corex_initialized : state_.dns_corex_initialized) = true;
      state_.waits_for_merge = false;  // for a frame from before the reset
      both_ended = state_.itp_corex_initialized && state_.dns_corex_initialized;
    } else if (!is_pro_) {
      (of_itp ? state_.itp_corex_ends : state_.dns_corex_ends) = event.counter;
      both_ended = state_.itp_corex_ends == state_.dns_corex_ends;
    }
  }
  if (!both_ended) return OkStatus();
  if (event.counter == 1) {
    callbacks_.on_corex_initialized();
    return OkStatus();
  }
  const auto frame = callbacks_.oldest_pending_frame();
  return OnReadyForNextFrame(frame && frame->votf_output_enabled);
}

Status ItpEventHandler::OnReadyForNextFrame(bool output_is_linked) {
  {
    const MutexLock lock(mutex_);
    state_.waits_for_merge = output_is_linked && ztnr_merge_device_id_ && !state_.ztnr_merge_frame_started;
    if (state_.waits_for_merge) return OkStatus();
  }
  return callbacks_.on_submit_one_shot();
}

}  // namespace rezaz
