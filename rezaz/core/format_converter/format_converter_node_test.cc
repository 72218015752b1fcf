#include "rezaz/core/format_converter/format_converter_node.h"

#include <gmock/gmock.h>

#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/post_processing/test_support/output_test_support.h"

namespace rezaz {
namespace {

struct FakeConverter : FormatConverterController, FormatConverterContext {
  std::string GetName() const override { return "converter"; }
  StatusOr<std::shared_ptr<FormatConverterContext>> CreateContext(const FormatConverterRequest&) override {
    return std::shared_ptr<FormatConverterContext>(std::shared_ptr<void>(), this);
  }
  Status Process(int64_t, const std::vector<std::shared_ptr<Image>>& inputs,
                 const std::vector<std::shared_ptr<Image>>& outputs) override {
    for (size_t i = 0; i < inputs.size(); ++i) EXPECT_EQ(inputs[i] == nullptr, outputs[i] == nullptr);
    return std::exchange(next_result, OkStatus());
  }
  void Flush() override { ++flushes; }

  Status next_result;
  int flushes = 0;
};

TEST(FormatConverterNode, ConvertsTheFramesOfABatchThatItCan) {
  const auto converter = std::make_shared<FakeConverter>();
  const auto allocator = std::make_shared<OutputAllocator>();
  const auto node =
      std::make_shared<FormatConverterNode>("convert", FormatConverterSpec(), converter, CameraId(), 2, allocator);
  node->source_image_size().Set({64, 48});
  FedNode fed(node);
  const auto image = OutputAllocator().MakeFinishedImage(*ImageFormat::Make({64, 48}, HalPixelFormat::YCBCR_422_12));
  const auto send_batch = [&](PowerMode mode) {
    for (const PowerMode announced : {mode, PowerMode::kUndefined}) {
      fed.Put(node->request(), Settings().Request()).Put(node->yuv_image(), image).Advance(1, announced);
    }
  };
  allocator->failing_call = 1;
  send_batch(PowerMode::kNormal);
  converter->next_result = InternalError("injected");
  for (const PowerMode mode : {PowerMode::kNormal, PowerMode::kStandby, PowerMode::kUndefined, PowerMode::kNormal})
    send_batch(mode);
  EXPECT_EQ(fed.Pattern(node->yuv_output_image()), "-x------xx");
  EXPECT_EQ(fed.Last<Image>(node->yuv_output_image())->GetHalPixelFormat(), HalPixelFormat::YCBCR_P010);
  EXPECT_EQ(converter->flushes, 3);
  for (const auto& buffer : allocator->buffers) EXPECT_TRUE(buffer->IsSignaled());
}

}  // namespace
}  // namespace rezaz
