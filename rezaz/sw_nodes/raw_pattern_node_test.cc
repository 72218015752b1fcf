#include <array>
#include <cmath>
#include <cstdint>
#include <memory>
#include <vector>

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/fabric/test_support/manual_graph.h"
#include "rezaz/memory/heap_allocator.h"
#include "rezaz/sw_nodes/raw_pattern_node.h"

namespace rezaz {
namespace {

// The picture, one byte at a time.
uint8_t ExpectedByte(int width, int height, int frame, int row, int index) {
  constexpr uint8_t kColors[6][3] = {{231, 60, 13}, {8, 13, 182}, {0, 118, 231},
                                     {231, 60, 13}, {24, 87, 0},  {8, 13, 182}};
  const auto center = [&](int size) {
    return std::abs((size == 600 ? 30 * frame : 30 * frame % (2 * (size - 600))) - (size - 600)) + 300;
  };
  const int x = index - index / 5;
  const int dx = x - center(width), dy = row - center(height);
  return index % 5 == 4 || dx * dx + dy * dy >= 90000 ? 0xFF : kColors[frame / 32 % 6][x % 2 + row % 2];
}

TEST(RawPatternNode, DrawsTheDiscInsideItsBufferAtEverySize) {
  for (const auto& [width, height, stride] :
       {std::array{800, 700, 1024}, {600, 600, 750}, {400, 320, 503}, {2, 2, 5}}) {
    ASSERT_OK_AND_ASSIGN(const auto node, RawPatternNode::Make("pattern", nullptr, width, height, false, 0));
    for (const int frame : {0, 3, 9, 32, 170}) {
      std::vector<uint8_t> actual(stride * height), expected;
      node->WritePattern(actual.data(), frame, stride);
      for (int i = 0; i < stride * height; ++i)
        expected.push_back(ExpectedByte(width, height, frame, i / stride, i % stride));
      EXPECT_TRUE(actual == expected) << width << "x" << height << ", frame " << frame;
    }
  }
  EXPECT_THAT(RawPatternNode::Make("pattern", nullptr, 3, 2, false, 0),
              StatusIs(StatusCode::kInvalidArgument, "Width must be multiple of 2"));
}

// A heap allocator has no buffers of the framework to give.
TEST(RawPatternNode, DropsWhenTheRequestIsDroppedOrThereIsNoBuffer) {
  for (const bool use_framework_buffer : {false, true}) {
    ManualGraph graph;
    const auto requests = graph.Add<SourceNode<RequestPayload>>("requests");
    const auto node =
        graph.Add<RawPatternNode>("pattern", std::make_shared<HeapAllocator>("heap"), 8, 2, use_framework_buffer, 0);
    const auto sink = graph.AddSink(node->output_raw());
    PortProxy::ConnectOrDie(node->input_request(), requests->output());
    graph.StartAll();
    requests->port.SendDrop(0);
    requests->port.SendPayload(1, RequestPayload(std::make_shared<GraphRequestParam>()));
    graph.RunUntilIdle();

    ASSERT_EQ(sink->frames.size(), 2);
    EXPECT_TRUE(sink->frames[0]->IsFrameDrop());
    EXPECT_EQ(sink->frames[1]->IsUsable(), !use_framework_buffer);
  }
}

}  // namespace
}  // namespace rezaz
