#include "rezaz_hwl/session/camera_thermal_manager.h"

#include <gtest/gtest.h>

#include "platform/android/services/simulated_services.h"

namespace rezaz {
namespace {

namespace thermal = aidl::android::hardware::thermal;

constexpr char kInstance[] = "android.hardware.thermal.IThermal/default";

class ThermalManagerTest : public ::testing::Test {
 protected:
  ThermalManagerTest() { platform::ResetServices(); }
  ~ThermalManagerTest() override { platform::ResetServices(); }

  static void SetSkin(float celsius, int32_t severity) {
    platform::GetSimulatedThermal()->SetSkin(celsius, thermal::ThrottlingSeverity{severity});
    platform::DrainBinderThread();
  }
};

TEST_F(ThermalManagerTest, FollowsTheService) {
  SetSkin(39, 1);
  CameraThermalManager manager;
  EXPECT_EQ(manager.GetCurrentThrottlingState().severity, ThrottlingSeverity::kLight);
  SetSkin(48, 4);
  EXPECT_EQ(manager.GetCurrentThrottlingState().severity, ThrottlingSeverity::kCritical);
  SetSkin(50, 9);
  EXPECT_EQ(manager.GetCurrentThrottlingState().severity, ThrottlingSeverity::kNone);
  EXPECT_EQ(manager.GetCurrentThrottlingState().temperature, 50);
}

TEST_F(ThermalManagerTest, ReconnectsWhenTheServiceDies) {
  CameraThermalManager manager;
  const ndk::SpAIBinder old_service(AServiceManager_checkService(kInstance));
  platform::ResetServices();
  platform::KillBinder(old_service.get());
  SetSkin(45, 3);
  EXPECT_EQ(manager.GetCurrentThrottlingState().severity, ThrottlingSeverity::kSevere);
}

TEST_F(ThermalManagerTest, DoesWithoutAService) {
  platform::RemoveService(kInstance);
  EXPECT_EQ(CameraThermalManager().GetCurrentThrottlingState().update_time, UnixEpoch());
}

}  // namespace
}  // namespace rezaz
