#include "rezaz/api/profiling/common_profiler_adapter.h"

#include <gtest/gtest.h>

#include <map>

#include "rezaz/api/test_support/log_capture.h"

namespace rezaz {
namespace {

TEST(CommonProfilerAdapterTest, OnlyTheIntervalModeWaitsToBeEnabled) {
  const std::map<int32_t, std::string> measured_by_mode = {
      {0x00, ""}, {0x01, "at_first while_enabled afterwards "}, {0x21, "while_enabled "}};
  const std::pair<std::string, std::optional<bool>> steps[] = {
      {"at_first", std::nullopt}, {"while_enabled", true}, {"afterwards", false}};
  for (const auto& [mode, expected] : measured_by_mode) {
    const LogCapture log;
    auto adapter = CommonProfilerAdapter::Create(mode);
    adapter->SetProfileName("profile");
    for (const auto& [name, enabled] : steps) {
      if (enabled.has_value()) adapter->SetEnabled(*enabled);
      adapter->BeginInterval(name, 0);
      adapter->EndInterval(name, 0);
    }
    adapter.reset();  // logs the summary

    std::string measured;
    for (const auto& [name, enabled] : steps) {
      if (log.text().find(name) != std::string::npos) measured += name + " ";
    }
    EXPECT_EQ(measured, expected) << "mode " << mode;
  }
}

}  // namespace
}  // namespace rezaz
