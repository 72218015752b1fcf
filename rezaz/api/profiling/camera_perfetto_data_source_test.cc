#include "rezaz/api/profiling/camera_perfetto_data_source.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace rezaz {
namespace {

// One test, since tracing and the quiet minute belong to the process.
TEST(CameraPerfettoDataSourceTest, OnlyTheFirstTriggerAfterInitializationGetsThrough) {
  CameraPerfettoDataSource::ActivateTraceTrigger("too early");
  CameraPerfettoDataSource::Initialize();
  CameraPerfettoDataSource::Initialize();
  CameraPerfettoDataSource::ActivateTraceTrigger("first", 500);
  CameraPerfettoDataSource::ActivateTraceTrigger("too soon");

  EXPECT_THAT(platform::RegisteredDataSources(), ::testing::ElementsAre("android.hardware.camera"));
  EXPECT_THAT(platform::TakeTraceTriggers(), ::testing::ElementsAre(::testing::FieldsAre("first", 500)));
}

}  // namespace
}  // namespace rezaz
