/*
 * Checks that calls are recorded in order, whether accepted or refused, and that taking them
 * empties the list.
 */
#include "platform/android/task_profiles.h"

#include <gmock/gmock.h>
#include <unistd.h>

namespace platform {
namespace {

using ::testing::ElementsAre;
using ::testing::FieldsAre;

TEST(TaskProfilesTest, RecordsEveryCallAndRefusesUndefinedProfiles) {
  EXPECT_TRUE(SetTaskProfiles(0, {"NormalPerformance"}));
  // One undefined name is enough for false, yet the call is kept with both names.
  EXPECT_FALSE(SetProcessProfiles(0, 77, {"NormalPerformance", "Turbo"}));
  EXPECT_THAT(TakeTaskProfileCalls(),
              ElementsAre(FieldsAre(gettid(), ElementsAre("NormalPerformance")), FieldsAre(77, testing::SizeIs(2))));
  EXPECT_TRUE(TakeTaskProfileCalls().empty());
}

}  // namespace
}  // namespace platform
