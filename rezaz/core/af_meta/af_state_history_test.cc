#include "rezaz/core/af_meta/af_state_history.h"

#include <gtest/gtest.h>

namespace rezaz {
namespace {

constexpr uint8_t kScan = 1, kFocused = 2, kLocked = 4;
constexpr uint8_t kAuto = 1, kContinuous = 4;

TEST(AfStateHistoryTest, ALaterStateReplacesAPassiveOneAndHidesNothing) {
  const struct {
    const char* what;
    AfStateEntry current, next;
    std::optional<uint8_t> reported;
  } kCases[] = {
      {"the scan has ended", {100, kScan, kContinuous}, {101, kFocused, kContinuous}, kFocused},
      {"nothing has changed", {100, kScan, kContinuous}, {101, kScan, kContinuous}, {}},
      {"beyond the delay", {100, kScan, kContinuous}, {102, kFocused, kContinuous}, {}},
      {"a trigger", {100, kScan, kContinuous, 1}, {101, kFocused, kContinuous}, {}},
      {"a lock", {100, kScan, kContinuous}, {101, kLocked, kContinuous}, {}},
      {"another mode", {100, kScan, kContinuous}, {101, 0, kAuto}, {}},
      {"the automatic mode", {100, 3, kAuto}, {101, 0, kAuto}, {}},
      {"the algorithm allows it", {100, 3, kAuto, 0, true}, {101, kLocked, kAuto, 0, true}, kLocked},
  };
  for (const auto& test : kCases) {
    AfStateHistory history;
    history.Record({99, kLocked});
    history.Record(test.current);
    history.Record(test.next);
    EXPECT_EQ(history.Reconcile(test.current, /*pipeline_delay=*/2), test.reported) << test.what;
  }
}

}  // namespace
}  // namespace rezaz
