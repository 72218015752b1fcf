#include "host/test_support/conformance.h"

#include <fmt/format.h>

#include <chrono>
#include <cmath>
#include <filesystem>
#include <random>
#include <thread>

#include "host/test_support/resources.h"
#include "platform/android/log.h"

namespace host {
namespace {

using android::OK;

// Small dumps are many, and the root outlives the test.
constexpr char kDumps[] = "/data/vendor/camera/dumps";

std::vector<std::string> Properties(const ConformanceRow& row, bool recycled) {
  std::vector<std::string> properties = row.properties;
  properties.push_back(fmt::format("vendor.camera.debug.force_graph_recycling={}", recycled));
  // Both numbers of parts in which results come, without more runs.
  properties.push_back(fmt::format("persist.vendor.camera.partial_result_count={}", recycled ? 1 : 2));
  properties.push_back(fmt::format("vendor.camera.debug.cam_data_dump_path={}", kDumps));
  return properties;
}

// Any that the camera offers; each doubling is as likely as the next.
std::function<void(hal::CaptureRequest&)> ZoomAtRandom(const ZoomOption& range) {
  return [range, random = std::mt19937(1)](hal::CaptureRequest& request) mutable {
    const float exponent = std::uniform_real_distribution<float>(std::log2(range.from), std::log2(range.to))(random);
    request.settings->Set(ANDROID_CONTROL_ZOOM_RATIO, std::exp2(exponent));
  };
}

// Once the last session's performance report is written and idle pools have given their threads back.
Resources ResourcesAtRest() {
  Resources now = Resources::Now();
  for (size_t last = 0; now.heap_bytes != last;) {
    last = now.heap_bytes;
    std::this_thread::sleep_for(std::chrono::seconds(2));
    now = Resources::Now();
  }
  return now;
}

}  // namespace

void PrintTo(const ConformanceRow& row, std::ostream* out) { *out << row.name; }

std::string NameConformance(const testing::TestParamInfo<Conformance::ParamType>& info) {
  return std::get<ConformanceRow>(info.param).name + (std::get<bool>(info.param) ? "Recycled" : "");
}

Conformance::Conformance()
    : device_(row().device, Properties(row(), std::get<bool>(GetParam())), [this] {
        if (row().is_remote) remote_.emplace();
      }) {
  CHECK(!remote_ || remote_->WaitUntilConnected());
}

Conformance::~Conformance() {
  // Flushes and closes lose frames, which is reported in many words, also from here on. None may lean on a time-out.
  device_.warnings().Tolerate("");
  for (const std::string& warning : device_.warnings().Take()) {
    EXPECT_EQ(warning.find("stuck during stop"), warning.npos) << warning;
  }
  std::filesystem::remove_all(android::base::GetProperty("ro.vendor.camera.root", "") + kDumps);
}

std::vector<hal::Stream> Conformance::Streams(uint32_t id, int32_t first_id, bool larger) {
  const Camera& camera = device_.camera(id);
  std::vector<hal::Stream> streams;
  for (const std::string& text : row().streams) {
    StreamOption option;
    CHECK(ParseStreamOption(text, option)) << text << " is no stream";
    if (!option.size) {
      const std::vector<Size> sizes = camera.OutputSizes(*option.format);
      const bool is_larger = larger && &text == &row().streams.back() && sizes.size() > 1;
      option.size = sizes.at(sizes.size() - (is_larger ? 2 : 1));
    }
    std::string error;
    const auto stream = camera.MakeStream(first_id + static_cast<int32_t>(streams.size()), option, &error);
    CHECK(stream.has_value()) << error;
    streams.push_back(*stream);
  }
  return streams;
}

WatchedSession Conformance::Open(uint32_t id) {
  SessionOptions options = {.settings = row().settings};
  if (row().is_remote && id == 0) options.settings.push_back("com.vorivu.rezaz.GlimwickCameraId=7");
  if (row().zooms) options.on_request = ZoomAtRandom(device_.camera(id).ZoomRange());
  return {device_.camera(id), Streams(id), std::move(options)};
}

void Conformance::OpenAndStream(int openings, int requests_each) {
  for (int i = 0; i < openings; ++i) {
    WatchedSession session = Open(i % 2);
    for (int j = 0; j < requests_each; ++j) ASSERT_EQ(session.Submit(), OK);
  }
}

void Conformance::ExpectGoodFrames(WatchedSession& session, int count) {
  session.WaitUntilAllEnded();
  const int wanted = session.counts().good + count;
  for (int i = 0; i < count; ++i) ASSERT_EQ(session.Submit(), OK);
  session.WaitUntilAllEnded();
  EXPECT_EQ(session.counts().good, wanted);
}

// A program may want some of them only.
GTEST_ALLOW_UNINSTANTIATED_PARAMETERIZED_TEST(Conformance);
GTEST_ALLOW_UNINSTANTIATED_PARAMETERIZED_TEST(ConformanceMix);
GTEST_ALLOW_UNINSTANTIATED_PARAMETERIZED_TEST(Soak);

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

TEST_P(ConformanceMix, SurvivesSeveralThreads) {
  WatchedSession session = Open();
  const auto act = [&](uint32_t seed) {
    std::mt19937 random(seed);
    for (int step = 0; step < row().mix_steps; ++step) {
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

TEST_P(Soak, DISABLED_EndsWithTheResourcesItHadEarlyOn) {
  const auto stream = [this](int openings) {
    OpenAndStream(openings, 67);
    const Resources now = ResourcesAtRest();
    fmt::print("{} more openings: {} descriptors, {} threads, {} KiB of heap\n", openings, now.descriptors, now.threads,
               now.heap_bytes / 1024);
    return now;
  };
  android::base::SetMinimumLogSeverity(android::base::FATAL);  // every close reports the requests that it drops
  // Pools and histories that are kept from session to session fill up meanwhile.
  const Resources early = stream(150);
  const Resources late = stream(150);
  EXPECT_EQ(late.descriptors, early.descriptors);
  EXPECT_EQ(late.threads, early.threads);
  EXPECT_LT(late.heap_bytes, early.heap_bytes + 32 * 1024);  // a small object lost in each opening would be more
}

}  // namespace host
