// Where and how phase detection is to measure.
#pragma once

#include <cstdint>
#include <optional>
#include <ostream>
#include <utility>
#include <vector>

namespace rezaz_api {

// All values up to kLast are valid and passed on.
enum class PdafRoiType : uint32_t {
  kDefault = 0,
  kFace = 1,
  kStillFace = 6,  // counts as a face only for still pictures
  kLast = kStillFace,
};

enum class PdafAutoFocusMode : uint32_t {
  kStill = 0,
  kContinuous = 1,
  kVideo = 2,
};

enum class PdafDisparityEstimationMode : uint32_t {
  kFast = 0,
  kAccurate = 1,
};

enum class PdafStatsProcessAlgorithmType : uint32_t {
  kDefault = 0,
  kLowLight = 1,
  kExtended = 2,
};

// A window of grid_width x grid_height cells.
struct PdafRoi {
  int32_t grid_width = 0;   // cells
  int32_t grid_height = 0;  // cells
  int32_t cell_width = 0;   // pixels of the Bayer image
  int32_t cell_height = 0;  // pixels of the Bayer image
  int32_t start_x = 0;
  int32_t start_y = 0;
  PdafRoiType type = PdafRoiType::kDefault;
  std::vector<std::pair<int32_t, int32_t>> sub_grids;  // further grids over the same window: columns, rows
  bool include_base_grid = false;                      // with sub-grids: the window's own grid counts too
  int32_t id = -1;
  bool is_back_of_head = false;
  friend bool operator==(const PdafRoi&, const PdafRoi&) = default;
};

std::ostream& operator<<(std::ostream& os, const PdafRoi& roi);

struct PdafGridSize {
  uint32_t width = 0;
  uint32_t height = 0;
};

struct PdafStatsSetting {
  PdafAutoFocusMode auto_focus_mode = PdafAutoFocusMode::kContinuous;
  PdafDisparityEstimationMode disparity_estimation_mode = PdafDisparityEstimationMode::kAccurate;
  int16_t disparity_range_base = 0;
  int16_t disparity_range_extent = 0;
  int32_t width_downsample_factor_log2_minus_one = 0;  // 0 or 1
  uint32_t setting_word = 0;
  int32_t overexposure_half_width = 0;
  int32_t spotlight_half_width = 0;
  int32_t spotlight_half_height = 0;
  int32_t spotlight_threshold = 0;
  int32_t lsc_offset_x = 0;
  int32_t lsc_offset_y = 0;
  int32_t lsc_normalize_factor = 0;
  int32_t black_level = 0;
  int32_t lsc_black_level = 0;
  uint8_t sobel_input_select = 0;
  uint8_t tile_sum_input_select = 0;
  float gain = 1;
};

// Hardware phase detection.
struct PdafStatsConfig {
  std::vector<PdafRoi> rois;  // the first is the full frame
  PdafStatsSetting setting;
  const std::vector<PdafRoi>& GetRois() const;  // fatal when there is none
};

// Software phase detection.
struct SwPdafSettings {
  std::vector<PdafRoi> rois;
  PdafAutoFocusMode auto_focus_mode = PdafAutoFocusMode::kStill;
  PdafDisparityEstimationMode disparity_estimation_mode = PdafDisparityEstimationMode::kAccurate;
  bool enable_roi_override = false;  // asks for a face ROI
  float gain = 1;
  uint8_t raw_option = 0;
  const std::vector<PdafRoi>& GetRois() const;  // fatal when there is none
};

struct SparsePdafSettings {
  struct Setting {
    PdafAutoFocusMode auto_focus_mode = PdafAutoFocusMode::kStill;
    PdafDisparityEstimationMode disparity_estimation_mode = PdafDisparityEstimationMode::kAccurate;
    uint8_t option = 0;
  };

  std::vector<PdafRoi> rois;
  std::optional<Setting> setting;
};

}  // namespace rezaz_api
