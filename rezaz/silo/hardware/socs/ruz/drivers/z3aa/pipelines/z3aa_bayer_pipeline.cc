/*
 * Drives the Bayer half of the statistics engine, with the table kOutputs at its centre. Each row
 * ties an output to its enable bit, its fence, the interrupt that announces it and the work to do
 * before the fence is signalled. Validation, the expected interrupt mask, event handling and the
 * final fence check all walk this table, so they agree on what a frame produces. The rest programs
 * batch addresses, cross-checks register values that are held in more than one block, and dumps
 * images for debugging.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/pipelines/z3aa_bayer_pipeline.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/properties/property.h"
#include "rezaz/api/strings/format.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/api/util/file.h"

namespace rezaz {
namespace {

using enum Z3aaInterrupt;
using Bayer = ShadeletCsrConfigValue;
using Outputs = Z3aaStatisticsOutputs;

constexpr Property<bool> kOutputFormatterDump{"vendor.camera.debug.z3aa.outputformatter.dump", false,
                                              "writes the statistics engine's first YUV images to files"};
constexpr Property<bool> kRgbScalerDump{"vendor.camera.debug.z3aa.rgbscaler.dump", false,
                                        "writes the statistics engine's first RGB images to files"};
// Counts frames per pipeline object, not files; one frame can yield several images.
constexpr int kMaxDumpedFrames = 51;

// What a statistics object needs between its interrupt and its signal.
struct Completion {
  // The members are references into the frame record, so a Completion must not outlive the call it
  // is made for.
  const Bayer& bayer;
  const Outputs& outputs;
  const Z3aaInternalBuffers& buffers;  // that the hardware has written
  Size bayer_size;
};

// One row of the output table. The functions are plain pointers, which keeps the table constexpr,
// so the lambdas in it cannot capture anything.
struct Output {
  std::string_view name;
  Z3aaInterrupt interrupt;
  bool (*is_enabled)(const Bayer&);
  Fence* (*find_fence)(const Outputs&);  // null: not allocated
  // Runs before the fence is signalled, and its status goes into the fence. Without it the fence
  // is signalled as OK once the interrupt arrives. It may dereference its output, as HandleEvent()
  // has found a fence by then.
  Status (*complete)(const Completion&) = nullptr;
  bool is_copied = false;  // out of the buffers, so any frame of a batch will do
};

// The member is a template argument so that each instance is an ordinary function that fits
// Output::find_fence.
template <auto kMember>
Fence* FenceOf(const Outputs& outputs) {
  return outputs.*kMember != nullptr ? (outputs.*kMember)->GetFence() : nullptr;
}

// The index has to be a template argument, as a lambda that captured it would not convert to a
// function pointer.
template <int kIndex>
constexpr Output HistogramOutput(std::string_view name, Z3aaInterrupt interrupt) {
  return {name, interrupt, [](const Bayer& b) { return b.histogram[kIndex].GetSwHistogramEnable(); },
          [](const Outputs& o) { return o.rgby_histograms[kIndex] ? o.rgby_histograms[kIndex]->GetFence() : nullptr; }};
}

// Scaled images have no interrupt of their own and complete at the end of the frame. A nonzero
// input scale counts as enabled.
template <int kIndex>
constexpr Output YuvOutput(std::string_view name) {
  return {name, kBayerEndOfFrame, [](const Bayer& b) { return b.scaler.GetSwInputScale(kIndex); },
          [](const Outputs& o) {
            // Either the whole set of images or a single entry may be absent, and both count as
            // not allocated.
            return o.scaled_yuv && (*o.scaled_yuv)[kIndex] ? (*o.scaled_yuv)[kIndex]->GetFence() : nullptr;
          }};
}

// The group of a block that the revision lacks is never enabled.
constexpr Output kOutputs[] = {
    {"AE Stats", kBayerAeStats, [](const Bayer& b) { return b.post_lsc_ae_stats.GetSwAeStatsEnable(); },
     FenceOf<&Outputs::ae_stats>, [](const Completion& c) { return c.outputs.ae_stats->Validate(); }},
    {"Pre-LSC AE Stats", kBayerUaeStats, [](const Bayer& b) { return b.pre_lsc_ae_stats.GetSwAeStatsEnable(); },
     FenceOf<&Outputs::pre_lsc_ae_stats>, [](const Completion& c) { return c.outputs.pre_lsc_ae_stats->Validate(); }},
    {"UAE Stats", kBayerUaeStats, [](const Bayer& b) { return b.uae_stats.GetSwUaeStatsEnable(); },
     FenceOf<&Outputs::uae_stats>,
     [](const Completion& c) { return c.outputs.uae_stats->Convert(c.buffers.uae_stats->GetData()); }, true},
    {"AWB Stats", kBayerAwbStats, [](const Bayer& b) { return b.awb_stats.GetSwAwbStatsEnable(); },
     FenceOf<&Outputs::awb_stats>,
     [](const Completion& c) -> Status {
       // The object gets the configuration the frame was programmed with before it is validated. A
       // failed validation skips the coverage check, and its error reaches the fence.
       c.outputs.awb_stats->SetConfiguration(c.bayer.awb_stats);
       RETURN_IF_ERROR(c.outputs.awb_stats->Validate());
       c.outputs.awb_stats->CheckCoverage(c.bayer_size);
       return OkStatus();
     }},
    {"LSC Stats", kBayerLscStats, [](const Bayer& b) { return b.lsc_stats.GetSwLscStatsEnable(); },
     FenceOf<&Outputs::lsc_stats>,
     [](const Completion& c) {
       c.outputs.lsc_stats->SetConfiguration(c.bayer.lsc_stats);
       return c.outputs.lsc_stats->Validate();
     }},
    {"Motion Metering Stats", kBayerMotionMetering,
     [](const Bayer& b) { return b.wbg_bds_motion.wbg.GetSwMotionMeteringEnable(); },
     FenceOf<&Outputs::motion_metering>,
     [](const Completion& c) {
       // The enable bit in this row is read from the white balance block but the configuration
       // from the metering block; CheckConfiguration() insists that their enable bits agree.
       c.outputs.motion_metering->SetConfiguration(c.bayer.wbg_bds_motion.motion_metering);
       return c.outputs.motion_metering->Validate();
     }},
    {"Flicker Stats", kBayerFlickerStats, [](const Bayer& b) { return b.flicker_stats.GetSwFlickerStatsEnable(); },
     FenceOf<&Outputs::flicker_stats>},
    HistogramOutput<0>("Histogram0", kBayerHistogram0),
    HistogramOutput<1>("Histogram1", kBayerHistogram1),
    HistogramOutput<2>("Histogram2", kBayerHistogram2),
    {"CDAF Stats ROI", kBayerCdafPrimary, [](const Bayer& b) { return b.cdaf_stats.GetSwCdafStatsEnable(); },
     FenceOf<&Outputs::cdaf_roi_stats>,
     [](const Completion& c) {
       c.outputs.cdaf_roi_stats->SetConfiguration(c.bayer.cdaf_stats);
       return c.outputs.cdaf_roi_stats->Validate();
     }},
    {"CDAF Stats Window", kBayerCdafWindows, [](const Bayer& b) { return b.cdaf_stats.GetSwCdafStatsEnable(); },
     FenceOf<&Outputs::cdaf_window_stats>,
     [](const Completion& c) {
       // Regions and windows share one enable bit but have separate interrupts and fences.
       // ValidateOutputs() therefore wants both objects allocated or neither.
       c.outputs.cdaf_window_stats->SetConfiguration(c.bayer.cdaf_stats);
       c.buffers.af_stats->GetData();  // the grid's reader may have cached it before the windows were written
       return OkStatus();
     }},
    {"Scaled RGB", kBayerEndOfFrame, [](const Bayer& b) { return b.rgb_tapout.GetSwRgbTapoutEnable(); },
     FenceOf<&Outputs::scaled_rgb>},
    YuvOutput<0>("Scaled YVU 0"),
    YuvOutput<1>("Scaled YVU 1"),
    YuvOutput<2>("Scaled YVU 2"),
    {"Bilateral Grid Stats", kBayerEndOfFrame,
     [](const Bayer& b) { return !b.bilateral_grid_stat.GetSwBilateralGridStatBypass(); },
     FenceOf<&Outputs::bilateral_grid_stats>,
     [](const Completion& c) { return c.outputs.bilateral_grid_stats->Convert(c.buffers.bgs_stats->GetData()); }, true},
};

// A begin and its end are paired by name and frame number, so both events of a pair must use the
// same constant.
void TraceInterrupt(Z3aaInterrupt interrupt, int32_t frame_number) {
  constexpr std::string_view kFrame = "Z3aa_bayer::SOF_EOF";
  constexpr std::string_view kCdaf = "Z3aa_cdaf::RegionReady_WindowReady";
  if (interrupt == kBayerStartOfFrame) BeginAsyncTrace(kFrame, frame_number);
  if (interrupt == kBayerEndOfFrame) EndAsyncTrace(kFrame, frame_number);
  if (interrupt == kBayerCdafPrimary) BeginAsyncTrace(kCdaf, frame_number);
  if (interrupt == kBayerCdafWindows) EndAsyncTrace(kCdaf, frame_number);
}

// Fills in the addresses for a batch. The plane offsets are set once and shared by its frames,
// while each frame has its own base addresses, so the images of a batch must have the same layout.
void SetBatchAddresses(BatchModeBayerAddressesValue& addresses, const Z3aaFrameRecord& record) {
  const Bayer& bayer = record.values.bayer;
  // In bytes, with 16 bits per sample. A 256 x 192 image has planes of 98304 bytes, so the second
  // starts at 98304 and the third at 196608.
  const uint32_t rgb_plane_size =
      bayer.rgb_scaler.GetSwScaleDstWidthRgb() * bayer.rgb_scaler.GetSwScaleDstHeightRgb() * sizeof(uint16_t);
  addresses.SetSwLinearRgbP1Offset(rgb_plane_size);
  addresses.SetSwLinearRgbP2Offset(2 * rgb_plane_size);
  for (int i = 0; i < kZ3aaNumYuvOutputs; ++i) {
    // Both offsets derive from the stride of plane 0, taken over the full output height.
    const uint32_t plane_size = bayer.output_formatter[i].GetSwImageOutStride(0) * bayer.scaler.GetSwScaleDstHeight(i);
    addresses.SetSwOutputP1Offset(i, plane_size);
    addresses.SetSwOutputP2Offset(i, 2 * plane_size);
  }
  for (int i = 0; const Z3aaInternalBuffers& buffers : record.dma_outs) {
    addresses.SetSwStatsOutputBase(i, GetTapoutAddress(buffers.batch_buffer));
    addresses.SetSwCdafOutputBase(i, GetTapoutAddress(buffers.af_stats));
    addresses.SetSwMotionOutputBase(i, GetTapoutAddress(buffers.motion_metering));
    addresses.SetSwLinearRgbBase(i, GetTapoutAddress(buffers.scaled_rgb));
    addresses.SetSwOutput0Base(i, GetTapoutAddress(buffers.scaled_yuv[0]));
    addresses.SetSwOutput1Base(i, GetTapoutAddress(buffers.scaled_yuv[1]));
    // The last call advances `i`; a new address has to be set before it.
    addresses.SetSwOutput2Base(i++, GetTapoutAddress(buffers.scaled_yuv[2]));
  }
}

void DumpWindow(const Z3aaDmaBuffer& window, std::string_view what, const std::string& path) {
  // An empty window means there is no image to write, so callers need not check whether the output
  // was in use.
  if (window.Size() == 0) return;
  LOG(INFO) << "Dumping " << what << "'s output to " << path;
  const std::span<const uint8_t> bytes = window.GetData();
  // A failed write is dropped, so that a debugging aid cannot fail the frame.
  WriteFileAtomically(DevicePath(path), {reinterpret_cast<const char*>(bytes.data()), bytes.size()}).IgnoreError();
}

}  // namespace

// What the shared base class needs to know about this path, given as data: its interrupts,
// register offsets and the requirement fields to read. The PDAF pipeline fills in the same
// structure with its own values.
const Z3aaPipeline::Path Z3aaBayerPipeline::kPath = {
    .name = "Bayer",
    .max_contexts = kZ3aaNumContexts,
    .start_of_frame = kBayerStartOfFrame,
    .end_of_frame = kBayerEndOfFrame,
    .frame_sync_answers = kBayerFrameSyncAnswers,
    .config_answers = kBayerConfigAnswers,
    .sync_offset = z3aa::BayerSyncOffset,
    .first_valid_bit = 0,
    .hw_enable = z3aa::kHwEnable,
    .frame_id = z3aa::kBatchModeBayerAddresses,
    .enabled = &Z3aaRequirements::bayer_pipeline_enabled,
    .input_size = &Z3aaRequirements::bayer_input_size,
};

// The dump properties are read once here, so changing them affects only pipelines made afterwards.
Z3aaBayerPipeline::Z3aaBayerPipeline(Params params)
    : Z3aaPipeline(kPath, GetZ3aaBayerBlocks(GetZ3aaChipRevision()), std::move(params)),
      output_formatter_dump_(kOutputFormatterDump.Get()),
      rgb_scaler_dump_(kRgbScalerDump.Get()) {}

// Gives the allocated outputs one common status, whether or not their blocks are enabled.
// HandleEvent() skips fences signalled this way if an interrupt still arrives.
void Z3aaBayerPipeline::SignalOutputs(const Outputs& outputs, const Status& status) const {
  for (const Output& output : kOutputs) {
    if (Fence* fence = output.find_fence(outputs)) fence->Signal(status);
  }
}

// A frame must write something: an exposure grid over the whole input.
void Z3aaBayerPipeline::AddFixedDefaults(Z3aaRegisterValues& values, const Z3aaRequirements& requirements) const {
  constexpr Size kGrid = {64, 48};
  AeStatsConfigValue& ae = values.bayer.post_lsc_ae_stats;
  ae.SetSwAeStatsEnable(true);
  ae.SetSwAeStatsParamRoiGridWidth(kGrid.width);
  ae.SetSwAeStatsParamRoiGridHeight(kGrid.height);
  // Whole pixels, rounded down: 640 x 480 gives cells of 10 x 10, and a width of 4000 gives 62, so
  // that the grid reaches 3968.
  ae.SetSwAeStatsParamRoiCellWidth(requirements.bayer_input_size.width / kGrid.width);
  ae.SetSwAeStatsParamRoiCellHeight(requirements.bayer_input_size.height / kGrid.height);
  // The lens shading block holds a second copy of the enable bit, and CheckConfiguration() is
  // fatal when the two differ.
  values.bayer.lsc_config.SetSwAeStatsEnable(true);
}

void Z3aaBayerPipeline::ProgramBatchMode(Z3aaBlockJob& job) const {
  BatchModeConfigValue& batch = job.record.values.batch_mode;
  batch.batch_mode_common.SetSwBatchModeBayerEnable(true);
  // The register holds the batch size less one, so a single frame is 0 and a batch of four is 3.
  batch.batch_mode_common.SetSwBatchModeBayer(job.record.batch_size() - 1);
  // A single frame leaves the batch addresses as they are in the record; the block is written
  // below either way.
  if (job.record.batch_size() > 1) SetBatchAddresses(batch.batch_mode_bayer_addresses, job.record);
  PulseBatchMode(job, batch.batch_mode_common);
  job.WriteBytes("batch_mode_bayer_addresses", z3aa::kBatchModeBayerAddresses,
                 batch.batch_mode_bayer_addresses.GetNativeData(), batch.batch_mode_bayer_addresses.GetNativeSize());
}

// Guards against register values that contradict each other. Several enable bits exist both in the
// block concerned and in the one feeding it, and whoever changes one must change the other. A
// mismatch is a programming error and therefore fatal, unlike the bad buffer sets that
// ValidateOutputs() reports as a status.
void Z3aaBayerPipeline::CheckConfiguration(const Z3aaRegisterValues& values, const Z3aaRequirements& requirements,
                                           const CsrSwRegistersValue* global_csrs) const {
  const Bayer& bayer = values.bayer;
  // The Pro revision is exempt from this comparison.
  if (!IsZ3aaPro()) CHECK_EQ(bayer.lsc_config.GetSwUaeStatsEnable(), bayer.uae_stats.GetSwUaeStatsEnable());
  CHECK_EQ(bayer.lsc_config.GetSwAwbStatsEnable(), bayer.awb_stats.GetSwAwbStatsEnable());
  CHECK_EQ(bayer.lsc_config.GetSwFlickerStatsEnable(), bayer.flicker_stats.GetSwFlickerStatsEnable());
  CHECK_EQ(bayer.lsc_config.GetSwAeStatsEnable(), bayer.post_lsc_ae_stats.GetSwAeStatsEnable());
  CHECK_EQ(bayer.lsc_config.GetSwCdafStatsEnable(), bayer.cdaf_stats.GetSwCdafStatsEnable());
  for (int i = 0; i < kZ3aaNumHistograms; ++i) {
    CHECK_EQ(bayer.lsc_config.GetSwHistogramEnable(i), bayer.histogram[i].GetSwHistogramEnable())
        << "Mismatched histogram " << i << " settings";
  }
  CHECK_EQ(bayer.frame_config.GetSwSparsePdEnable(), bayer.sparse_pd.GetSwSparsePdEnable());
  CHECK_EQ(bayer.dpc_config.GetSwSparsePdEnable(), bayer.sparse_pd.GetSwSparsePdEnable());
  CHECK_EQ(bayer.wbg_bds_motion.wbg.GetSwMotionMeteringEnable(),
           bayer.wbg_bds_motion.motion_metering.GetSwMotionMeteringEnable());
  // Without global registers there is nothing to compare the frame input with.
  if (global_csrs != nullptr) {
    CHECK_EQ(global_csrs->GetSwFrameInSize(), bayer.frame_config.GetSwFrameInSize());
    CHECK_EQ(global_csrs->GetSwFrameInBase(), bayer.frame_config.GetSwFrameInBase());
  }
  CHECK_EQ(requirements.bayer_pipeline_enabled, bayer.frame_config.GetSwBayerEnable());
  // The required shift depends on the source: 1 when the input is read by DMA, otherwise 5. The
  // unary plus promotes a narrow integer to int for the comparison.
  CHECK_EQ(+bayer.frame_config.GetSwFramePfShift(), requirements.bayer_input_dma ? 1 : 5);
  CHECK(bayer.rgb_scaler.GetSwInputScaleRgb()) << "RGB scaler must be enabled due to a HW bug!";
  CHECK(!bayer.rgb_tapout.GetSwRgbTapoutFormat()) << "The RGB tapout must be planar";
}

Status Z3aaBayerPipeline::ValidateOutputs(const Z3aaFrameRecord& frame) const {
  for (const Output& output : kOutputs) {
    // Refuses both kinds of mismatch: an enabled block without a buffer, and a buffer whose block
    // is off and whose fence would get no result. The first one found is reported.
    if (output.is_enabled(frame.values.bayer) == (output.find_fence(frame.outputs) != nullptr)) continue;
    return InvalidArgumentError(
        fmt::format("{0} output buffer allocation does not match with {0} block enable.", output.name));
  }
  return OkStatus();
}

Z3aaInterruptMask Z3aaBayerPipeline::GetExpectedInterrupts(const Z3aaRegisterValues& values) const {
  Z3aaInterruptMask mask = ToMask(kBayerStartOfFrame) | ToMask(kBayerEndOfFrame);
  // Outputs can share an interrupt, as the pre-LSC AE and UAE statistics do, and then add only one
  // bit. Those that complete at the end of the frame add none, since that bit is always set.
  for (const Output& output : kOutputs) mask |= output.is_enabled(values.bayer) ? ToMask(output.interrupt) : 0;
  return mask;
}

// Completes the outputs announced by this interrupt. Every matching output is handled even after
// one has failed, so that its waiters are released; the first failure is returned.
Status Z3aaBayerPipeline::HandleEvent(Z3aaInterrupt interrupt, Z3aaFrameRecord& frame,
                                      const Z3aaRequirements& requirements) {
  if (trace_enabled()) TraceInterrupt(interrupt, frame.frame_number);
  // The outputs lie in the buffers of a batch's first half.
  const int32_t index = frame.sof_sync.batch_index;
  // A batch of four has its outputs at indices 0 and 1. The maximum keeps index 0 valid for a
  // single frame, where half the batch rounds down to 0.
  const bool in_first_half = index < std::max(frame.batch_size() / 2, 1);
  Status first_error;
  for (const Output& output : kOutputs) {
    Fence* const fence = output.interrupt == interrupt ? output.find_fence(frame.outputs) : nullptr;
    // Skips outputs that were not allocated and those already signalled, so a repeated interrupt
    // does not complete an output twice.
    if (fence == nullptr || fence->IsSignaled()) continue;
    // A negative index must be caught before dma_outs is indexed below. In the second half of a
    // batch only copied outputs can still be completed; for the others the waiters get an error,
    // though the method itself does not report one.
    if (index < 0 || !(in_first_half || output.is_copied)) {
      fence->Signal(DeadlineExceededError("SW is dropping this frame due to batch misalignment."));
      continue;
    }
    const Completion completion = {frame.values.bayer, frame.outputs, frame.dma_outs[index],
                                   requirements.bayer_input_size};
    const Status status = output.complete != nullptr ? output.complete(completion) : OkStatus();
    // Must follow complete(), because a waiter may read the statistics as soon as the fence is
    // signalled.
    fence->Signal(status);
    if (first_error.ok()) first_error = status;
  }
  if (interrupt == kBayerEndOfFrame) DumpImages(frame);
  return first_error;
}

Status Z3aaBayerPipeline::CheckOutputsSignalled(const Z3aaFrameRecord& frame) const {
  for (const Output& output : kOutputs) {
    // An output that was not allocated has no fence and cannot be overdue.
    if (const Fence* fence = output.find_fence(frame.outputs); fence != nullptr && !fence->IsSignaled())
      return InternalError(fmt::format("{} fence is not signalled", output.name));
  }
  return OkStatus();
}

void Z3aaBayerPipeline::PrintRegisters(std::ostream& out, const Z3aaRegisterValues& values) const {
  values.bayer.Print(out, 0);
}

void Z3aaBayerPipeline::PrintOutputs(std::ostream& out, const Outputs& outputs) const {
  // The phase detection fences are left to the PDAF pipeline, which prints its own.
  PrintStatisticsFenceStatus(out, outputs, /*include_pdaf=*/false);
}

void Z3aaBayerPipeline::DumpImages(const Z3aaFrameRecord& frame) {
  // The counter stops at the limit, and frames are not counted while both dumps are off.
  if ((!output_formatter_dump_ && !rgb_scaler_dump_) || dumped_frames_ == kMaxDumpedFrames) return;
  ++dumped_frames_;
  const std::string stem = fmt::format("/data/vendor/camera/z3aa_{}__frame_{}", GetId(), frame.frame_number);
  const Bayer& bayer = frame.values.bayer;
  // With the flag off the loop ends before its first round, leaving just the RGB image below.
  for (int i = 0; output_formatter_dump_ && i < kZ3aaNumYuvOutputs; ++i) {
    constexpr std::string_view kExtensions[] = {"rgba", "yuv422", "yuv420", "mono", "rgb"};
    // Picks the file extension; format values of 4 and above share the last one, which keeps the
    // index inside the array.
    const int format = std::min<int>(bayer.output_formatter[i].GetSwOutputFormatterFormFormat(), 4);
    // Only the first frame of a batch is written, and outputs that are off are skipped by
    // DumpWindow() if their window is empty.
    DumpWindow(*frame.dma_outs.front().scaled_yuv[i], fmt::format("output formatter {}", i),
               fmt::format("{}_{}__{}x{}.{}", stem, i, bayer.scaler.GetSwScaleDstWidth(i),
                           bayer.scaler.GetSwScaleDstHeight(i), kExtensions[format]));
  }
  if (rgb_scaler_dump_) DumpWindow(*frame.dma_outs.front().scaled_rgb, "rgb scaler", stem + ".rgb");
}

}  // namespace rezaz
