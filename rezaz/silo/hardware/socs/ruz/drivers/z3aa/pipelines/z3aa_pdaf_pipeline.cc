/*
 * Drives the phase detection half of the statistics engine, which has two outputs: full-frame
 * statistics and windows. The windows may be ready early and then have an interrupt of their own,
 * while the end of the frame completes the full frame and whatever windows are still open. Both go
 * through Complete(), which does nothing for an object that is absent or already signalled, and
 * this is what lets the two interrupts overlap. The remaining methods set up batches and check
 * buffers, registers and fences.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/pipelines/z3aa_pdaf_pipeline.h"

#include <utility>

#include "rezaz/api/strings/format.h"
#include "rezaz/api/trace/trace.h"

namespace rezaz {
namespace {

using enum Z3aaInterrupt;

constexpr std::string_view kEarlyTrace = "Z3aa_pdaf::Early_EOF";

// An object that was not allocated is not pending, so callers need no null check of their own.
bool IsPending(const std::shared_ptr<rezaz_api::PdafCommonStatistics>& stats) {
  return stats != nullptr && !stats->IsSignaled();
}

// `convert` is for B0, whose objects are filled from the window; those of Pro read it in place.
Status Complete(const std::shared_ptr<rezaz_api::PdafCommonStatistics>& stats, const Z3aaFrameRecord& frame,
                auto convert) {
  // Makes a second call harmless, which HandleEvent() relies on when it completes the windows
  // again at the end of the frame.
  if (!IsPending(stats)) return OkStatus();
  const int32_t index = frame.sof_sync.batch_index;
  // Only the first half of a batch has usable outputs, for instance indices 0 and 1 of four, and
  // index 0 of a single frame. The range check also protects the access to dma_outs below. A
  // dropped frame shows in the fence alone, and the caller gets OK.
  if (index < 0 || index >= std::max(frame.batch_size() / 2, 1)) {
    stats->Signal(DeadlineExceededError("SW is dropping this frame due to batch misalignment."));
    return OkStatus();
  }
  // Fetched on Pro as well, although the span itself is used only for the conversion.
  const std::span<const uint8_t> window = frame.dma_outs[index].pdaf_stats->GetData();
  const Status status = IsZ3aaPro() ? OkStatus() : convert(window);
  // Signalled after the conversion, since a waiter may read the object at once.
  stats->Signal(status);
  return status;
}

Status CompleteWindows(const Z3aaFrameRecord& frame) {
  return Complete(frame.outputs.GetPdafWindowStats(), frame, [&](std::span<const uint8_t> window) {
    // Alternative 0 is the B0 object. It can be dereferenced here because Complete() calls this
    // only off Pro and for an object that exists.
    return Z3aaPdafConversion::ConvertWindows(*std::get<0>(frame.outputs.pdaf_window_stats), window);
  });
}

Status CompleteFullFrame(const Z3aaFrameRecord& frame) {
  // The conversion takes only the statistics object, so the window passed in is ignored.
  return Complete(frame.outputs.GetPdafFullFrameStats(), frame, [&](std::span<const uint8_t>) {
    return Z3aaPdafConversion::ConvertFullFrame(*std::get<0>(frame.outputs.pdaf_full_frame_stats));
  });
}

}  // namespace

const Z3aaPipeline::Path Z3aaPdafPipeline::kPath = {
    .name = "PDAF",
    .max_contexts = kZ3aaNumPdafContexts,
    .start_of_frame = kPdafStartOfFrame,
    .end_of_frame = kPdafEndOfFrame,
    .frame_sync_answers = kPdafFrameSyncAnswers,
    .config_answers = kPdafConfigAnswers,
    .sync_offset = z3aa::PdafSyncOffset,
    .first_valid_bit = z3aa::kFirstPdafValidBit,
    .hw_enable = z3aa::kPdafHwEnable,
    .frame_id = z3aa::kPdafIfConfig,
    .enabled = &Z3aaRequirements::pdaf_pipeline_enabled,
    .input_size = &Z3aaRequirements::pdaf_input_size,
};

Z3aaPdafPipeline::Z3aaPdafPipeline(Params params) : Z3aaPipeline(kPath, GetZ3aaPdafBlocks(), std::move(params)) {}

// Both objects get the same status, and an absent one is skipped.
void Z3aaPdafPipeline::SignalOutputs(const Z3aaStatisticsOutputs& outputs, const Status& status) const {
  for (const auto& stats : {outputs.GetPdafFullFrameStats(), outputs.GetPdafWindowStats()}) {
    if (stats != nullptr) stats->Signal(status);
  }
}

// Zeros switch off all Bayer outputs but this one.
void Z3aaPdafPipeline::AddFixedDefaults(Z3aaRegisterValues& values, const Z3aaRequirements&) const {
  // This bit is inverted compared with the other enables: zero would mean that the bilateral grid
  // is on, so it has to be set explicitly.
  values.bayer.bilateral_grid_stat.SetSwBilateralGridStatBypass(true);
}

void Z3aaPdafPipeline::ProgramBatchMode(Z3aaBlockJob& job) const {
  BatchModeConfigValue& batch = job.record.values.batch_mode;
  batch.batch_mode_common.SetSwBatchModePdafEnable(true);
  // Stored as the size less one, so a batch of four is written as 3.
  batch.batch_mode_common.SetSwBatchModePdaf(job.record.batch_size() - 1);
  // Each frame of a batch gets its own output address. The loop does not run for a single frame,
  // whose batch addresses stay as they are in the record.
  for (int i = 0; job.record.batch_size() > 1 && i < job.record.batch_size(); ++i)
    batch.batch_mode_pdaf_addresses.SetSwPdafOutputBase(i, GetTapoutAddress(job.record.dma_outs[i].pdaf_stats));
  PulseBatchMode(job, batch.batch_mode_common);
  job.WriteBytes("batch_mode_pdaf_addresses", z3aa::kBatchModePdafAddresses,
                 batch.batch_mode_pdaf_addresses.GetNativeData(), batch.batch_mode_pdaf_addresses.GetNativeSize());
}

void Z3aaPdafPipeline::CheckConfiguration(const Z3aaRegisterValues& values, const Z3aaRequirements&,
                                          const CsrSwRegistersValue* global_csrs) const {
  // The on-the-fly input bit exists in the global registers and in this block, and the two must
  // agree. Without global registers there is nothing to compare.
  if (global_csrs != nullptr)
    CHECK_EQ(global_csrs->GetSwPdafOtfInputEn(), values.pdaf.pdaf_stats_config.GetSwPdafOtfInputEn());
}

Status Z3aaPdafPipeline::ValidateOutputs(const Z3aaFrameRecord& frame) const {
  const bool lacks_full_frame = frame.outputs.GetPdafFullFrameStats() == nullptr;
  const bool lacks_windows = frame.outputs.GetPdafWindowStats() == nullptr;
  const bool enabled = frame.values.pdaf.pdaf_stats_config.GetSwPdafStatsEnable();
  // Each object must be present exactly when the block is enabled. With the block on and the
  // windows missing, `lacks_windows` and `enabled` are both true, so the frame is refused. With
  // the block off, both objects must be missing.
  if (lacks_full_frame != enabled && lacks_windows != enabled) return OkStatus();
  // The first two numbers printed are 1 for a missing object, not for a present one.
  return InvalidArgumentError(fmt::format(
      "PDAF stats output buffer allocations do not match with PDAF stats block enable: {:d} and {:d} - {:d}",
      lacks_full_frame, lacks_windows, enabled));
}

Z3aaInterruptMask Z3aaPdafPipeline::GetExpectedInterrupts(const Z3aaRegisterValues& values) const {
  // An early window of zero means that no early interrupt will come; the windows are then
  // completed at the end of the frame.
  const bool has_windows = values.pdaf.pdaf_stats_config.GetSwPdafEarlyWindow() != 0;
  return ToMask(kPdafStartOfFrame) | ToMask(kPdafEndOfFrame) | (has_windows ? ToMask(kPdafEarly) : 0);
}

Status Z3aaPdafPipeline::HandleEvent(Z3aaInterrupt interrupt, Z3aaFrameRecord& frame, const Z3aaRequirements&) {
  // Decided by the expected interrupts and not the pending ones, so that the begin and the end of
  // a trace follow the same rule.
  const bool traced = trace_enabled() && (frame.expected_interrupts & ToMask(kPdafEarly)) != 0;
  if (interrupt == kPdafStartOfFrame) return OkStatus();
  if (interrupt == kPdafEarly) {
    if (traced) BeginAsyncTrace(kEarlyTrace, frame.frame_number);
    return CompleteWindows(frame);
  }

  if (traced) EndAsyncTrace(kEarlyTrace, frame.frame_number);
  // The early interrupt has not been handled although the frame is over. Its bit is cleared so
  // that the frame no longer counts as waiting for it, and the windows are completed below
  // instead.
  if ((frame.pending_interrupts & ToMask(kPdafEarly)) != 0) {
    LOG(VERBOSE) << "Received PDAF EOF interrupt but missed window interrupt. Signaling both fences.";
    frame.pending_interrupts &= ~ToMask(kPdafEarly);
  }
  const Status full_frame = CompleteFullFrame(frame);
  // Runs even if the full frame failed, so that the window fence is signalled too. It has no
  // effect when the early interrupt has already completed the windows.
  const Status windows = CompleteWindows(frame);
  // The full frame's error takes precedence when both fail.
  return full_frame.ok() ? windows : full_frame;
}

// Names the first overdue fence, with the full frame checked before the windows.
Status Z3aaPdafPipeline::CheckOutputsSignalled(const Z3aaFrameRecord& frame) const {
  if (IsPending(frame.outputs.GetPdafFullFrameStats()))
    return InternalError("PDAF Stats FullFrame fence is not signalled");
  if (IsPending(frame.outputs.GetPdafWindowStats())) return InternalError("PDAF Stats Window fence is not signalled");
  return OkStatus();
}

void Z3aaPdafPipeline::PrintRegisters(std::ostream& out, const Z3aaRegisterValues& values) const {
  values.pdaf.Print(out, 0);
}

void Z3aaPdafPipeline::PrintOutputs(std::ostream& out, const Z3aaStatisticsOutputs& outputs) const {
  PrintFenceEntry(out, "PDAF-Full-Frame", outputs.GetPdafFullFrameStats().get());
  PrintFenceEntry(out, "PDAF-Windows", outputs.GetPdafWindowStats().get());
}

}  // namespace rezaz
