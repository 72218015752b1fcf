// The node that rezaz/fabric/README.md opens with. Keep the two alike.

#include "rezaz/api/memory/image.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/port_proxy.h"
#include "rezaz/fabric/test_support/manual_graph.h"
#include "rezaz/fabric/test_support/node_contract.h"
#include "rezaz/memory/heap_allocator.h"

namespace rezaz {
namespace {

// How sharp an image is. A class needs nothing else to travel on ports.
struct Sharpness {
  float value = 0;
};

struct SharpnessNodeSpec {
  float gain = 1;
};

// Measures the sharpness of every image.
class SharpnessNode : public Node {
 public:
  static StatusOr<std::shared_ptr<SharpnessNode>> Make(std::string_view name, const SharpnessNodeSpec& spec) {
    // Written as a negation so that NaN is refused too; a test for gain <= 0 would let it pass.
    if (!(spec.gain > 0)) return InvalidArgumentErrorBuilder() << name << ": gain must be positive, not " << spec.gain;
    return std::make_shared<SharpnessNode>(name, spec);
  }
  // Public because std::make_shared has to call it. The gain is checked in Make alone, so nodes
  // should be created there.
  SharpnessNode(std::string_view name, const SharpnessNodeSpec& spec) : Node(name), spec_(spec) {
    // Puts the input and the output into one group. Passing the addresses works here because the
    // members are already constructed when the body runs.
    AddInputGroup({&yuv_image_}, {&sharpness_});
  }

  InputProxy yuv_image() { return {this, &yuv_image_}; }
  OutputProxy sharpness() { return {this, &sharpness_}; }

  std::string GetClassName() const override { return "SharpnessNode"; }

  // Each frame gets an answer on sharpness_: a value if there is an image, otherwise the drop that
  // Finish sends. Returning without Finish would break that rule.
  Status ProcessInput(const InputFrameMap& inputs) override {
    NodeRun run(*this, inputs, yuv_image_);
    if (const Image* image = run.Get(yuv_image_)) {  // null: dropped or failed
      run.Send(sharpness_, Sharpness{.value = spec_.gain * Measure(*image)});
    }
    return run.Finish();  // drops on every output that got nothing
  }

 private:
  static float Measure(const Image& image);

  const SharpnessNodeSpec spec_;
  // Must be declared before sharpness_, whose initializer uses it; members are constructed in the
  // order of their declaration.
  TypedInputPort<Image> yuv_image_{"yuv_image"};
  TypedOutputPort<Sharpness> sharpness_{"sharpness", yuv_image_};  // numbered as the frames of yuv_image_
};

// The step between the first two pixels.
float SharpnessNode::Measure(const Image& image) {
  const auto mapped = *Image::MappedImage::Make(image);
  // Two bytes are read from here, so the image has to hold at least two pixels of one byte each.
  const uint8_t* const luma = mapped->GetPointer(0);
  // Both bytes become int before the subtraction, so a step from 200 down to 0 is -200 and then
  // 200, with no wraparound.
  return std::abs(luma[1] - luma[0]);
}

// Covers three outcomes in one run: frame 0 finishes, frame 1 fails through its fence, and frame 2
// is dropped at the source.
TEST(ExampleNodeTest, MeasuresFinishedImagesAndDropsTheOthers) {
  HeapAllocator allocator("heap");
  ManualGraph graph;
  const auto source = graph.Add<SourceNode<Image>>("source");
  ASSERT_OK_AND_ASSIGN(const auto node, SharpnessNode::Make("sharpness", {.gain = 0.5}));
  graph.AddNode(node);
  PortProxy::ConnectOrDie(node->yuv_image(), source->output());
  const auto sink = graph.AddSink(node->sharpness());
  graph.StartAll();

  const AllocationSpec spec(*ImageFormat::Make({16, 16}, HalPixelFormat::Y8), kAllocHeap);
  ASSERT_OK_AND_ASSIGN(const auto good, AllocateImage(allocator, GetSoftwareFenceFactory(), {}, spec, {}));
  ASSERT_OK_AND_ASSIGN(const auto failed, AllocateImage(allocator, GetSoftwareFenceFactory(), {}, spec, {}));
  source->port.SendPayload(0, good);
  source->port.SendPayload(1, failed);
  source->port.SendDrop(2);
  failed->SignalFences(InternalError("broken"));
  // The fence of frame 0 is still open at this point, while frames 1 and 2 are already settled.
  EXPECT_EQ(graph.RunUntilIdle(), 0);

  (*Image::MappedImage::Make(*good, BufferAccessMode::kWrite))->GetPointer(0)[1] = 200;
  // Signalled only after the pixel is written, because the signal tells readers that the content
  // is complete.
  good->SignalFences(OkStatus());
  graph.RunUntilIdle();
  ASSERT_EQ(sink->frames.size(), 3u);
  // A step from 0 to 200 times the gain of 0.5 gives 100.
  EXPECT_EQ((*sink->frames[0]->GetPayload<Sharpness>())->value, 100);
  EXPECT_TRUE(sink->frames[1]->IsFrameDrop());
  EXPECT_TRUE(sink->frames[2]->IsFrameDrop());
}

TEST(ExampleNodeTest, AnswersEveryFrame) {
  HeapAllocator allocator("heap");
  const AllocationSpec spec(*ImageFormat::Make({16, 16}, HalPixelFormat::Y8), kAllocHeap);
  ASSERT_OK_AND_ASSIGN(const auto image, AllocateImage(allocator, GetSoftwareFenceFactory(), {}, spec, {}));
  // The one image is finished before the node exists, so its fence holds up none of the frames
  // that share it.
  image->SignalFences(OkStatus());
  // The empty spec keeps the default gain of 1, which Make accepts.
  ASSERT_OK_AND_ASSIGN(const auto node, SharpnessNode::Make("sharpness", {}));
  // The callback ignores the frame number and hands out the same image each time; what counts here
  // is that answers come, not their values.
  ExpectAnswersEveryFrame(node, {Feed(node->yuv_image(), [&](int64_t) { return image; })});
}

}  // namespace
}  // namespace rezaz
