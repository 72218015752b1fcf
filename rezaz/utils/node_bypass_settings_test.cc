/*
 * Checks that the switch for fake results turns on bypasses marked for it but leaves rectiface
 * alone, and that the settings kept for the process do not follow later changes.
 */
#include "rezaz/utils/node_bypass_settings.h"

#include <gtest/gtest.h>

#include "platform/android/properties.h"

namespace rezaz {
namespace {

TEST(NodeBypassSettingsTest, FakeResultsBypassOnlyTheLearnedFeatures) {
  // Must come before the properties are set: this first call fixes the values that the last check
  // expects to find unchanged.
  EXPECT_FALSE(GetNodeBypassSettings().bypass_ltm);
  EXPECT_TRUE(GetNodeBypassSettings().bypass_nibbe_processing);

  const platform::ScopedProperty fake("vendor.camera.debug.produce_fake_ml_results", "true");
  const platform::ScopedProperty eis("vendor.camera.debug.bypass_eis", "1");
  const platform::ScopedProperty mode("vendor.camera.debug.nibbe_processing_operation_mode", "2");
  const auto settings = NodeBypassSettings::FromProperties();
  EXPECT_TRUE(settings.bypass_ltm && settings.bypass_ae && settings.bypass_eis);
  EXPECT_FALSE(settings.bypass_rectiface || settings.bypass_nibbe_processing);
  EXPECT_FALSE(GetNodeBypassSettings().bypass_ltm);
}

}  // namespace
}  // namespace rezaz
