/*
 * Connects sinks to one source output, both directly through lists of InputProxy and by way of
 * DeferredPort. The graph is never started, so the tests look only at connection state, consumer
 * counts and the order of edges.
 */
#include "rezaz/fabric/ports/port_proxy.h"

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/fabric/ports/deferred_port.h"
#include "rezaz/fabric/test_support/manual_graph.h"
#include "rezaz/fabric/test_support/test_payloads.h"

namespace rezaz {
namespace {

class PortProxyTest : public ::testing::Test {
 protected:
  template <typename T = TestValue>
  InputProxy AddConsumer() {
    return graph_.Add<SinkNode>("sink", FrameTypePattern::For<T>())->input();
  }

  ManualGraph graph_;
  // Declared after graph_, because its initializer adds the source node to that graph.
  const OutputProxy output_ = graph_.Add<SourceNode<TestValue>>("source")->output();
};

TEST_F(PortProxyTest, SkipsDisabledPortsAndStopsAtARefusal) {
  const InputProxy first = AddConsumer(), last = AddConsumer(), refusing = AddConsumer<TestWork>();
  const InputProxy disabled(refusing.node(), refusing.port(), /*enabled=*/false);
  EXPECT_OK(refusing.ConnectIfEnabled({output_.node(), output_.port(), /*enabled=*/false}));
  // The disabled entry counts as success, first connects, and refusing fails because it takes
  // TestWork while the output sends TestValue. The loop ends there, so last stays unconnected and
  // the output has one consumer.
  EXPECT_THAT(ConnectIfEnabled({disabled, first, refusing, last}, output_), StatusIs(StatusCode::kFailedPrecondition));
  EXPECT_TRUE(first.port()->IsConnected());
  EXPECT_EQ(output_.port()->GetConsumerCount(), 1u);
}

TEST_F(PortProxyTest, DeferredPortsConnectInOrderOnceTheOutputIsKnown) {
  const std::vector<InputProxy> inputs = {AddConsumer(), AddConsumer(), AddConsumer(), AddConsumer(), AddConsumer()};
  DeferredPort inner, outer;
  for (int i = 0; i < 3; ++i) inner.AddInput(inputs[i]);
  outer.Connect(inner);
  outer.AddInput(inputs[3]);
  EXPECT_EQ(output_.port()->GetConsumerCount(), 0u);
  inner.SetOutput(output_);
  outer.AddInput(inputs[4]);

  EXPECT_DEATH(outer.SetOutput(output_), "set OutputProxy twice");
  // The death statement runs in a child process, so its extra sink never joins this graph and the
  // edge count below stays at five.
  EXPECT_DEATH(outer.AddInput(AddConsumer<TestWork>()), "Failed to connect PortProxies");
  ASSERT_OK(graph_.Finalize());
  ASSERT_EQ(graph_.GetEdges().size(), inputs.size());
  for (size_t i = 0; i < inputs.size(); ++i) EXPECT_EQ(graph_.GetEdges()[i]->GetInputPort(), inputs[i].port());
}

}  // namespace
}  // namespace rezaz
