#include "rezaz/drivers/sensors/gorlan/gorlan_tables.h"

#include "platform/imaging_driver/models/sensor.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/drivers/sensors/gorlan/gorlan_sensor_driver.h"
#include "rezaz/drivers/sensors/test_support/sensor_rig.h"

namespace rezaz {
namespace {

using imaging_driver::SensorModel;

TEST(GorlanTablesTest, AMirroredSensorReadsTheSamePixelsFromTheFarSide) {
  constexpr GorlanVariant::Mode kModes[] = {{{1280, 720}, 2, 30, {113, 5040}}};
  const SensorRig rig;
  for (const bool is_mirrored : {false, true}) {
    GorlanVariant variant = {"MIRROR", {3280, 2464}, 1.12, {3280, 1848}, 3672, kModes};
    variant.is_mirrored = is_mirrored;
    GorlanSensorDriver sensor(rig.OpenClient(SensorRig::kSensor), MakeGorlanTables(variant, {}), {}, rig.Options());
    ASSERT_OK(sensor.PowerUpAndLoadSettings());
    ASSERT_OK(sensor.SetMode({.size = {1280, 720}, .frame_rate_range = {30, 30}}));
    ASSERT_OK_AND_ASSIGN(const rezaz_api::SensorModeInfo mode, sensor.GetModeInfo());
    ASSERT_TRUE(imaging_driver::WaitUntilIdle());  // the registers are written
    const auto sensor_settings = rig.machine().model<SensorModel>(SensorRig::kSensor).ReadSettings();
    ASSERT_TRUE(sensor_settings.has_value());
    EXPECT_EQ(sensor_settings->window.is_mirrored, is_mirrored);
    EXPECT_EQ(sensor_settings->window.x, 360);
    EXPECT_EQ(mode.crop_offset, Point(360, 512));
    ASSERT_OK(sensor.PowerDown(false));
  }
}

}  // namespace
}  // namespace rezaz
