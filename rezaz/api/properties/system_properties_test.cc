#include "rezaz/api/properties/system_properties.h"

#include "platform/android/properties.h"
#include "rezaz/api/properties/fatp_properties.h"
#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

using platform::ScopedProperty;

TEST(SystemPropertiesTest, AValueThatDoesNotParseLeavesTheDefault) {
  const SystemProperties& properties = SystemProperties::GetInstance();
  EXPECT_THAT(properties.GetAs<int32_t>("vendor.x"), StatusIs(StatusCode::kNotFound));
  for (const char* text : {"maybe", "12 monkeys", "1.5", "4294967296"}) {
    const ScopedProperty property("vendor.x", text);
    EXPECT_THAT(properties.GetAs<uint32_t>("vendor.x"), StatusIs(StatusCode::kInvalidArgument)) << text;
    EXPECT_EQ(GetIntProperty("vendor.x", -7), -7) << text;
    EXPECT_TRUE(GetBoolProperty("vendor.x", true) && !GetBoolProperty("vendor.x", false)) << text;
  }
  const ScopedProperty property("vendor.x", "0.25");
  EXPECT_THAT(properties.GetAs<float>("vendor.x"), IsOkAndHolds(0.25f));
}

TEST(SystemPropertiesTest, ThePersistentValueComesSecond) {
  const ScopedProperty persistent("persist.vendor.x", "2");
  for (const auto& [text, expected] : {std::pair{"", 2}, {"junk", 2}, {"0", 0}}) {
    const ScopedProperty property("vendor.x", text);
    EXPECT_EQ(GetIntPropertyWithPersistFallback("vendor.x", 3), expected) << text;
  }
}

TEST(SystemPropertiesTest, GoesThroughTheProxyWhileThereIsOne) {
  struct : SystemPropertyProxy {
    std::string Get(const std::string&) const override { return "42"; }
    int Set(const std::string&, const std::string&) override { return -1; }
  } read_only;
  SystemProperties::GetInstance().SetProxy(&read_only);
  EXPECT_THAT(SetFatpSystemProperty(FatpTag::kRearMipiRate, "5"), StatusIs(StatusCode::kUnknown));
  EXPECT_EQ(GetIntProperty("vendor.camera.fatp.22", 0), 42);

  SystemProperties::GetInstance().SetProxy(nullptr);
  EXPECT_OK(SetFatpSystemProperty(FatpTag::kRearMipiRate, "5"));
  EXPECT_EQ(GetIntProperty("vendor.camera.fatp.22", 0), 5);
}

}  // namespace
}  // namespace rezaz
