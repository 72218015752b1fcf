// Every kind of session that an application can ask for, and every kind of node that a camera's graph is made of. Each
// session must answer its requests through flushes and reconfigurations, and give each of its nodes real work; together
// they must run every node of kNodes. A new node joins with its name there, and a property or a session that has it.
//
// A process can load the library of one product only, so each session runs in a child.

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>
#include <list>
#include <optional>
#include <random>
#include <regex>
#include <set>
#include <sstream>

#include "host/test_support/child_process.h"
#include "host/test_support/loaded_device.h"
#include "platform/imaging_driver/machine.h"
#include "platform/test_support/environment.h"
#include "platform/test_support/rounds.h"

namespace host {
namespace {

using android::OK;
using testing::AllOf;
using testing::Contains;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

constexpr char kFirstParty[] = "com.vorivu.rezaz.FirstPartyCamera=1";
constexpr char kLookahead[] = "com.vorivu.rezaz.LookaheadEis=1";
constexpr char kAdaptiveStream[] = "com.vorivu.rezaz.AdaptiveStreamRequest=1";

struct Session {
  const char* name;
  const Device* device;
  uint32_t camera;
  std::vector<std::string> streams;
  std::vector<std::string> settings = {};
  std::vector<std::string> properties = {};  // after "vendor.camera."
  int batch = 0;                             // requests in each list of a high-speed session; 0: no such session
  bool zooms = false;                        // over all cameras of a logical one
  bool sends_back = false;                   // the frames of its first stream, to make those of the last
  std::set<std::string> idle = {};           // nodes that have no work in this session
  std::set<std::string> inputs = {};         // NODE.PORT, that only such a session feeds
};

// They follow a subject on the tele camera, which sleeps unless the zoom wants it.
const std::set<std::string> kTeleNodes = {"aizoom_roi_config", "aizoom_roi_tracking"};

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
    {.name = "LogicalPreviewAndUltraHdr",
     .device = kBench,
     .camera = 0,
     .streams = {"yuv:1280x960,preview", "jpeg_r:1280x960"},
     .settings = {kFirstParty, kAdaptiveStream, "com.vorivu.rezaz.RangingDistanceEnabled=1"},
     .properties = {"bench.always_on=true", "debug.enable_nibbe_processing_node=true"},
     .zooms = true,
     .idle = {"aizoom_roi_config"}},  // nobody names a subject to zoom on
    {.name = "LogicalVideo",
     .device = kBench,
     .camera = 0,
     .streams = {"yuv:1280x720,preview", "yuv:1280x720,video"},
     .settings = {kFirstParty, kAdaptiveStream},
     .properties = {"debug.refine_gmv=true", "debug.enable_multicam_routing=false"},
     .idle = kTeleNodes},
    {.name = "LogicalPreviewAndPhoto",
     .device = kBench,
     .camera = 0,
     .streams = {"yuv:1280x720,preview", "jpeg"},
     .idle = kTeleNodes},
    {.name = "LogicalPreviewBesideAnotherLens",
     .device = kBench,
     .camera = 0,
     .streams = {"yuv:640x480,preview", "yuv:640x480@3"},
     .settings = {kFirstParty},
     .idle = kTeleNodes},
    {"LogicalVideoWithBlurredBackground",
     kBench,
     0,
     {"yuv:640x480,preview", "yuv:1280x720,video"},
     {kFirstParty, "android.control.extendedSceneMode=2"}},
    // Without the denoise there are no pyramids to measure focus in.
    {.name = "WidePortrait",
     .device = kBench,
     .camera = 2,
     .streams = {"yuv:640x480,preview", "jpeg:1280x960"},
     .settings = {kFirstParty, "android.control.sceneMode=3", "android.control.extendedSceneMode=64"},
     .idle = {"software_focus_value"}},
    {.name = "LogicalReprocessing",
     .device = kBench,
     .camera = 0,
     .streams = {"raw10:1280x960", "yuv:640x480", "jpeg:640x480"},
     .sends_back = true,
     .idle = kTeleNodes},
    {.name = "WideDeepVideo",
     .device = kBench,
     .camera = 2,
     .streams = {"yuv:1280x720,preview", "yuv:1280x720,video"},
     .settings = {kFirstParty, "com.vorivu.rezaz.Vuzivaz64Request=1"},
     .properties = {"bench.feature_revision=13", "debug.enable_uncompressed_yuv_video_for_clear_mont=true",
                    "debug.enable_asd_rgb_image_input=true"},
     .idle = {"software_focus_value"},
     .inputs = {"ae.didoroviz_result", "ae.scene_detect_data", "asd.be_yuv_image", "asd.rgb_image"}},
    {.name = "WideDeepVideoAlone",
     .device = kBench,
     .camera = 2,
     .streams = {"yuv:1280x720,video"},
     .settings = {kFirstParty, "com.vorivu.rezaz.Vuzivaz64Request=1"},
     .properties = {"bench.feature_revision=13"},
     .idle = {"software_focus_value"}},
    {.name = "WideHighSpeed",
     .device = kBench,
     .camera = 2,
     .streams = {"yuv:1280x720,preview", "yuv:1280x720,video"},
     .settings = {"android.control.aeTargetFpsRange=120,120"},
     .batch = 4},
};

// By their names in a graph.
const std::set<std::string> kNodes = {
    // Of every session.
    "ExternalTaskSubgraph",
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
    // That look at the frames, and tune them.
    "ae_decider",
    "asd",
    "backend_ae",
    "davad",
    "face_detection",
    "flicker_processing",
    "ltm",
    "ois_luma_shading2",  // with the camera's number
    "post_ltm",
    "saliency",
    "segmentation",
    "tuning",
    // On the way of a picture.
    "conditional_dpm",
    "eaf",
    "format_converter",
    "hlg_to_sdr",
    "ilk",
    "jpeg",
    "ml_aligner",
    "post_itsc_scaler",
    "preview_mesh_warp",
    "preview_scaler",
    "raw_to_yuv",
    "rawish_conditional",
    "rawish_tuning",
    "refine_gmv",
    "scaler_request",
    "snapshot_conditional",
    "snapshot_exceeding_video_mesh_warp",
    "snapshot_exceeding_video_raw_to_yuv",
    "snapshot_exceeding_video_scaler",
    "snapshot_exceeding_video_tuning",
    "tnr_align",
    "tnr_merge",
    "video_mesh_warp",
    "video_scaler",
    // That warp it.
    "blending",
    "blur_refinement",
    "nibbe_processing",
    "portrait_blur",
    "video_bokeh",
    "video_esp",
    "eis",
    "facestab",
    "rectiface",
    "test_mesh_node",
    // Of the lens and what is around it.
    "actuator",
    "amberlyn",
    "af",
    "af_meta",
    "cpi",
    "flash",
    "ois",
    "pd",
    "software_focus_value",
    "tof_node",
    "autoexposure_roi_tracking",
    "autofocus_roi_tracking",
    "zir_roi_tracking",
    "aizoom_roi_tracking",
    "aizoom_roi_config",
    // Of several cameras.
    "adaptive_stream",
    "always_on_streaming",
    "autocal",
    "multicam",
    "multicam_adaptive_stream",
    "multicam_routing",
    // Of frames that come back.
    "reprocessing_fetcher",
    "reprocessing_saver",
    // For debugging.
    "cam_data_dump",
    "z3agui",
};

// Without the camera's number: a logical camera may need only some of its members.
std::string KindOf(const std::string& node) {
  return std::regex_replace(node, std::regex("^cam\\d+_(reprocess_)?"), "");
}

// The kinds of a graph's nodes, and whether they did any work, from the reports that it writes when it stops.
struct NodeReport {
  std::set<std::string> all;
  std::set<std::string> busy;
  std::set<std::string> inputs;  // NODE.PORT of those that received anything
};

NodeReport ReadReports(const std::filesystem::path& directory) {
  // A node's section begins with its class and name. A port's line says how many frames it carried.
  static const std::regex kNode(R"(^(\w+): (\w+) - Allocator: .*)");
  static const std::regex kOutput(R"(^  \w+ +: Produced: \d+, \((.*)\).*)");
  static const std::regex kInput(R"(^  (\w+) <-- .* \(Produced: \d+, \((.*)\).*\)$)");
  NodeReport report;
  for (const auto& entry : std::filesystem::directory_iterator(directory)) {
    if (!entry.path().filename().string().starts_with("hal_graph_state_")) continue;
    std::ifstream file(entry.path());
    std::string node;
    bool has_outputs = false, received = false, sent = false;
    const auto finish = [&] {
      if (has_outputs ? sent : received) report.busy.insert(KindOf(node));
      has_outputs = received = sent = false;
    };
    std::smatch match;
    for (std::string line; std::getline(file, line);) {
      if (std::regex_match(line, match, kNode)) {
        finish();
        node = match[2];
        report.all.insert(KindOf(node));
      } else if (std::regex_match(line, match, kOutput)) {
        has_outputs = true;
        sent |= match[1] != "all drops";
      } else if (std::regex_match(line, match, kInput)) {
        if (match[2] == "all drops") continue;
        received = true;
        report.inputs.insert(fmt::format("{}.{}", KindOf(node), match[1].str()));
      }
    }
    finish();
  }
  report.busy.erase("");
  return report;
}

// One session of a row, and how its requests are sent.
class SessionRun {
 public:
  explicit SessionRun(const Session& row) : row_(row), device_(row.device, Properties(row)) {
    streams_ = device_.MakeStreams(row.camera, row.streams);
    if (row.sends_back) {
      streams_.push_back(streams_.front());
      streams_.back().id = Input();
      streams_.back().stream_type = hal::StreamType::kInput;
    }
    const bool records = std::ranges::any_of(row.streams, [](const auto& text) { return text.ends_with(",video"); });
    SessionOptions options = {
        .request_template = records ? hal::RequestTemplate::kVideoRecord : hal::RequestTemplate::kPreview,
        .settings = row.settings,
        .on_result = [this](const hal::CaptureResult& result, auto) { KeepForReturn(result); }};
    if (row.batch > 0) options.mode = hal::StreamConfigurationMode::kConstrainedHighSpeed;
    session_.emplace(device_.camera(row.camera), streams_, std::move(options));
  }

  void Conform() {
    // On a busy computer the gyroscope's samples can be late.
    device_.warnings().Tolerate("Failed to get non empty sample packet");
    if (!row_.zooms) ExpectGoodFrames(24);
    // Pauses, flushes and sensors that join lose frames, which is reported in many words.
    device_.warnings().Tolerate("");
    if (row_.zooms) ZoomIn();
    if (row_.sends_back) SendBack();
    EXPECT_EQ(Submit(), OK);
    session_->Flush();
    ExpectGoodFrames(4);
    ASSERT_EQ(session_->Configure(streams_), OK);
    ExpectGoodFrames(4);
    for (int i = 0; i < 2; ++i) EXPECT_EQ(Submit(), OK);  // still there at the close
  }

 private:
  static std::vector<std::string> Properties(const Session& row) {
    std::vector<std::string> properties = {"vendor.camera.debug.dump_graph_on_stop=true"};
    for (const std::string& property : row.properties) properties.push_back("vendor.camera." + property);
    return properties;
  }

  int32_t Input() const { return static_cast<int32_t>(row_.streams.size()); }

  android::status_t Submit(float zoom = 1) {
    if (row_.batch > 0) return session_->SubmitBatch(row_.batch);
    return session_->Submit([&](hal::CaptureRequest& request) {
      if (row_.zooms) request.settings->Set(ANDROID_CONTROL_ZOOM_RATIO, zoom);
      if (row_.sends_back) {
        std::erase_if(request.output_buffers, [&](const auto& buffer) { return buffer.stream_id >= Input() - 1; });
      }
    });
  }

  void ExpectGoodFrames(int count) {
    session_->WaitUntilAllEnded();
    const int good_before = session_->counts().good;
    for (int i = 0; i < count; i += std::max(row_.batch, 1)) ASSERT_EQ(Submit(), OK) << "request " << i;
    session_->WaitUntilAllEnded();
    EXPECT_EQ(session_->counts().good - good_before, count);
  }

  // One frame at a time: a camera that wakes to lead can overtake the old lead.
  void ZoomIn() {
    for (const float zoom : {0.5f, 0.7f, 1.f, 1.4f, 2.f, 2.8f, 4.f, 5.f, 6.f, 8.f, 11.f, 16.f}) {
      for (int i = 0; i < 4; ++i) {
        EXPECT_EQ(Submit(zoom), OK);
        session_->WaitUntilAllEnded();
      }
    }
    constexpr int kLate = platform::kSanitized ? 4 : 0;  // a lens may then wake too late for its first frame
    EXPECT_GE(session_->counts().good, session_->counts().accepted - kLate);
  }

  void KeepForReturn(const hal::CaptureResult& result) {
    if (!row_.sends_back) return;
    if (result.result_metadata != nullptr) {
      last_result_->Append(result.result_metadata->GetRawCameraMetadata());
    }
    for (const hal::StreamBuffer& buffer : result.output_buffers) {
      if (buffer.stream_id == 0) last_raw_ = buffer;
    }
  }

  void SendBack() {
    const int good_before = session_->counts().good;
    EXPECT_EQ(session_->Submit([&](hal::CaptureRequest& request) {
      request.settings->Append(last_result_->GetRawCameraMetadata());
      std::erase_if(request.output_buffers, [&](const auto& buffer) { return buffer.stream_id != Input() - 1; });
      request.input_buffers = {last_raw_};
      request.input_buffers[0].stream_id = Input();
    }),
              OK);
    session_->WaitUntilAllEnded();
    EXPECT_EQ(session_->counts().good, good_before + 1);
  }

  const Session& row_;
  LoadedDevice device_;
  std::vector<hal::Stream> streams_;
  const std::unique_ptr<hal::HalCameraMetadata> last_result_ = hal::HalCameraMetadata::Create(0, 0);
  hal::StreamBuffer last_raw_;
  std::optional<WatchedSession> session_;  // calls this object until it is gone
};

TEST(SessionsTest, EachConformsAndTogetherTheyRunEveryNode) {
  const std::filesystem::path root = testing::TempDir() + "sessions";
  std::set<std::string> missing = kNodes;
  for (const Session& row : kSessions) {
    SCOPED_TRACE(row.name);
    std::filesystem::remove_all(root);
    EXPECT_TRUE(RunInChild([&] {
      platform::ForceProperty("ro.vendor.camera.root", root);
      SessionRun(row).Conform();
    }));
    const NodeReport nodes = ReadReports(root / "data/vendor/camera");
    EXPECT_FALSE(nodes.all.empty());
    for (const std::string& input : row.inputs) EXPECT_TRUE(nodes.inputs.contains(input)) << input;
    for (const std::string& node : nodes.all) {
      const bool may_idle = node == "ExternalTaskSubgraph" || row.idle.contains(node);  // nobody posts a task here
      EXPECT_TRUE(nodes.busy.contains(node) || may_idle) << node << " only had drops";
      missing.erase(node);
    }
  }
  EXPECT_EQ(fmt::format("{}", fmt::join(missing, " ")), "") << "no session has these nodes";
}

// More would cost every frame of an ordinary application time and power.
TEST(SessionsTest, TheTabletsGraphHasTheNodesThatItsStreamsNeedAndNoOthers) {
  const struct {
    std::vector<std::string> streams;
    const char* further_nodes;  // than the row before
  } kRows[] = {
      {{"raw10"},
       "ExternalTaskSubgraph ae asd awb camera_interface davad face_detection flicker_processing frontend_request ltm "
       "metadata_aggregator post_ltm raw_preprocessor retiming segmentation sensor statistics stats_parsing telemetry "
       "three_a_request tuning"},
      {{"yuv:1920x1080,preview"},
       "conditional_dpm eaf preview_mesh_warp preview_scaler raw_to_yuv rectiface scaler_request tnr_align tnr_merge"},
      {{"yuv:1920x1080,preview", "yuv:1920x1080,video"}, "video_mesh_warp video_scaler"},
      {{"yuv:1920x1080,preview", "yuv:1920x1080,video", "jpeg"},
       "jpeg snapshot_conditional snapshot_exceeding_video_mesh_warp snapshot_exceeding_video_raw_to_yuv "
       "snapshot_exceeding_video_scaler snapshot_exceeding_video_tuning"},
  };
  const std::filesystem::path root = testing::TempDir() + "sessions";
  std::set<std::string> expected;
  for (const auto& row : kRows) {
    std::filesystem::remove_all(root);
    EXPECT_TRUE(RunInChild([&] {
      platform::ForceProperty("ro.vendor.camera.root", root);
      LoadedDevice tablet(kTablet, {"vendor.camera.debug.dump_graph_on_stop=true"});
      WatchedSession session(tablet.camera(0), tablet.MakeStreams(0, row.streams));
    }));
    std::istringstream further_nodes(row.further_nodes);
    expected.insert(std::istream_iterator<std::string>(further_nodes), {});
    EXPECT_EQ(ReadReports(root / "data/vendor/camera").all, expected) << fmt::format("{}", fmt::join(row.streams, " "));
  }
}

// What the reports say of one node, whose name is that in a graph.
std::string ReadNodeSection(const std::filesystem::path& directory, const std::string& node) {
  std::string section;
  for (const auto& entry : std::filesystem::directory_iterator(directory)) {
    if (!entry.path().filename().string().starts_with("hal_graph_state_")) continue;
    std::ifstream file(entry.path());
    bool is_wanted = false;
    for (std::string line; std::getline(file, line);) {
      if (line.find(" - Allocator: ") != line.npos) is_wanted = line.find(": " + node + " - ") != line.npos;
      if (is_wanted) section += line + "\n";
    }
  }
  return section;
}

TEST(SessionsTest, ANodeIsMadeForWhatTheSessionIs) {
  constexpr char kExtension[] = "com.vorivu.rezaz.CameraExtension=1";
  constexpr char kIlk[] = "vendor.camera.debug.enable_ilk=true";
  constexpr char kNoIlk[] = "vendor.camera.debug.enable_ilk=false";
  constexpr char kMotionInput[] = "  align_map <-- ";
  constexpr char kLimitInput[] = "  movie_angle_limit <-- ";
  const struct {
    const Device* device;
    uint32_t camera;
    std::vector<std::string> streams;
    std::vector<std::string> settings;
    const char* property;
    const char* node;
    const char* text;
    bool has_text;
  } kRows[] = {
      // Stabilisation does not wait for that aligner in large videos.
      {kTablet, 0, {"yuv:1280x720,preview", "yuv:1920x1080,video"}, {kLookahead}, kIlk, "eis", kMotionInput, true},
      {kTablet, 0, {"yuv:1280x720,preview", "yuv:1920x1440,video"}, {kLookahead}, kIlk, "eis", kMotionInput, false},
      {kTablet, 0, {"yuv:1280x720,preview", "yuv:1920x1440,video"}, {kLookahead}, kNoIlk, "eis", kMotionInput, true},
      // Only in its own videos does the camera application let the exposure widen the swing of the tele lens.
      {kBench, 0, {"yuv:1280x720,preview", "yuv:1280x720,video"}, {kFirstParty}, kNoIlk, "cam4_ois", kLimitInput, true},
      {kBench, 0, {"yuv:1280x720,video"}, {kFirstParty, kExtension}, kNoIlk, "cam4_ois", kLimitInput, false},
      // Videos leave the big cores to others.
      {kTablet,
       0,
       {"yuv:1920x1080,preview"},
       {kLookahead},
       kNoIlk,
       "segmentation",
       "Requested: { High, Big Core",
       true},
      {kTablet, 0, {"yuv:1920x1080,video"}, {}, kNoIlk, "segmentation", "Requested: { High, Auto", true},
  };
  const std::filesystem::path root = testing::TempDir() + "sessions";
  for (const auto& row : kRows) {
    SCOPED_TRACE(fmt::format("{} {} {}", row.node, fmt::join(row.streams, " "), fmt::join(row.settings, " ")));
    std::filesystem::remove_all(root);
    EXPECT_TRUE(RunInChild([&] {
      platform::ForceProperty("ro.vendor.camera.root", root);
      LoadedDevice device(row.device, {"vendor.camera.debug.dump_graph_on_stop=true", row.property});
      WatchedSession session(device.camera(row.camera), device.MakeStreams(row.camera, row.streams),
                             {.settings = row.settings});
    }));
    const std::string section = ReadNodeSection(root / "data/vendor/camera", row.node);
    EXPECT_FALSE(section.empty());
    EXPECT_EQ(section.find(row.text) != section.npos, row.has_text) << section;
  }
}

// What is refused once it has been configured well, and may be again.
struct Refusal {
  const char* reason;
  uint32_t camera;
  std::vector<std::string> streams;
  std::vector<std::string> bad_streams;  // empty: the same, under the property
  const char* property = nullptr;        // after "vendor.camera."
  const char* value = nullptr;
  std::vector<std::string> settings = {};
  hal::StreamConfigurationMode mode = hal::StreamConfigurationMode::kNormal;
  const char* returned = nullptr;  // a stream whose frames come back, beside the bad ones
};
const Refusal kRefusals[] = {
    {"Video bokeh needs a video stream",
     0,
     {"yuv:640x480,preview", "yuv:1280x720,video"},
     {"yuv:640x480,preview"},
     nullptr,
     nullptr,
     {kFirstParty, "android.control.extendedSceneMode=2"}},
    {"config specifies LTM without tuning", 2, {"yuv:640x480"}, {}, "debug.force_tuning_on", "false"},
    {"cannot scale to 6 outputs at once, only to 5",
     2,
     {"yuv:640x480"},
     {"yuv:640x480", "yuv:640x480", "yuv:640x480", "yuv:640x480", "yuv:640x480", "yuv:640x480"}},
    {"A batch has 4, 8 or 16 frames, not 2",
     2,
     {"yuv:1280x720,preview", "yuv:1280x720,video"},
     {},
     "debug.hfr_batch_size",
     "2",
     {"android.control.aeTargetFpsRange=120,120"},
     hal::StreamConfigurationMode::kConstrainedHighSpeed},
    {"Only 1 RAW stream is served, not 2", 2, {"yuv:640x480"}, {"raw10", "raw10"}},
    {.reason = "missing raw stream output to connect to reprocessing saver node",
     .camera = 0,
     .streams = {"yuv:640x480"},
     .bad_streams = {"yuv:640x480", "jpeg:640x480"},
     .returned = "raw10:1280x960"},
    {"Packed 10b format is not supported.",
     2,
     {"yuv:1280x720,preview", "yuv:1280x720,video"},
     {},
     "blur_refine.output_10b_packed",
     "true"},
    {"is for data, which none makes",
     2,
     {"yuv:640x480"},
     {"yuv:640x480,preview", "jpeg:640x480"},
     "debug.proto_stream_enabled",
     "true"},
    {"A sensor's settings take 1 to 16 frames, not 0", 2, {"yuv:640x480"}, {}, "debug.sensor_pipeline_delay", "0"},
    {"that link has no compression 4",
     2,
     {"yuv:640x480"},
     {"yuv:640x480,preview"},
     "debug.force_compression_on_csi_to_itp",
     "4"},
};

TEST(SessionsTest, ABadConfigurationIsRefusedWithItsReasonAndTheNextOneServed) {
  EXPECT_TRUE(RunInChild([] {
    // Without the property, tone mapping goes with the tuning.
    LoadedDevice bench(kBench, {"vendor.camera.debug.force_local_tone_mapping_on=true"});
    for (const Refusal& row : kRefusals) {
      SCOPED_TRACE(row.reason);
      const std::vector<hal::Stream> streams = bench.MakeStreams(row.camera, row.streams);
      WatchedSession session(bench.camera(row.camera), streams, {.settings = row.settings, .mode = row.mode});
      {
        std::optional<platform::ScopedProperty> property;
        if (row.property != nullptr) property.emplace(std::string("vendor.camera.") + row.property, row.value);
        auto bad = row.bad_streams.empty() ? streams : bench.MakeStreams(row.camera, row.bad_streams);
        if (row.returned != nullptr) {
          hal::Stream input = bench.MakeStreams(row.camera, {row.returned}).front();
          input.id = static_cast<int32_t>(bad.size());
          input.stream_type = hal::StreamType::kInput;
          bad.push_back(input);
        }
        EXPECT_NE(session.Configure(bad), OK);
      }
      EXPECT_THAT(bench.warnings().Take(), Contains(HasSubstr(row.reason)));
      EXPECT_EQ(session.Configure(streams), OK);
    }
  }));
}

// All its cameras need the block, and take turns while the requests zoom.
TEST(SessionsTest, ALogicalCameraOutlivesABlockThatDoesNotStart) {
  EXPECT_TRUE(RunInChild([] {
    LoadedDevice bench(kBench);
    const std::vector<hal::Stream> streams = bench.MakeStreams(0, {"yuv:640x480,preview"});
    WatchedSession session(bench.camera(0), streams);
    const auto take_all_zooms = [&] {
      const int good_before = session.counts().good;
      for (const float zoom : {0.6F, 0.6F, 1.F, 1.F, 6.F, 6.F}) {
        EXPECT_EQ(session.Submit([&](auto& request) { request.settings->Set(ANDROID_CONTROL_ZOOM_RATIO, zoom); }), OK);
      }
      session.WaitUntilAllEnded();
      return session.counts().good - good_before;
    };
    session.Close();
    imaging_driver::Machine::Get().FailCommand("itp", QMIS_CMD_ID_DEVICE_ENABLE, -EIO, 1000);
    session.Reopen();
    EXPECT_EQ(take_all_zooms(), 0);
    imaging_driver::Machine::Get().FailCommand("itp", QMIS_CMD_ID_DEVICE_ENABLE, -EIO, 0);
    EXPECT_EQ(session.Configure(streams), OK);
    EXPECT_EQ(take_all_zooms(), 6);
    session.Close();
    bench.warnings().Take();
  }));
}

// A mistyped number of a property that is for debugging must not end or hang the camera.
TEST(SessionsTest, ALogicalCameraOpensWithOneThreadAndWithHistoriesWithoutAnEnd) {
  RunCases(std::vector<std::string>{"opening"}, [](const NextCase& next) {
    next();  // from here on it may take two minutes
    LoadedDevice bench(kBench,
                       {"vendor.camera.debug.thread_pool_size=1",
                        "vendor.camera.debug.camera_performance_analyzer.working_buffer_capacity=2147483647",
                        "vendor.camera.debug.camera_performance_analyzer.final_buffer_capacity=2147483647",
                        "vendor.camera.debug.graph_runner_queue_performance_analyzer.buffer_capacity=2147483647"});
    bench.Open(0, {"yuv:640x480"})->Take();
  });
}

// The subgraphs of its cameras are built side by side, and the one of the wide's twin waits for the wide's.
TEST(SessionsTest, ALogicalCameraWhoseSensorFailsIsRefusedAtOnceAndBuiltTheNextTime) {
  EXPECT_TRUE(RunInChild([] {
    LoadedDevice bench(kBench);
    const std::vector<hal::Stream> streams = bench.MakeStreams(0, {"yuv:1280x960"});
    WatchedSession session(bench.camera(0), streams, {.may_be_refused = true});
    for (const char* const sensor : {"sensor-bench-wide", "sensor-bench-ultrawide", "sensor-bench-tele"}) {
      session.Close();
      imaging_driver::Machine::Get().FailCommand(sensor, QMIS_CMD_ID_REGISTER_IO, -EIO, 1000);
      const auto begin = std::chrono::steady_clock::now();
      session.Reopen();
      EXPECT_NE(session.Configure(streams), OK) << sensor;
      EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(20)) << "as long as the wait may take";
      imaging_driver::Machine::Get().FailCommand(sensor, QMIS_CMD_ID_REGISTER_IO, -EIO, 0);
      EXPECT_EQ(session.Configure(streams), OK) << sensor;
      EXPECT_EQ(session.Submit(), OK);
      session.WaitUntilAllEnded();
    }
    EXPECT_EQ(session.counts().good, 3);
    session.Close();
    bench.warnings().Take();
  }));
}

// Its sensor's frames come in batches of 4, and nobody may ever fill up the last one.
TEST(SessionsTest, AHighSpeedListEndsByItselfHoweverShort) {
  EXPECT_TRUE(RunInChild([] {
    LoadedDevice bench(kBench);
    bench.warnings().Tolerate("");  // pauses lose frames, which is reported in many words
    WatchedSession session(bench.camera(2), bench.MakeStreams(2, {"yuv:1280x720,preview", "yuv:1280x720,video"}),
                           {.settings = {"android.control.aeTargetFpsRange=120,120"},
                            .mode = hal::StreamConfigurationMode::kConstrainedHighSpeed});
    for (const int size : {1, 4, 3}) {
      EXPECT_EQ(session.SubmitBatch(size), OK);
      session.WaitUntilAllEnded();
    }
    EXPECT_EQ(session.counts().good, 8);
  }));
}

// What may be in a session, in any combination.
constexpr const char* kMixedStreams[] = {"yuv:1280x720,preview",
                                         "yuv:640x480,preview",
                                         "yuv:1280x720,video",
                                         "yuv:640x480",
                                         "jpeg:1280x960",
                                         "jpeg",
                                         "raw10"};
constexpr const char* kMixedSettings[] = {kFirstParty,
                                          kLookahead,
                                          kAdaptiveStream,
                                          "android.control.videoStabilizationMode=1",
                                          "android.control.sceneMode=3",
                                          "com.vorivu.rezaz.RangingDistanceEnabled=1",
                                          "com.vorivu.rezaz.SimpleComputerVision=1",
                                          "com.vorivu.rezaz.FrontEndYuvOutput=1"};
constexpr const char* kMixedSwitches[] = {  // that are on by default
    "bifurcate_streams",
    "face_detection",
    "face_detection_consumer_connection",
    "flicker_processing",
    "hw_jpeg_encoding",
    "multicam_routing",
    "raw_to_yuv_scaler",
    "roi_tracking_node",
    "scene_detection",
    "segmentation_consumer_connection",
    "snapshot_exceeding_video_pipeline",
    "positive_offset"};
constexpr const char* kMixedNodes[] = {"af",
                                       "cpi_node",
                                       "dma_hw_sync",
                                       "eaf",
                                       "eis",
                                       "facestab",
                                       "flash",
                                       "ois",
                                       "pd_node",
                                       "mesh_warp",
                                       "local_tone_mapping",
                                       "local_tone_mapping_post_processing",
                                       "tnr",
                                       "tuning",
                                       "rectiface_node",
                                       "segmentation_node"};

// CAMERA_MIXES=5000 tries more.
int CountMixes() { return platform::ReadEnvironment("CAMERA_MIXES", platform::kSanitized ? 40 : 200); }

TEST(SessionsTest, AnyMixIsServedOrRefusedWithItsReason) {
  const std::string current = testing::TempDir() + "current_mix";
  EXPECT_TRUE(RunInChild([&] {
    std::mt19937 random(1);
    const auto pick = [&](const auto& from, uint32_t one_in) {
      std::vector<std::string> picked;
      for (const char* const text : from) {
        if (random() % one_in == 0) picked.push_back(text);
      }
      return picked;
    };
    LoadedDevice bench(kBench);
    for (int i = 0; i < CountMixes(); ++i) {
      const uint32_t camera = random() % 3;
      std::vector<std::string> texts = pick(kMixedStreams, 3);
      if (texts.empty()) texts.push_back("jpeg");
      const std::vector<hal::Stream> streams = bench.MakeStreams(camera, texts);
      const std::vector<std::string> settings = pick(kMixedSettings, 5);
      std::vector<std::string> off;
      for (const std::string& name : pick(kMixedSwitches, 8)) off.push_back("vendor.camera.debug.enable_" + name);
      for (const std::string& name : pick(kMixedNodes, 8)) off.push_back("vendor.camera.debug.force_" + name + "_on");
      const std::string mix = fmt::format("mix {}: camera {}; {}; {}; without {}", i, camera, fmt::join(texts, " "),
                                          fmt::join(settings, " "), fmt::join(off, " "));
      std::ofstream(current) << mix;
      SCOPED_TRACE(mix);

      WatchedSession session(bench.camera(camera), bench.MakeStreams(camera, {"yuv:640x480"}), {.settings = settings});
      std::list<platform::ScopedProperty> properties;
      for (const std::string& name : off) properties.emplace_back(name, "false");
      bench.warnings().Take();
      if (session.Configure(streams) != OK) {
        EXPECT_THAT(bench.warnings().Take(),
                    Contains(AllOf(HasSubstr("BuildGraph(), "), Not(EndsWith("for the given args")))));
        continue;
      }
      for (int frame = 0; frame < 3; ++frame) EXPECT_EQ(session.Submit(), OK);
      session.WaitUntilAllEnded();
    }
    bench.warnings().Take();
  })) << std::ifstream(current).rdbuf();
}

}  // namespace
}  // namespace host
