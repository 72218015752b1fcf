#include "rezaz_hwl/streams/session_setting_matching.h"

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz_hwl/test_support/framework_records.h"

namespace rezaz {
namespace {

using enum ConstraintType;

SessionSettingCombination WithStream(StreamConfigCondition condition) { return {.stream_configs = {{condition}}}; }
SessionSettingCombination WithSize(ConstraintType type, std::vector<int32_t> sizes) {
  return WithStream({.size_range = ValueCondition{type, sizes}});
}

zch::StreamConfiguration FullHdAt60() {
  zch::StreamConfiguration config = {.streams = {JpegStream(0), YuvStream(1, 1920, 1080)},
                                     .session_params = MakeZchMetadata()};
  Put<int32_t>(*config.session_params, ANDROID_CONTROL_AE_TARGET_FPS_RANGE, {60, 60});
  return config;
}

TEST(SessionSettingMatchingTest, EveryPartHasToBeMet) {
  const std::pair<SessionSettingCombination, bool> kCases[] = {
      {{}, true},
      {{.fps_range = ValueCondition{kLargerThan, {30}}}, true},
      {{.fps_range = ValueCondition{kLargerThan, {60}}}, false},
      {WithSize(kLargerThan, {1920, 1080}), false},
      {WithSize(kLargerThan, {1920, 1079}), true},
      {WithSize(kLargerThanOrEqualTo, {1920, 1080}), true},
      {WithSize(kOneOf, {1280, 720, 1920, 1080}), true},
      {WithSize(kOneOf, {1280, 1920, 1080, 720}), false},
      {WithStream({.pixel_formats = {{HalPixelFormat::BLOB}}, .dynamic_range_profile = 1}), true},
      {WithStream({.size_range = ValueCondition{kOneOf, {1920, 1080}}, .pixel_formats = {{HalPixelFormat::BLOB}}}),
       false},
      {WithStream({.data_space = rezaz_api::CustomDataSpace::kJpegR}), false},
  };
  for (const auto& [combination, met] : kCases) {
    EXPECT_THAT(MatchSessionSettingCombination(FullHdAt60(), combination), IsOkAndHolds(met)) << combination;
  }
}

TEST(SessionSettingMatchingTest, WhatCannotBeEvaluatedDoesNotMatch) {
  const auto faulty = std::make_shared<SessionSettingCombination>();
  faulty->fps_range = ValueCondition{kOneOf, {60}};
  EXPECT_THAT(MatchSessionSettingCombination(FullHdAt60(), *faulty), StatusIs(StatusCode::kInvalidArgument));

  std::vector<std::shared_ptr<const SessionSettingCombination>> list = {faulty, nullptr};
  EXPECT_FALSE(MatchesUnsupportedCombination(FullHdAt60(), &list));
  list.push_back(std::make_shared<SessionSettingCombination>());
  EXPECT_TRUE(MatchesUnsupportedCombination(FullHdAt60(), &list));
}

TEST(SessionSettingMatchingTest, MatchingLimitsNarrowTheZoom) {
  const auto always = std::make_shared<SessionSettingCombination>();
  const auto never = std::make_shared<SessionSettingCombination>(WithSize(kOneOf, {1, 1}));
  SessionZoom zoom = {1, 10, 10};
  ASSERT_TRUE(LimitSessionZoom(FullHdAt60(), {{always, 0.5, 4}, {never, 2, 3}}, &zoom));
  EXPECT_EQ(std::tuple(zoom.min_ratio, zoom.max_ratio, zoom.max_digital_zoom), std::tuple(1, 4, 4));
  EXPECT_FALSE(LimitSessionZoom(FullHdAt60(), {{always, 12, 15}}, &zoom));
}

}  // namespace
}  // namespace rezaz
