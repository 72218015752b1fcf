#include "host/options.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "absl/strings/str_split.h"

namespace host {
namespace {

std::optional<Options> Parse(const std::string& line, std::string* error) {
  return ParseOptions(std::vector<std::string>(absl::StrSplit(line, ' ')), error);
}

TEST(ParseOptions, TakesLongAndShortFormsWithAndWithoutASpace) {
  std::string error;
  const auto options =
      Parse("-c1 --stream yuv:640x480 -s raw10 --frames=3 --skip=2 --zsl --set=a=b -o pictures", &error);
  ASSERT_TRUE(options) << error;
  EXPECT_EQ(std::tuple(options->camera, options->frames, options->skip, options->output),
            std::tuple(1, 3, 2, "pictures"));
  ASSERT_EQ(options->streams.size(), 2);
  EXPECT_EQ(options->streams[0].size, Size({640, 480}));
  EXPECT_EQ(options->streams[1].format->name, "raw10");
  EXPECT_THAT(options->settings, testing::ElementsAre("a=b"));
}

TEST(ParseOptions, SaysWhatIsWrong) {
  for (const auto& [line, message] : {
           std::pair{"--cam=0", "unknown option '--cam=0'"},
           {"picture.jpg", "unknown option 'picture.jpg'"},
           {"--camera", "--camera needs a camera's number"},
           {"--camera=-1", "not '-1'"},
           {"-c0 --frames=0", "--frames needs a number from 1 on, not '0'"},
           {"-c0 --skip=4294967295", "not '4294967295'"},
           {"-c0 --stream=png", "not 'png'"},
           {"-c0 --stream=yuv:640", "not 'yuv:640'"},
           {"-c0 --stream=yuv:640x480x", "not 'yuv:640x480x'"},
           {"-c0 --set=android.control.aeLock", "--set needs TAG=VALUE"},
           {"-c0 --stream=yuv,film", "not 'yuv,film'"},
           {"-c0 --stream=jpeg,video", "not 'jpeg,video'"},
           {"-c0 --stream=yuv@", "not 'yuv@'"},
           {"-c0 --zoom=0", "--zoom needs a ratio above 0"},
           {"-c0 --zoom=1:", "not '1:'"},
           {"-c0 --zoom=1:inf", "not '1:inf'"},
           {"-c0 --stream=yuv,preview --high-speed=120", "--high-speed needs a yuv,video stream"},
           {"-c0 --stream=yuv,video --stream=jpeg --high-speed=120", "--high-speed takes no pictures"},
           {"--device=toaster", "--device needs one of vistelpro, "},
           {"-c0 --zsl", "--zsl needs a yuv stream"},
           {"-c0 --stream=yuv --reprocess", "--reprocess needs a raw10 stream"},
           {"-c0 --thermal=hot", "--thermal needs none, light, moderate"},
           {"-c0 --thermal=light@", "not 'light@'"},
           {"-c0 --service=print", "--service needs scale or intelligent"},
           {"-c0 --service=scale", "--service=scale needs a yuv stream"},
           {"--verbose=1", "--verbose takes no value"},
           {"--frames=2", "--frames needs --camera"},
           {"--camera=0 --camera=1", "each run takes the pictures of one --camera"},
       }) {
    std::string error;
    EXPECT_FALSE(Parse(line, &error)) << line;
    EXPECT_THAT(error, testing::HasSubstr(message)) << line;
  }
}

}  // namespace
}  // namespace host
