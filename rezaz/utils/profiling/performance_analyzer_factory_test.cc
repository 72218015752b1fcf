#include "rezaz/utils/profiling/performance_analyzer_factory.h"

#include <gtest/gtest.h>

#include "platform/android/properties.h"

namespace rezaz {
namespace {

TEST(SelectPerformanceAnalyzerTest, BuildTypeComesBeforeFlagAndProperties) {
  using enum PerformanceAnalyzerKind;
  const struct {
    const char* build_type;
    const char* force_lite;
    const char* enable_lite;
    const char* enable;
    PerformanceAnalyzerKind kind;
  } cases[] = {
      {"user", "", "", "false", kLite},      {"userdebug", "", "", "", kFull},
      {"userdebug", "", "", "maybe", kFull}, {"userdebug", "true", "", "true", kLite},
      {"", "", "true", "false", kLite},      {"", "false", "false", "false", kNoOp},
  };
  for (const auto& c : cases) {
    const platform::ScopedProperty build_type("ro.build.type", c.build_type);
    const platform::ScopedProperty flag("persist.device_config.camera_native.force_cpa_lite", c.force_lite);
    const platform::ScopedProperty lite("vendor.camera.debug.camera_performance_analyzer.enable_lite", c.enable_lite);
    const platform::ScopedProperty enable("vendor.camera.debug.camera_performance_analyzer.enable", c.enable);
    EXPECT_EQ(SelectPerformanceAnalyzer(), c.kind) << "case " << &c - cases;
  }
}

}  // namespace
}  // namespace rezaz
