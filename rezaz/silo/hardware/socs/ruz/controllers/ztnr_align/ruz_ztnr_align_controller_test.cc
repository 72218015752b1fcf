/*
 * Drives the align controller through contexts of its own and checks three things: when tuning is
 * translated anew, which noise model is used, and how incomplete batches are refused. A test
 * creates a context, gives it a tuning point with UpdateTuning and only then processes batches.
 * The driver leaves records of its translations in the batch's dump, and the tests compare their
 * names or values. Contexts made in one test share the fixture's controller and driver, so a batch
 * in one can force a translation in another.
 */
#include "rezaz/silo/hardware/socs/ruz/controllers/ztnr_align/ruz_ztnr_align_controller.h"

#include <functional>

#include "gmock/gmock.h"
#include "gtest/gtest.h"
#include "platform/android/properties.h"
#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/test_support/align_rig.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_align/ztnr_align_driver.h"
#include "rezaz_iq/controller/test_support/test_frame.h"
#include "rezaz_iq/controller/test_support/tuning_files.h"
#include "rezaz_iq/z3_shared/ruz/translators/translator_debug_records.h"

namespace rezaz {
namespace {

using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::HasSubstr;

class ZtnrAlignControllerTest : public testing::Test, public AlignRig {
 protected:
  std::shared_ptr<ZtnrAlignContext> NewContext() {
    return *controller_.CreateContext({.dpm_mode = PowerMode::kNormal, .max_input_size = kSize, .fps = 30});
  }

  std::shared_ptr<TuningPointSet> NewPoint(float gain = 1) {
    // The gain stays in frame_, but the point and the set are new on each call, so equal gains
    // arrive as distinct objects.
    frame_.coordinates.real_gain = gain;
    ExposureSetBase<std::shared_ptr<TuningPoint>> set(rezaz_api::ExposureMode::kSingleExposure);
    set.GetFirstExposure() = frame_.MakePoint(*tuning_);
    return std::make_shared<TuningPointSet>(std::move(set));
  }

  Batch NewDumpedBatch(Point motion = {}) const {
    Batch batch = NewBatch(motion);
    // Translated reads the dump without a null check, so it needs a batch whose dump is set, as
    // here.
    batch.output.dump_data = std::make_shared<CamDataDump>();
    return batch;
  }

  // The blocks whose tuning the driver has translated for the batch.
  static std::vector<std::string> Translated(const Batch& batch) {
    std::vector<std::string> names;
    for (const NamedTuningRecord& record : batch.output.dump_data->tuning_records) names.push_back(record.name);
    return names;
  }

  // Members are built in this order and destroyed in reverse: the property is set before the
  // driver is opened, and tuning_ exists before the controller receives it.
  const platform::ScopedProperty patience_{"vendor.camera.sim.timeout_scale", "500"};
  const TuningFiles files_;
  const std::shared_ptr<TuningController> tuning_ = files_.MakeController();
  TestFrame frame_;
  RuzZtnrAlignController controller_{
      std::make_unique<RuzZtnrAlignDriver>(OpenClientWithEventThread("ztnr-align"), dpm(), ChipRevision::kRuzProA0),
      tuning_, /*debug_intercept_controller=*/nullptr};
};

TEST_F(ZtnrAlignControllerTest, TuningIsTranslatedWhenItChanges) {
  const LogCapture warnings(android::base::WARNING);
  EXPECT_EQ(controller_.GetName(), "ruz-ztnr-align-controller");
  const auto context = NewContext(), other = NewContext();
  // No tuning point has been given yet. A request after the updates below succeeds.
  EXPECT_THAT(context->GetAllocationConfig({}, Rect()), StatusIs(StatusCode::kFailedPrecondition));

  const auto process = [&](ZtnrAlignContext& user, float gain, const std::function<void(Batch&)>& change = nullptr) {
    EXPECT_OK(user.UpdateTuning(NewPoint(gain)));
    Batch batch = NewDumpedBatch({8, -4});
    if (change) change(batch);
    EXPECT_OK(user.Process(batch.input, batch.output, memory()));
    // The batch is made with motion (8, -4), and the map has to hold the opposite vector
    // throughout.
    EXPECT_THAT(MotionOf(*batch.output.alignment_maps[0]), Each(Point(-8, 4)));
    EXPECT_EQ(FirstNoise(*batch.output.noise_maps[0]), 64);
    return Translated(batch);
  };
  EXPECT_THAT(process(*context, 1), ElementsAre("ZtnrAlign", "ZtnrNmap"));
  EXPECT_THAT(process(*context, 1), ElementsAre("ZtnrNmap"));
  EXPECT_THAT(process(*context, 8), ElementsAre("ZtnrAlign", "ZtnrNmap"));
  EXPECT_THAT(process(*other, 8), ElementsAre("ZtnrAlign", "ZtnrNmap"));  // another bundle
  // The gain is the one this context used before, yet the other context ran in between, so both
  // blocks are translated again.
  EXPECT_THAT(process(*context, 8), ElementsAre("ZtnrAlign", "ZtnrNmap"));
  EXPECT_THAT(process(*context, 8, [](Batch& b) { b.input.is_brightness_changing = true; }),
              ElementsAre("ZtnrAlign", "ZtnrNmap"));
  // Taking the brightness flag back is a change as well.
  EXPECT_THAT(process(*context, 8), ElementsAre("ZtnrAlign", "ZtnrNmap"));
  ASSERT_OK(other->Flush());  // which did not run last
  EXPECT_THAT(process(*context, 8), ElementsAre("ZtnrNmap"));
  // This context did run last, so after its flush even the same gain is translated in full.
  ASSERT_OK(context->Flush());
  EXPECT_THAT(process(*context, 8), ElementsAre("ZtnrAlign", "ZtnrNmap"));

  ASSERT_OK_AND_ASSIGN(const auto config, context->GetAllocationConfig(kSize, Rect(0, 0, 640, 480)));
  EXPECT_FALSE(config.bypass_msa || config.bypass_nm);
  EXPECT_EQ(config.noise_map_level, 4);
  // The capture began before the first context, so the refused request for a configuration may not
  // log a warning either.
  EXPECT_EQ(warnings.text(), "");
}

TEST_F(ZtnrAlignControllerTest, SmallChangesAddUpToANewTuning) {
  const auto context = NewContext();
  int translations = 0;
  // About 278 steps of half a percent lead from 1 to 4. A comparison with the step just before,
  // instead of the point last translated, could find each step too small and never translate
  // again.
  for (float gain = 1; gain < 4; gain *= 1.005f) {
    ASSERT_OK(context->UpdateTuning(NewPoint(gain)));
    Batch batch = NewDumpedBatch();
    ASSERT_OK(context->Process(batch.input, batch.output, memory()));
    ASSERT_OK(WaitForMap(*batch.output.noise_maps[0]));
    // Two records mean that ZtnrAlign was translated along with ZtnrNmap; the comparison adds 1 or
    // 0.
    translations += Translated(batch).size() == 2;
  }
  EXPECT_GT(translations, 10);
}

TEST_F(ZtnrAlignControllerTest, TheNoiseModelIsThatOfTheLuma) {
  const auto context = NewContext();
  ASSERT_OK(context->UpdateTuning(NewPoint()));
  using enum ColorFilterArrangement;
  const std::pair<ColorFilterArrangement, size_t> kRedPlaces[] = {{kRggb, 0}, {kGrbg, 1}, {kGbrg, 2}, {kBggr, 3}};
  for (const auto& [arrangement, place] : kRedPlaces) {
    Batch batch = NewDumpedBatch();
    const auto sensor = std::make_shared<SensorProperties>();
    sensor->noise_profile.resize(8);
    // The profile has two numbers for each place in the colour pattern. With kGbrg red is at place
    // 2, so index 4 becomes 10 and the other seven stay 0.
    sensor->noise_profile[2 * place] = 10;  // only red is noisy
    batch.input.sensor_properties = sensor;
    batch.input.color_filter_arrangement = arrangement;
    ASSERT_OK(context->Process(batch.input, batch.output, memory()));
    ASSERT_OK(WaitForMap(*batch.output.noise_maps[0]));
    // ZtnrNmap comes last in the lists the first test expects, which is what lets the unchecked
    // cast take the last record.
    const auto& record =
        static_cast<const ZtnrNmapOpaqueMetadata&>(*batch.output.dump_data->tuning_records.back().data);
    // Red weighs 0.299 in luma, and 10 * 0.299 = 2.99 wherever red lies in the pattern.
    EXPECT_NEAR(record.inputs.noise_model[0], 2.99, 1e-6);
    EXPECT_EQ(record.inputs.noise_model[1], 0);
  }
}

TEST_F(ZtnrAlignControllerTest, WhatIsMissingIsNamed) {
  const struct {
    std::function<void(ZtnrAlignControllerInput&)> remove;
    const char* message;
  } kCases[] = {
      {[](auto& input) { input.sensor_properties = nullptr; }, "noise model data"},
      {[](auto& input) { input.sensor_properties = std::make_shared<SensorProperties>(); }, "noise model data"},
      {[](auto& input) { input.awb_data = nullptr; }, "ccm data"},
      {[](auto& input) { input.white_balance_config = nullptr; }, "wb data"},
      {[](auto& input) { input.lsc_tables = nullptr; }, "lsc table"},
      {[](auto& input) { input.color_filter_arrangement = static_cast<ColorFilterArrangement>(4); },
       "Unsupported bayer pattern"},
      {[](auto& input) { input.current_pyramid_sets.clear(); }, "no frame"},
  };
  const auto context = NewContext();
  ASSERT_OK(context->UpdateTuning(NewPoint()));
  for (const auto& [remove, message] : kCases) {
    Batch batch = NewDumpedBatch();
    remove(batch.input);
    const Status status = context->Process(batch.input, batch.output, memory());
    EXPECT_THAT(status.message(), HasSubstr(message));
    // Both have to be false: the call fails, and the noise map of the refused batch is left
    // unsignaled.
    EXPECT_FALSE(status.ok() || batch.output.noise_maps[0]->IsSignaled());
  }
  EXPECT_FALSE(context->UpdateTuning(nullptr).ok());
  EXPECT_FALSE(context->UpdateTuning(std::make_shared<TuningPointSet>(rezaz_api::ExposureMode::kDualExposure)).ok());
  EXPECT_FALSE(controller_.CreateContext({}).ok());

  // The refused batches and updates must leave the context usable with the tuning it got at the
  // start.
  Batch next = NewDumpedBatch();
  EXPECT_OK(context->Process(next.input, next.output, memory()));
}

}  // namespace
}  // namespace rezaz
