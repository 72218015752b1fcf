#include "rezaz/utils/profiling/traced_mutex.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/android/properties.h"
#include "rezaz/api/util/file.h"

namespace rezaz {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;

TEST(TracedMutexTest, ShowsInATraceOnlyAtItsLevel) {
  TracedMutex quiet("quiet");
  const platform::ScopedProperty level("vendor.camera.debug.rezaz_mutex_trace_level", "5");
  TracedMutex traced("traced");

  const std::string path = ::testing::TempDir() + "trace";
  ASSERT_TRUE(platform::StartTrace(path));
  PerfTrace::SetLevel(5);
  for (const bool contested_locks : {true, false}) {
    PerfTrace::SetTraceContestedLocks(contested_locks);
    const MutexLock first(quiet);
    const MutexLock second(traced);
  }
  PerfTrace::SetLevel(0);
  platform::StopTrace();

  const std::string trace = *ReadFile(path);
  EXPECT_THAT(trace, HasSubstr("Waiting for mutex traced"));
  EXPECT_THAT(trace, HasSubstr("Holding mutex traced"));
  EXPECT_THAT(trace, Not(HasSubstr("quiet")));
}

}  // namespace
}  // namespace rezaz
