#include <cstdint>
#include <memory>

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/core/shutter/fake_shutter_node.h"
#include "rezaz/fabric/test_support/manual_graph.h"

namespace rezaz {
namespace {

TEST(FakeShutterNode, StampsFramesWithTheirNumbersWithoutMakingTheFirstLookLost) {
  ManualGraph graph;
  const auto requests = graph.Add<SourceNode<RequestPayload>>("requests");
  const auto node = graph.Add<FakeShutterNode>("shutter");
  const auto sink = graph.AddSink(node->shutter_notification());
  PortProxy::ConnectOrDie(node->request(), requests->output());
  graph.StartAll();
  for (const int frame : {0, 1})
    requests->port.SendPayload(frame, RequestPayload(std::make_shared<GraphRequestParam>()));
  requests->port.SendDrop(2);
  graph.RunUntilIdle();

  ASSERT_EQ(sink->frames.size(), 3);
  for (const int frame : {0, 1}) {
    ASSERT_OK_AND_ASSIGN(const ShutterNotification* shutter, sink->frames[frame]->GetPayload<ShutterNotification>());
    EXPECT_THAT(shutter->GetMetadata()->GetEntryData<int64_t>(ANDROID_SENSOR_TIMESTAMP), testing::ElementsAre(frame));
    EXPECT_THAT(shutter->GetTimestamp(), IsOkAndHolds(testing::Gt(0)));
  }
  EXPECT_TRUE(sink->frames[2]->IsFrameDrop());
}

}  // namespace
}  // namespace rezaz
