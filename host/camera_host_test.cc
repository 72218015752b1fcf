// The program as its user meets it.

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>

#include <cstdio>
#include <filesystem>

#include "host/device_root.h"
#include "platform/android/utils.h"

namespace host {
namespace {

using testing::AllOf;
using testing::ContainsRegex;
using testing::Each;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

constexpr char kPattern[] = "-c0 -s raw10 --property=persist.vendor.camera.request_specific_graph=TestPatternGraph";

class CameraHost : public testing::Test {
 protected:
  CameraHost() {
    std::filesystem::remove_all(directory_);
    std::filesystem::create_directories(directory_ / "out");
  }

  // Returns the exit status. With `interrupt`, presses Ctrl-C when the first line has come.
  int Run(const std::string& options, const std::string& shell_setup = "", bool interrupt = false) {
    const std::string command =
        fmt::format("cd '{}/out'; {} echo $$; exec '{}/camera_host' --root=../root {} 2>../errors", directory_.string(),
                    shell_setup, ProgramDirectory().string(), options);
    FILE* const pipe = popen(command.c_str(), "r");
    char line[1024];
    const pid_t pid = std::atoi(std::fgets(line, sizeof(line), pipe));
    for (output_.clear(); std::fgets(line, sizeof(line), pipe) != nullptr; output_ += line) {
      if (interrupt && output_.empty()) kill(pid, SIGINT);
    }
    const int status = pclose(pipe);
    errors_ = Read("../errors");
    return WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
  }

  std::string Read(const std::string& file) const {
    std::string content;
    EXPECT_TRUE(android::base::ReadFileToString(directory_ / "out" / file, &content)) << file;
    return content;
  }

  std::set<std::string> Files() const {
    std::set<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(directory_ / "out"))
      names.insert(entry.path().filename());
    return names;
  }

  const std::filesystem::path directory_ = testing::TempDir() + "host";
  std::string output_;
  std::string errors_;
};

TEST_F(CameraHost, ListsBothCamerasWithoutAWarning) {
  EXPECT_EQ(Run(""), 0);
  EXPECT_THAT(output_, ContainsRegex("^camera 0: back, .*\n  jpeg [0-9]+x[0-9]+, .*raw10 .*\ncamera 1: front, "));
  EXPECT_EQ(errors_, "");
}

TEST_F(CameraHost, WritesTheMovingDiscWithoutAWarning) {
  ASSERT_EQ(Run(fmt::format("{} --skip=1 --frames=2", kPattern)), 0) << errors_;
  EXPECT_EQ(errors_, "");
  EXPECT_THAT(output_, StartsWith("frame 1: "));
  ASSERT_THAT(Files(), ElementsAre("frame-0001-raw10.pgm", "frame-0002-raw10.pgm"));

  // The disc's left edge, on the row through its centre; it starts in the lower right corner and moves 30 pixels a
  // frame.
  for (const int frame : {1, 2}) {
    const std::string picture = Read(fmt::format("frame-{:04}-raw10.pgm", frame));
    int width = 0, height = 0;
    ASSERT_EQ(std::sscanf(picture.substr(0, 32).c_str(), "P5 %d %d", &width, &height), 2);
    const std::string row = picture.substr(picture.size() - 2 * width * (300 + 30 * frame), 2 * width);
    EXPECT_EQ(row.find_first_not_of("\x03\xFF") / 2, width - 599 - 30 * frame);
  }
}

TEST_F(CameraHost, EndsEachMistakeWithOneMessageAndNoPicture) {
  const struct {
    std::string options;
    int status;
    const char* message;
  } cases[] = {
      {"--colour", 2, "unknown option '--colour'\nTry 'camera_host --help'.\n"},
      {"--property=nonsense", 2, "nonsense"},
      {"-c0 --set=android.control.zoom=2", 2, "unknown setting 'android.control.zoom'\n"},
      {"--library=absent.so", 1, "cannot load absent.so: cannot open"},
      {"-c7", 1, "there is no camera 7; there are 0, 1\n"},
      {"-c0 -s yuv:1921x1080", 1, "camera 0 has no yuv stream of 1921x1080; sizes: "},
      {fmt::format("{} -s yuv", kPattern), 1, "camera 0 cannot deliver these streams together\n"},
      {fmt::format("{} -o /dev/null/pictures", kPattern), 1, "cannot write /dev/null/pictures: Not a directory\n"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Run(c.options), c.status) << c.options;
    EXPECT_THAT(errors_, AllOf(HasSubstr("camera_host: "), HasSubstr(c.message))) << c.options;
    EXPECT_THAT(Files(), IsEmpty()) << c.options;
  }
}

TEST_F(CameraHost, LeavesNoHalfPictureWhenAWriteFails) {
  // In blocks of 512 bytes: room for the buffers, which are files too, but not for a picture with its wider samples.
  EXPECT_EQ(Run(fmt::format("{} --frames=9", kPattern), "ulimit -f 25000;"), 1);
  EXPECT_EQ(errors_, "camera_host: cannot write ./frame-0000-raw10.pgm: File too large\n");
  EXPECT_THAT(Files(), IsEmpty());
}

TEST_F(CameraHost, EndsInOrderOnCtrlC) {
  EXPECT_EQ(Run(fmt::format("{} --frames=100", kPattern), "", /*interrupt=*/true), 1);
  EXPECT_EQ(errors_, "camera_host: interrupted\n");
  EXPECT_THAT(Files(), Each(EndsWith(".pgm")));
  EXPECT_EQ(Files().size(), std::ranges::count(output_, '\n'));
}

}  // namespace
}  // namespace host
