#include "rezaz/products/bench/reprocessing/bench_reprocessing_data.h"

#include <gtest/gtest.h>

#include <future>

#include "rezaz/api/time/time.h"
#include "rezaz/core/data_types/feature_dump_metadata.h"

namespace rezaz::bench {
namespace {

TEST(BenchReprocessingDataTest, KeepsTheLatestFramesOfEachCamera) {
  BenchReprocessingData data;
  const CameraId camera, other(nullptr, 1, 1);
  constexpr int64_t kFrames = BenchReprocessingData::kMaxRecords + 5;
  for (int64_t time = 1; time <= kFrames; ++time) {
    ReprocessingData record;
    record.exposure_configs = std::make_shared<ExposureConfig>(ExposureConfig{.exposure_time_ns = time});
    ASSERT_TRUE(data.GetStore(camera, false)->Save(time, std::move(record), 3).ok());
  }
  const auto store = data.GetStore(camera, false);
  EXPECT_EQ(store->Fetch(5).status().code(), StatusCode::kNotFound);
  for (const int64_t time : {int64_t{6}, kFrames, int64_t{6}}) {
    const StatusOr<ReprocessingData> record = store->Fetch(time);
    ASSERT_TRUE(record.ok());
    EXPECT_EQ(record->exposure_configs->exposure_time_ns, time);
  }
  EXPECT_FALSE(data.GetStore(other, false)->Fetch(6).ok());
}

TEST(BenchReprocessingDataTest, AFrameMayComeBackBeforeItIsSaved) {
  BenchReprocessingData data;
  const auto store = data.GetStore({}, false);
  std::future<bool> is_found = std::async(std::launch::async, [&] { return store->Fetch(7).ok(); });
  SleepFor(Milliseconds(20));  // long enough for the other to ask first
  ASSERT_TRUE(store->Save(7, {}, 3).ok());
  EXPECT_TRUE(is_found.get());
}

// Records outlive the session, whose allocators insist on getting everything back.
TEST(BenchReprocessingDataTest, HoldsNothingOfTheSession) {
  using Data = LocalToneMappingDataV1;
  const auto mapping = std::make_shared<Data>(std::make_shared<Data::Grid>(Data::GridDesc{}),
                                              std::make_shared<Data::Curve>(Data::CurveDesc{}),
                                              std::make_shared<Data::Curve>(Data::CurveDesc{}));
  const auto output = std::make_shared<LtmControllerOutputMetadata>();
  output->data = mapping;
  ReprocessingData record;
  record.local_tone_mapping = mapping;
  record.cam_data_dump_local_tone_mapping = std::make_shared<CamDataDump>();
  record.cam_data_dump_local_tone_mapping->tuning_records = {{std::string(output->kName), output}};
  BenchReprocessingData data;
  ASSERT_TRUE(data.GetStore({}, false)->Save(7, std::move(record), 3).ok());
  EXPECT_EQ(mapping.use_count(), 2);  // here, and in the session's own record
  EXPECT_EQ(data.GetStore({}, false)->Fetch(7)->cam_data_dump_local_tone_mapping->tuning_records.size(), 1u);
}

}  // namespace
}  // namespace rezaz::bench
