/*
 * Checks that filtered records evaluate nothing, that errno survives logging and that failed
 * checks print their operands.
 */
#include "platform/android/log.h"

#include <gmock/gmock.h>

#include "rezaz/api/test_support/log_capture.h"

namespace {

TEST(LogTest, AFilteredRecordEvaluatesNothingAndAWrittenOneKeepsErrno) {
  const rezaz::LogCapture log(android::base::WARNING);
  int evaluated = 0;
  LOG(INFO) << ++evaluated;
  errno = ENOENT;
  PLOG(WARNING) << "open " << ++evaluated;
  EXPECT_EQ(errno, ENOENT);
  EXPECT_EQ(log.text(), "open 1: No such file or directory\n");
}

TEST(LogDeathTest, AFailedCheckShowsItsOperandsEvaluatedOnce) {
  int count = 0;
  const std::unique_ptr<int> none;
  // Converted to size_t, -1 would be the largest value and the check would fail.
  CHECK_LT(-1, size_t{1});
  EXPECT_DEATH(CHECK_EQ(++count, 2) << "why", R"(F .*Check failed: \+\+count == 2 \(\+\+count=1, 2=2\) why)");
  EXPECT_DEATH(CHECK_NE(none, nullptr), R"(\(none=\(null\), nullptr=\(null\)\))");
  // The death tests run in a child process, so count is still 0 here.
  EXPECT_DEATH(CHECK(count > 0) << "why", "Check failed: count > 0 why");
}

}  // namespace
