/*
 * Runs the manager against a simulated thermal service and checks the state that readers get from
 * a query, from a notification, after a reconnection and with no service. Services are reset
 * around each test because they are shared by the process. Connect waits for the first reading, so
 * expectations need no polling.
 */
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

  static std::shared_ptr<CameraThermalManager> Connect() {
    std::shared_ptr<CameraThermalManager> manager = CameraThermalManager::Create();
    manager->AwaitService();
    return manager;
  }

  static void SetSkin(float celsius, int32_t severity) {
    platform::GetSimulatedThermal()->SetSkin(celsius, thermal::ThrottlingSeverity{severity});
    platform::DrainBinderThread();
  }
};

TEST_F(ThermalManagerTest, FollowsTheService) {
  // Set before the manager exists, so the first expectation rests on the query that ends Connect.
  SetSkin(39, 1);
  const auto manager = Connect();
  EXPECT_EQ(manager->GetCurrentThrottlingState().severity, ThrottlingSeverity::kLight);
  // The state is still fresh here, so no reader asks again and the new severity has to come by
  // notification.
  SetSkin(48, 4);
  EXPECT_EQ(manager->GetCurrentThrottlingState().severity, ThrottlingSeverity::kCritical);
  SetSkin(50, 9);
  EXPECT_EQ(manager->GetCurrentThrottlingState().severity, ThrottlingSeverity::kNone);
  EXPECT_EQ(manager->GetCurrentThrottlingState().temperature, 50);
}

TEST_F(ThermalManagerTest, ReconnectsWhenTheServiceDies) {
  const auto manager = Connect();
  // Fetched before the reset, so that the old binder can still be killed afterwards.
  const ndk::SpAIBinder old_service(AServiceManager_checkService(kInstance));
  platform::ResetServices();
  platform::KillBinder(old_service.get());
  SetSkin(45, 3);
  manager->AwaitService();
  EXPECT_EQ(manager->GetCurrentThrottlingState().severity, ThrottlingSeverity::kSevere);
}

TEST_F(ThermalManagerTest, DoesWithoutAService) {
  // With nothing to connect to, Set is never called and the state keeps its initial time.
  platform::RemoveService(kInstance);
  EXPECT_EQ(Connect()->GetCurrentThrottlingState().update_time, UnixEpoch());
}

}  // namespace
}  // namespace rezaz
