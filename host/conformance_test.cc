// What every graph must do, seen through the loaded library as a phone's framework sees it. A new graph joins with a
// row in kGraphs.

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <malloc.h>

#include <cstring>
#include <filesystem>
#include <optional>
#include <random>
#include <thread>

#include "host/device_root.h"
#include "host/test_support/watched_session.h"
#include "platform/android/log.h"
#include "platform/android/properties.h"
#include "platform/android/services/remote_camera/remote_camera.h"

namespace host {
namespace {

using android::OK;

struct Graph {
  const char* name;
  const char* format;      // of its one stream
  bool is_remote = false;  // with another device's camera in place of camera 0
};
constexpr Graph kGraphs[] = {
    {"TestPatternGraph", "raw10"},
    {"TestSensorGraph", "yuv"},
    {"GenericGraph", "yuv"},
    {"ProxyGraph", "yuv", true},
    {"RemappingBlackFrameGraph", "raw10", true},
};

void PrintTo(const Graph& graph, std::ostream* out) { *out << graph.name; }

struct Resources {
  static Resources Now() {
    const auto count = [](const char* directory) {
      return std::distance(std::filesystem::directory_iterator(directory), {});
    };
    const struct mallinfo2 heap = mallinfo2();
    return {count("/proc/self/fd"), count("/proc/self/task"), heap.uordblks + heap.hblkhd};
  }

  ptrdiff_t descriptors;
  ptrdiff_t threads;
  size_t heap_bytes;
};

// The parameter is the graph, and whether it may be recycled.
class Conformance : public testing::TestWithParam<std::tuple<Graph, bool>> {
 protected:
  void SetUp() override {
    android::base::SetMinimumLogSeverity(android::base::WARNING);
    std::string error;
    ASSERT_TRUE(SetUpDeviceRoot("", &error)) << error;
    if (graph().is_remote) remote_.emplace();
    service_ = CameraService::Start("librezaz_hwl.so", &error);
    ASSERT_NE(service_, nullptr) << error;
    ASSERT_TRUE(!remote_ || remote_->WaitUntilConnected());
    for (const uint32_t id : service_->camera_ids()) {
      ASSERT_NE(cameras_.emplace_back(service_->GetCamera(id, &error)), nullptr) << error;
    }
    ASSERT_EQ(cameras_.size(), 2);
  }

  static const Graph& graph() { return std::get<Graph>(GetParam()); }

  // At the smallest size, or the one after it.
  std::vector<hal::Stream> Streams(int camera = 0, int32_t stream_id = 0, bool larger = false) const {
    const StreamFormat* const format = FindStreamFormat(graph().format);
    const std::vector<Size> sizes = cameras_[camera]->OutputSizes(*format);
    std::string error;
    const Size size = sizes.at(sizes.size() - (larger && sizes.size() > 1 ? 2 : 1));
    return {cameras_[camera]->MakeStream(stream_id, {format, size}, &error).value()};
  }

  WatchedSession Open(int camera = 0) const {
    std::vector<std::string> settings;
    if (graph().is_remote && camera == 0) settings = {"com.vorivu.rezaz.GlimwickCameraId=7"};
    return {*cameras_[camera], Streams(camera), {.settings = settings}};
  }

  static void ExpectGoodFrames(WatchedSession& session, int count) {
    session.WaitUntilAllEnded();
    const int good_before = session.counts().good;
    for (int i = 0; i < count; ++i) ASSERT_EQ(session.Submit(), OK);
    session.WaitUntilAllEnded();
    EXPECT_EQ(session.counts().good - good_before, count);
  }

  // Each opening ends with requests still queued.
  void OpenAndStream(int openings, int requests_each) const {
    for (int i = 0; i < openings; ++i) {
      WatchedSession session = Open(i % 2);
      for (int j = 0; j < requests_each; ++j) ASSERT_EQ(session.Submit(), OK);
    }
  }

  // A session's own settings have its pictures taken by a remote camera.
  const platform::ScopedProperty graph_{"persist.vendor.camera.request_specific_graph",
                                        graph().is_remote ? "" : graph().name};
  const platform::ScopedProperty recycling_{"vendor.camera.debug.force_graph_recycling",
                                            std::get<bool>(GetParam()) ? "true" : "false"};
  // Both numbers of parts in which results come, without more runs.
  const platform::ScopedProperty partial_results_{"persist.vendor.camera.partial_result_count",
                                                  std::get<bool>(GetParam()) ? "1" : "2"};
  std::optional<platform::RemoteCamera> remote_;
  std::unique_ptr<CameraService> service_;
  std::vector<std::unique_ptr<Camera>> cameras_;
};

TEST_P(Conformance, AnswersEveryNumberOfRequests) {
  WatchedSession session = Open();
  for (const int count : {1, 2, 3, 5, 8, 13, 21, 34, 55, 89}) {
    ExpectGoodFrames(session, count);
    ASSERT_EQ(session.Configure(Streams()), OK);
  }
}

TEST_P(Conformance, StreamsAgainAfterEachFlushAndReconfiguration) {
  WatchedSession session = Open();
  session.Flush();
  for (int round = 0; round < 6; ++round) {
    for (int i = 0; i < round; ++i) ASSERT_EQ(session.Submit(), OK);
    session.Flush();
    ExpectGoodFrames(session, 2);
    for (int i = 0; i < round; ++i) ASSERT_EQ(session.Submit(), OK);
    ASSERT_EQ(session.Configure(Streams(0, round / 2, round % 3 == 0)), OK);
  }
}

TEST_P(Conformance, ClosesWithRequestsStillQueuedAndKeepsNothing) {
  OpenAndStream(2, 3);
  const Resources before = Resources::Now();
  for (const int requests : {0, 1, 4, 9}) OpenAndStream(2, requests);
  // A session's performance report is written after it has closed.
  const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(20);
  while (Resources::Now().descriptors > before.descriptors) {
    ASSERT_LT(std::chrono::steady_clock::now(), deadline) << "descriptors were left open";
    std::this_thread::yield();
  }
}

TEST_P(Conformance, RunsBothCamerasAtOnce) {
  WatchedSession rear = Open(0), front = Open(1);
  const std::jthread other([&] { ExpectGoodFrames(front, 13); });
  ExpectGoodFrames(rear, 13);
}

TEST_P(Conformance, SurvivesARandomMixFromSeveralThreads) {
  WatchedSession session = Open();
  const auto act = [&](uint32_t seed) {
    std::mt19937 random(seed);
    for (int step = 0; step < 60; ++step) {
      const uint32_t choice = random() % 20;
      if (choice == 0) {
        session.Reopen();
      } else if (choice == 1) {
        EXPECT_EQ(session.Configure(Streams(0, random() % 2, random() % 2)), OK);
      } else if (choice < 6) {
        session.Flush();
      } else {
        EXPECT_EQ(session.Submit(), OK);
      }
    }
  };
  {
    const std::jthread threads[] = {std::jthread(act, 1), std::jthread(act, 2), std::jthread(act, 3)};
  }
  ExpectGoodFrames(session, 3);
  EXPECT_EQ(session.counts().ended, session.counts().accepted);
}

TEST_P(Conformance, RefusesBadRequestsAndServesTheNext) {
  using Request = hal::CaptureRequest;
  WatchedSession session = Open();
  EXPECT_NE(session.Submit([](Request& request) { request.settings = nullptr; }), OK) << "first without settings";
  for (const auto& [what, spoil] : std::initializer_list<std::pair<const char*, void (*)(Request&)>>{
           {"no buffers", [](Request& request) { request.output_buffers.clear(); }},
           {"unknown stream", [](Request& request) { request.output_buffers[0].stream_id = 77; }},
           {"one stream twice", [](Request& request) { request.output_buffers.push_back(request.output_buffers[0]); }},
           {"repeated frame number", [](Request& request) { --request.frame_number; }},
           {"unknown physical camera", [](Request& request) { request.physical_camera_settings[77] = nullptr; }},
           {"broken settings",
            [](Request& request) {
              std::memset(const_cast<camera_metadata_t*>(request.settings->GetRawCameraMetadata()), 0x7F, 32);
            }},
       }) {
    ExpectGoodFrames(session, 1);
    EXPECT_NE(session.Submit(spoil), OK) << what;
  }
  ExpectGoodFrames(session, 10);  // more than there are buffers, so none was lost
  EXPECT_EQ(session.Submit([](Request& request) { request.settings = nullptr; }), OK) << "later without settings";
}

TEST_P(Conformance, RefusesBadStreamsAndTakesTheNextConfiguration) {
  using Streams = std::vector<hal::Stream>;
  WatchedSession session = Open();
  for (const auto& [what, spoil] : std::initializer_list<std::pair<const char*, void (*)(Streams&)>>{
           {"none", [](Streams& streams) { streams.clear(); }},
           {"unknown format", [](Streams& streams) { streams[0].format = android::ui::PixelFormat{12345}; }},
           {"no width", [](Streams& streams) { streams[0].width = 0; }},
           {"huge", [](Streams& streams) { streams[0].width = streams[0].height = 0x80000000; }},
           {"one id twice", [](Streams& streams) { streams.push_back(streams[0]); }},
       }) {
    Streams streams = this->Streams();
    spoil(streams);
    EXPECT_NE(session.Configure(streams), OK) << what;
    ASSERT_EQ(session.Configure(this->Streams()), OK) << "after " << what;
    ExpectGoodFrames(session, 1);
  }
}

// Takes minutes, so only ./test --soak runs it.
TEST_P(Conformance, DISABLED_SoakEndsWithTheResourcesItHadEarlyOn) {
  const auto report = [](const char* when) {
    std::this_thread::sleep_for(std::chrono::seconds(2));  // idle pools give their threads back
    const Resources now = Resources::Now();
    fmt::print("{}: {} descriptors, {} threads, {} KiB of heap\n", when, now.descriptors, now.threads,
               now.heap_bytes / 1024);
    return now;
  };
  android::base::SetMinimumLogSeverity(android::base::FATAL);  // every close reports the requests that it drops
  OpenAndStream(100, 100);
  const Resources early = report("after 100 openings");
  OpenAndStream(900, 100);
  const Resources late = report("after 1,000 openings");
  EXPECT_EQ(late.descriptors, early.descriptors);
  EXPECT_EQ(late.threads, early.threads);
  EXPECT_LT(late.heap_bytes, early.heap_bytes + 16 * 1024);  // one block lost in each opening would be more
}

INSTANTIATE_TEST_SUITE_P(, Conformance, testing::Combine(testing::ValuesIn(kGraphs), testing::Bool()),
                         [](const auto& info) {
                           return std::string(std::get<Graph>(info.param).name) +
                                  (std::get<bool>(info.param) ? "Recycled" : "");
                         });

}  // namespace
}  // namespace host
