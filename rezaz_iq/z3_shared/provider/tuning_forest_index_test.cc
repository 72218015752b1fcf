/*
 * Loads small indexes and checks which use case serves a request: by the closest key, by the
 * selector's features, through a backup and in strict mode. The table tests build a fresh index
 * for each row and compare only the selected key. The last two tests go on to FindUsecase and use
 * the captured log to tell why it returned null.
 */
#include "rezaz_iq/z3_shared/provider/tuning_forest_index.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/test_support/log_capture.h"

namespace rezaz {
namespace {

using ::testing::HasSubstr;
using zeruzeve::TuningUsecase;
using enum zeruzeve::CameraUsecase;
using enum zeruzeve::SensorMode;

constexpr auto Key = MakeTuningUsecase;
const TuningUsecase kForest;  // any message will do

// All use cases share the address of kForest, so a forest that is found proves only that something
// served, not which use case did.
TuningForestIndex IndexOf(const std::vector<TuningUsecase>& usecases, TuningForestIndex::Options options = {}) {
  TuningForestIndex index(options);
  for (const TuningUsecase& usecase : usecases) index.RegisterUsecase(usecase, &kForest);
  return index;
}

struct Choice {
  std::string_view why;
  TuningUsecase requested;
  std::vector<TuningUsecase> loaded;  // the first is to be chosen
};

void ExpectChoices(const std::vector<Choice>& choices, TuningForestIndex::Options options) {
  for (const auto& [why, requested, loaded] : choices) {
    EXPECT_EQ(MakeUsecaseKey(IndexOf(loaded, options).SelectUsecaseTuning(requested)), MakeUsecaseKey(loaded[0]))
        << why;
  }
}

TEST(TuningForestIndexTest, TheClosestKeyServes) {
  // Keys are ordered as text, so sensor 11 sorts before 2. In the row "behind all", the request
  // for sensor 3 follows both entries of sensor 2. The search starts at the last one,
  // 4_3_FULL_15_30FPS, finds another frame rate and goes on to 1080P_60FPS, although sensor 11 has
  // the very mode that was asked for.
  ExpectChoices(
      {{"the longer common beginning",
        Key(3, FULL_16_9_1080P_60FPS, VIDEO_RECORDING),
        {Key(3, FULL_16_9_1080P_30FPS, VIDEO_RECORDING), Key(3, FULL_16_9_2160P_30FPS, VIDEO_RECORDING)}},
       {"also when that comes after",
        Key(3, FULL_16_9_2160P_24FPS, VIDEO_RECORDING),
        {Key(3, FULL_16_9_2160P_30FPS, VIDEO_RECORDING), Key(3, FULL_16_9_1080P_30FPS, VIDEO_RECORDING)}},
       {"of equals the one before",
        Key(5, FULL_16_9_1080P_30FPS, VIDEO_RECORDING),
        {Key(5, FULL_16_9_1080P_30FPS, VIDEO_LIVESHOT), Key(5, FULL_16_9_1080P_30FPS, VIDEO_VIEWFINDER)}},
       {"before all",
        Key(1, FULL_4_3_FULL_15_30FPS, VIEWFINDER),
        {Key(2, FULL_4_3_FULL_15_30FPS, VIEWFINDER), Key(3, FULL_4_3_FULL_15_30FPS, VIEWFINDER)}},
       {"behind all: the last sensor's with that frame rate",
        Key(3, FULL_16_9_2160P_60FPS, VIEWFINDER),
        {Key(2, FULL_16_9_1080P_60FPS, VIEWFINDER), Key(2, FULL_4_3_FULL_15_30FPS, VIEWFINDER),
         Key(11, FULL_16_9_2160P_60FPS, VIEWFINDER)}},
       {"an empty category takes bring-up's",
        Key(3, FULL_16_9_1080P_30FPS, VIDEO_RECORDING_BT2020_HLG),
        {Key(70, FULL_4_3_FULL_15_30FPS, VIDEO_VIEWFINDER_BT2020_HLG), Key(3, FULL_16_9_1080P_30FPS, VIDEO_RECORDING)}},
       {"a feature is a category, but zavav with HLG is plain HDR",
        Key(3, FULL_16_9_1080P_30FPS_ZAVAV, VIDEO_RECORDING_BT2020_HLG),
        {Key(4, FULL_4_3_FULL_15_30FPS, SNAPSHOT_BT2020_HLG), Key(3, FULL_16_9_1080P_30FPS_ZAVAV, VIDEO_RECORDING),
         Key(3, FULL_16_9_1080P_30FPS_DODUD, VIDEO_RECORDING_BT2020_HLG)}}},
      {});
}

TEST(TuningForestIndexTest, TheSelectorGoesByFeatures) {
  // In the first row the closest key would be VIDEO_LIVESHOT, as the similar row for sensor 5
  // above shows. VIDEO_VIEWFINDER is expected here, so the row fails if the option has no effect.
  ExpectChoices(
      {{"the next smaller stage",
        Key(40, FULL_16_9_1080P_30FPS, VIDEO_RECORDING),
        {Key(40, FULL_16_9_1080P_30FPS, VIDEO_VIEWFINDER), Key(40, FULL_16_9_1080P_30FPS, VIDEO_LIVESHOT)}},
       {"another readout, then the same rate",
        Key(40, BINNING2X2_16_9_1080P_60FPS, VIEWFINDER),
        {Key(40, FULL_16_9_1080P_60FPS, VIEWFINDER), Key(40, FULL_16_9_1080P_30FPS, VIEWFINDER)}},
       {"without features the greatest",
        Key(40, FULL_16_9_1080P_30FPS, VIDEO_RECORDING_VIDEO_BOKEH),
        {Key(40, FULL_16_9_1080P_30FPS, VIDEO_LIVESHOT), Key(40, FULL_16_9_1080P_30FPS, VIDEO_RECORDING)}},
       {"HLG before the sensor",
        Key(40, FULL_16_9_1080P_30FPS, VIDEO_RECORDING_BT2020_HLG),
        {Key(41, FULL_16_9_1080P_30FPS, SNAPSHOT_BT2020_HLG), Key(40, FULL_16_9_1080P_30FPS, VIDEO_RECORDING)}}},
      {.force_tuning_selector_on = true});
}

TEST(TuningForestIndexTest, ABackupComesAfterTheKeyItselfAndNotInStrictMode) {
  const TuningUsecase preview = Key(3, FULL_4_3_FULL_15_30FPS, VIEWFINDER);
  const TuningUsecase torch = Key(3, FULL_4_3_FULL_15_30FPS, VIEWFINDER_TORCH);
  const TuningUsecase backup = Key(4, FULL_16_9_1080P_30FPS, SNAPSHOT);
  for (const bool strict : {false, true}) {
    TuningForestIndex index = IndexOf({preview, backup}, {.strict_matching = strict});
    index.SetBackup(preview, backup);
    index.SetBackup(torch, backup);
    // SelectUsecaseTuning does not look at strict_matching, so this and the next expectation hold
    // in both modes. The preview key has a forest and a backup, and its own forest wins.
    EXPECT_EQ(index.SelectUsecaseTuning(preview).camera_sensor(), 3);
    EXPECT_TRUE(index.IsBackupFallbackUsecase(torch, index.SelectUsecaseTuning(torch)));
    const LogCapture log;
    EXPECT_EQ(index.FindUsecase(torch, /*allow_closest_match=*/false) == nullptr, strict);
    EXPECT_EQ(index.FindUsecase(Key(3, FULL_4_3_FULL_15_30FPS, SNAPSHOT), true) == nullptr, strict);
    // No backup was set for SNAPSHOT on sensor 3, so without a closest match both modes fail.
    // Outside strict mode this is the one look-up here that logs.
    EXPECT_EQ(index.FindUsecase(Key(3, FULL_4_3_FULL_15_30FPS, SNAPSHOT), false), nullptr);
    EXPECT_THAT(log.text(), HasSubstr(strict ? "does not contain the requested usecase" : "fallback not found for"));
  }
}

TEST(TuningForestIndexTest, NothingToChooseFromIsLogged) {
  const LogCapture log;
  // The key of a sensor alone is loaded but must not serve a full use case: the request's category
  // and bring-up's are both empty. The selection hands the request back unchanged, and the exact
  // look-up then fails.
  EXPECT_EQ(IndexOf({MakeTuningUsecase(3)}).FindUsecase(Key(3, FULL_4_3_FULL_15_30FPS, VIEWFINDER), true), nullptr);
  EXPECT_THAT(log.text(), HasSubstr("TuningForestMap is empty."));
}

}  // namespace
}  // namespace rezaz
