// The program as its user meets it.

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <map>
#include <regex>
#include <set>

#include "host/test_support/camera_host_fixture.h"
#include "host/test_support/image.h"

namespace host {
namespace {

using testing::AllOf;
using testing::ContainsRegex;
using testing::Each;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::IsSupersetOf;
using testing::StartsWith;

constexpr char kPattern[] = "-c0 -s raw10 --property=persist.vendor.camera.request_specific_graph=TestPatternGraph";

constexpr char kDebug[] = "--property=vendor.camera.debug";
constexpr const char* kPatternNodes[] = {"retiming", "fake_shutter", "raw_pattern", "metadata_aggregator"};

std::vector<std::smatch> FindAll(const std::string& text, const std::regex& pattern) {
  return {std::sregex_iterator(text.begin(), text.end(), pattern), std::sregex_iterator()};
}

// "raw_pattern 3": each node of the test-pattern graph with each frame.
std::set<std::string> AllPatternRuns(int frames) {
  std::set<std::string> runs;
  for (const char* node : kPatternNodes) {
    for (int frame = 0; frame < frames; ++frame) runs.insert(fmt::format("{} {}", node, frame));
  }
  return runs;
}

class CameraHost : public CameraHostTest {
 protected:
  // What a shell command prints, in one line with single blanks.
  std::string Shell(const std::string& command) const {
    const std::string script = fmt::format("cd '{}/out' && ({}) >../printed && tr -s ' \\n' ' ' <../printed >../line",
                                           directory_.string(), command);
    EXPECT_EQ(std::system(script.c_str()), 0) << command;
    return Read("../line");
  }

  std::string Decode(const std::string& message, const std::string& schema, const std::string& files) const {
    return Shell(fmt::format("cat {} | '{}' -I '{}' --decode={} {}", files, PROTOC, SOURCE_ROOT, message, schema));
  }
};

TEST_F(CameraHost, ListsBothCamerasWithoutAWarning) {
  EXPECT_EQ(Run(""), 0);
  EXPECT_THAT(output_, ContainsRegex("^camera 0: back, .*\n  jpeg [0-9]+x[0-9]+, .*raw10 .*\ncamera 1: front, "));
  EXPECT_EQ(errors_, "");
}

TEST_F(CameraHost, PrintsWhatACameraPublishesAndNamesAPropertyThatDoesNotExist) {
  EXPECT_EQ(Run("-c1 --characteristics --property=vendor.camera.sim.lus=5"), 0);
  EXPECT_THAT(output_, HasSubstr("\nandroid.lens.facing=0\n"));
  EXPECT_EQ(errors_, "camera_host: nobody asked for the property vendor.camera.sim.lus\n");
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

TEST_F(CameraHost, MakesAJpegOfTheNewestFrameAfterwards) {
  ASSERT_EQ(Run("-c0 -s yuv:640x480 --skip=5 --frames=2 --zsl"), 0) << errors_;
  EXPECT_EQ(errors_, "");
  const Image frame = ReadImage(directory_ / "out/frame-0006-yuv.ppm");
  const Image jpeg = ReadImage(directory_ / "out/frame-0007-zsl.jpg");
  ASSERT_EQ(jpeg.samples.size(), frame.samples.size());
  double difference = 0;
  for (size_t i = 0; i < frame.samples.size(); ++i) difference += std::abs(jpeg.samples[i] - frame.samples[i]);
  EXPECT_LT(difference / frame.samples.size(), 4);
}

TEST_F(CameraHost, ReportsEveryNodeAndFrame) {
  ASSERT_EQ(Run(fmt::format("{0} --skip=4 {1}.camera_performance_analyzer.write_to_disk=true "
                            "{1}.camera_performance_analyzer.always_on_recording=true",
                            kPattern, kDebug)),
            0);
  EXPECT_EQ(errors_, "");
  const std::string report =
      Decode("rezaz.CameraPerformanceDataFile", "rezaz/api/profiling/camera_performance_data.proto",
             "../device/data/vendor/camera/profiler/session-ended-*.cpa");

  // The first frame's number, 0, is not printed.
  const std::regex frame_or_run(
      R"re(frames \{( frame_number: (\d+))?|nodes \{ node_name: "(\w+)" \S+ \S+ start_time:)re");
  std::set<std::string> runs;
  std::string frame;
  for (const std::smatch& match : FindAll(report, frame_or_run)) {
    if (match[3].matched) {
      runs.insert(match.str(3) + " " + frame);
    } else {
      frame = match[2].matched ? match.str(2) : "0";
    }
  }
  EXPECT_EQ(runs, AllPatternRuns(5));

  const std::string way = Shell(fmt::format(
      "'{}/tools/late_frames.py' ../device/data/vendor/camera/profiler/session-ended-*.cpa 3", SOURCE_ROOT));
  EXPECT_THAT(way,
              ContainsRegex("Request 3, frame 3 of camera 0: answered after [0-9.]+ ms.* raw_pattern .* retiming"));
}

TEST_F(CameraHost, ReportsWhereFocusingMovedTheLens) {
  ASSERT_EQ(Run(fmt::format("--device=bench -c2 -s yuv:320x240 --skip=19 --set=android.control.afMode=4 "
                            "{0}.enable_lens_performance_analyzer=true "
                            "{0}.camera_performance_analyzer.write_to_disk=true "
                            "{0}.camera_performance_analyzer.always_on_recording=true",
                            kDebug)),
            0);
  EXPECT_EQ(errors_, "");
  const std::string report =
      Decode("rezaz.CameraPerformanceDataFile", "rezaz/api/profiling/camera_performance_data.proto",
             "../device/data/vendor/camera/profiler/session-ended-*.cpa");

  // The codes that were written to the lens, that were read back from it, and that the stabiliser went by.
  const std::regex code(R"re(set_focus \{[^}]* dac_code: (\d+)| samples \{ time: \d+ dac_code: (\d+)|)re"
                        R"re( lens_position: (\d+))re");
  std::set<std::string> codes[3];
  for (const std::smatch& match : FindAll(report, code)) {
    for (int i = 0; i < 3; ++i) {
      if (match[i + 1].matched) codes[i].insert(match[i + 1]);
    }
  }
  EXPECT_GE(codes[0].size(), 3);
  EXPECT_THAT(codes[1], IsSupersetOf(codes[0]));
  EXPECT_THAT(codes[2], IsSupersetOf(codes[0]));
}

TEST_F(CameraHost, TracesEachNodeOnTheWorkerThatRanIt) {
  ASSERT_EQ(Run(fmt::format("{} --skip=4 --property=vendor.camera.sim.trace_file=trace", kPattern)), 0);
  const std::string trace = Decode("platform.trace.Trace", "platform/android/trace_packet.proto", "trace");

  // A thread's name holds until its track is described again.
  const std::regex thread_or_run(R"re(uuid: (\d+) thread \{[^}]* thread_name: "([^"]*)"|)re"
                                 R"re(SLICE_BEGIN track_uuid: (\d+)[^}]* name: "(\w+):\w+ \(frame (\d+)\)")re");
  std::map<std::string, std::string> thread_of_track;
  std::set<std::string> runs;
  for (const std::smatch& match : FindAll(trace, thread_or_run)) {
    if (match[1].matched) {
      thread_of_track[match[1]] = match[2];
    } else {
      runs.insert(match.str(4) + " " + match.str(5));
      EXPECT_THAT(thread_of_track[match[3]], StartsWith("Runner")) << match[0];
    }
  }
  EXPECT_EQ(runs, AllPatternRuns(5));
}

TEST_F(CameraHost, WritesTheStateOfTheGraphWithItsPicture) {
  ASSERT_EQ(Run(fmt::format("{} {}.dump_graph_on_stop=true", kPattern, kDebug)), 0);
  const std::string picture =
      Shell("sed -n '/^digraph/,/^}/p' ../device/data/vendor/camera/hal_graph_state_* | dot -Tsvg");
  for (const char* node : kPatternNodes) EXPECT_THAT(picture, HasSubstr(fmt::format(">{}:", node)));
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
      {">/dev/full", 1, "cannot write to standard output\n"},
      {"--library=absent.so", 1, "cannot load absent.so: cannot open"},
      {"-c0 --property=vendor.camera.sim.scene=absent.jpg", 1, "cannot show absent.jpg: No such file or directory\n"},
      {"--property=vendor.camera.sim.trace_file=/dev/null/trace", 1, "cannot write /dev/null/trace\n"},
      {"-c7", 1, "there is no camera 7; there are 0, 1\n"},
      {"-c0 -s yuv:1921x1080", 1, "camera 0 has no yuv stream of 1921x1080; sizes: "},
      {"-c0 -s jpeg -s jpeg -s jpeg", 1, "camera 0 cannot deliver these streams together\n"},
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
  EXPECT_EQ(Run(fmt::format("{} --frames=100", kPattern), "", SIGINT), 1);
  EXPECT_EQ(errors_, "camera_host: interrupted\n");
  EXPECT_THAT(Files(), Each(EndsWith(".pgm")));
  EXPECT_EQ(Files().size(), std::ranges::count(output_, '\n'));
}

TEST_F(CameraHost, KeepsAVideoUpToItsLastWholeFrame) {
  constexpr size_t kFrameSize = sizeof("FRAME\n") - 1 + 1920 * 1080 * 3 / 2;
  constexpr struct {
    const char* setup;
    int signal;
    const char* message;
  } kCases[] = {{"", SIGHUP, "interrupted"},  // the terminal is closed
                {"ulimit -f 50000;", 0, "cannot write all of ./video-0.y4m: File too large"}};
  for (const auto& c : kCases) {
    EXPECT_EQ(Run("-c0 -s yuv:1920x1080,video --frames=100", c.setup, c.signal), 1);
    EXPECT_EQ(errors_, fmt::format("camera_host: {}\n", c.message));
    ASSERT_THAT(Files(), ElementsAre("video-0.y4m"));
    const std::string video = Read("video-0.y4m");
    const size_t frames = std::ranges::count(output_, '\n');
    EXPECT_GE(frames, 1);
    EXPECT_EQ(video.size(), video.find('\n') + 1 + frames * kFrameSize);
  }
}

}  // namespace
}  // namespace host
