#include "platform/android/profiler.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/android/properties.h"
#include "platform/android/utils.h"

namespace vorivu::camera_common {
namespace {

using testing::_;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Pair;

TEST(Profiler, PairsIntervalsByNameAndIdAndDumpsThemAtItsEnd) {
  auto profiler = Profiler::Create(Profiler::kKeepLatencies | Profiler::kDumpSummary);
  profiler->SetProfileName("Open");
  profiler->SetDumpPrefix("/data/profiles/camera_");
  profiler->BeginInterval("Overall", 0);
  profiler->BeginInterval("Step", 1);
  profiler->BeginInterval("Step", 2);
  for (const int id : {1, 1, 2, 3}) profiler->EndInterval("Step", id);
  profiler->EndInterval("Overall", 0);
  EXPECT_THAT(profiler->GetLatencies(), ElementsAre(Pair("Step", _), Pair("Step", _), Pair("Overall", _)));

  profiler.reset();
  std::string dump;
  const std::string root = android::base::GetProperty("ro.vendor.camera.root", "");
  ASSERT_TRUE(android::base::ReadFileToString(root + "/data/profiles/camera_Open.txt", &dump));
  EXPECT_THAT(dump, HasSubstr("Step: count 2"));
}

}  // namespace
}  // namespace vorivu::camera_common
