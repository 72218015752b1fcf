#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"

#include <gtest/gtest.h>

#include "rezaz/api/algo/proto/camera_latency_data.pb.h"

namespace rezaz {
namespace {

TEST(CamDataDumpDeathTest, PayloadIsHandedOutOnlyAsItsOwnType) {
  TuningMetadataHolder<CameraLatencyData> message;
  TuningMetadataHolder<CamDataDumpDeviceInfo> record;
  EXPECT_EQ(GetCamDataDumpMetadataProto<CameraLatencyData>(&message), &message.payload);
  EXPECT_EQ(GetCamDataDumpMetadataProto<CamDataDumpDeviceInfo>(&record), &record.payload);
  EXPECT_DEATH(GetCamDataDumpMetadataProto<CameraLatencyData>(&record),
               "CamDataDumpDeviceInfo.*rezaz.CameraLatencyData");
}

}  // namespace
}  // namespace rezaz
