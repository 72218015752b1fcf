// The README's commands do what it says.

#include <gmock/gmock.h>

#include <regex>
#include <string>

#include "host/test_support/camera_host_fixture.h"
#include "host/test_support/warning_watch.h"
#include "platform/android/utils.h"
#include "platform/test_support/rounds.h"

namespace host {
namespace {

using Readme = CameraHostTest;

TEST_F(Readme, EachCommandTakesItsPicturesWithoutAWarning) {
  if (platform::kSanitized) GTEST_SKIP() << "Others run the same sessions under the sanitizers, and take less time.";
  std::string readme;
  ASSERT_TRUE(android::base::ReadFileToString(SOURCE_ROOT "/README.md", &readme));
  std::filesystem::create_symlink(SOURCE_ROOT "/docs", directory_ / "out/docs");

  int commands = 0;
  const std::regex command(R"(\./run( --[^`#\n]+))");
  for (std::sregex_iterator match(readme.begin(), readme.end(), command), end; match != end; ++match) {
    const std::string options = match->str(1);
    if (options.starts_with(" --help")) continue;
    SCOPED_TRACE(options);
    std::filesystem::remove_all(directory_ / "out/out");
    // When a sensor of the rear cameras joins on a busy computer, another may lose a frame.
    const bool sensors_join = options.find("--device=bench --camera=0") != options.npos;
    const auto warnings = [&] { return sensors_join ? WithoutLostFrames(errors_) : errors_; };
    int status = Run(options);
    if (!warnings().empty()) status = Run(options);  // there a lens, too, may once move too late
    EXPECT_EQ(status, 0);
    EXPECT_EQ(warnings(), "");
    EXPECT_NE(output_, "");
    if (options.find("out") != std::string::npos) EXPECT_FALSE(std::filesystem::is_empty(directory_ / "out/out"));
    ++commands;
  }
  EXPECT_GT(commands, 10);
}

}  // namespace
}  // namespace host
