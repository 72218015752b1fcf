/*
 * Runs a context frame by frame on test tuning files and made-up statistics, and judges it by the
 * gain grids it puts out. A test changes input_, the tuning or the properties, calls Next(), which
 * moves the time on, and reads output_. Changed tuning goes through Open(), which replaces
 * controller and context; Debug() leaves both in place and relies on the latch.
 */
#include <filesystem>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/util/file.h"
#include "rezaz/metadata/camera_metadata_utils.h"
#include "rezaz_iq/controller/test_support/test_frame.h"
#include "rezaz_iq/controller/test_support/tuning_files.h"
#include "rezaz_iq/ruz/controllers/davad_controller_impl.h"
#include "rezaz_iq/ruz/controllers/test_support/tinted_stats.h"
#include "rezaz_iq/z3_shared/ruz/protos/lsc_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/tuning_tree_set.pb.h"

namespace rezaz {
namespace {

using ::testing::HasSubstr;
using zeruzeve::brackenfold::LscStaticParam;

// Row 12, column 16 of the 33x25 grid: node 412 of 825, with as many nodes before it as after.
constexpr int kCentre = 12 * 33 + 16;

// The cast is unchecked, so the block must hold lens shading. The reference lasts only while
// somebody holds the block, and Next() lets go of output_'s hold.
const zeruzeve::LscTables& TablesOf(const std::shared_ptr<const TuningBlock>& block) {
  return static_cast<const LscTuningBlock&>(*block).GetLscTables();
}

class DavadContextTest : public testing::Test {
 protected:
  void SetUp() override { Open(); }

  // The new controller brings an empty cache, so no shading carries over. The frame number and the
  // time in input_ go on.
  void Open() {
    const auto tuning = files_.MakeController();
    controller_ = std::make_unique<DavadControllerImpl>(tuning, nullptr);
    context_ = *controller_->CreateContext("rear");
    input_.tuning_point = TestFrame().MakePoint(*tuning);
  }

  // The param lies packed inside the trees, so an edit takes effect only once it is packed again.
  void EditStaticParam(const std::function<void(LscStaticParam&)>& edit) {
    files_.EditRearTrees([&](zeruzeve::brackenfold::TuningTreeSet& trees) {
      LscStaticParam param;
      trees.lsc().static_param().UnpackTo(&param);
      edit(param);
      trees.mutable_lsc()->mutable_static_param()->PackFrom(param);
    });
    Open();
  }

  // The file is written before the latch moves, since the latch is what has it read. The latch is
  // 1 on a test's first call and 3 on its second, so neither repeats the value before.
  void Debug(std::string_view config) {
    ASSERT_OK(WriteFileAtomically(DevicePath("/data/vendor/camera/debug_config.txt"), config));
    properties_.emplace_front("vendor.camera.debug.davad.debug_enable", "true");
    properties_.emplace_front("vendor.camera.debug.davad.debug_latch", StrCat(properties_.size()));
  }

  // Replaces the settings as a whole: a tag from an earlier call is gone.
  void Request(Tag<uint8_t> tag, uint8_t value) {
    const auto settings = std::make_shared<CameraMetadataImplementation>();
    ASSERT_OK(UpdateMetadata(tag, value, settings.get()));
    input_.request_settings = settings;
  }

  Status Next(Duration later = Milliseconds(33)) {
    ++input_.frame_number;
    input_.timestamp += later;
    output_ = {};
    return context_->Process(input_, &output_);
  }

  // The logarithm of the red that a corner gets beyond the tuning's, against the centre.
  float Correction() const {
    // With red gains of 2.32 in the corner and 1 in the centre, log(2.32 / 2.1) is about 0.1, the
    // tint of tinted_. The tuning alone gives 0.
    const auto& red = TablesOf(output_.lsc_tuning).lsc_grid_gain_r();
    return std::log(red[0] / red[kCentre] / 2.1f);
  }

  TuningFiles files_;
  std::list<platform::ScopedProperty> properties_;
  TintedStats tinted_{0.1f};
  TintedStats plain_{0};
  std::unique_ptr<DavadController> controller_;
  std::shared_ptr<DavadContext> context_;
  DavadControllerInput input_ = {
      .lsc_stats = &tinted_, .sensor_crop = RegionOfInterest({3280, 2464}, Rect(0, 0, 3280, 2464)), .timestamp = Now()};
  DavadControllerOutput output_;
};

TEST_F(DavadContextTest, EachVersionTakesTheTintOutAndFollowsAChangeSlowly) {
  for (const auto version : {zeruzeve::DAVAD_RUZ, zeruzeve::DAVAD_RUZ_PRO, zeruzeve::DAVAD_V3}) {
    SCOPED_TRACE(version);
    EditStaticParam([&](LscStaticParam& param) { param.mutable_davad_static_param()->set_davad_version(version); });
    TintedStats scene(0.1f);  // with a red thing and a clipped one
    // The red patch covers rows 10 to 19 and columns 8 to 27 of the 64 columns; the clipped one
    // fills rows 38 to 47. Neither may pull the correction away from the 0.1 of the tint.
    for (int i = 0; i < 200; ++i) scene.cells[(10 + i / 20) * 64 + 8 + i % 20].r *= 2;
    for (int i = 0; i < 640; ++i) scene.cells[(38 + i / 64) * 64 + i % 64] = {1000u + i % 64, 1000, 1000, 1000, 1, 99};
    input_.lsc_stats = &scene;
    for (int frame = 0; frame < 30; ++frame) ASSERT_OK(Next());
    EXPECT_NEAR(Correction(), 0.1, 0.01);

    input_.lsc_stats = &plain_;
    ASSERT_OK(Next());
    // One frame of plain statistics may take away only part of the correction; the hundred after
    // it have to remove the rest.
    EXPECT_GT(Correction(), 0.07);
    for (int frame = 0; frame < 100; ++frame) ASSERT_OK(Next());
    EXPECT_NEAR(Correction(), 0, 0.01);
  }
}

TEST_F(DavadContextTest, KeepsItsTablesWhileItMayNotLook) {
  const std::function<void()> hindrances[] = {
      [&] { input_.lsc_stats = nullptr; },
      [&] { input_.tuning_point = nullptr; },
      [&] { input_.frame_rate = 15; },
      [&] { Request(ANDROID_CONTROL_AWB_LOCK, ANDROID_CONTROL_AWB_LOCK_ON); },
      [&] { Request(ANDROID_CONTROL_AWB_MODE, ANDROID_CONTROL_AWB_MODE_OFF); },
  };
  for (const auto& hinder : hindrances) {
    const DavadControllerInput unhindered = input_;
    // A second is long enough for this frame to get tables of its own, which the hindered frame 33
    // ms later must then repeat. At 15 frames a second, 33 ms is less than the 67 ms between
    // frames.
    ASSERT_OK(Next(Seconds(1)));
    const auto tables = output_.lsc_tuning;
    hinder();
    ASSERT_OK(Next());
    // Compares the blocks themselves, not their values. `tables` keeps the old block alive, so a
    // new one cannot turn up at its address.
    EXPECT_EQ(output_.lsc_tuning, tables);
    const Time now = input_.timestamp;
    input_ = unhindered;
    // Time must not go back with the rest of the input: one second after the restored time would
    // be the very timestamp that the last round's tables were made at.
    input_.timestamp = now;
  }
}

TEST_F(DavadContextTest, ACameraThatReopensWithinAMinuteStartsWhereItWas) {
  ASSERT_OK(Next());
  input_.lsc_stats = nullptr;
  // The second pause ends 118 seconds after the only frame with statistics, yet finds the shading,
  // because the reopening at 59 seconds renewed its age. 61 seconds without use are too many.
  for (const auto& [pause, correction] : {std::pair(59, 0.1), {59, 0.1}, {61, 0.0}}) {
    context_ = *controller_->CreateContext("rear");
    ASSERT_OK(Next(Seconds(pause)));
    EXPECT_NEAR(Correction(), correction, 0.01) << pause;
  }
}

TEST_F(DavadContextTest, CanBeSwitchedOff) {
  input_.skip_davad = true;
  ASSERT_OK(Next());
  EXPECT_NEAR(Correction(), 0, 1e-3);
  // Cleared so that the property alone has to keep the correction away.
  input_.skip_davad = false;
  properties_.emplace_front("vendor.camera.debug.davad.enable", "false");
  ASSERT_OK(Next());
  EXPECT_NEAR(Correction(), 0, 1e-3);
  Request(ANDROID_SHADING_MODE, ANDROID_SHADING_MODE_OFF);
  ASSERT_OK(Next());
  EXPECT_THAT(TablesOf(output_.factored_lsc_tuning).lsc_grid_gain_b(),
              testing::AllOf(testing::SizeIs(825), testing::Each(1)));
  EXPECT_FALSE(output_.factored_lsc_residual->enabled());
}

TEST_F(DavadContextTest, CropsTheTablesToWhatTheFrameShowsAlsoWithoutStatistics) {
  // Keeps the tint correction out, so that the gains are the tuning's own.
  input_.skip_davad = true;
  ASSERT_OK(Next());
  EXPECT_NEAR(TablesOf(output_.lsc_tuning).lsc_grid_gain_gr(0), 1.8, 0.002);
  // The array crop is the upper left quarter of the sensor, 1640x1232, seen here at half size as
  // 820x616. Of that the frame shows the lower right quarter, which is 820 to 1640 across and 616
  // to 1232 down on the full sensor. Its last node is thus the sensor's centre, and its first has
  // a quarter of the corner's extra gain: 1 + 0.8 * 0.5 * 0.5 = 1.2.
  input_.sensor_crop = RegionOfInterest({820, 616}, Rect(410, 308, 820, 616));
  input_.pixel_array_crop = RegionOfInterest({3280, 2464}, Rect(0, 0, 1640, 1232));
  input_.lsc_stats = nullptr;
  ASSERT_OK(Next());
  const auto& green = TablesOf(output_.lsc_tuning).lsc_grid_gain_gr();
  EXPECT_NEAR(green[0], 1.2, 0.002);  // half the way to the corner
  EXPECT_NEAR(green[824], 1, 0.002);
}

TEST_F(DavadContextTest, FactorsOutWhatAllColoursShare) {
  EditStaticParam([](LscStaticParam& param) { param.set_enable_alsc(true); });
  ASSERT_OK(Next());
  const DavadData& residual = *output_.factored_lsc_residual;
  ASSERT_TRUE(residual.enabled());
  EXPECT_GT(residual.data()[0], 1.4f);
  const auto shared = [&](int row, int col) {
    return TablesOf(output_.lsc_tuning).lsc_grid_gain_r(row * 33 + col) /
           TablesOf(output_.factored_lsc_tuning).lsc_grid_gain_r(row * 33 + col);
  };
  // The residual has 16 columns and 12 rows, one value for each odd node. Node (0, 0) has only the
  // first value near it and node (24, 32) only the last, 11 * 16 + 15 = 191. Node (3, 2) lies on
  // residual row 1, midway between columns 0 and 1, hence the mean of values 16 and 17.
  EXPECT_NEAR(shared(0, 0), residual.data()[0], 1e-5);
  EXPECT_NEAR(shared(3, 2), (residual.data()[16] + residual.data()[17]) / 2, 1e-5);
  EXPECT_NEAR(shared(24, 32), residual.data()[191], 1e-5);
  EXPECT_THAT(TablesOf(output_.factored_lsc_tuning).lsc_grid_gain_b(), testing::Each(testing::Ge(0.9999f)));
}

TEST_F(DavadContextTest, RefusesBadTablesOnEveryFrame) {
  const auto expect_refusals = [&](StatusCode code, std::string_view text) {
    // Two frames, because a context that took the refused tables for already fitted would let the
    // second one pass.
    for (int frame = 0; frame < 2; ++frame) EXPECT_THAT(Next(), StatusIs(code, HasSubstr(text)));
  };
  const auto tints = [](LscStaticParam& param) { return param.mutable_davad_static_param()->mutable_davad_tables(); };
  EditStaticParam([&](LscStaticParam& param) { tints(param)->set_tint_profile_v(7, NAN); });
  expect_refusals(StatusCode::kInternal, "Some values are NaN.");
  EditStaticParam([&](LscStaticParam& param) { tints(param)->mutable_tint_profile_v()->RemoveLast(); });
  expect_refusals(StatusCode::kInvalidArgument, "fewer values");
  EditStaticParam([&](LscStaticParam& param) { tints(param)->set_width(16); });
  expect_refusals(StatusCode::kFailedPrecondition, "Davad tables size 13x16 is unexpected.");

  // Complete in itself, nine values for each channel, so that only the size can be refused.
  std::string small = "base_tables { width: 3 height: 3";
  for (const char* channel : {"r", "gr", "gb", "b"})
    small += StrCat(" lsc_grid_gain_", channel, ": [1,1,1,1,1,1,1,1,1]");
  // Either user of the grid must refuse it, also when the other is off.
  for (const char* user : {"enable_davad: true", "enable_davad: false enable_alsc: true"}) {
    Debug(StrCat("duration_frames: 1 debug_parameters { ", user, " ", small, " } }"));
    expect_refusals(StatusCode::kFailedPrecondition, "3x3 are not 33x25");
  }
}

TEST_F(DavadContextTest, DebugParametersTakeTurnsAndStatisticsAreDumped) {
  // The first set flattens all gains to 1, which tells its frames from the second's. The turns
  // repeat every 3 + 2 = 5 frames.
  Debug(
      "debug_parameters { enable_davad: false lsc_correction_strength: 0 } debug_parameters { davad_version: DAVAD_V3 }"
      "duration_frames: [3, 2] dump_counter: 3");
  const LogCapture log;
  std::string turns;
  for (int frame = 0; frame < 10; ++frame) {
    ASSERT_OK(Next());
    turns += TablesOf(output_.lsc_tuning).lsc_grid_gain_gr(0) == 1 ? '0' : '1';
  }
  EXPECT_EQ(turns, "0001100011");
  EXPECT_THAT(log.text(), HasSubstr("prj_u_var="));
  int dumps = 0;
  for (const auto& file : std::filesystem::directory_iterator(DevicePath("/data/vendor/camera/debug_dump"))) {
    EXPECT_THAT(file.path(), testing::ResultOf([](const auto& path) { return path.string(); },
                                               HasSubstr("_rear_stats_3072x28.bin")));
    // 3072 records of 28 bytes each.
    EXPECT_EQ(file.file_size(), 86016);
    ++dumps;
  }
  EXPECT_EQ(dumps, 3);

  // One set of parameters but no duration: the mismatch is logged, and the frame still succeeds.
  Debug("debug_parameters {}");
  EXPECT_OK(Next());
  EXPECT_THAT(log.text(), HasSubstr("Debug config has wrong data."));
}

}  // namespace
}  // namespace rezaz
