#include "platform/android/properties.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "platform/android/utils.h"

namespace platform {
namespace {

using android::base::GetProperty;
using android::base::SetProperty;
using android::base::WriteStringToFile;

// Returns the arguments that are left.
std::vector<std::string> Init(std::vector<std::string> arguments) {
  std::vector<char*> argv;
  for (std::string& argument : arguments) argv.push_back(argument.data());
  int argc = argv.size();
  InitProperties(argc, argv.data());
  return {argv.begin(), argv.begin() + argc};
}

TEST(PropertiesTest, TypedReadsKeepTheDefaultForWhatDoesNotParse) {
  const std::tuple<const char*, int32_t, bool> kCases[] = {{"", -7, true},     {"0", 0, false},
                                                           {"off", -7, false}, {"0x10", 16, true},
                                                           {"010", 8, true},   {"2147483648", -7, true}};
  for (const auto& [text, number, flag] : kCases) {
    const ScopedProperty property("vendor.x", text);
    EXPECT_EQ(property_get_int32("vendor.x", -7), number) << text;
    EXPECT_EQ(property_get_bool("vendor.x", true), flag) << text;
  }
}

TEST(PropertiesTest, GuardsReadOnlyKeysAndTheCallersBuffer) {
  const ScopedProperty unset("ro.long", std::nullopt);
  const std::string long_text(200, 'x');
  EXPECT_FALSE(SetProperty("vendor.long", long_text));
  EXPECT_TRUE(SetProperty("ro.long", long_text));
  EXPECT_FALSE(SetProperty("ro.long", "again"));
  char value[PROPERTY_VALUE_MAX];
  EXPECT_EQ(property_get("ro.long", value, nullptr), PROPERTY_VALUE_MAX - 1);
  EXPECT_EQ(value, long_text.substr(0, PROPERTY_VALUE_MAX - 1));
}

TEST(PropertiesTest, SourcesOverrideEachOtherAndPersistentWritesSurviveARestart) {
  const std::string defaults = testing::TempDir() + "defaults";
  const std::string persisted = testing::TempDir() + "persisted";
  ASSERT_TRUE(WriteStringToFile("# comment\npersist.a=file\r\n\npersist.b=file\npersist.c=x=y\n", defaults));
  const std::vector<std::string> arguments = {"camera", "--property=persist.a=line", "--persist-file=" + persisted,
                                              "--other", "--property-file=" + defaults};
  EXPECT_THAT(Init(arguments), testing::ElementsAre("camera", "--other"));
  EXPECT_TRUE(SetProperty("persist.a", "written") && SetProperty("persist.b", "written"));
  EXPECT_FALSE(SetProperty("persist.b", "x\nro.build.type=user"));

  ForceProperty("persist.b", std::nullopt);
  Init(arguments);
  EXPECT_EQ(GetProperty("persist.a", ""), "line");
  EXPECT_EQ(GetProperty("persist.b", ""), "written");
  EXPECT_EQ(GetProperty("persist.c", ""), "x=y");

  Init({"camera", "--persist-file=" + persisted + ".absent/file"});
  EXPECT_FALSE(SetProperty("persist.b", "lost"));
  EXPECT_EQ(GetProperty("persist.b", ""), "written");
  Init({"camera"});
}

TEST(PropertiesTest, AMisspeltOneOnTheCommandLineIsFound) {
  Init({"camera", "--property=vendor.asked=1", "--property=vendor.aksed=1"});
  EXPECT_EQ(property_get_int32("vendor.asked", 0), 1);
  EXPECT_THAT(FindUnreadProperties(), testing::ElementsAre("vendor.aksed"));
  Init({"camera"});
  EXPECT_THAT(FindUnreadProperties(), testing::IsEmpty());
}

TEST(PropertiesDeathTest, AMalformedFileIsNamedWithItsLine) {
  const std::string path = testing::TempDir() + "malformed";
  ASSERT_TRUE(WriteStringToFile("a=1\nb\n", path));
  EXPECT_DEATH(Init({"camera", "--property-file=" + path}), "malformed:2");
}

}  // namespace
}  // namespace platform
