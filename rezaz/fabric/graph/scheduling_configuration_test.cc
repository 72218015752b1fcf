/*
 * Checks which translation rule wins when several apply, mostly by comparing the short pool names
 * from ScheduleGroupName. One test runs the flags alone over a table of cases. The other gives the
 * same overrides to a translator that honours them and to one that ignores them.
 */
#include "rezaz/fabric/graph/scheduling_configuration.h"

#include <gtest/gtest.h>

namespace rezaz {
namespace {

TEST(GraphRunnerScheduleTranslatorTest, AppliesTheFlagsInTheirOrder) {
  constexpr ThreadConfig kNormal{Priority::kNormal, CpuAffinity::kBigCore, ProcessGroup::kCameraServicePerformance};
  constexpr ThreadConfig kRealtime{Priority::kRealtime, CpuAffinity::kBigCore, ProcessGroup::kCameraServicePower};
  constexpr SchedulingFlags kAll{.require_affinity_auto_only = true,
                                 .require_process_group_performance_only = true,
                                 .require_normal_high_priority_to_power_group = true,
                                 .require_normal_priority_to_high_priority = true,
                                 .require_realtime_to_medium_affinity = true};
  // Under kAll, kNormal is raised to H, which the power rule then moves to P-, and it gets A
  // because the medium rule covers realtime only. kRealtime gets M because that rule is tried
  // before auto-only, and P+ because the power rule ends at kHigh.
  const struct {
    SchedulingFlags flags;
    ThreadConfig requested;
    std::string_view pool;
  } cases[] = {
      {{}, kNormal, "RunnerN:P+:B"},
      {{}, kRealtime, "RunnerR:P-:B"},
      {kAll, kNormal, "RunnerH:P-:A"},
      {kAll, kRealtime, "RunnerR:P+:M"},
      {{.require_affinity_auto_only = true}, kRealtime, "RunnerR:P-:A"},
  };
  for (const auto& [flags, requested, pool] : cases) {
    const GraphRunnerScheduleTranslator translator(flags, {}, /*overrides_enabled=*/false);
    EXPECT_EQ(ScheduleGroupName(translator.TranslateThreadConfig({requested}, "Node:group1")), pool) << flags;
  }
}

TEST(GraphRunnerScheduleTranslatorTest, OverridesCountOnlyWhenEnabledAndOnlyInTheirKnownFields) {
  SchedulingThreadsConfig config;
  config.priority_to_affinity[Priority::kNormal] = CpuAffinity::kSmallCore;
  // Two fields are kUnknown and must leave the request as it is. kWakeThread differs from the push
  // mode map on purpose, to show which of the two counts.
  config.input_port_group_schedule_overrides["Af:main"] = {
      {Priority::kUnknown, CpuAffinity::kBigCore, ProcessGroup::kUnknown}, true, PushToQueueMode::kWakeThread};
  config.input_port_group_push_mode_overrides["Af:main"] = PushToQueueMode::kSkipAhead;

  const GraphRunnerScheduleTranslator tuned({}, config, /*overrides_enabled=*/true);
  // The override by name replaces the kSmallCore that the priority mapping set just before.
  EXPECT_EQ(ScheduleGroupName(tuned.Translate({}, "Af:main").thread_config), "RunnerN:P+:B");
  // No entry carries this name, so the priority mapping stands.
  EXPECT_EQ(ScheduleGroupName(tuned.Translate({}, "Ae:main").thread_config), "RunnerN:P+:S");
  EXPECT_EQ(tuned.Translate({}, "Af:main").push_mode, PushToQueueMode::kSkipAhead);
  EXPECT_TRUE(tuned.IsShortDuration("Af:main", false));

  const GraphRunnerScheduleTranslator plain({}, config, /*overrides_enabled=*/false);
  EXPECT_EQ(plain.Translate({}, "Af:main").thread_config, ThreadConfig());
  EXPECT_EQ(plain.Translate({}, "Af:main").push_mode, PushToQueueMode::kNormal);
  EXPECT_FALSE(plain.IsShortDuration("Af:main", false));
}

}  // namespace
}  // namespace rezaz
