// What every graph must do, seen through the loaded library as a phone's framework sees it. A new graph joins with a
// row in kGraphs.

#include <gtest/gtest.h>

#include <cstring>

#include "host/test_support/conformance.h"

namespace host {
namespace {

using android::OK;

ConformanceRow Graph(const std::string& name, const char* stream) {
  return {.name = name,
          .streams = {stream},
          .properties = {"persist.vendor.camera.request_specific_graph=" + name},
          .mix_steps = 60};
}

const ConformanceRow kGraphs[] = {
    Graph("TestPatternGraph", "raw10"),
    Graph("TestSensorGraph", "yuv"),
    Graph("GenericGraph", "yuv"),
    {.name = "ProxyGraph", .streams = {"yuv"}, .is_remote = true, .mix_steps = 60},
    {.name = "RemappingBlackFrameGraph", .streams = {"raw10"}, .is_remote = true, .mix_steps = 60},
};
const auto kGraphsAlsoRecycled = testing::Combine(testing::ValuesIn(kGraphs), testing::Bool());

INSTANTIATE_TEST_SUITE_P(, Conformance, kGraphsAlsoRecycled, NameConformance);
INSTANTIATE_TEST_SUITE_P(, ConformanceMix, kGraphsAlsoRecycled, NameConformance);
INSTANTIATE_TEST_SUITE_P(, Soak, kGraphsAlsoRecycled, NameConformance);

class GraphConformance : public Conformance {};
INSTANTIATE_TEST_SUITE_P(, GraphConformance, kGraphsAlsoRecycled, NameConformance);

TEST_P(GraphConformance, AnswersEveryNumberOfRequests) {
  WatchedSession session = Open();
  for (const int count : {1, 2, 3, 5, 8, 13, 21, 34, 55, 89}) {
    ExpectGoodFrames(session, count);
    ASSERT_EQ(session.Configure(Streams()), OK);
  }
}

TEST_P(GraphConformance, RefusesBadRequestsAndServesTheNext) {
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

TEST_P(GraphConformance, RefusesBadStreamsAndTakesTheNextConfiguration) {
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

}  // namespace
}  // namespace host
