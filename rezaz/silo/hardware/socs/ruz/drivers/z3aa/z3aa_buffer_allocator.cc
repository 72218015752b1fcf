/*
 * Works out which statistics and scaled images the Z3AA engine writes for a frame, and makes the
 * memory and the output objects for them. A descriptor is built from a request or from register
 * values, and both ways end in Complete, which applies the limits of the chip and the context.
 * GetTapoutSpecs turns the descriptor into a list of sizes and places that allocation and size
 * accounting share, so that the two agree. The output objects are then laid over the allocated
 * buffers, so both steps need the same descriptor.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/z3aa_buffer_allocator.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "rezaz/api/memory/allocation_spec.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/memory/make_image.h"
#include "rezaz/qmis/qmis_client.h"
#include "rezaz/silo/hardware/socs/common/drivers/z3aa_lmp_constants.h"
#include "rezaz/silo/hardware/socs/ruz/registers/ruz_z3aa_generic_regvals.h"

namespace rezaz {
namespace {

constexpr int kBgsCellSize = 16;  // pixels of the scaled RGB image
constexpr int kLscRegions = 64 * 48;
constexpr int kHistogramBinDepth = 32;

// Rounds up to a whole number of stride units and leaves an exact multiple alone. If the unit were
// 64, a width of 100 would give 128, and 128 would stay 128.
uint32_t GetYuvStride(uint32_t width) {
  return (width + kZ3aaLmpHwBufferStride - 1) / kZ3aaLmpHwBufferStride * kZ3aaLmpHwBufferStride;
}

// An absent grid counts as 0 regions, so callers can fill in the count without first testing
// whether the statistics are on.
int32_t CountRegions(const std::optional<rezaz_api::AeStatsGridBlockConfig>& grid) {
  return grid ? grid->grid_width * grid->grid_height : 0;
}

int32_t CountRegions(const AeStatsConfigValue& grid) {
  return grid.GetSwAeStatsParamRoiGridWidth() * grid.GetSwAeStatsParamRoiGridHeight();
}

// The sizes follow from the patterns, the offset and the input size, whether or not sparse PD is
// enabled. Without a Bayer pipeline they stay 0 and the patterns are not looked at, so they cannot
// make the descriptor fail.
Status FillSparsePdSizes(const Z3aaRequirements& context, Z3aaBufferDescriptor& descriptor) {
  if (!context.bayer_pipeline_enabled) return OkStatus();
  ASSIGN_OR_RETURN(
      descriptor.left_sparse_pd_size,
      GetSparsePdStatsSize(context.sparse_pd_left_pattern, context.sparse_pd_offset, context.bayer_input_size));
  ASSIGN_OR_RETURN(
      descriptor.right_sparse_pd_size,
      GetSparsePdStatsSize(context.sparse_pd_right_pattern, context.sparse_pd_offset, context.bayer_input_size));
  return OkStatus();
}

// Adds what the chip and the context decide.
StatusOr<Z3aaBufferDescriptor> Complete(Z3aaBufferDescriptor descriptor, const Z3aaRequirements& context) {
  // Taken out first because the next line may reset the whole descriptor. PDAF has a pipeline of
  // its own and must survive a context without Bayer.
  std::optional<rezaz_api::PdafStatsConfig> pdaf_config = std::move(descriptor.pdaf_config);
  // Drops all the rest that was asked for, including the scaled images and the framework's ids, so
  // no buffers are made for them later.
  if (!context.bayer_pipeline_enabled) descriptor = {};
  descriptor.pdaf_config = context.pdaf_pipeline_enabled ? std::move(pdaf_config) : std::nullopt;
  // Keeps the flag and the config in step. AssignPdafStatistics insists on a config and is entered
  // only when this flag is set.
  descriptor.pdaf_stats_enabled = descriptor.pdaf_config.has_value();

  const bool is_pro = GetZ3aaChipRevision() == Z3aaChipRevision::kPro;
  // A Pro loses the UAE statistics and any other revision loses the pre-LSC AE ones. The &= can
  // only turn something off, so nothing appears that was not requested.
  descriptor.uae_stats_enabled &= !is_pro;
  descriptor.pre_lsc_ae_stats_enabled &= is_pro;
  // This and the next two fields are set after the reset, so they also hold for a context with
  // PDAF alone. An input of 3000 rows gives 1500 flicker values.
  descriptor.flicker_stats_param = context.bayer_input_size.height / 2;
  descriptor.bayer_size = context.bayer_input_size;
  descriptor.batch_mode = context.batch_size > 1;
  RETURN_IF_ERROR(FillSparsePdSizes(context, descriptor));
  return descriptor;
}

rezaz_api::PdafStatsConfig ReadPdafConfig(const PdafStatsConfigValue& registers) {
  const int cells_per_requested_cell = GetZ3aaLmpConstants().pdaf_width_downsample_factor;
  rezaz_api::PdafStatsConfig config;
  config.setting.disparity_range_base = registers.GetSwPdafDisparityRangeStart();
  config.setting.disparity_range_extent = registers.GetSwPdafDisparityRangeExtent();
  // Entry 0 keeps its defaults and register window i goes to entry i + 1. Three windows thus make
  // four entries, of which 1 to 3 are filled. The cap keeps the loop from reading registers of
  // windows beyond kMaxWindows.
  config.rois.resize(1 + std::min<int>(registers.GetSwPdafNumWindows(), Z3aaPdafHwGridStats::kMaxWindows));
  for (int i = 0; i + 1 < std::ssize(config.rois); ++i) {
    rezaz_api::PdafRoi& roi = config.rois[i + 1];
    // The registers hold a multiple of the requested grid: a count of 32 with a factor of 2 is
    // read back as 16.
    roi.grid_width = registers.GetSwPdafStatsWindowsNumColTiles(i) / cells_per_requested_cell;
    roi.grid_height = registers.GetSwPdafStatsWindowsNumRowTiles(i) / cells_per_requested_cell;
    roi.cell_width = registers.GetSwPdafStatsWindowsTileWidth(i);
    roi.cell_height = registers.GetSwPdafStatsWindowsTileHeight(i);
    roi.start_x = registers.GetSwPdafStatsWindowsRoiX(i);
    roi.start_y = registers.GetSwPdafStatsWindowsRoiY(i);
  }
  return config;
}

void ReadScaledOutputs(const ShadeletCsrConfigValue& bayer, Z3aaBufferDescriptor& descriptor) {
  descriptor.scaled_rgb.enabled = bayer.rgb_tapout.GetSwRgbTapoutEnable();
  descriptor.scaled_rgb.width = bayer.rgb_scaler.GetSwScaleDstWidthRgb();
  descriptor.scaled_rgb.stride = bayer.rgb_tapout.GetSwRgbTapoutStride();
  descriptor.scaled_rgb.height = bayer.rgb_scaler.GetSwScaleDstHeightRgb();
  for (int i = 0; Z3aaYuvScalerOutput & output : descriptor.scaled_yuv) {
    output.enabled = bayer.scaler.GetSwInputScale(i);
    output.width = bayer.scaler.GetSwScaleDstWidth(i);
    // Computed rather than read from a register, so it always passes the stride check in
    // GetScaledYuvBufferSize.
    output.stride = GetYuvStride(output.width);
    // The index moves on inside this last statement. A line added below it would already see the
    // next output's index.
    output.height = bayer.scaler.GetSwScaleDstHeight(i++);
  }
}

// One kind of statistics in memory.
struct TapoutSpec {
  std::string_view name;
  Z3aaInternalBuffers::Slot* target;  // null for padding
  bool enabled;
  // In bytes. It is also the step to the next tapout inside the batch buffer.
  uint32_t size;
  bool in_batch_buffer = true;  // which keeps the place of one that is not enabled
};

// In the order in which the hardware lays out the batch buffer.
std::vector<TapoutSpec> GetTapoutSpecs(const Z3aaBufferDescriptor& d, Z3aaInternalBuffers& buffers) {
  // The specs keep pointers into `buffers`, which therefore has to stay in place for as long as
  // the list is used.
  const Z3aaConstants& chip = GetZ3aaConstants();
  // A batch reserves a fixed size for each side, whatever the pattern needs. Otherwise the size is
  // the exact one from the descriptor.
  const auto sparse_pd_size = [&](uint32_t size) { return d.batch_mode ? chip.sparse_pd_batch_stats_size : size; };
  std::vector<TapoutSpec> tapouts = {
      {"AWB Stats", &buffers.awb_stats, d.awb_stats_enabled, chip.awb_lsc_stats_size},
      {"LSC Stats", &buffers.lsc_stats, d.lsc_stats_enabled, chip.awb_lsc_stats_size},
      {"RGBY Histogram 0", &buffers.rgby_histogram[0], d.rgby_histogram_enabled[0], chip.rgby_histogram_size},
      {"RGBY Histogram 1", &buffers.rgby_histogram[1], d.rgby_histogram_enabled[1], chip.rgby_histogram_size},
      {"RGBY Histogram 2", &buffers.rgby_histogram[2], d.rgby_histogram_enabled[2], chip.rgby_histogram_size},
      {"Flicker Stats", &buffers.flicker_stats, d.flicker_stats_enabled, chip.flicker_stats_size},
      {"AE Stats", &buffers.ae_stats, d.ae_stats_enabled, chip.ae_stats_size},
      {"Left Sparse PD Stats", &buffers.left_sparse_pd_stats, d.sparse_pd_enabled,
       sparse_pd_size(d.left_sparse_pd_size)},
      {"Right Sparse PD Stats", &buffers.right_sparse_pd_stats, d.sparse_pd_enabled,
       sparse_pd_size(d.right_sparse_pd_size)},
      {"Pre-LSC AE Stats", &buffers.pre_lsc_ae_stats, d.pre_lsc_ae_stats_enabled, chip.pre_lsc_ae_stats_size},
      {"UAE Stats", &buffers.uae_stats, d.uae_stats_enabled, chip.uae_stats_size},
      {"UAE Stats batch-mode padding", nullptr, false, chip.uae_batch_padding_size},
      {"BGS Stats", &buffers.bgs_stats, d.bgs_stats_enabled, chip.bgs_stats_size},
      {"PDAF Stats", &buffers.pdaf_stats, d.pdaf_stats_enabled, chip.pdaf_stats_size, false},
      {"CDAF Stats", &buffers.af_stats, d.cdaf_stats_enabled, chip.cdaf_stats_size, false},
      {"Motion Metering Stats", &buffers.motion_metering, d.motion_metering_enabled, chip.motion_metering_stats_size,
       false},
  };
  // Walks from the back to find where the batch buffer ends. A disabled tapout keeps its place
  // only if an enabled one follows it there. With just AWB and flicker enabled in a batch, LSC and
  // the three histograms remain as gaps, while AE and what comes after it get no place. Outside
  // batch mode this stays false, so each enabled tapout gets a buffer of its own.
  bool batch_buffer_reaches_here = false;
  for (auto tapout = tapouts.rbegin(); tapout != tapouts.rend(); ++tapout) {
    // Done before the flag below is updated, so that an empty tapout cannot lengthen the batch
    // buffer. It also avoids a separate allocation of 0 bytes.
    if (tapout->enabled && tapout->size == 0) {
      LOG(INFO) << "Disabling buffer tapout " << tapout->name << " because its size was 0 bytes";
      tapout->enabled = false;
    }
    batch_buffer_reaches_here |= d.batch_mode && tapout->in_batch_buffer && tapout->enabled;
    tapout->in_batch_buffer &= batch_buffer_reaches_here;
  }
  return tapouts;
}

int32_t GetScaledYuvBufferSize(const Z3aaYuvScalerOutput& settings) {
  if (!settings.enabled) return 0;
  const uint32_t yuv_scaler_output_stride = GetYuvStride(settings.width);
  // AssignImages takes the image width from the same rounding. With another stride the buffer and
  // its image would disagree about the length of a row.
  CHECK_EQ(settings.stride, yuv_scaler_output_stride);
  // One full plane and two chroma planes of a quarter each: a stride of 640 and 480 rows give
  // 307200 * 3 / 2 = 460800 bytes. The multiplication has to come first, because 3 / 2 alone is 1
  // in integers.
  return settings.stride * settings.height * 3 / 2;
}

int32_t GetScaledRgbBufferSize(const Z3aaRgbScalerOutput& settings) {
  // Three 16-bit samples for each pixel, so 160 x 120 takes 115200 bytes. The 0 for a disabled
  // output tells AllocateInternalBuffers to skip it.
  return settings.enabled ? settings.width * settings.height * 3 * sizeof(uint16_t) : 0;
}

// Makes `output` with T::Create(arguments...) if it is enabled.
template <typename T, typename... Arguments>
Status Assign(bool enabled, std::string_view name, std::shared_ptr<T>& output, const Arguments&... arguments) {
  // A disabled output stays as it was, which is null in a fresh Z3aaStatisticsOutputs, and its
  // arguments are not used. They may then hold defaults or a buffer that was not allocated.
  if (!enabled) return OkStatus();
  ASSIGN_OR_RETURN(output, T::Create(arguments...), "Failed to allocate " << name << " buffer.");
  return OkStatus();
}

Status AssignBayerStatistics(const Z3aaBufferDescriptor& d, const Z3aaInternalBuffers& buffers,
                             Z3aaStatisticsOutputs& outputs) {
  for (int i = 0; i < kZ3aaNumHistograms; ++i) {
    // The clamp keeps the shift within 32 bits. An exponent of 8 gives 256 bins, a negative one
    // gives 1 bin, and one above 31 is treated as 31.
    const uint32_t bins = 1u << std::clamp(d.rgby_histogram_bins_log2[i], 0, 31);
    RETURN_IF_ERROR(Assign(d.rgby_histogram_enabled[i], "rgby_histogram", outputs.rgby_histograms[i],
                           buffers.rgby_histogram[i], bins, kHistogramBinDepth));
  }
  RETURN_IF_ERROR(Assign(d.lsc_stats_enabled, "lsc_stats", outputs.lsc_stats, buffers.lsc_stats, kLscRegions));
  RETURN_IF_ERROR(Assign(d.ae_stats_enabled, "ae_stats", outputs.ae_stats, buffers.ae_stats, d.ae_stats_num_regions));
  RETURN_IF_ERROR(Assign(d.pre_lsc_ae_stats_enabled, "pre_lsc_ae_stats", outputs.pre_lsc_ae_stats,
                         buffers.pre_lsc_ae_stats, d.pre_lsc_ae_stats_num_regions));
  // Gets only the grid size and no internal buffer, as do the bilateral grid statistics at the
  // end.
  RETURN_IF_ERROR(Assign(d.uae_stats_enabled, "uae_stats", outputs.uae_stats, d.uae_grid_width, d.uae_grid_height));
  RETURN_IF_ERROR(Assign(d.flicker_stats_enabled, "flicker_stats", outputs.flicker_stats, buffers.flicker_stats,
                         d.flicker_stats_param));
  RETURN_IF_ERROR(Assign(d.motion_metering_enabled, "motion_metering", outputs.motion_metering, buffers.motion_metering,
                         d.motion_metering_grid_width, d.motion_metering_grid_height));
  RETURN_IF_ERROR(
      Assign(d.awb_stats_enabled, "awb_stats", outputs.awb_stats, buffers.awb_stats, d.awb_stats_num_regions));
  // The grid here and the windows below are two views of the same buffer, so a single CDAF flag
  // governs both.
  RETURN_IF_ERROR(Assign(d.cdaf_stats_enabled, "af_stats", outputs.cdaf_roi_stats, buffers.af_stats,
                         d.cdaf_roi_grid_width, d.cdaf_roi_grid_height));
  RETURN_IF_ERROR(
      Assign(d.cdaf_stats_enabled, "af_stats", outputs.cdaf_window_stats, buffers.af_stats, d.cdaf_window_count));
  return Assign(d.bgs_stats_enabled, "bgs_stats", outputs.bilateral_grid_stats, d.bgs_grid_width, d.bgs_grid_height);
}

Status AssignPdafStatistics(const Z3aaBufferDescriptor& descriptor, const Z3aaInternalBuffers& buffers,
                            Z3aaStatisticsOutputs& outputs) {
  CHECK(descriptor.pdaf_config.has_value());
  const rezaz_api::PdafStatsConfig& config = *descriptor.pdaf_config;
  // On a Pro both objects lie over the hardware's buffer. On other revisions only the full-frame
  // one does, and the window statistics are made from the config alone.
  if (GetZ3aaChipRevision() == Z3aaChipRevision::kPro) {
    ASSIGN_OR_RETURN(outputs.pdaf_full_frame_stats,
                     Z3aaPdafHwStatistics::CreateFullFrame(config, descriptor.bayer_size, buffers.pdaf_stats));
    ASSIGN_OR_RETURN(outputs.pdaf_window_stats, Z3aaPdafHwStatistics::CreateWindows(config, buffers.pdaf_stats));
  } else {
    ASSIGN_OR_RETURN(outputs.pdaf_full_frame_stats,
                     Z3aaPdafFullFrameStatistics::Create(config, descriptor.bayer_size, buffers.pdaf_stats));
    ASSIGN_OR_RETURN(outputs.pdaf_window_stats, Z3aaPdafStatistics::CreateWindows(config));
  }
  return OkStatus();
}

Status AssignImages(const Z3aaBufferDescriptor& descriptor, const Z3aaInternalBuffers& buffers,
                    Z3aaStatisticsOutputs& outputs) {
  // The buffer's size decides, not the descriptor's flag. With a size of 0 the output gets no
  // image and no error is raised.
  if (buffers.scaled_rgb->Size() != 0) {
    const Size size = {descriptor.scaled_rgb.width, descriptor.scaled_rgb.height};
    ASSIGN_OR_RETURN(outputs.scaled_rgb,
                     MakePrivateFormatImage(size, descriptor.image_properties, buffers.scaled_rgb->buffer()),
                     "Z3AA erred making scaled RGB image");
  }
  for (int i = 0; i < kZ3aaNumYuvOutputs; ++i) {
    if (buffers.scaled_yuv[i]->Size() == 0) continue;
    // Made for the first YUV output in use, so the pointer stays null when there is none.
    // Otherwise the entries of unused outputs stay empty, and readers have to test each entry as
    // well.
    if (outputs.scaled_yuv == nullptr) outputs.scaled_yuv = std::make_shared<Z3aaStatisticsOutputs::YuvImages>();
    const Z3aaYuvScalerOutput& settings = descriptor.scaled_yuv[i];
    // The image is as wide as the padded row, not as the scaler's output, so that its planes line
    // up with the rows in memory. Its last columns can therefore be padding.
    const Size size = {static_cast<int32_t>(GetYuvStride(settings.width)), static_cast<int32_t>(settings.height)};
    ASSIGN_OR_RETURN((*outputs.scaled_yuv)[i],
                     MakeYuv420Image(size, descriptor.image_properties, buffers.scaled_yuv[i]->buffer()),
                     "Z3AA erred making scaled YUV image");
  }
  return OkStatus();
}

}  // namespace

StatusOr<Z3aaBufferDescriptor> Z3aaBufferAllocator::MakeBufferDescriptor(const Z3aaFrame& frame,
                                                                         const Z3aaRequirements& context) {
  Z3aaBufferDescriptor descriptor;
  descriptor.lsc_stats_enabled = frame.tuning.lsc_stats != nullptr;
  descriptor.ae_stats_enabled = frame.ae.grid.has_value();
  descriptor.ae_stats_num_regions = CountRegions(frame.ae.grid);
  descriptor.awb_stats_enabled = frame.awb.has_value();
  descriptor.awb_stats_num_regions = CountRegions(frame.awb);
  descriptor.pre_lsc_ae_stats_enabled = frame.ae.pre_lsc_grid.has_value();
  descriptor.pre_lsc_ae_stats_num_regions = CountRegions(frame.ae.pre_lsc_grid);
  if (const auto& grid = frame.ae.unclipped_grid) {
    descriptor.uae_stats_enabled = true;
    descriptor.uae_grid_width = grid->grid_width;
    descriptor.uae_grid_height = grid->grid_height;
  }
  for (int i = 0; i < kZ3aaNumHistograms; ++i) {
    descriptor.rgby_histogram_enabled[i] = frame.ae.histograms[i].has_value();
    // Without a histogram the exponent stays 0, which is harmless because Assign does nothing for
    // a disabled output.
    if (frame.ae.histograms[i]) descriptor.rgby_histogram_bins_log2[i] = frame.ae.histograms[i]->num_bins_log2;
  }
  // Being present is not enough here, since the flicker settings carry a switch of their own.
  descriptor.flicker_stats_enabled = frame.ae.flicker && frame.ae.flicker->enabled;
  descriptor.pdaf_config = frame.pdaf;
  if (frame.cdaf) {
    descriptor.cdaf_stats_enabled = true;
    descriptor.cdaf_roi_grid_width = frame.cdaf->grid_width;
    descriptor.cdaf_roi_grid_height = frame.cdaf->grid_height;
    // Windows beyond the limit are dropped without an error, so the output can hold fewer windows
    // than the request named.
    descriptor.cdaf_window_count = std::min<int32_t>(frame.cdaf->windows.size(), kZ3aaMaxCdafWindows);
  }
  descriptor.bgs_stats_enabled = frame.lightness.has_value();
  // Only whole cells count: 645 pixels / 16 gives 40 cells. The grid is filled in even when the
  // statistics are off.
  descriptor.bgs_grid_width = frame.rgb_scaler.width / kBgsCellSize;
  descriptor.bgs_grid_height = frame.rgb_scaler.height / kBgsCellSize;
  if (const auto& grid = frame.ae.motion_metering) {
    descriptor.motion_metering_enabled = true;
    // Only the columns are capped; the number of rows is taken over as requested.
    descriptor.motion_metering_grid_width = std::min<int32_t>(grid->grid_width, kZ3aaMaxMotionColumns);
    descriptor.motion_metering_grid_height = grid->grid_height;
  }
  descriptor.sparse_pd_enabled = frame.sparse_pd_enabled;
  // Without a stream id all three fields stay empty. No output index can then match in
  // AllocateInternalBuffers, and each YUV output gets an internal buffer.
  if (context.framework_yuv_stream_id) {
    descriptor.framework_yuv_stream_id = context.framework_yuv_stream_id;
    descriptor.framework_yuv_output_index = context.framework_yuv_output_index;
    descriptor.framework_request_id = frame.framework_request_id;
  }
  descriptor.scaled_rgb = frame.rgb_scaler;
  descriptor.scaled_yuv = frame.yuv_scalers;
  descriptor.image_properties = frame.image_properties;
  return Complete(std::move(descriptor), context);
}

StatusOr<Z3aaBufferDescriptor> Z3aaBufferAllocator::MakeDefaultBufferDescriptor(const ShadeletCsrConfigValue& bayer,
                                                                                const PdafCsrConfigValue& pdaf,
                                                                                const Z3aaRequirements& context) {
  Z3aaBufferDescriptor descriptor;
  descriptor.lsc_stats_enabled = bayer.lsc_stats.GetSwLscStatsEnable();
  descriptor.ae_stats_enabled = bayer.post_lsc_ae_stats.GetSwAeStatsEnable();
  descriptor.ae_stats_num_regions = CountRegions(bayer.post_lsc_ae_stats);
  descriptor.awb_stats_enabled = bayer.awb_stats.GetSwAwbStatsEnable();
  descriptor.awb_stats_num_regions =
      bayer.awb_stats.GetSwAwbStatsParamRoiGridWidth() * bayer.awb_stats.GetSwAwbStatsParamRoiGridHeight();
  descriptor.uae_stats_enabled = bayer.uae_stats.GetSwUaeStatsEnable();
  descriptor.uae_grid_width = bayer.uae_stats.GetSwUaeStatsRoiGridWidth();
  descriptor.uae_grid_height = bayer.uae_stats.GetSwUaeStatsRoiGridHeight();
  descriptor.pre_lsc_ae_stats_enabled = bayer.pre_lsc_ae_stats.GetSwAeStatsEnable();
  descriptor.pre_lsc_ae_stats_num_regions = CountRegions(bayer.pre_lsc_ae_stats);
  for (int i = 0; i < kZ3aaNumHistograms; ++i) {
    descriptor.rgby_histogram_enabled[i] = bayer.histogram[i].GetSwHistogramEnable();
    descriptor.rgby_histogram_bins_log2[i] = bayer.histogram[i].GetSwHistogramParamNumBinsLog2();
  }
  descriptor.flicker_stats_enabled = bayer.flicker_stats.GetSwFlickerStatsEnable();
  // The presence of a config is what turns PDAF on, as Complete derives the flag from it. No flag
  // is set here for that reason.
  if (pdaf.pdaf_stats_config.GetSwPdafStatsEnable()) descriptor.pdaf_config = ReadPdafConfig(pdaf.pdaf_stats_config);
  descriptor.cdaf_stats_enabled = bayer.cdaf_stats.GetSwCdafStatsEnable();
  descriptor.cdaf_roi_grid_width = bayer.cdaf_stats.GetSwCdafStatsGridWidth();
  descriptor.cdaf_roi_grid_height = bayer.cdaf_stats.GetSwCdafStatsGridHeight();
  descriptor.cdaf_window_count = bayer.cdaf_stats.GetSwCdafStatsNumWin();
  // The register holds a bypass bit, so its sense is inverted, unlike the enable bits around it.
  descriptor.bgs_stats_enabled = !bayer.bilateral_grid_stat.GetSwBilateralGridStatBypass();
  descriptor.bgs_grid_width = bayer.bilateral_grid_stat.GetSwBilateralGridStatGridWidth();
  descriptor.bgs_grid_height = bayer.bilateral_grid_stat.GetSwBilateralGridStatGridHeight();
  if (const MotionMeteringConfigValue& motion = bayer.wbg_bds_motion.motion_metering;
      motion.GetSwMotionMeteringEnable()) {
    descriptor.motion_metering_enabled = true;
    descriptor.motion_metering_grid_width = motion.GetSwMotionRoiGridWidth();
    descriptor.motion_metering_grid_height = motion.GetSwMotionRoiGridHeight();
  }
  descriptor.sparse_pd_enabled = bayer.sparse_pd.GetSwSparsePdEnable();
  ReadScaledOutputs(bayer, descriptor);
  return Complete(std::move(descriptor), context);
}

StatusOr<Z3aaInternalBuffers> Z3aaBufferAllocator::AllocateInternalBuffers(
    Allocator* allocator, const Z3aaBufferDescriptor& descriptor) const {
  CHECK(allocator != nullptr) << "allocator is nullptr";
  Z3aaInternalBuffers buffers;
  const std::vector<TapoutSpec> tapouts = GetTapoutSpecs(descriptor, buffers);
  int32_t batch_buffer_size = 0;
  // Gaps left by disabled tapouts count too, so that the offsets handed out below stay within the
  // buffer. Outside batch mode the sum is 0 and no batch buffer is made.
  for (const TapoutSpec& tapout : tapouts) batch_buffer_size += tapout.in_batch_buffer ? tapout.size : 0;
  if (batch_buffer_size > 0) {
    ASSIGN_OR_RETURN(buffers.batch_buffer, AllocateInternalBuffer(*allocator, batch_buffer_size, false));
  }

  // The offset also advances over gaps. With AWB and flicker enabled in a batch, flicker starts
  // after two AWB/LSC sizes and three histogram sizes, although LSC and the histograms are off.
  for (int32_t offset = 0; const TapoutSpec& tapout : tapouts) {
    if (tapout.in_batch_buffer) {
      // The padding entry has a null target, but it is never enabled, so it is only stepped over.
      if (tapout.enabled) *tapout.target = std::make_shared<Z3aaDmaBuffer>(*buffers.batch_buffer, offset, tapout.size);
      offset += tapout.size;
    } else if (tapout.enabled) {
      ASSIGN_OR_RETURN(*tapout.target, AllocateInternalBuffer(*allocator, tapout.size, false), tapout.name);
    }
  }

  if (const int32_t size = GetScaledRgbBufferSize(descriptor.scaled_rgb); size > 0) {
    ASSIGN_OR_RETURN(buffers.scaled_rgb, AllocateInternalBuffer(*allocator, size, /*keep_unsignaled=*/true));
  }
  for (int i = 0; i < kZ3aaNumYuvOutputs; ++i) {
    const int32_t size = GetScaledYuvBufferSize(descriptor.scaled_yuv[i]);
    if (size == 0) continue;
    ASSIGN_OR_RETURN(buffers.scaled_yuv[i],
                     descriptor.framework_yuv_output_index == i && descriptor.framework_request_id != -1
                         ? AllocateFrameworkYuvBuffer(*allocator, descriptor)
                         : AllocateInternalBuffer(*allocator, size, /*keep_unsignaled=*/true));
  }
  return buffers;
}

int32_t Z3aaBufferAllocator::GetInternalBufferSizeInBytes(const Z3aaBufferDescriptor& descriptor) {
  int32_t total = GetScaledRgbBufferSize(descriptor.scaled_rgb);
  // A YUV output that goes to the framework's buffer is counted as well, by the size computed from
  // its settings.
  for (const Z3aaYuvScalerOutput& output : descriptor.scaled_yuv) total += GetScaledYuvBufferSize(output);
  // `scratch` only gives the specs something to point at. Nothing is allocated or written through
  // it.
  for (Z3aaInternalBuffers scratch; const TapoutSpec& tapout : GetTapoutSpecs(descriptor, scratch)) {
    // A disabled tapout still costs memory when it is a gap in the batch buffer, so only those
    // without a place are skipped.
    if (!tapout.enabled && !tapout.in_batch_buffer) continue;
    // Tapouts lie back to back in a batch, so each size must be a whole number of stride units for
    // the next one to start on such a boundary.
    CHECK_EQ(tapout.size % kZ3aaLmpHwBufferStride, 0u);
    total += tapout.size;
  }
  return total;
}

int32_t Z3aaBufferAllocator::GetBatchPaddingSizeInBytes(const Z3aaBufferDescriptor& descriptor) {
  if (!descriptor.batch_mode) return 0;
  const Z3aaConstants& chip = GetZ3aaConstants();
  // What the two fixed reservations hold beyond the real sizes. If each reserved 1000 bytes and
  // the sides needed 600 and 700, this would be 700.
  const int32_t sparse_pd_slack =
      2 * chip.sparse_pd_batch_stats_size - descriptor.left_sparse_pd_size - descriptor.right_sparse_pd_size;
  return (descriptor.sparse_pd_enabled ? sparse_pd_slack : 0) +
         (descriptor.bgs_stats_enabled ? chip.uae_batch_padding_size : 0);
}

StatusOr<Z3aaInternalBuffers::Slot> Z3aaBufferAllocator::AllocateInternalBuffer(Allocator& allocator, int32_t size,
                                                                                bool keep_unsignaled) const {
  ASSIGN_OR_RETURN(auto buffer, AllocateBuffer(allocator, size, kAllocDefault, GetSoftwareFenceFactory(),
                                               {"Z3aaBufferAllocator::AllocateInternalBuffer"}));
  ASSIGN_OR_RETURN(auto window, Enroll(std::move(buffer), size));
  // Signalled at once, so that waiting on the fence of a statistics buffer does not block. An
  // enrolment that fails returns before this point.
  if (!keep_unsignaled) window->Signal(OkStatus());
  return window;
}

StatusOr<Z3aaInternalBuffers::Slot> Z3aaBufferAllocator::AllocateFrameworkYuvBuffer(
    Allocator& allocator, const Z3aaBufferDescriptor& descriptor) const {
  CHECK(descriptor.framework_request_id.has_value());
  CHECK(descriptor.framework_yuv_stream_id.has_value());
  // AllocateInternalBuffers has already ruled out -1, which this cast would turn into 4294967295.
  const AllocationSpec spec(FrameworkImageRequest{static_cast<uint32_t>(*descriptor.framework_request_id),
                                                  *descriptor.framework_yuv_stream_id});
  ASSIGN_OR_RETURN(const auto image, AllocateImage(allocator, GetSoftwareFenceFactory(), descriptor.image_properties,
                                                   spec, {"Z3aaBufferAllocator::AllocateInternalBuffers"}));
  // The size is that of the image's own buffer and is not compared with the one computed from the
  // scaler settings.
  return Enroll(image->buffers().front(), image->buffers().front()->GetSize());
}

StatusOr<Z3aaInternalBuffers::Slot> Z3aaBufferAllocator::Enroll(std::shared_ptr<Buffer> buffer, int32_t size) const {
  // The window below needs the address, so enrolment comes first and the buffer is moved on only
  // afterwards.
  ASSIGN_OR_RETURN(const uint64_t address, client_->BufferEnroll(buffer, /*dma_read=*/true, /*dma_write=*/true));
  return std::make_shared<Z3aaDmaBuffer>(std::move(buffer), address, size, /*offset_in_bytes=*/0);
}

Status Z3aaBufferAllocator::AssignStatisticsOutputs(const Z3aaBufferDescriptor& descriptor,
                                                    const Z3aaInternalBuffers& internal_buffers,
                                                    Z3aaStatisticsOutputs& outputs) {
  // The fence doubles as the mark of assigned outputs, because each successful call sets it. A
  // second call on the same outputs stops here.
  CHECK(outputs.done_fence == nullptr) << "The outputs were assigned before";
  // Filled on the side and moved over at the end, so a failure halfway leaves the caller's outputs
  // untouched.
  Z3aaStatisticsOutputs assigned;
  RETURN_IF_ERROR(AssignBayerStatistics(descriptor, internal_buffers, assigned));
  if (descriptor.pdaf_stats_enabled) RETURN_IF_ERROR(AssignPdafStatistics(descriptor, internal_buffers, assigned));
  RETURN_IF_ERROR(AssignImages(descriptor, internal_buffers, assigned));
  assigned.done_fence = std::make_shared<SoftwareFence>();
  outputs = std::move(assigned);
  return OkStatus();
}

}  // namespace rezaz
