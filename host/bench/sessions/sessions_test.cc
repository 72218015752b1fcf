// Every kind of session that an application can ask for, and every kind of node that a camera's graph is made of. Each
// session must answer its requests through flushes and reconfigurations, and give each of its nodes real work; together
// they must run every node of kNodes. A new node joins with its name there, and a property or a session that has it.
//
// A process can load the library of one product only, so each session runs in a child.

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>
#include <regex>
#include <set>
#include <span>

#include "host/test_support/loaded_device.h"

namespace host {
namespace {

using android::OK;

constexpr char kFirstParty[] = "com.vorivu.rezaz.FirstPartyCamera=1";
constexpr char kLookahead[] = "com.vorivu.rezaz.LookaheadEis=1";

struct Session {
  const char* name;
  const Device* device;
  uint32_t camera;
  std::vector<std::string> streams;
  std::vector<std::string> settings = {};
  std::vector<std::string> properties = {};  // after "vendor.camera."
  int batch = 0;                             // requests in each list of a high-speed session; 0: no such session
  std::vector<std::string> idle = {};        // nodes that have work only in other circumstances
};

const Session kSessions[] = {
    {"RearPreviewAndPhoto", kTablet, 0, {"yuv:1920x1080,preview", "jpeg:1920x1080"}},
    {"RearVideoWithLookahead",
     kTablet,
     0,
     {"yuv:1920x1080,preview", "yuv:1920x1080,video", "jpeg"},
     {kLookahead, "android.control.videoStabilizationMode=1"}},
    {"FrontVideoOfTheOwnApplication",
     kTablet,
     1,
     {"yuv:1920x1080,preview", "yuv:1920x1080,video"},
     {kFirstParty, kLookahead, "android.control.videoStabilizationMode=1"}},
    {"RearWithDebugging",
     kTablet,
     0,
     {"yuv:1280x960,preview", "raw10"},
     {},
     {"debug.force_rectiface_node_on=false", "debug.enable_ae_decider_node=true", "debug.force_cam_data_dump_on=2",
      "debug.z3a_network=1", "debug.z3a_network.isp_output.cam_if_output=true", "debug.enable_large_ml_ae_model=true"}},
    {"RearRaw", kTablet, 0, {"raw10"}},
    {"RearComputerVision", kTablet, 0, {"yuv:640x480"}, {"com.vorivu.rezaz.SimpleComputerVision=1"}},
    {"RearFrontEndPicture", kTablet, 0, {"yuv:640x480"}, {"com.vorivu.rezaz.FrontEndYuvOutput=1"}},
    {"WideDeepVideo",
     kBench,
     2,
     {"yuv:1280x720,preview", "yuv:1280x720,video"},
     {kFirstParty, "com.vorivu.rezaz.Vuzivaz64Request=1"},
     {"bench.feature_revision=13"}},
    {"WideHighSpeed",
     kBench,
     2,
     {"yuv:1280x720,preview", "yuv:1280x720,video"},
     {"android.control.aeTargetFpsRange=120,120"},
     {},
     4},
    {"WidePortrait",
     kBench,
     2,
     {"yuv:640x480,preview", "jpeg:1280x960"},
     {kFirstParty, "android.control.sceneMode=3", "android.control.extendedSceneMode=64"}},
    {"LogicalVideoBokeh",
     kBench,
     0,
     {"yuv:640x480,preview", "yuv:1280x720,video"},
     {kFirstParty, "android.control.extendedSceneMode=2"},
     {},
     0,
     // Of the ultra-wide camera, which only helps.
     {"cam3_preview_mesh_warp", "cam3_preview_scaler", "cam3_segmentation", "cam3_software_focus_value",
      "cam3_video_mesh_warp", "cam3_video_scaler"}},
};

// By their names in a graph.
const std::set<std::string> kNodes = {
    // Of every session.
    "ae",
    "awb",
    "camera_interface",
    "frontend_request",
    "metadata_aggregator",
    "raw_preprocessor",
    "retiming",
    "sensor",
    "statistics",
    "stats_parsing",
    "telemetry",
    "three_a_request",
    // Of those before a blurred background.
    "portrait_blur",
    "video_bokeh",
};

// The names of a graph's nodes, and whether they did any work, from the reports that it writes when it stops.
struct NodeReport {
  std::set<std::string> all;
  std::set<std::string> busy;
};

NodeReport ReadReports(const std::filesystem::path& directory) {
  // A node's section begins with its class and name. A port's line says how many frames it carried.
  static const std::regex kNode(R"(^(\w+): (\w+) - Allocator: .*)");
  static const std::regex kOutput(R"(^  \w+ +: Produced: \d+, \((.*)\).*)");
  static const std::regex kInput(R"(^  \w+ <-- .* \(Produced: \d+, \((.*)\).*\)$)");
  NodeReport report;
  for (const auto& entry : std::filesystem::directory_iterator(directory)) {
    if (!entry.path().filename().string().starts_with("hal_graph_state_")) continue;
    std::ifstream file(entry.path());
    std::string node;
    bool has_outputs = false, received = false, sent = false;
    const auto finish = [&] {
      if (has_outputs ? sent : received) report.busy.insert(node);
      has_outputs = received = sent = false;
    };
    std::smatch match;
    for (std::string line; std::getline(file, line);) {
      if (std::regex_match(line, match, kNode)) {
        finish();
        report.all.insert(node = match[2]);
      } else if (std::regex_match(line, match, kOutput)) {
        has_outputs = true;
        sent |= match[1] != "all drops";
      } else if (std::regex_match(line, match, kInput)) {
        received |= match[1] != "all drops";
      }
    }
    finish();
  }
  report.busy.erase("");
  return report;
}

void ExpectGoodFrames(WatchedSession& session, const Session& row, int count) {
  const int good_before = session.counts().good;
  for (int i = 0; i < count; i += std::max(row.batch, 1)) {
    ASSERT_EQ(row.batch > 0 ? session.SubmitBatch(row.batch) : session.Submit(), OK) << "request " << i;
  }
  session.WaitUntilAllEnded();
  EXPECT_EQ(session.counts().good - good_before, count);
}

void Conform(const Session& row) {
  std::vector<std::string> properties = {"vendor.camera.debug.dump_graph_on_stop=true"};
  for (const std::string& property : row.properties) properties.push_back("vendor.camera." + property);
  LoadedDevice device(row.device, properties);
  const std::vector<hal::Stream> streams = device.MakeStreams(row.camera, row.streams);
  const bool records = std::ranges::any_of(row.streams, [](const auto& text) { return text.ends_with(",video"); });
  WatchedSession session(
      device.camera(row.camera), streams,
      {.request_template = records ? hal::RequestTemplate::kVideoRecord : hal::RequestTemplate::kPreview,
       .settings = row.settings,
       .mode = row.batch > 0 ? hal::StreamConfigurationMode::kConstrainedHighSpeed
                             : hal::StreamConfigurationMode::kNormal});
  ExpectGoodFrames(session, row, 24);
  device.warnings().TolerateLostFrames();
  const auto submit = [&] { return row.batch > 0 ? session.SubmitBatch(row.batch) : session.Submit(); };
  EXPECT_EQ(submit(), OK);
  session.Flush();
  ExpectGoodFrames(session, row, 4);
  ASSERT_EQ(session.Configure(streams), OK);
  ExpectGoodFrames(session, row, 4);
  for (const char* report : {"reported to upper layer as dropped", "late configured"})
    device.warnings().Tolerate(report);
  for (int i = 0; i < 2; ++i) EXPECT_EQ(submit(), OK);  // still there at the close
}

// Returns whether the child's expectations held.
bool RunInChild(const std::function<void()>& work) {
  std::fflush(nullptr);
  const pid_t child = fork();
  if (child == 0) {
    work();
    std::fflush(nullptr);
    _exit(testing::Test::HasFailure());
  }
  int status = 0;
  return waitpid(child, &status, 0) == child && WIFEXITED(status) && WEXITSTATUS(status) == 0;
}

TEST(SessionsTest, EachConformsAndTogetherTheyRunEveryNode) {
  const std::filesystem::path root = testing::TempDir() + "sessions";
  std::set<std::string> missing = kNodes;
  for (const Session& row : kSessions) {
    SCOPED_TRACE(row.name);
    std::filesystem::remove_all(root);
    EXPECT_TRUE(RunInChild([&] {
      platform::ForceProperty("ro.vendor.camera.root", root);
      Conform(row);
    }));
    const NodeReport nodes = ReadReports(root / "data/vendor/camera");
    EXPECT_FALSE(nodes.all.empty());
    for (const std::string& node : nodes.all) {
      EXPECT_TRUE(nodes.busy.contains(node) || std::ranges::count(row.idle, node) > 0) << node << " only had drops";
      // On a logical camera the name begins with that of the physical one.
      std::erase_if(missing, [&](const std::string& name) { return node == name || node.ends_with("_" + name); });
    }
  }
  EXPECT_EQ(fmt::format("{}", fmt::join(missing, " ")), "") << "no session has these nodes";
}

}  // namespace
}  // namespace host
