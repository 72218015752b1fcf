/*
 * Checks the report and the drawings against small graphs that really run or are at least
 * finalised. The first test freezes a node in the middle of its work to get a predictable state,
 * the second goes through files and a property, and the third has Graphviz itself read the output.
 * Most expectations list pieces of text that must appear in a given order, so unrelated lines can
 * change without breaking them.
 */
#include "rezaz/fabric/debug/graph_state_report.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <sstream>

#include "platform/android/properties.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/util/file.h"
#include "rezaz/fabric/debug/graph_dot.h"
#include "rezaz/fabric/graph/graph_test_util.h"

namespace rezaz {
namespace {

using ::testing::HasSubstr;
using ::testing::StartsWith;

// Has just enough behaviour to be listed and drawn: a name, parents and a line of state. Asking it
// for memory gives an error.
class NamedAllocator : public Allocator {
 public:
  NamedAllocator(std::string name, std::vector<std::shared_ptr<Allocator>> parents)
      : Allocator(std::move(parents), GetDoneFenceFactory()), name_(std::move(name)) {}
  StatusOr<Allocation> Allocate(const AllocationSpec&, const AllocationLogMetadata&, SourceLocation) override {
    return UnimplementedError("only for reports");
  }
  void DumpState(std::ostream& os) override { os << "state of " << name_ << "\n"; }
  std::string GetInstanceName() const override { return name_; }
  std::string DebugStr() const override { return name_; }

 private:
  const std::string name_;
};

// Each call makes a root of its own, so two allocators from here do not share a parent.
std::shared_ptr<Allocator> MakeAllocatorOnRoot(std::string name) {
  const std::shared_ptr<Allocator> root =
      std::make_shared<NamedAllocator>("root", std::vector<std::shared_ptr<Allocator>>());
  return std::make_shared<NamedAllocator>(std::move(name), std::vector{root});
}

void ExpectInOrder(const std::string& text, std::initializer_list<std::string_view> parts) {
  size_t position = 0;
  for (const std::string_view part : parts) {
    // The next search starts where this part was found, not after its end, so neighbouring parts
    // may overlap.
    position = text.find(part, position);
    // A failed assertion leaves only this helper; the calling test goes on.
    ASSERT_NE(position, std::string::npos) << "missing: " << part << "\nin:\n" << text;
  }
}

// What Graphviz complains of; empty when it draws the text.
std::string GetComplaintsOfDot(const std::string& dot) {
  const std::string input = ::testing::TempDir() + "graph.dot";
  const std::string errors = ::testing::TempDir() + "errors.txt";
  EXPECT_OK(WriteFileAtomically(input, dot));
  // Needs the dot program on the machine. Warnings do not have to change its exit code, so they
  // are caught through the error output, while the picture is thrown away.
  EXPECT_EQ(std::system(StrCat("dot -Tplain -o /dev/null '", input, "' 2> '", errors, "'").c_str()), 0);
  return *ReadFile(errors);
}

TEST(GraphStateReportTest, SaysWhatEachNodeDoesAndWaitsFor) {
  // The fences are declared before the graph and the rig, and so are destroyed after them; the
  // callback refers to both by reference.
  SoftwareFence entered;
  SoftwareFence released;
  // Holds the node inside its processing until the test lets go, and tells the test that it got
  // there.
  const auto block = [&](TestRun&) {
    entered.Signal(OkStatus());
    return Fence::WaitWithTimeout(&released, InfiniteDuration());
  };
  TestGraph graph;
  TestSource& source = graph.AddSource("source");
  TestNode& busy = graph.Add("busy", {.allocator = MakeAllocatorOnRoot("cache"), .on_process = block}, source.output());
  graph.Add("join", {.groups = {{{}, {}}}}, source.output(), busy.output());
  RunnerRig rig(graph);
  ASSERT_OK(rig.runner().StartGraph());
  source.SendNext();
  // This frame's fence is never signalled, so it stays queued at busy: the window is full but not
  // ready.
  source.SendNext(std::make_shared<SoftwareFence>());
  // Without this wait the report could be written before busy has taken its first frame.
  entered.WaitForDone(InfiniteDuration());

  std::ostringstream report;
  DumpGraphState(report, &rig.runner(), /*for_dumpsys=*/true, {.product = "phone"});
  // Comes before the checks, so that busy can finish even if one of them fails.
  released.Signal(OkStatus());

  // Frame 0 is in process at busy, which leaves only frame 1 in its queue. At join, in0 still
  // holds both frames, but in1 waits for frame 0 from the blocked busy, so join cannot run.
  ExpectInOrder(
      report.str(),
      {"Product: phone\n", "Running nodes:\nbusy:group1\n  - thread_tid ", "Total GraphRunner Threads: 2\n",
       "TestSource: source - Allocator: <none>\n", "source:empty_group has no input ports\n",
       "TestNode: busy - Allocator: cache\n-- Node::IsReady(): true --\n", "Currently processing",
       "   - in0 frames:\n      fn: 0 dropped: false, fence status: OK\n",
       "  in0 <-- test_graph.source.out (Produced: 2, (0 drops), Last frame#: 1)\n",
       "Contains: 1 frame, rel(1), abs(1), drops: 0, unsignalled rel frames: {1}, has a full window\n",
       "TestNode: join", "Contains: 2 frames, rel[0, 1], abs[0, 1], drops: 0, unsignalled rel frames: {1}, is ready\n",
       "  in1 <-- test_graph.busy.out0 (Produced: 0)\n", "Contains: 0 frames, drops: 0, waiting for rel frame: 0\n",
       "root\n - Root allocator\nstate of root\n", "cache\n - Parent Allocator(s): root\nstate of cache\n",
       "digraph test_graph {\n", "digraph test_graph_allocators {\n"});
}

TEST(GraphStateReportTest, IsWrittenToAFileOrSaysThatItWasNot) {
  const LogCapture log;
  // The directory does not exist, so the file cannot be opened. The null runner must not crash on
  // the way to the error message.
  DumpGraphStateToFile("/missing/report.txt", nullptr, "reason\n", {});
  EXPECT_THAT(log.text(), HasSubstr("Error when dumping state to /missing/report.txt"));

  // With this property set, stopping the graph is expected to write a report by itself.
  const platform::ScopedProperty dump("vendor.camera.debug.dump_graph_on_stop", "true");
  const std::string directory = DevicePath("/data/vendor/camera");
  ASSERT_OK(RecursivelyCreateDir(directory));
  TestGraph graph;
  graph.Add("node", {}, graph.AddSource("source").output());
  RunnerRig rig(graph, {.priority_queue = true});
  ASSERT_OK(rig.runner().StartGraph());
  ASSERT_OK(rig.runner().StopGraph(/*flush=*/true));

  // Points at the first entry, or equals the end iterator when the directory is empty, which the
  // next line rules out before the entry is used.
  const std::filesystem::directory_iterator file(directory);
  ASSERT_NE(file, std::filesystem::directory_iterator());
  EXPECT_THAT(file->path().filename().string(), StartsWith("hal_graph_state_"));
  // The reason is written ahead of the opening, hence this order.
  ExpectInOrder(*ReadFile(file->path()), {"triggered by the property", "Rezaz graph state", "TestNode: node"});

  ASSERT_OK(rig.runner().StartGraph());
  ASSERT_OK(rig.runner().StopGraph(/*flush=*/true));
  // The second report must not replace the first, even when both get the same time in their names.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(directory), {}), 2) << "also within one second";
}

TEST(GraphDotTest, DrawsGroupsPortsAndWindowsWhateverTheNames) {
  // The graph names cover a plain id, a keyword, and one with a leading digit, a space and a
  // hyphen. The odd names bring in the characters that records and quoted strings treat specially.
  for (const auto& [graph_name, odd_name] :
       {std::pair{"plain", "odd"}, {"graph", "a|b"}, {"0 rear-wide", R"({"x"}<y>\)"}}) {
    SCOPED_TRACE(odd_name);
    TestGraph graph(graph_name);
    TestNode& odd =
        graph.Add(odd_name, {.allocator = MakeAllocatorOnRoot(odd_name)}, graph.AddSource("source").output());
    const WindowParams newest{
        .acceptable_slack = WindowParams::kAlwaysReady, .asynchronous = true, .maximum_non_drops = 3};
    // Both inputs hang on the same output, so one field has two edges, and each edge shows the
    // window of its own input.
    graph.Add("join", {.groups = {{{.size = 3, .offset = -2}, newest}}}, odd.output(), odd.output());
    ASSERT_OK(graph.Finalize());

    const std::string dot = GraphDotRepresentation(graph).first;
    ExpectInOrder(
        dot,
        {R"("N_join:group1" [label="{{<I_in0>in0 si:3/o:-2|<I_in1>in1 ar/mnd:3/async}|join:group1|{<O_out0>out0}}"])",
         R"(:O_out0 -> "N_join:group1":I_in0 [ id="si:3/o:-2" ];)"});
    EXPECT_EQ(GetComplaintsOfDot(dot), "") << dot;
    EXPECT_EQ(GetComplaintsOfDot(AllocatorNetworkDotRepresentation(graph)), "");
  }
}

}  // namespace
}  // namespace rezaz
