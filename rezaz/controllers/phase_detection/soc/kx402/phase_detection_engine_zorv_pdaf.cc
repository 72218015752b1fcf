/*
 * Computes defocus by handing statistics buffers or raw phase-detection images to the PDAF
 * library. Create checks the specification, then the constructor turns it into the library's
 * configuration and keeps the handle that later calls use. Hardware requests make two passes over
 * one buffer, for the configured windows and for the full frame, while software and sparse
 * requests meet in ProcessRawImage. Both paths convert windows and modes, allocate the output
 * lists themselves, pass the library pointers to them and copy the values into result objects.
 */
#include "rezaz/controllers/phase_detection/soc/kx402/phase_detection_engine_zorv_pdaf.h"

#include <cmath>
#include <limits>
#include <numeric>
#include <span>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/api/util/saturating_cast.h"

namespace rezaz {
namespace {

using namespace rezaz_api;
using enum PdafDccDistance;

constexpr Property<int32_t> kLibraryLogLevel{"vendor.camera.debug.zorv_pdaf_debug_level", 0,
                                             "how much the phase-detection library logs"};

constexpr uint32_t kDebugWords = 40;

constexpr std::pair<std::string_view, uint32_t> kSensorModels[] = {
    {"MORETH", 1},    {"MORETHRM", 2}, {"VORSAT", 3},   {"VORSATRM", 4},
    {"CALDERINE", 5}, {"TERNIK", 6},   {"TERNIKRM", 7}, {"MARLOWENTELE", 8},
};

// A name missing from the table is no error and gets 1, the code of the first entry.
uint32_t GetSensorModel(std::string_view name) {
  for (const auto& [known, code] : kSensorModels) {
    if (name == known) return code;
  }
  return 1;
}

// Its views cover the width of the picture, whatever the mode.
bool HasOwnLayout(const PhaseDetectionSpec& spec) {
  return spec.sensor_name == "VORSAT" || spec.sensor_name == "VORSATRM";
}

bool IsEmpty(Size size) { return size.width <= 0 || size.height <= 0; }

Size Divide(Size size, Size divisor) { return {size.width / divisor.width, size.height / divisor.height}; }

Size GetViewSize(const PhaseDetectionSpec& spec) {
  return Divide(spec.horizontal.pd_image_size, spec.format.interleave_factor);
}

// Normally the sensor's output divided by the binning factor. With a layout of its own the width
// is the view's, and the height is rescaled by the ratio of the two pictures' shapes: an output of
// 4000x2250 against a bayer image of 4000x3000 gives 0.75, so a view of 400 rows becomes 300.
Size GetFullFrameSize(const PhaseDetectionSpec& spec) {
  if (!HasOwnLayout(spec)) return Divide(spec.sensor_output_size, spec.format.binning_factor);
  const Size view = GetViewSize(spec);
  const float stretch = (static_cast<float>(spec.sensor_output_size.height) * spec.bayer_image_size.width) /
                        (static_cast<float>(spec.sensor_output_size.width) * spec.bayer_image_size.height);
  return {view.width, SaturatingCast<int32_t>(view.height * stretch)};
}

// The library gets a bare pointer with a width and a height, so the list must have exactly that
// many entries. An absent map is an empty list and passes. The product is taken in 64 bits, as a
// 32-bit one could wrap around to a matching number.
Status CheckMaps(const PdafDccData& dcc) {
  const uint64_t entries = uint64_t{dcc.map_width} * dcc.map_height;
  for (const std::vector<float>* map : {&dcc.slope, &dcc.offset, &dcc.intercept}) {
    if (!map->empty() && map->size() != entries) return InvalidArgumentError("A dcc map has not the size it says.");
  }
  return OkStatus();
}

// Of the normal maps the slope is required, while offset and intercept may be missing. Macro maps
// are optional, but must have the normal maps' dimensions.
Status CheckCalibration(const PdafCalibration& calibration) {
  const auto normal = calibration.dcc.find(kNormal);
  if (normal == calibration.dcc.end()) return InvalidArgumentError("Phase detection needs the normal dcc maps.");
  if (normal->second.slope.empty()) return InvalidArgumentError("Empty dcc slope map is invalid.");
  RETURN_IF_ERROR(CheckMaps(normal->second));
  const auto macro = calibration.dcc.find(kMacro);
  if (macro == calibration.dcc.end()) return OkStatus();
  if (macro->second.map_width != normal->second.map_width || macro->second.map_height != normal->second.map_height)
    return InvalidArgumentError("The macro and the normal dcc maps differ in size.");
  return CheckMaps(macro->second);
}

// Has to pass before the constructor runs, which divides by the factors checked here. A sensor
// with its own layout may lack the binning factor, since GetFullFrameSize does not divide by it
// then. Calibration is checked for the horizontal direction, the one that MakeInitConfig reads.
Status CheckSpec(const PhaseDetectionSpec& spec) {
  const bool own_layout = HasOwnLayout(spec);
  if (!own_layout && spec.pd_data_type != kPdDataInterleaved && spec.pd_data_type != kPdDataInterleavedHdr)
    return FailedPreconditionError("Unrecognized PD data type.");
  if (IsEmpty(spec.format.interleave_factor) || (!own_layout && IsEmpty(spec.format.binning_factor)) ||
      IsEmpty(spec.bayer_image_size) || IsEmpty(spec.sensor_output_size)) {
    return InvalidArgumentError("Phase detection needs the sizes of the images and their factors.");
  }
  return CheckCalibration(spec.horizontal.calibration);
}

// Copies nothing: the map points into the vector, which has to stay in place while the map is
// used. An empty vector becomes a default map instead of a pointer with dimensions.
PdafMap MapOf(const PdafDccData& dcc, const std::vector<float>& map) {
  return map.empty() ? PdafMap() : PdafMap{map.data(), dcc.map_width, dcc.map_height};
}

// It points into the spec.
PdafInitConfig MakeInitConfig(const PhaseDetectionSpec& spec) {
  constexpr uint64_t kRecordVersion = 324;
  constexpr uint32_t kLayoutInBlocks = 4;
  const bool own_layout = HasOwnLayout(spec);
  const Size view = GetViewSize(spec);
  const Size full = GetFullFrameSize(spec);
  const PdafDccData& normal = spec.horizontal.calibration.GetDcc(kNormal);
  const bool has_offsets = !normal.offset.empty();

  PdafInitConfig config = {};
  config.version = kRecordVersion;
  std::memcpy(config.pd_extra_config, &spec.thessa_capability, sizeof(spec.thessa_capability));
  config.sensor_binning_factor_x = own_layout ? 1 : spec.sensor_binning_factor.x;
  config.has_offset_map = has_offsets;
  config.slope = MapOf(normal, normal.slope);
  // The intercept goes along with the offset: without an offset map it is left out even if the
  // calibration has one.
  if (has_offsets) {
    config.offset = MapOf(normal, normal.offset);
    config.intercept = MapOf(normal, normal.intercept);
  }
  config.pd_width = view.width;
  config.pd_height = view.height;
  config.calibration_word = spec.horizontal.row_padding;
  config.is_10_bit = spec.pd_bit_depth == 10;
  config.full_width = full.width;
  config.full_height = full.height;
  config.value_108 = 0.1f;
  config.sensor_model = GetSensorModel(spec.sensor_name);
  config.interface_constant = kPdafInterfaceConstant;
  config.value_120 = 1;
  config.layout = own_layout ? kLayoutInBlocks : 1;
  if (const auto macro = spec.horizontal.calibration.dcc.find(kMacro); macro != spec.horizontal.calibration.dcc.end()) {
    config.macro_slope = MapOf(macro->second, macro->second.slope);
    config.macro_offset = MapOf(macro->second, macro->second.offset);
    config.macro_intercept = MapOf(macro->second, macro->second.intercept);
  }
  config.all_ones_616 = std::numeric_limits<uint64_t>::max();
  config.all_ones_624 = std::numeric_limits<uint32_t>::max();
  config.values_628[0] = config.values_628[1] = -1;
  return config;
}

Status ToStatus(int32_t library_status) {
  constexpr int32_t kSuccess = 0, kFailure = 1;
  if (library_status == kSuccess) return OkStatus();
  if (library_status == kFailure) return InternalError("PDLib kFailure");
  return InvalidArgumentError("Unrecognized PDLib status code.");
}

// What the algorithm asks for in the library's terms.
struct LibraryModes {
  uint32_t auto_focus_mode;
  uint32_t disparity_mode;
};

// Rejects numbers beyond the last known enumerator before they reach the library. The focus mode
// keeps its number, while the disparity mode becomes a flag: 1 for kFast, otherwise 0.
StatusOr<LibraryModes> ConvertModes(PdafAutoFocusMode focus, PdafDisparityEstimationMode disparity) {
  if (focus > PdafAutoFocusMode::kVideo) return InvalidArgumentError("Unrecognized rezaz_api::PdafAutoFocusMode");
  if (disparity > PdafDisparityEstimationMode::kAccurate)
    return InvalidArgumentError("Unrecognized rezaz_api::PdafDisparityEstimationMode");
  return LibraryModes{static_cast<uint32_t>(focus), disparity == PdafDisparityEstimationMode::kFast ? 1U : 0U};
}

// Turns a window in bayer pixels into fractions of the bayer image. With a width of 4000, a window
// at 1000 with 4 columns of 250 pixels goes from 0.25 to 0.5. The edges come from the window's own
// cells and the reported grid from `grid`, so the two may differ in resolution. Sub-grids are left
// to the caller.
StatusOr<PdafWindowDescriptor> DescribeWindow(const PdafRoi& roi, PdafGridSize grid, Size bayer) {
  if (roi.type > PdafRoiType::kLast) return InvalidArgumentError("Unrecognized rezaz_api::PdafRoiType");
  PdafWindowDescriptor window = {};
  window.id = -1;
  window.grid_height = grid.height;
  window.grid_width = grid.width;
  window.left = static_cast<float>(roi.start_x) / bayer.width;
  window.top = static_cast<float>(roi.start_y) / bayer.height;
  window.right = static_cast<float>(roi.start_x + int64_t{roi.grid_width} * roi.cell_width) / bayer.width;
  window.bottom = static_cast<float>(roi.start_y + int64_t{roi.grid_height} * roi.cell_height) / bayer.height;
  window.roi_type = static_cast<uint32_t>(roi.type);
  return window;
}

// How many cells a window gives, and with them the library's lists.
int64_t CountCells(const PdafRoi& roi, PdafGridSize grid) {
  // The base grid counts unless sub-grids replace it. A 4x3 grid with sub-grids of 2x2 and 1x1
  // gives 17 cells when it is included and 5 when not; without sub-grids it gives 12 either way.
  int64_t cells = roi.sub_grids.empty() || roi.include_base_grid ? int64_t{grid.width} * grid.height : 0;
  for (const auto& [columns, rows] : roi.sub_grids) cells += int64_t{columns} * rows;
  return cells;
}

// The lists that the library writes to.
struct PdafOutputData {
  // Sizes the lists up front, as the library gets their addresses and lengths. A secondary count
  // of 0 means that no second set of results is asked for.
  explicit PdafOutputData(size_t primary_count, size_t secondary_count = 0)
      : defocus_primary(primary_count),
        confidence_primary(primary_count),
        disparity_primary(primary_count),
        defocus_secondary(secondary_count),
        confidence_secondary(secondary_count),
        disparity_secondary(secondary_count),
        debug_buffer(kDebugWords) {}

  // The descriptor points into this object's lists, so they must neither be resized nor destroyed
  // before the library call is over. An empty set yields a default PdafValues.
  PdafOutputDescriptor Describe() {
    const auto describe = [](std::vector<float>& disparity, std::vector<float>& confidence,
                             std::vector<float>& defocus) {
      if (disparity.empty()) return PdafValues();
      return PdafValues{.disparity = disparity.data(),
                        .confidence = confidence.data(),
                        .defocus = defocus.data(),
                        .count = static_cast<uint32_t>(disparity.size())};
    };
    return {.primary = describe(disparity_primary, confidence_primary, defocus_primary),
            .secondary = describe(disparity_secondary, confidence_secondary, defocus_secondary),
            .debug = debug_buffer.data(),
            .debug_words = kDebugWords};
  }

  std::vector<PdafDefocusValue> GetPrimary() const {
    return Combine(defocus_primary, confidence_primary, disparity_primary);
  }
  std::vector<PdafDefocusValue> GetSecondary() const {
    return Combine(defocus_secondary, confidence_secondary, disparity_secondary);
  }

  std::vector<float> defocus_primary, confidence_primary, disparity_primary;
  std::vector<float> defocus_secondary, confidence_secondary, disparity_secondary;
  std::vector<uint32_t> debug_buffer;

 private:
  static std::vector<PdafDefocusValue> Combine(const std::vector<float>& defocus, const std::vector<float>& confidence,
                                               const std::vector<float>& disparity) {
    std::vector<PdafDefocusValue> values(defocus.size());
    for (size_t i = 0; i < values.size(); ++i)
      values[i] = {.defocus = defocus[i], .confidence = confidence[i], .disparity = disparity[i]};
    return values;
  }
};

// One pass of the library over the statistics engine's buffer.
struct StatsPass {
  std::vector<PdafRoi> rois;  // with the sizes of the statistics' grids
  PdafOutputData output;
};

struct SubGrids {
  std::vector<uint32_t> columns, rows;
};

// Describes the windows to the library, sizes the output to match and has the statistics turned
// into defocus values. ProcessDualHardware uses it for the configured windows and for the full
// frame, told apart by full_frame. The descriptors point into local lists, which have to live
// until the library call returns.
StatusOr<StatsPass> RunStatsPass(uint64_t handle, const PhaseDetectionSpec& spec, const uint8_t* hw_buffer,
                                 const WindowedGridStatistics& windows, bool full_frame,
                                 const PdafStatsSetting& setting, const PerFrameInfo& info) {
  const std::vector<PdafGridSize>& grids = windows.grid_sizes();
  std::vector<PdafRoi> rois = windows.original_grids();
  std::vector<PdafWindowDescriptor> descriptors;
  descriptors.reserve(rois.size());
  // Has its final length from the start, so its elements stay where they are. The lists inside are
  // filled completely before their addresses are taken, because a push_back may move the contents.
  std::vector<SubGrids> sub_grids(rois.size());  // the descriptors point into them
  int64_t cells = 0;
  for (size_t i = 0; i < rois.size(); ++i) {
    ASSIGN_OR_RETURN(PdafWindowDescriptor window, DescribeWindow(rois[i], grids[i], spec.bayer_image_size));
    for (const auto& [columns, rows] : rois[i].sub_grids) {
      if (columns < 1 || rows < 1) return InvalidArgumentError("A phase-detection window has an empty grid.");
      sub_grids[i].columns.push_back(columns);
      sub_grids[i].rows.push_back(rows);
    }
    // Sub-grids need a base grid of at least 2x2; for a 1x4 grid the list pointers stay unset.
    window.has_sub_grids = grids[i].width >= 2 && grids[i].height >= 2 && !rois[i].sub_grids.empty();
    window.include_base_grid = rois[i].include_base_grid;
    window.num_sub_grids = rois[i].sub_grids.size();
    if (window.has_sub_grids) {
      window.sub_grid_second = sub_grids[i].rows.data();
      window.sub_grid_first = sub_grids[i].columns.data();
    }
    descriptors.push_back(window);
    cells += CountCells(rois[i], grids[i]);
    // Must follow DescribeWindow, which takes the right and bottom edges from the configured
    // cells. From here on the windows report the grid that the statistics have.
    rois[i].grid_width = static_cast<int32_t>(grids[i].width);
    rois[i].grid_height = static_cast<int32_t>(grids[i].height);
  }
  ASSIGN_OR_RETURN(const LibraryModes modes, ConvertModes(setting.auto_focus_mode, setting.disparity_estimation_mode));

  PdafStatsFrameInput frame = {};
  frame.real_time_fps = info.real_time_fps;
  // The gain in the sensor's sensitivity units: 2.5 with a base of 100 gives 250. Values beyond
  // int32 saturate.
  frame.scale = SaturatingCast<int32_t>(info.scale_factor * spec.frame_scale_base);
  frame.frame_parameter = info.frame_parameter;
  frame.frame_time_ns = static_cast<float>(ToInt64Nanoseconds(info.frame_time));
  frame.selection_value = info.selection_value;
  frame.value_32 = -1;
  frame.value_36 = 2;
  frame.auto_focus_mode = modes.auto_focus_mode;
  frame.disparity_mode = modes.disparity_mode;
  frame.width_downsample = setting.width_downsample_factor_log2_minus_one;
  frame.setting_word = setting.setting_word;
  frame.value_72 = 1;
  frame.num_windows = descriptors.size();
  frame.windows = descriptors.data();
  frame.disparity_range_base = windows.GetDisparityRangeBase();
  frame.disparity_range_extent = windows.GetDisparityRangeExtent();
  frame.hw_buffer = hw_buffer;
  frame.has_hardware_stats = full_frame;

  StatsPass pass = {std::move(rois), PdafOutputData(cells)};
  const PdafOutputDescriptor output = pass.output.Describe();
  RETURN_IF_ERROR(ToStatus(PdafKelbProStatsToDefocus(handle, &frame, &output)));
  return pass;
}

// Counts the base grids alone, in contrast to CountCells: windows of 2x2 and 3x1 make 7, whatever
// sub-grids they have.
int32_t CountGridCells(std::span<const PdafRoi> rois) {
  return std::accumulate(rois.begin(), rois.end(), int32_t{0},
                         [](int32_t sum, const PdafRoi& roi) { return sum + roi.grid_width * roi.grid_height; });
}

std::unique_ptr<PdafDefocusResults> MakeGridResults(std::vector<PdafDefocusValue> values, std::vector<PdafRoi> rois) {
  const int32_t cells = CountGridCells(rois);
  return std::make_unique<PdafGridDefocusResults>(std::move(values), std::move(rois), cells, /*roi_source=*/0);
}

// The configured windows that follow the full frame.
PdafStatisticsPerWindowsSetV2Impl MakeWindowContainer(const PdafStatsConfig& config) {
  // The first window is skipped as the full frame's. CheckStatsConfig has refused an empty list,
  // for which begin() + 1 would be undefined; a list of one gives an empty container.
  const std::vector<PdafRoi> rois(config.rois.begin() + 1, config.rois.end());
  std::vector<PdafGridSize> grids;
  for (const PdafRoi& roi : rois)
    grids.push_back({static_cast<uint32_t>(roi.grid_width), static_cast<uint32_t>(roi.grid_height)});
  return {grids, rois, {}, {}, {}, config.setting.disparity_range_base, config.setting.disparity_range_extent};
}

// Has to run before MakeWindowContainer, which skips the first window and casts the grid sizes to
// unsigned, where -1 would become about four billion. A grid size of 0 still passes.
Status CheckStatsConfig(const PdafStatsConfig& config) {
  if (config.rois.empty()) return InvalidArgumentError("Invalid PDAF ROI size");
  const int32_t downsample = config.setting.width_downsample_factor_log2_minus_one;
  if (downsample < 0 || downsample > 1 || config.setting.disparity_range_extent < 0)
    return InvalidArgumentError("Invalid PDAF setting");
  for (const PdafRoi& roi : config.rois) {
    if (roi.grid_width < 0 || roi.grid_height < 0) return InvalidArgumentError("Invalid PDAF grid size");
  }
  return OkStatus();
}

}  // namespace

// One flag for the process. It may become true once the library's static initialization is done;
// the release store and the acquire load make its effects visible to a thread that reads true.
std::atomic<bool>& PdafLibraryIsReady() {
  static std::atomic<bool> is_ready = false;
  return is_ready;
}

StatusOr<std::unique_ptr<PhaseDetectionEngineZorvPdaf>> PhaseDetectionEngineZorvPdaf::Create(PhaseDetectionSpec spec) {
  RETURN_IF_ERROR(CheckSpec(spec));
  return std::make_unique<PhaseDetectionEngineZorvPdaf>(std::move(spec));
}

PhaseDetectionEngineZorvPdaf::PhaseDetectionEngineZorvPdaf(PhaseDetectionSpec spec)
    : PhaseDetectionEngine("Not supported yet", "Not implemented."), spec_(std::move(spec)) {
  if (const int32_t level = kLibraryLogLevel.Get(); level >= 1) PdafSetLogLevel(level);
  // Built from the member and not from the parameter, which has been moved from. The map pointers
  // thereby refer to storage that lives as long as the engine.
  const PdafInitConfig config = MakeInitConfig(spec_);
  handle_ = PdafInitialize(&config, &config);
}

PhaseDetectionEngineZorvPdaf::~PhaseDetectionEngineZorvPdaf() {
  if (handle_ != 0) PdafDestroy(handle_);
}

// Gives a grid result for the full frame and one value for each configured window after the first.
// If either pass fails, the request fails without a partial result.
PdResultsOr PhaseDetectionEngineZorvPdaf::ProcessDualHardware(const PdafStats& stats, const PdafStatsConfig& config,
                                                              const PerFrameInfo& info) {
  RETURN_IF_ERROR(CheckStatsConfig(config));
  const PdafStatisticsPerWindowsSetV2* const full_frame = stats.GetPdafStats().stats;
  const uint8_t* const hw_buffer = stats.GetHwBuffer().data;
  if (full_frame == nullptr || hw_buffer == nullptr) return InvalidArgumentError("Hardware stats is nullptr.");

  ASSIGN_OR_RETURN(const StatsPass windows, RunStatsPass(handle_, spec_, hw_buffer, MakeWindowContainer(config),
                                                         /*full_frame=*/false, config.setting, info));
  ASSIGN_OR_RETURN(StatsPass frame,
                   RunStatsPass(handle_, spec_, hw_buffer, *full_frame, /*full_frame=*/true, config.setting, info));
  const std::vector<PdafDefocusValue> window_values = windows.output.GetPrimary();
  // A window result holds one value, so the counts must match, as they do when the windows have
  // one cell each. Windows of 1x1, 1x1 and 2x2 give 6 values for 3 windows, and the request is
  // refused.
  if (window_values.size() != windows.rois.size()) {
    return InvalidArgumentErrorBuilder() << "Output size mismatch! num_grid " << windows.rois.size() << " defocus_size "
                                         << window_values.size();
  }
  std::vector<PdafWindowDefocusResult> window_results;
  for (size_t i = 0; i < window_values.size(); ++i)
    window_results.push_back({.value = window_values[i], .roi = windows.rois[i]});
  return PdafStatsResults::Create(MakeGridResults(frame.output.GetPrimary(), std::move(frame.rois)), nullptr,
                                  std::move(window_results), {}, "", /*roi_source=*/0, 0, 0);
}

// What the software and the sparse path have in common. The window list is borrowed from the
// configuration. ProcessSparse leaves the default algorithm and enable_roi_override as they are
// here.
struct PhaseDetectionEngineZorvPdaf::RawPdRequest {
  std::span<const PdafRoi> rois;
  PdafStatsProcessAlgorithmType algorithm = PdafStatsProcessAlgorithmType::kDefault;
  PdafAutoFocusMode auto_focus_mode{};
  PdafDisparityEstimationMode disparity_estimation_mode{};
  uint8_t raw_option = 0;
  bool enable_roi_override = false;
};

// Picks the algorithm from the first window's type: faces may get kExtended, which makes
// ProcessRawImage ask for a second set of results. A kStillFace window counts as a face in still
// mode alone.
PdResultsOr PhaseDetectionEngineZorvPdaf::ProcessDualSoftware(const PdImageSet& images, const SwPdafSettings& config,
                                                              const PerFrameInfo& info) {
  constexpr float kLeastForFaces = -0.39f;
  RawPdRequest request = {.rois = config.rois,
                          .auto_focus_mode = config.auto_focus_mode,
                          .disparity_estimation_mode = config.disparity_estimation_mode,
                          .raw_option = config.raw_option,
                          .enable_roi_override = config.enable_roi_override};
  // An empty list gets a neutral type, as front() needs an element, and is refused later by
  // ProcessRawImage.
  const PdafRoiType type = config.rois.empty() ? PdafRoiType::kDefault : config.rois.front().type;
  const bool is_face = type == PdafRoiType::kFace ||
                       (type == PdafRoiType::kStillFace && config.auto_focus_mode == PdafAutoFocusMode::kStill);
  // Written as a negation, so that a NaN also selects kExtended. The limit itself keeps the
  // default algorithm, while a value of 0 switches.
  if (is_face && !(info.selection_value <= kLeastForFaces))
    request.algorithm = PdafStatsProcessAlgorithmType::kExtended;
  return ProcessRawImage(images.horizontal, request, info);
}

PdResultsOr PhaseDetectionEngineZorvPdaf::ProcessSparse(const std::shared_ptr<Image>& image,
                                                        const SparsePdafSettings& config, const PerFrameInfo* info) {
  if (info == nullptr) return FailedPreconditionError("PerFrameInfo is nullptr");
  if (!config.setting) return FailedPreconditionError("Setting in SparsePd config has no value.");
  if (config.rois.empty()) return FailedPreconditionError("SparsePd config doesn't contain any ROI.");
  return ProcessRawImage(image,
                         {.rois = config.rois,
                          .auto_focus_mode = config.setting->auto_focus_mode,
                          .disparity_estimation_mode = config.setting->disparity_estimation_mode,
                          .raw_option = config.setting->option},
                         *info);
}

// Runs the library on one window of one image. The window is settled first, then the library's
// static initialization, then the image, so that the call itself gets checked input.
PdResultsOr PhaseDetectionEngineZorvPdaf::ProcessRawImage(const std::shared_ptr<Image>& image,
                                                          const RawPdRequest& request, const PerFrameInfo& info) {
  if (request.rois.size() != 1)
    return InvalidArgumentErrorBuilder() << "A PD image has one window, not " << request.rois.size();
  // The configuration must allow the override and the frame must have one. It replaces the window,
  // though not the algorithm, which was chosen from the configured window.
  const bool overridden = request.enable_roi_override && info.roi_override.has_value();
  const PdafRoi& roi = overridden ? *info.roi_override : request.rois.front();
  const PdafGridSize grid = {static_cast<uint32_t>(roi.grid_width), static_cast<uint32_t>(roi.grid_height)};
  if (roi.grid_width < 1 || roi.grid_height < 1) return InvalidArgumentError("The window of a PD image has no cells");
  // Catches up on the static initialization if nobody has done it so far. The flag is stored after
  // the call, so that true means done.
  if (!PdafLibraryIsReady().load(std::memory_order_acquire)) {
    LOG(WARNING) << "zorvpdaf processor has not been preinitialized yet. preinitialize now...";
    PdafStaticInitialize(kPdafInterfaceConstant, 0);
    PdafLibraryIsReady().store(true, std::memory_order_release);
  }
  if (image == nullptr || image->GetNumBuffers() == 0) return FailedPreconditionError("PD image is invalid");
  // The frame below points into this mapping, which therefore has to last until PdafFrameToDefocus
  // has returned.
  const auto mapped = Image::MappedImage::Make(*image);
  if (!mapped.ok()) return FailedPreconditionError("Failed to map the PD image");
  // The library's configuration was derived from this size and the call below passes just a
  // pointer, so an image of another size would not fit the layout it was told.
  if (image->GetSize() != spec_.horizontal.pd_image_size) {
    return FailedPreconditionErrorBuilder()
           << "PD image is invalid: " << image->GetSize() << " instead of " << spec_.horizontal.pd_image_size;
  }

  ASSIGN_OR_RETURN(const LibraryModes modes, ConvertModes(request.auto_focus_mode, request.disparity_estimation_mode));
  PdafRawFrameInput frame = {};
  frame.image = (*mapped)->GetPointer(0);
  frame.id = -1;
  ASSIGN_OR_RETURN(frame.window, DescribeWindow(roi, grid, spec_.bayer_image_size));
  frame.window.include_base_grid = 1;
  frame.real_time_fps = info.real_time_fps;
  frame.scale = SaturatingCast<int32_t>(info.scale_factor * spec_.frame_scale_base);
  frame.frame_parameter = info.frame_parameter;
  frame.frame_time_ns = static_cast<float>(ToInt64Nanoseconds(info.frame_time));
  frame.selection_value = info.selection_value;
  frame.value_232 = -1;
  frame.value_236 = 2;
  frame.algorithm_type = static_cast<uint32_t>(request.algorithm);
  frame.auto_focus_mode = modes.auto_focus_mode;
  frame.disparity_mode = modes.disparity_mode;
  frame.raw_option = request.raw_option;
  frame.value_272 = 1;
  frame.all_ones_288 = std::numeric_limits<uint64_t>::max();

  // A 4x3 grid gives 12 primary values and, with kExtended, 12 secondary ones.
  const size_t cells = size_t{grid.width} * grid.height;
  const bool has_secondary = request.algorithm == PdafStatsProcessAlgorithmType::kExtended;
  PdafOutputData data(cells, has_secondary ? cells : 0);
  const PdafOutputDescriptor output = data.Describe();
  {
    const PerfTrace trace(5, "PhaseDetectionEngineZorvPdaf::ProcessRawDualPdAlikeBuffer_PdafFrameToDefocus");
    RETURN_IF_ERROR(ToStatus(PdafFrameToDefocus(handle_, &frame, &output)));
  }
  // The values cover the base grid alone, so a list of sub-grids would not match them.
  PdafRoi window = roi;
  window.sub_grids.clear();
  constexpr uint64_t kFromOverride = 2;
  return PdafStatsResults::Create(MakeGridResults(data.GetPrimary(), {window}),
                                  has_secondary ? MakeGridResults(data.GetSecondary(), {window}) : nullptr,
                                  std::move(data.debug_buffer), "", overridden ? kFromOverride : 0, 0, 0);
}

}  // namespace rezaz
