// Pictures measured into the hardware's layout, through the parsers of both chips.

#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/algo/data_types/aligned_detection_and_segmentation.h"
#include "rezaz/api/algo/data_types/test_support/fake_face_detect_data.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/memory/heap_allocator.h"
#include "rezaz/memory/make_image.h"
#include "rezaz/metadata/camera_metadata_utils.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/z3a_parser/ruz_input_parsers.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/stats/test_support/stats_writer.h"
#include "rezaz/silo/hardware/socs/ruz_pro/controllers/z3a_parser/ruz_pro_z3a_parser_controller.h"

namespace rezaz {
namespace {

using rezaz_api::ExposureStatistics;
using ::testing::ElementsAre;
using ::testing::FieldsAre;
using ::testing::Optional;
using ::testing::SizeIs;

// Cells of 16 x 16 pixels that start at (4, 2), from an active array of twice the size.
constexpr Size kImageSize = {168, 100};
// These cover 160 x 96 of the 168 x 100 pixels. Cells are numbered by rows: 23 is column 3 of row
// 2, and 59 is the bottom right one.
constexpr Size kCells = {10, 6};
// 16 x 16 pixels hold 8 x 8 Bayer quads of 2 x 2 pixels.
constexpr int kQuadsPerCell = 64;
constexpr size_t kDarkCell = 0;
constexpr size_t kPlainCell = 23;
constexpr size_t kSaturatedCell = 59;

// The dark corner ends exactly with cell 0 and the bright one starts exactly with cell 59 at (148,
// 82), so no cell mixes two colours. 40000 is above the saturation value of 30000 that the tests
// read back. The plain colour has a luma of (2000 + 2 * 4000 + 3000) / 4 = 3250.
BayerImage::Rgb Scene(int x, int y) {
  if (x < 20 && y < 18) return {10, 10, 10};
  if (x >= 148 && y >= 82) return {40000, 40000, 40000};
  return {2000, 4000, 3000};
}

// Holds one scene, its measured statistics and the settings, and builds the parsers' inputs from
// them. The inputs point to settings_, faces_ and the measured exposure, so a test can change
// these in place after building an input, and the next parse sees the change.
class InputParsersTest : public ::testing::TestWithParam<ChipRevision> {
 protected:
  InputParsersTest() {
    // Must come before Measure, whose memory is laid out for the current chip. A member
    // initializer for exposure_ would run too early.
    kChipRevision = GetParam();
    // Twice the output size in each direction, so regions and faces given in active array pixels
    // come out halved.
    mode_.active_array_size = {336, 200};
    mode_.binning_factor = {2, 2};
    mode_.output.image.size = kImageSize;
    properties_->frame_duration = Milliseconds(40);
    properties_->rolling_shutter_skew = Milliseconds(10);
    UpdateMetadataOrDie(ANDROID_CONTROL_AE_TARGET_FPS_RANGE, std::array{30, 15}, &settings_);
    exposure_ = Measure(image_);
  }

  static bool IsPro() { return GetParam() == ChipRevision::kRuzProA0; }

  static std::shared_ptr<MeasuredExposure> Measure(const BayerImage& image) {
    AeStatsConfig config;
    config.grid = GridOver(kImageSize, kCells);
    config.flicker.emplace();
    config.histograms[0].emplace();
    return MeasureExposure(image, config, config.grid);
  }

  const Z3aParserController& controller() const {
    return IsPro() ? static_cast<const Z3aParserController&>(pro_) : b0_;
  }

  template <typename Input>
  Input Request() const {
    Input input;
    input.request_id = 1;
    input.settings_view = &settings_;
    return input;
  }

  AeParserInput AeInput() const {
    auto input = Request<AeParserInput>();
    AeSynchronizedInputs& frame =
        *input.synchronized_inputs.emplace_back(std::make_shared<AeSynchronizedInputs>()).input;
    frame.sensor_properties = properties_;
    frame.exposure_stats = MakeExposureSet<ExposureStatistics>(exposure_);
    frame.face_detection = faces_;
    return input;
  }
  std::shared_ptr<AeAlgoInput> ParseAe(const AeParserInput& input, float zoom_cap = 1000) {
    // Created at the first call and kept, so that several frames go through one parser. A test may
    // put another parser here beforehand.
    if (ae_parser_ == nullptr) ae_parser_ = controller().CreateAeInputParser(work_record_.get());
    return *ae_parser_->Parse(
        input,
        {.sensor_mode = &mode_, .stats_image_size = kImageSize, .cap_ae_crop_window_at_high_zoom_level = zoom_cap});
  }

  AwbParserInput AwbInput() const {
    auto input = Request<AwbParserInput>();
    input.stats = MakeExposureSet<ExposureStatistics>(exposure_);
    input.face_detection = faces_;
    return input;
  }
  std::shared_ptr<ParsedAwbInput> ParseAwb(const AwbParserInput& input, AwbParseOptions options = {}) {
    options.sensor_mode = &mode_;
    // A new parser for every call, so none of its state carries over to the next parse.
    return *controller().CreateAwbInputParser()->Parse(input, options, &allocator_);
  }

  AsdControllerInput AsdInput() const {
    auto input = Request<AsdControllerInput>();
    // With the divisor of 2 used below, frame 7 is passed over and frame 8 is parsed.
    for (const int64_t number : {7, 8}) {
      input.synchronized_input.emplace_back(std::make_shared<AsdFrameInputs>(), number).input->primary_stats =
          exposure_;
    }
    return input;
  }
  std::shared_ptr<AsdAlgoInput> ParseAsd(AsdControllerInput input) {
    AsdConfigData config;
    config.sensor_mode = &mode_;
    // Parse returns only a status and leaves its result in the input.
    EXPECT_OK(controller().CreateAsdInputParser()->Parse(input, config, /*frame_divisor=*/2));
    return input.parsed_statistics;
  }

  std::shared_ptr<AfAlgoInput> ParseAf(AfInput input, const AfSynchronizedInput& frame) {
    AfConfigData config;
    config.sensor_mode = &mode_;
    input.synchronized_input.emplace_back(std::make_shared<AfSynchronizedInput>(frame));
    EXPECT_OK(controller().CreateAfInputParser()->Parse(input, config));
    return input.parsed_af;
  }

  const RuzZ3aParserController b0_{};
  const RuzProZ3aParserController pro_{};
  HeapAllocator allocator_{"parsers"};
  rezaz_api::SensorModeInfo mode_;
  CameraMetadataImplementation settings_;
  const std::shared_ptr<rezaz_api::SensorPerFrameProperties> properties_ =
      std::make_shared<rezaz_api::SensorPerFrameProperties>();
  const std::shared_ptr<FakeFaceDetectData> faces_ = std::make_shared<FakeFaceDetectData>();
  const BayerImage image_ = BayerImage::FromScene(kImageSize, Scene);
  std::shared_ptr<MeasuredExposure> exposure_;
  // Declared before ae_parser_, which is given a plain pointer to it, and therefore destroyed
  // after it.
  const std::unique_ptr<AeStatsWorkRecord> work_record_ = std::make_unique<AeStatsWorkRecord>();
  std::unique_ptr<AeInputParser> ae_parser_;
};

INSTANTIATE_TEST_SUITE_P(Chips, InputParsersTest, ::testing::Values(ChipRevision::kRuzB0, ChipRevision::kRuzProA0));

TEST_P(InputParsersTest, ExposureSeesDarkPlainAndSaturatedCells) {
  AeParserInput input = AeInput();
  input.synchronized_inputs[0].input->motion_stats = MeasureMotion(image_, {4, 3});
  const auto parsed = ParseAe(input);
  ASSERT_NE(parsed->single, nullptr);
  EXPECT_EQ(parsed->single->valid_region_count, 60);
  const ParsedGridStats& grid = parsed->single->post_lsc;
  const auto blue = [&](size_t i) {
    return std::tuple(grid.blue_sum[i], grid.blue_counts[i], grid.blue_dark_counts[i], grid.blue_saturation_counts[i]);
  };
  EXPECT_THAT(blue(kPlainCell), FieldsAre(3000 * kQuadsPerCell, kQuadsPerCell, 0, 0));
  // All quads of value 10 count as dark, and the sum holds 1024 for each instead of 10.
  EXPECT_THAT(blue(kDarkCell), FieldsAre(1024 * kQuadsPerCell, kQuadsPerCell, kQuadsPerCell, 0));
  // Saturated quads are left out of the sum and the normal count; their own sum holds 30000 for
  // each, not 40000.
  EXPECT_THAT(blue(kSaturatedCell), FieldsAre(0, 0, 0, kQuadsPerCell));
  EXPECT_EQ(grid.saturation_sums[3][kSaturatedCell], 30000 * kQuadsPerCell);
  EXPECT_EQ(grid.red_sum[kPlainCell], 2000 * kQuadsPerCell);

  const ParsedRgbyHistogram::Region& histogram = parsed->single_histogram->regions[0];
  // Bins are 128 wide and the plain colour fills most of the picture, so the tallest ones are 2000
  // / 128 = 15 for red and 3250 / 128 = 25 for luma.
  EXPECT_EQ(std::ranges::max_element(histogram.red) - histogram.red.begin(), 2000 / 128);
  EXPECT_EQ(std::ranges::max_element(histogram.luma) - histogram.luma.begin(), 3250 / 128);
  EXPECT_THAT(controller().CreateAfInputParser()->ParseLumaHistogram(*exposure_->histograms[0]),
              IsOkAndHolds(histogram.luma));
  // This sample lies between the two corners, so all 168 / 2 = 84 quads across have the plain
  // luma.
  EXPECT_EQ(parsed->flicker->samples.at(20), 3250 * kImageSize.width / 2);
  EXPECT_EQ(parsed->flicker->row_count, 400);
  // A cell is 42 pixels wide, and the dark corner only 20, yet the first cell reads 10, and the
  // last isn't raised by the bright corner: the values are no means over their cells.
  EXPECT_THAT(parsed->motion->cells, ElementsAre(10, 3250, 3250, 3250, 3250, 3250, 3250, 3250, 3250, 3250, 3250, 3250));
}

TEST_P(InputParsersTest, EachExposureOfAFrameGetsItsRecord) {
  mode_.exposure_count = 2;
  // The second exposure is a uniform 8000, so the red sums tell the two records apart.
  const auto set =
      MakeExposureSet<ExposureStatistics>(exposure_, Measure(BayerImage::Uniform(kImageSize, {8000, 8000, 8000})));
  AeParserInput ae = AeInput();
  ae.synchronized_inputs[0].input->exposure_stats = set;
  const auto parsed = ParseAe(ae);
  EXPECT_EQ(parsed->first->post_lsc.red_sum[kPlainCell], 2000 * kQuadsPerCell);
  EXPECT_EQ(parsed->last->post_lsc.red_sum[kPlainCell], 8000 * kQuadsPerCell);
  EXPECT_TRUE(parsed->single == nullptr && parsed->middle == nullptr);
  // The mode still announces two exposures while the set holds one, which then serves as the last
  // as well.
  EXPECT_EQ(ParseAe(AeInput())->last->post_lsc.red_sum[kPlainCell], 2000 * kQuadsPerCell) << "only one was measured";

  AwbParserInput awb = AwbInput();
  awb.stats = set;
  EXPECT_EQ(ParseAwb(awb)->bg_stats->frame.long_stats, nullptr);
  AwbParseOptions options;
  options.multi_exposure = true;
  EXPECT_EQ(ParseAwb(awb, options)->bg_stats->frame.long_stats->grid.block_a.red[kPlainCell], 8000 * kQuadsPerCell);
}

TEST_P(InputParsersTest, AnExposureResultKeepsItsGridWhileLaterFramesAreParsed) {
  const std::shared_ptr<AeAlgoInput> held = ParseAe(AeInput());
  const int32_t sum = held->single->post_lsc.red_sum[kPlainCell];
  BayerImage darker = image_;
  for (uint16_t& pixel : darker.pixels) pixel /= 2;
  exposure_ = Measure(darker);

  // This result is released at the end of the statement and only its address stays. The next parse
  // must use the same grid again, but never the one that held still owns.
  const ParsedSpatialStats* const added = ParseAe(AeInput())->single;
  const std::shared_ptr<AeAlgoInput> newest = ParseAe(AeInput());
  // Results have to outlive the parser that made them.
  ae_parser_ = nullptr;
  EXPECT_EQ(newest->single, added);
  EXPECT_LT(newest->single->post_lsc.red_sum[kPlainCell], sum);
  EXPECT_EQ(held->single->post_lsc.red_sum[kPlainCell], sum);
}

TEST_P(InputParsersTest, ThrottlingSkipsUnlessTheRequestNeedsTheFrame) {
  AeParserInput ae = AeInput();
  AwbParserInput awb = AwbInput();
  ae.throttle_control.skip_3a = awb.throttle_control.skip_3a = 1;
  EXPECT_TRUE(ParseAe(ae)->skipped);
  EXPECT_TRUE(ParseAwb(awb)->skipped);
  // Both settings reach the inputs built above through settings_view. Together they make exposure
  // parse in spite of throttling on both chips, but white balance only on Pro.
  UpdateMetadataOrDie(ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION, 3, &settings_);
  UpdateMetadataOrDie(ANDROID_CONTROL_AE_TARGET_FPS_RANGE, std::array{60, 60}, &settings_);
  EXPECT_FALSE(ParseAe(ae)->skipped);
  EXPECT_EQ(ParseAwb(awb)->skipped, !IsPro());
}

TEST_P(InputParsersTest, ExposureRegionsAreRelativeToTheCropWindow) {
  using Face = rezaz_api::DetectedFace;
  Face head = FakeFaceDetectData::Face(4, {84, 50, 168, 100});
  // (168, 100) is the centre of the 336 x 200 array, hence 0.5; x = 999 lies outside and makes the
  // landmark invalid.
  head.landmarks = {{168, 100, 0}, {999, 0, 0}, {}, {}};
  head.uncovered_rectangle = RectF(900, 900, 910, 910);
  // Twelve heads, of which ten are taken over. One outside the picture keeps its slot but is
  // blank, as faces[1] shows.
  faces_->head_data().assign(12, FakeFaceDetectData::Face(5, {900, 900, 950, 950}));
  faces_->head_data()[0] = head;
  // The far corner is cut to the array, which gives 0.5 to 1. A region wholly outside, as further
  // down, yields none at all.
  std::vector<MeteringRegion> regions = {{{168, 100, 5000, 5000}, 10}};
  AeParserInput input = AeInput();
  input.regions_view = &regions;

  const auto parsed = ParseAe(input);
  EXPECT_THAT(parsed->touch_roi, Optional(FieldsAre(true, RectF(0.5, 0.5, 1, 1), 10)));
  EXPECT_EQ(parsed->heads->count, 10);
  EXPECT_THAT(parsed->heads->faces[0],
              FieldsAre(RectF(0.25, 0.25, 0.5, 0.5), 0.5, FakeFaceDetectData::kStartOfExposure, 0.5, 4, false));
  EXPECT_THAT(parsed->heads->faces[1], FieldsAre(RectF(), 0, 0, -1, 0, false));
  EXPECT_THAT(parsed->heads->landmarks[0][0], FieldsAre(0.5, 0.5, true));
  EXPECT_FALSE(parsed->heads->landmarks[0][1].valid);
  EXPECT_EQ(parsed->heads->uncovered[0], RectF(-2, -2, -1, -1));

  regions[0].rect = {-900, -900, -800, -800};
  EXPECT_EQ(ParseAe(input)->touch_roi, std::nullopt);

  UpdateMetadataOrDie(ANDROID_SCALER_CROP_REGION, std::array{0, 0, 336, 200}, &settings_);
  UpdateMetadataOrDie(rezaz_vendor_tags::kRoiScale, 120.0f, &settings_);
  // The window shrinks around its centre by the cap over the scale: 60 / 120 leaves 84 x 50 of 168
  // x 100. 24 / 120 would be 0.2, but the window stops at a quarter, 42 x 25.
  EXPECT_EQ(ParseAe(input, /*zoom_cap=*/60)->final_crop_window, RectF(42, 25, 126, 75));
  EXPECT_EQ(ParseAe(input, /*zoom_cap=*/24)->final_crop_window, RectF(63, 37.5, 105, 62.5));
}

TEST_P(InputParsersTest, WhiteBalanceGetsItsGridEveryPeriod) {
  AwbParserInput input = AwbInput();
  AwbParseOptions options;
  // The first period governs the primary grid: frame 8 is a multiple of 4 and gets parsed, while
  // frame 9 only has its header read, so the width is set and the sums stay 0.
  options.grid_parse_periods = {4, 1, 1};
  input.stats_frame_number = 8;
  const auto parsed = ParseAwb(input, options);
  // The area under the grid, which ends at 4 + 10 * 16 = 164 and 2 + 6 * 16 = 98.
  EXPECT_EQ(parsed->bg_stats->frame.crop, RegionOfInterest(kImageSize, {4, 2, 164, 98}));
  EXPECT_EQ(parsed->awb_roi, RectF(0, 0, 168, 100));
  const ParsedAwbSimpleStatistics& stats = *parsed->bg_stats->frame.primary_stats;
  EXPECT_THAT(std::tuple(stats.parse_state, stats.num_regions, stats.grid_width, stats.saturation[3], stats.max_bit),
              FieldsAre(kAwbGridParsed, 60, 10, 30000, 15));
  const auto& plain = stats.grid.block_a;
  EXPECT_THAT((std::array{plain.red[kPlainCell], plain.green_blue[kPlainCell], plain.blue[kPlainCell]}),
              ElementsAre(2000 * kQuadsPerCell, 4000 * kQuadsPerCell, 3000 * kQuadsPerCell));
  // The blocks split the quads by brightness: normal ones in block_a, dark ones in block_b,
  // saturated ones in block_c. Both chips count the dark quads, but only Pro has their sums.
  EXPECT_EQ(plain.pixel_count[kSaturatedCell], 0);
  EXPECT_EQ(stats.grid.block_b.pixel_count[kDarkCell], kQuadsPerCell);
  EXPECT_EQ(stats.grid.block_c.pixel_count[kSaturatedCell], kQuadsPerCell);
  EXPECT_EQ(stats.grid.has_block_b, IsPro());
  EXPECT_EQ(stats.grid.block_b.red[kDarkCell], IsPro() ? 10 * kQuadsPerCell : 0);

  input.stats_frame_number = 9;
  const auto skipped = ParseAwb(input, options);
  const ParsedAwbSimpleStatistics& header = *skipped->bg_stats->frame.primary_stats;
  EXPECT_THAT(std::tuple(header.parse_state, header.grid_width, header.grid.block_a.red[kPlainCell]),
              FieldsAre(kAwbGridSkipped, 10, 0));
}

TEST_P(InputParsersTest, WhiteBalancePrefersFacesToTouchToTracking) {
  AwbParserInput input = AwbInput();
  input.tracked_roi = NormalizedCrop(0.25, 0.25, 0.5, 0.5);
  AwbParseOptions options;
  // In this frame the tracked region runs from (100, 75) to (300, 225). Less the grid's origin of
  // (4, 2), that is (96, 73, 296, 223).
  options.tracking_frame = {0, 0, 400, 300};
  EXPECT_EQ(ParseAwb(input, options)->face_rois.count, 0);
  options.region_mode = 1;
  const auto first_region = [&] { return ParseAwb(input, options)->face_rois.faces[0].rect; };
  EXPECT_EQ(first_region(), RectF(96, 73, 296, 223));
  // Active array pixels: halved to (10, 10, 20, 20), then moved by the grid's origin like the
  // tracked region.
  UpdateMetadataOrDie(ANDROID_CONTROL_AWB_REGIONS, std::array{20, 20, 40, 40, 1}, &settings_);
  EXPECT_EQ(first_region(), RectF(6, 8, 16, 18));
  faces_->face_data() = {FakeFaceDetectData::Face(1, {100, 100, 200, 200})};
  EXPECT_EQ(first_region(), RectF(46, 48, 96, 98));
  // Without statistics there is no grid origin to subtract, so the halved face stays as it is.
  input.stats = nullptr;
  EXPECT_EQ(first_region(), RectF(50, 50, 100, 100));
}

TEST_P(InputParsersTest, SceneDetectionGetsMeansAndFaces) {
  AsdControllerInput input = AsdInput();
  AsdFrameInputs& newest = *input.synchronized_input.back().input;
  faces_->face_data() = {FakeFaceDetectData::Face(1, {63, 75, 105, 125})};
  newest.face_detection = faces_;
  // Faces are left out as long as the frame has no yuv_image.
  EXPECT_EQ(ParseAsd(input)->faces, std::nullopt);
  // The image shows the left half of the picture. The face spans 63 / 336 = 0.1875 to 105 / 336 =
  // 0.3125 across, which doubles within that half, and 0.375 to 0.625 down. The doubled face keeps
  // the centre and has twice the sides.
  ASSERT_OK_AND_ASSIGN(newest.yuv_image, MakeYuv420Image({32, 32}, {.crop_region = NormalizedCrop(0, 0, 0.5, 1)},
                                                         StatsMemory(8192).window()->buffer()));

  const auto parsed = ParseAsd(input);
  EXPECT_THAT(parsed->statistics->skip_parse_reason, ElementsAre(1, 0));
  const AsdGrid& grid = *parsed->statistics->parsed_grids[1];
  EXPECT_THAT((std::array{grid.mean_r[kPlainCell], grid.mean_g[kPlainCell], grid.mean_b[kPlainCell],
                          grid.mean_g[kSaturatedCell]}),
              ElementsAre(2000, 4000, 3000, 0));
  EXPECT_EQ(grid.extension[0][kDarkCell] > 0, IsPro());
  EXPECT_EQ(parsed->faces->faces[0].rect, RectF(0.375, 0.375, 0.625, 0.625));
  EXPECT_EQ(parsed->doubled_faces->faces[0].rect, RectF(0.25, 0.25, 0.75, 0.75));
}

TEST_P(InputParsersTest, FocusGetsContrastOnProOnly) {
  CdafStatsConfigV1 config;
  config.grid_width = 3;
  config.grid_height = 2;
  config.cell_width = config.cell_height = 16;
  config.start_x = 8;
  const auto stripes = BayerImage::FromScene(
      kImageSize, [](int x, int) { return x % 4 == 0 ? BayerImage::Rgb{} : BayerImage::Rgb{100, 100, 100}; });
  AfSynchronizedInput frame;
  frame.cdaf_roi_stats = MakeExposureSet<rezaz_api::CdafCommonStatistics>(MeasureContrast(stripes, config));
  const auto parsed = ParseAf(Request<AfInput>(), frame);
  // Only Pro delivers contrast, so the other chip has to return before the pointer is used.
  ASSERT_EQ(parsed->cdaf != nullptr, IsPro());
  if (!IsPro()) return;
  // The ends are inclusive: 8 + 3 * 16 - 1 = 55 and 2 * 16 - 1 = 31.
  EXPECT_THAT(parsed->cdaf->primary, FieldsAre(3, 2, 8, 0, 55, 31, SizeIs(6)));
  // 50 is midway between the stripes' 0 and 100, and the sum holds 100 for each of the cell's 64
  // quads.
  EXPECT_THAT(parsed->cdaf->primary.regions[4],
              FieldsAre(50, ElementsAre(FieldsAre(100 * kQuadsPerCell, 0, 0), FieldsAre(0, 0, 0))));
}

TEST_P(InputParsersTest, FocusRegionsAreInSensorOutputPixels) {
  const auto parse_touch = [&](MeteringRegion region) {
    const std::vector regions = {region};
    auto input = Request<AfInput>();
    input.regions_view = &regions;
    return ParseAf(std::move(input), {})->touch_region;
  };
  // Halved, the region would reach x = 450 and is cut at the picture's 168.
  EXPECT_THAT(parse_touch({{300, 100, 900, 140}, 1000}), Optional(FieldsAre(RectF(150, 50, 168, 70), 1000)));
  // In turn: a weight of 0, a weight above 1000, an empty rectangle, and one outside the array.
  for (const MeteringRegion useless :
       {MeteringRegion{{0, 0, 9, 9}, 0}, {{0, 0, 9, 9}, 1001}, {{5, 5, 5, 9}, 1}, {{400, 0, 500, 9}, 1}}) {
    EXPECT_EQ(parse_touch(useless), std::nullopt);
  }

  auto input = Request<AfInput>();
  AlignedDetectionAndSegmentation& scene =
      *(input.aligned_detection_and_segmentation = std::make_shared<AlignedDetectionAndSegmentation>());
  scene.face_detection = faces_;
  // Unlike the exposure parser, this one drops a head outside the picture, so the second head
  // comes out first.
  faces_->head_data() = {FakeFaceDetectData::Face(1, {900, 900, 950, 950}),
                         FakeFaceDetectData::Face(2, {20, 20, 60, 60})};
  // Halves are rounded down, 41 and 51 to 20 and 25, and the empty landmark is left out.
  faces_->head_data()[1].landmarks = {{30, 30, 0}, {50, 30, 0}, {}, {41, 51, 0}};
  scene.mcssd_detection = McssdDetectionResult::Make();
  // The body without a rectangle is dropped, and the other one is halved like the heads.
  scene.mcssd_detection->GetBoundingBoxes(McssdDetectionResult::kPetBody) = {{std::nullopt, 1, 7},
                                                                             {RectF(2, 4, 6, 8), 1, 8}};
  const auto parsed = ParseAf(std::move(input), {});
  ASSERT_THAT(parsed->heads, Optional(SizeIs(1)));
  EXPECT_EQ(parsed->heads->front().rect, RectF(10, 10, 30, 30));
  EXPECT_THAT(parsed->heads->front().landmarks, ElementsAre(Point(15, 15), Point(25, 15), Point(20, 25)));
  EXPECT_THAT(parsed->pet_bodies, Optional(ElementsAre(FieldsAre(8, RectF(1, 2, 3, 4), 0, 1))));
}

TEST_P(InputParsersTest, FlickerWindowSpansTwoFrames) {
  const auto parser = controller().CreateFlickerInputParser();
  const FlickerParserInput input = {properties_, MakeExposureSet<ExposureStatistics>(exposure_)};
  ASSERT_OK_AND_ASSIGN(const auto parsed, parser->Parse(input, 0));
  EXPECT_EQ(parsed->samples.at(20), 3250 * kImageSize.width / 2);
  EXPECT_EQ(parsed->sample_window, 400);
  // Without a skew there is no time per row to measure the frame duration by, and both parsers
  // report 0.
  properties_->rolling_shutter_skew = ZeroDuration();
  EXPECT_EQ((*parser->Parse(input, 0))->sample_window, 0);
  EXPECT_EQ(ParseAe(AeInput())->flicker->row_count, 0);
  exposure_->flicker = nullptr;
  EXPECT_THAT(parser->Parse(input, 0), StatusIs(StatusCode::kInvalidArgument, "Invalid Stats: 0x0"));
}

TEST_P(InputParsersTest, AnImpossibleGridLeavesTheStatisticsOut) {
  using Pair = std::array<uint16_t, 2>;
  const Z3aaStatsLayout& layout = GetZ3aaStatsLayout();
  // {0, 0} has no cells. {1, 60} has the right count of 60 but would need 960 rows of pixels. The
  // product of 65535 and 65535 exceeds a signed 32-bit integer. {10, 7} is just one row too many,
  // as 7 * 16 = 112 is more than 100.
  for (const Pair grid : {Pair{0, 0}, Pair{1, 60}, Pair{65535, 65535}, Pair{10, 7}}) {
    exposure_->ae.memory.Store(layout.grid_size, grid);
    exposure_->awb.memory.Store(layout.grid_size, grid);
    EXPECT_EQ(ParseAe(AeInput())->single, nullptr);
    EXPECT_FALSE(ParseAwb(AwbInput())->bg_stats);
    // Frame 7 is skipped because of its number as before, frame 8 now because of its grid.
    EXPECT_THAT(ParseAsd(AsdInput())->statistics->skip_parse_reason, ElementsAre(1, 1));
  }
  exposure_->awb.memory.Store(layout.grid_size, Pair{10, 6});
  // The grid is valid again, so the cell width alone must be enough for a refusal.
  exposure_->awb.memory.Store(layout.cell_size, Pair{65535, 16});
  EXPECT_FALSE(ParseAwb(AwbInput())->bg_stats);
}

TEST_P(InputParsersTest, TheOtherChipsLayoutIsFatal) {
  // ParseAe uses a parser that is already there, so statistics in this chip's layout go to the
  // other chip's parser.
  ae_parser_ = IsPro() ? b0_.CreateAeInputParser(work_record_.get()) : pro_.CreateAeInputParser(work_record_.get());
  EXPECT_DEATH(ParseAe(AeInput()), "Buffer has unexpected format");
}

}  // namespace
}  // namespace rezaz
