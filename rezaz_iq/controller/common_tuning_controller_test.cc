/*
 * Drives the tuning controller through its public interface on a scratch copy of the tuning files,
 * and checks the blocks, metadata, log lines and fences that come out. The fixture pairs that copy
 * with a frame that a test changes between calls; its controller is kept from call to call, so
 * what one leaves in the cache meets the next. Whether a block was kept is told by pointer
 * equality. The last two tests work without the fixture, on the shading records and on damaged
 * files.
 */
#include "rezaz_iq/controller/common_tuning_controller.h"

#include <filesystem>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/util/file.h"
#include "rezaz_iq/controller/ruz_tuning_factory.h"
#include "rezaz_iq/controller/test_support/test_frame.h"
#include "rezaz_iq/controller/test_support/tuning_files.h"
#include "rezaz_iq/z3_shared/isp_tuning_block.h"
#include "rezaz_iq/z3_shared/ruz/protos/blc_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/tuning_tree_set.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/ztnr_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/translators/test_support/sample_tuning.h"
#include "rezaz_iq/z3_shared/ruz/translators/test_support/translate_everything.h"

namespace rezaz {
namespace {

namespace fs = std::filesystem;
using platform::ScopedProperty;
using ::testing::HasSubstr;
using zeruzeve::brackenfold::TuningTreeSet;
using zeruzeve::brackenfold::ZtnrTuning;

class TuningControllerTest : public testing::Test {
 protected:
  // Makes the controller on first use, so that a test can set properties before it. A bundle that
  // fails marks the test as failed without stopping it, and gives null.
  std::shared_ptr<const TuningBlock> Block(std::string_view name) {
    if (controller_ == nullptr) controller_ = files_.MakeController();
    const auto bundle = controller_->CreateTuningBundleAndInterpolate(frame_.MakePoint(*controller_), {&name, 1});
    EXPECT_OK(bundle);
    return bundle.ok() ? (*bundle)->GetBlock(name) : nullptr;
  }
  ZtnrTuning Ztnr() { return *IspTuningBlock<ZtnrTuning>::GetTuningProto(*Block("ZtnrTuning")); }

  TuningFiles files_;
  TestFrame frame_;
  std::shared_ptr<TuningController> controller_;
};

TEST_F(TuningControllerTest, BlendsByGainAndTakesWhatTheVideoFileLacksFromTheSensors) {
  frame_.coordinates.real_gain = 8.5f;
  EXPECT_NEAR(Ztnr().dynamic_param().min_curr_weights(0), 0.35, 1e-4);
  // The gain stays at 8.5, so the step from 0.35 to 0.25 comes from the other use case, and the
  // block cached for the preview must not be given out.
  frame_.stream_mode = rezaz_api::StreamMode::kVideoRecording;
  frame_.state.stream_size = {1920, 1080};
  EXPECT_NEAR(Ztnr().dynamic_param().min_curr_weights(0), 0.25, 1e-4);
  EXPECT_NE(Block("BlcTuning"), nullptr);
}

TEST_F(TuningControllerTest, KeepsABlockUntilTheFrameHasMovedVisibly) {
  std::shared_ptr<const TuningBlock> last = Block("GammaTuning");
  // Either operand may be evaluated first; the outcome is the same, as the second request finds
  // the block that the first has just cached. The old block stays referenced meanwhile, so a new
  // one cannot turn up at its address.
  const auto is_renewed = [&] { return std::exchange(last, Block("GammaTuning")) != Block("GammaTuning"); };
  frame_.coordinates.real_gain = 1.01f;
  ++frame_.coordinates.frame_count;
  EXPECT_FALSE(is_renewed());
  frame_.coordinates.real_gain = 4;
  EXPECT_TRUE(is_renewed());
  frame_.torch = true;
  EXPECT_TRUE(is_renewed());
  // The cache is kept by module, so the front camera starts with nothing, and the call after this
  // one finds its block.
  frame_.state.module_spec.position = CameraPosition::kFront;
  EXPECT_TRUE(is_renewed());
  EXPECT_FALSE(is_renewed());
}

TEST_F(TuningControllerTest, CamerasThatRunAtOnceKeepTheirBlocks) {
  const ScopedProperty usecase_log("vendor.camera.debug.enable_tuning_usecase_log", "true");
  const auto blocks_of_both = [&] {
    std::vector<std::shared_ptr<const TuningBlock>> blocks;
    for (const CameraPosition position : {CameraPosition::kRear, CameraPosition::kFront}) {
      frame_.state.module_spec.position = position;
      blocks.push_back(Block("GammaTuning"));
    }
    return blocks;
  };
  const auto first = blocks_of_both();
  const LogCapture log(android::base::INFO);
  // The first round is still held, so equal pointers mean the very same blocks.
  EXPECT_EQ(blocks_of_both(), first);
  EXPECT_THAT(log.text(), Not(HasSubstr("Tuning usecase is updated")));
}

TEST_F(TuningControllerTest, PropertiesTightenTheCache) {
  for (const auto& [name, value] :
       {std::pair("disable_tuning_cache", "true"), {"tuning_point_iq_threshold", "false"}}) {
    const ScopedProperty property(std::string("vendor.camera.debug.") + name, value);
    // The switches are const members of the controller, so each property needs a new one.
    controller_ = files_.MakeController();
    const auto first = Block("GammaTuning");
    // A step of 0.001 is smaller than the one from 1 to 1.01 that keeps the block under the
    // default settings, so the renewal is due to the property.
    frame_.coordinates.real_gain += 0.001f;
    EXPECT_NE(Block("GammaTuning"), first) << name;
  }
}

TEST_F(TuningControllerTest, BlocksCanBeForced) {
  const ScopedProperty control("vendor.camera.debug.enable_tuning_block_control", "true");
  // ZtnrTuning stands in both lists, and the checks below expect disabling to win.
  const ScopedProperty on("vendor.camera.debug.tuning_block_control_force_enable",
                          "PrcTuning,ZtnrTuning,Typo,LtmDeltaYTuning");
  // The trailing comma leaves an empty name, which must be passed over without a log line.
  const ScopedProperty off("vendor.camera.debug.tuning_block_control_force_disable", "ZtnrTuning,");
  const LogCapture log;
  frame_.coordinates.real_gain = 16;
  EXPECT_FALSE(Ztnr().enable());
  EXPECT_FLOAT_EQ(Ztnr().dynamic_param().min_curr_weights(0), 0.4f);  // the first leaf
  const auto point = frame_.MakePoint(*controller_);
  EXPECT_THAT(controller_->IsBlockEnabled(*point, "PrcTuning"), IsOkAndHolds(true));
  // Being named in the enable list is not enough for this block.
  EXPECT_THAT(controller_->IsBlockEnabled(*point, "LtmDeltaYTuning"), IsOkAndHolds(false));
  EXPECT_THAT(controller_->IsBlockEnabled(*point, "BlcTuning"), IsOkAndHolds(true));
  EXPECT_THAT(controller_->IsBlockEnabled(*point, "Typo"), StatusIs(StatusCode::kFailedPrecondition));
  EXPECT_THAT(log.text(), HasSubstr("Unrecognized block name: Typo"));
  EXPECT_THAT(log.text(), Not(HasSubstr("Unrecognized block name: \n")));
}

TEST_F(TuningControllerTest, ABlockIsForcedOnlyAsLongAsItIsAskedFor) {
  const ScopedProperty control("vendor.camera.debug.enable_tuning_block_control", "true");
  ASSERT_TRUE(Ztnr().enable());
  {
    const ScopedProperty off("vendor.camera.debug.tuning_block_control_force_disable", "ZtnrTuning");
    // The frame is unchanged, so its point alone would match the cached block. The control that
    // the block was made with has to match too, and the list must be read anew for later requests.
    EXPECT_FALSE(Ztnr().enable());
  }
  EXPECT_TRUE(Ztnr().enable());
}

TEST_F(TuningControllerTest, ResultsNameTheSelectedKeyUnlessOneIsForced) {
  frame_.first_party = false;
  frame_.face_auth = FaceAuthSessionType::kUnlock;
  frame_.state.stream_size = {1920, 1080};
  frame_.state.sensor_mode.requested_fps_range = {60, 60};  // for which there is no key
  // 0 forces nothing, and the key is the selected one, with 30 to 60 fps in place of the missing
  // 60. With 41 forced, the key keeps the 60 fps that were asked for.
  for (const int forced : {0, 41}) {
    const ScopedProperty sensor("vendor.camera.debug.force_isp_tuning_camera_sensor", std::to_string(forced));
    const auto controller = files_.MakeController();
    CameraMetadataImplementation result;
    ASSERT_OK(controller->FillResponseMetadata(*frame_.MakePoint(*controller), &result));
    const auto key = result.GetEntryData<int32_t>(rezaz_vendor_tags::kTuningUseCase);
    EXPECT_THAT(std::vector(key.begin(), key.end()),
                forced ? testing::ElementsAre(41, zeruzeve::FULL_16_9_FULL_60FPS, zeruzeve::VERDALE)
                       : testing::ElementsAre(40, zeruzeve::FULL_16_9_FULL_30_60FPS, zeruzeve::VIEWFINDER));
    EXPECT_EQ(result.GetFirst<int32_t>(rezaz_vendor_tags::kFaceAuthenticationCode), 0);
  }
}

TEST_F(TuningControllerTest, SignalsInOrderUntilTheLastStop) {
  controller_ = files_.MakeController();
  controller_->StartSignallingThread();
  // Starts are counted: after two, the stop that follows leaves the thread running, and the one
  // after the loop ends it.
  controller_->StartSignallingThread();
  controller_->StopSignallingThread();
  std::vector<int> order;
  for (int i = 0; i < 3; ++i) {
    const auto point = frame_.MakePoint(*controller_);
    // Added before the point is queued, so the signal cannot come first. The index is copied
    // because the listener may run after its iteration has ended.
    ASSERT_OK(point->GetFence()->AddListener([&, i](const Status& status) { order.push_back(status.ok() ? i : -1); }));
    ASSERT_OK(controller_->EnqueueTuningPoint(point));
  }
  // This stop has to wait until the queue is worked off, since the listeners fill the vector and
  // it is read right after without a lock.
  controller_->StopSignallingThread();
  EXPECT_THAT(order, testing::ElementsAre(0, 1, 2));

  const auto late = frame_.MakePoint(*controller_);
  ASSERT_OK(controller_->EnqueueTuningPoint(late));
  EXPECT_FALSE(late->GetFence()->IsSignaled());
}

TEST_F(TuningControllerTest, DumpsTheCalibrationOnce) {
  const ScopedProperty dump("vendor.camera.debug.dump_sensor_eeprom_data", "true");
  const std::string path = DevicePath("/data/vendor/camera/sensor_40_lsc_calibration.txt");
  files_.MakeController();
  EXPECT_THAT(ReadFile(path), IsOkAndHolds(HasSubstr("device {")));
  // Other contents replace the dump, so a second write would be noticed.
  ASSERT_OK(WriteFileAtomically(path, "kept"));
  files_.MakeController();
  EXPECT_THAT(ReadFile(path), IsOkAndHolds("kept"));
}

TEST(TuningEepromDataTest, LeavesOutWhatCannotBeUsed) {
  // The mesh rises from 100 at the left to 300 at the right. The crop starts at 200 of 400, so its
  // left edge lies midway: (100 + 300) / 2 = 200, the first value expected below.
  const std::vector<float> ramp = {100, 300, 100, 300};
  const LensShadingCalibration right_half = {2, 2, ramp, ramp, ramp, ramp, {400, 300, 200, 300, 200, 0}};
  LensShadingCalibration no_crop = right_half;
  no_crop.geometry.crop_width = 0;
  LensShadingCalibration blank = right_half;
  blank.b_map = {0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF};
  const LogCapture log;
  // The blank record and the rear one share a module. The blank one comes first, but is dropped
  // before it can take the sensor's place.
  const auto data = BuildTuningEepromData(ProductId::PRODUCT_09,
                                          {{"blank", {}, blank},
                                           {"rear", {}, right_half},
                                           {"front", {.position = CameraPosition::kFront}, no_crop},
                                           {"tele", {.lens_type = LensType::kTele}, right_half}},
                                          /*simulated_calibration=*/false);
  ASSERT_EQ(data.size(), 1);
  EXPECT_EQ(data.at(40).lsc_grid_gain_b_size(), 33 * 25);
  EXPECT_NEAR(data.at(40).lsc_grid_gain_b(0), 200, 0.01);
  EXPECT_THAT(log.text(), HasSubstr("front lsc calibration data resize failed."));
}

TEST(DamagedTuningTest, TheCauseIsNamed) {
  using Files = const TuningFiles&;
  const auto in_trees = [](void (*edit)(TuningTreeSet&)) { return [edit](Files files) { files.EditRearTrees(edit); }; };
  // The damage is done before the controller is made. A file cut to 1000 bytes fails to parse, but
  // one cut to 0 reads as a message without fields and is refused for its key.
  const struct {
    std::function<void(Files)> damage;
    std::string cause;
  } cases[] = {
      {[](Files files) { fs::remove_all(files.PathOf("")); }, "No valid tuning binarypb path."},
      {[](Files files) { fs::resize_file(files.PathOf("sensor40.binarypb"), 1000); },
       "Failed to parse binarypb. Name: "},
      {[](Files files) { fs::resize_file(files.PathOf("sensor40.binarypb"), 0); }, "Invalid tuning use case: "},
      {[](Files files) {
         fs::resize_file(files.PathOf("sensor40_golden_sensor_factory_calibration_data.binarypb"), 99);
       },
       "Golden data parsing status: "},
      {[](Files files) {
         zeruzeve::TuningUsecaseData foreign;
         foreign.mutable_tuning_usecase()->set_camera_sensor(40);
         // Packs a message of another type, so the file still parses and only the unpacking fails.
         foreign.mutable_tuning_tree_set()->PackFrom(zeruzeve::TuningTree());
         ASSERT_OK(WriteBinaryProto(files.PathOf("sensor40.binarypb"), foreign));
       },
       "Failed to unpack tuning_tree_set. Name: "},
      {[](Files files) { fs::copy(files.PathOf("sensor40.binarypb"), files.PathOf("twin.binarypb")); },
       "already contains usecase_key: SENSOR40,"},
      {[](Files files) { fs::copy(files.PathOf("sensor40.binarypb"), files.PathOf("old.binarypb.bak")); },
       "is not a binarypb."},
      {in_trees([](TuningTreeSet& trees) { trees.clear_lsc_stats(); }), "sub block tuning tree for lsc_stats"},
      {in_trees([](TuningTreeSet& trees) { trees.mutable_dpc()->clear_static_param(); }),
       "Failed to unpack static_param."},
      {in_trees([](TuningTreeSet& trees) { trees.mutable_prc()->clear_dynamic_top_level(); }),
       "First dynamic_param not found.; in PrcTuning"},
      {in_trees([](TuningTreeSet& trees) {
         // The leaf is stored packed, so it is unpacked, shortened by one offset and packed again;
         // the file itself stays well formed.
         auto* const leaf = trees.mutable_blc()->mutable_dynamic_top_level()->mutable_nodes(0)->mutable_dynamic_param();
         zeruzeve::brackenfold::BlcDynamicParam levels;
         leaf->UnpackTo(&levels);
         levels.mutable_offsets_b()->RemoveLast();
         leaf->PackFrom(levels);
       }),
       "Blc"},
  };
  for (const auto& [damage, cause] : cases) {
    const TuningFiles files;
    damage(files);
    // Opened before the controller is made, because a failure to load the files is only logged
    // there.
    const LogCapture log(android::base::WARNING);
    const auto controller = files.MakeController();
    const auto bundle =
        controller->CreateTuningBundleAndInterpolate(TestFrame().MakePoint(*controller), SampleBlockNames());
    // A fault in the values may not show until the blocks are translated, so a bundle that could
    // be made goes through the translators too.
    const Status status = bundle.ok() ? TranslateEverything(**bundle) : bundle.status();
    EXPECT_THAT(log.text() + status.ToString(), HasSubstr(cause));
  }
}

}  // namespace
}  // namespace rezaz
