// Statistics and regions as the input parsers prepare them for the 3A algorithms, independent of the chip that measured
// them.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <variant>
#include <vector>

#include "platform/algorithms/z3a/algo_records.h"
#include "rezaz/api/memory/buffer.h"

namespace rezaz {

inline constexpr int kMaxRegions = 3072;  // of every statistics grid

template <typename T>
using Plane = std::array<T, kMaxRegions>;

// An exposure grid with one plane per quantity and colour channel.
struct ParsedGridStats {
  Plane<int32_t> red_sum;
  Plane<int32_t> gr_sum;
  Plane<int32_t> gb_sum;
  Plane<int32_t> blue_sum;
  Plane<uint16_t> red_counts;  // pixels in the sums, where dark ones count as the dark threshold
  Plane<uint16_t> gr_counts;
  Plane<uint16_t> gb_counts;
  Plane<uint16_t> blue_counts;
  std::array<Plane<uint32_t>, 4> saturation_sums;
  Plane<uint16_t> red_saturation_counts;
  Plane<uint16_t> gr_saturation_counts;
  Plane<uint16_t> gb_saturation_counts;
  Plane<uint16_t> blue_saturation_counts;
  Plane<uint16_t> red_dark_counts;
  Plane<uint16_t> gr_dark_counts;
  Plane<uint16_t> gb_dark_counts;
  Plane<uint16_t> blue_dark_counts;
};

// The grids of one exposure.
struct ParsedSpatialStats {
  bool valid = false;
  bool has_pre_lsc = false;
  bool xy_sums_valid = false;
  bool use_post_lsc = true;
  uint32_t roi_start_x = 0;
  uint32_t roi_start_y = 0;
  uint32_t num_regions = 0;
  uint32_t grid_width = 0;
  uint32_t grid_height = 0;
  uint32_t region_pixel_width = 0;
  uint32_t region_pixel_height = 0;
  uint32_t valid_region_count = 0;
  uint32_t max_bit = 0;
  std::array<int32_t, 4> saturation{};
  uint32_t reserved = 0;
  std::array<Plane<uint32_t>, 2> xy_sums;
  ParsedGridStats post_lsc;
  ParsedGridStats pre_lsc;
};

// First, middle and last exposure. Too large for the stack.
using AeStatsWorkRecord = std::array<ParsedSpatialStats, 3>;
static_assert(sizeof(AeStatsWorkRecord) == 1106100);

// Motion metering grid.
struct ParsedMotionStats {
  uint32_t width = 0;
  uint32_t height = 0;
  std::vector<uint16_t> cells;  // row-major without gaps
  rezaz_api::MotionMeteringMetadata metadata;
};

struct ParsedAeFlickerStats {
  std::vector<uint32_t> samples;
  float exposure_time_ms = 0;
  float sensor_gain_1 = 1;  // analogue
  float sensor_gain_2 = 1;  // digital
  float sensor_factor = 1;  // the gain of the image pipe
  float frame_duration_ms = 0;
  uint32_t sensor_mode_index = 0;
  std::optional<int64_t> timestamp;
  int32_t row_count = 0;
};

struct ParsedRgbyHistogram {
  struct Region {
    bool valid = false;
    std::vector<uint32_t> red;
    std::vector<uint32_t> green;
    std::vector<uint32_t> blue;
    std::vector<uint32_t> luma;
  };

  bool valid = false;
  uint32_t num_channels = 4;
  uint32_t rgb_bin_count = 0;
  uint32_t luma_bin_count = 0;
  std::array<Region, 3> regions;
  std::array<uint8_t, 4> channel_order{0, 4, 3, 5};
};

// Normalised to the crop window.
struct AeTouchRoi {
  bool enabled = false;
  RectF roi;
  float weight = 0;
};

// In fractions of what the picture shows; for white balance rectangles are in sensor-output pixels.
struct FaceRoiSet {
  struct Face {
    // The middle of the rectangle, without hair and background.
    RectF skin() const {
      const float x = rect.width() / 4;
      const float y = rect.height() / 4;
      return {rect.left() + x, rect.top() + y, rect.right() - x, rect.bottom() - y};
    }

    RectF rect;
    float score = 0;
    uint64_t soe_timestamp = 0;
    float score_2 = -1;
    uint32_t id = 0;
    bool turned_away = false;
  };

  struct Angles {
    float tilt = 0;
    float pan = 0;
    float roll = 0;
  };

  struct Landmark {
    float x = 0;
    float y = 0;
    bool valid = false;
  };

  uint8_t count = 0;
  std::array<Face, 10> faces{};
  std::array<Angles, 10> angles{};
  std::array<RectF, 10> uncovered{};
  std::array<std::array<Landmark, 4>, 10> landmarks{};
};

struct AeAlgoInput {
  bool skipped = false;
  std::unique_ptr<ParsedMotionStats> motion;
  std::unique_ptr<ParsedAeFlickerStats> flicker;
  std::shared_ptr<const AeStatsWorkRecord> work_record;  // keeps the parser from writing over the four below
  const ParsedSpatialStats* single = nullptr;
  const ParsedSpatialStats* first = nullptr;
  const ParsedSpatialStats* middle = nullptr;
  const ParsedSpatialStats* last = nullptr;
  std::unique_ptr<ParsedRgbyHistogram> single_histogram;
  std::unique_ptr<ParsedRgbyHistogram> first_histogram;
  std::unique_ptr<ParsedRgbyHistogram> middle_histogram;
  std::unique_ptr<ParsedRgbyHistogram> last_histogram;
  std::optional<AeTouchRoi> touch_roi;
  RectF stats_base_roi;     // sensor-output pixels
  RectF final_crop_window;  // sensor-output pixels
  RectF normalized_crop;    // the crop in active-array pixels, over the size of the sensor's output
  std::optional<FaceRoiSet> heads;
  std::optional<FaceRoiSet> dog_faces;
  std::optional<FaceRoiSet> cat_faces;
  RectF final_stats_roi;  // sensor-output pixels
};

struct CdafBandValue {
  float horizontal = 0;
  float vertical = 0;
  uint64_t reserved = 0;
};

// Two bands.
struct CdafRegionValues {
  float luma = 0;
  std::vector<CdafBandValue> bands;
};

struct CdafPrimaryRegion {
  uint32_t grid_width = 0;
  uint32_t grid_height = 0;
  uint32_t x0 = 0;
  uint32_t y0 = 0;
  uint32_t x1 = 0;
  uint32_t y1 = 0;
  std::vector<CdafRegionValues> regions;
};

struct CdafCommonRecord {
  uint8_t kind = 0;
  CdafPrimaryRegion primary;
};

// Sensor-output pixels.
struct AfFaceRoi {
  RectF rect;
  float score = 0;
  float score_2 = -1;
  uint32_t id = 0;
  int32_t age = 0;  // attribute of type 0
  bool turned_away = false;
  float tilt = 0;
  float pan = 0;
  float roll = 0;
  uint64_t soe_timestamp = 0;
  std::array<Point, 3> landmarks{};  // points 0, 1 and 3
};

struct AfPetBody {
  uint32_t id = 0;
  RectF rect;
  uint64_t timestamp = 0;
  float score = 0;
};

struct AfAlgoInput {
  std::unique_ptr<ParsedMotionStats> motion;
  std::unique_ptr<CdafCommonRecord> cdaf;
  std::unique_ptr<CdafPrimaryRegion> primary_region;
  bool flag = false;  // the sensor's frame count lags behind the number of the newest frame
  std::optional<std::vector<MeteringRegion>> af_regions;  // active-array pixels
  RectF crop_window;                                      // sensor-output pixels, as all below
  RectF final_crop_window;
  std::optional<MeteringRegion> touch_region;
  std::vector<SaliencyRegion> saliency_regions;
  std::vector<RoiTrackingResult> tracked_regions;
  std::optional<std::vector<AfFaceRoi>> heads;
  bool face_result_flag = false;  // of the detection that found the heads
  std::optional<std::vector<AfFaceRoi>> cats;
  std::optional<std::vector<AfFaceRoi>> dogs;
  std::optional<std::vector<AfPetBody>> pet_bodies;
  std::optional<RectF> segmentation_mask_crop;
};

struct AsdGrid {
  Plane<float> mean_r;
  Plane<float> mean_g;
  Plane<float> mean_b;
  uint32_t has_extension = 0;
  std::array<Plane<float>, 2> extension;
};
static_assert(sizeof(AsdGrid) == 15361 * 4);

struct ParsedSimpleStatistics {
  uint32_t start_x = 0;
  uint32_t start_y = 0;
  uint32_t num_regions = 0;
  uint32_t grid_width = 0;
  uint32_t grid_height = 0;
  std::array<int32_t, 4> saturation{};
  int32_t max_bit = 0;
  std::vector<uint32_t> skip_parse_reason;  // per frame: 0 parsed, 1 skipped
  std::vector<std::unique_ptr<AsdGrid>> parsed_grids;
};

struct AsdAlgoInput {
  std::unique_ptr<ParsedSimpleStatistics> statistics;
  std::optional<FaceRoiSet> faces;
  std::optional<FaceRoiSet> doubled_faces;
};

// Owns one ParsedAwbSimpleStatistics.
class ParsedAwbStatsStorage {
 public:
  ParsedAwbStatsStorage() = default;  // empty
  explicit ParsedAwbStatsStorage(std::unique_ptr<ParsedAwbSimpleStatistics> record);
  explicit ParsedAwbStatsStorage(std::unique_ptr<BufferMapping> view);
  ParsedAwbSimpleStatistics* GetStatsPointer() const;

 private:
  std::variant<std::unique_ptr<ParsedAwbSimpleStatistics>, std::unique_ptr<BufferMapping>> storage_;
};

struct BgStatsRecord {
  bool session_setting = false;
  RegionOfInterest crop;
  ParsedAwbStatsStorage primary_storage;
  ParsedAwbStatsStorage long_storage;
  ParsedAwbSimpleStatistics* primary_stats = nullptr;
  ParsedAwbSimpleStatistics* long_stats = nullptr;  // null: no long exposure
};

struct ParsedAwbInput {
  struct Stats {
    int64_t frame_number = 0;
    BgStatsRecord frame;
    std::vector<BgStatsRecord> windows;
  };

  bool skipped = false;
  std::optional<Stats> bg_stats;
  FaceRoiSet face_rois;
  RectF awb_roi;  // sensor-output pixels
};

struct ParsedFlickerInput {
  std::vector<uint32_t> samples;
  float rolling_shutter_skew_ms = 0;
  float exposure_time_ms = 0;
  float frame_duration_ms = 0;
  float sensor_gain_1 = 1;    // analogue
  float sensor_gain_2 = 1;    // digital
  float sensor_factor = 1;    // the gain of the image pipe
  int32_t sample_window = 0;  // samples in two frame periods
  uint32_t caller_tag = 0;
  uint64_t timestamp = 0;
};

}  // namespace rezaz
