#include "rezaz/controllers/scheduling/scheduling_configuration.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <deque>
#include <string>

#include "platform/android/properties.h"

namespace rezaz {
namespace {

using testing::ElementsAre;
using testing::Pair;

class SchedulingConfigurationTest : public testing::Test {
 protected:
  void TearDown() override {
    while (!properties_.empty()) properties_.pop_back();
  }
  void Set(const std::string& name, const std::string& value) {
    properties_.emplace_back("vendor.camera.debug.schedule." + name, value);
  }

  std::deque<platform::ScopedProperty> properties_;
};

TEST_F(SchedulingConfigurationTest, PropertiesHaveTheLastWordOnlyWithTuningOnADebugBuild) {
  Set("external_task_pool_size", "12");
  const struct {
    const char* build;
    const char* tuning;
    bool tuned;
  } kCases[] = {{"userdebug", "true", true}, {"user", "true", false}, {"", "true", false}, {"userdebug", "", false}};
  for (const auto& [build, tuning, tuned] : kCases) {
    const platform::ScopedProperty build_type("ro.build.type", build);
    Set("enable_tuning", tuning);
    const SchedulingConfiguration configuration = MakeSchedulingConfiguration(
        [](SchedulingConfiguration* adjusted) { adjusted->thread_configs.external_task_pool_size = 5; });
    EXPECT_EQ(configuration.scheduling_tuner_enabled, tuned) << build;
    EXPECT_EQ(configuration.thread_configs.external_task_pool_size, tuned ? 12u : 5u) << build;
  }
}

TEST_F(SchedulingConfigurationTest, EachOverrideHasItsOwnRange) {
  Set("thread_config_limits.normal_small_power", "4");
  Set("thread_config_limits.normal_auto_performance", "0");
  Set("wake_thread_threshold.high", "-1");
  Set("thread_active_baseline.high", "0");
  Set("thread_active_baseline.realtime", "2");
  Set("initial_eager_wakeup_frames.maxnonrealtime", "9");
  Set("assign_priority_to_affinity.high_big", "true");
  Set("assign_priority_to_affinity.high_small", "true");
  Set("priority_normal_to_high", "true");

  SchedulingThreadsConfig expected;
  expected.thread_config_limits[{Priority::kNormal, CpuAffinity::kSmallCore, ProcessGroup::kCameraServicePower}] = 4;
  expected.wake_thread_threshold[Priority::kHigh] = -1;
  expected.thread_active_baseline[Priority::kRealtime] = 2;
  expected.initial_eager_wakeup_frames[Priority::kMaxNonRealtime] = 9;

  const SchedulingConfiguration configuration = MakeDebugScheduleConfiguration({});
  const SchedulingThreadsConfig& threads = configuration.thread_configs;
  EXPECT_EQ(threads.thread_config_limits, expected.thread_config_limits);
  EXPECT_EQ(threads.wake_thread_threshold, expected.wake_thread_threshold);
  EXPECT_EQ(threads.thread_active_baseline, expected.thread_active_baseline);
  EXPECT_EQ(threads.initial_eager_wakeup_frames, expected.initial_eager_wakeup_frames);
  EXPECT_THAT(threads.priority_to_affinity, ElementsAre(Pair(Priority::kHigh, CpuAffinity::kBigCore)));
  EXPECT_TRUE(configuration.scheduling_flags.require_normal_priority_to_high_priority);
}

TEST_F(SchedulingConfigurationTest, PortGroupsAreNumberedFromOneAndNamedOnce) {
  Set("num_node_input_group_holder_overrides", "2");
  Set("port_group.node_class_group_name.1", "Ae:stats");
  Set("port_group.priority.1", "High");
  Set("port_group.cpu_affinity.1", "medium");
  Set("port_group.process_group.1", "power");
  Set("port_group.short_duration.1", "true");
  Set("port_group.push_mode.1", "skip");
  EXPECT_DEATH(MakeDebugScheduleConfiguration({}), "empty node class group name");
  Set("port_group.node_class_group_name.2", "Af");
  EXPECT_DEATH(MakeDebugScheduleConfiguration({}), "Invalid group name");
  Set("port_group.node_class_group_name.2", "Ae:stats");
  EXPECT_DEATH(MakeDebugScheduleConfiguration({}), "Duplicate node class group name");
  Set("port_group.node_class_group_name.2", "Af:stats");

  const SchedulingThreadsConfig threads = MakeDebugScheduleConfiguration({}).thread_configs;
  const SchedulingParams& params = threads.input_port_group_schedule_overrides.at("Ae:stats");
  EXPECT_EQ(params.thread_config,
            (ThreadConfig{Priority::kUnknown, CpuAffinity::kMediumCore, ProcessGroup::kCameraServicePower}));
  EXPECT_TRUE(params.short_duration);
  EXPECT_THAT(threads.input_port_group_push_mode_overrides, ElementsAre(Pair("Ae:stats", PushToQueueMode::kSkipAhead)));
}

}  // namespace
}  // namespace rezaz
