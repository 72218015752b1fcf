#include "rezaz/core/frontend_request/frontend_request_node.h"

#include <gtest/gtest.h>

#include "rezaz/core/fe/test_support/fake_front_end.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"

namespace rezaz {
namespace {

constexpr int32_t kSecondStream = kRawStream + 1;

class FrontendRequestNodeTest : public testing::Test, public FakeFrontEndRig {};

TEST_F(FrontendRequestNodeTest, AFrameOfABatchWithoutRequestOrBufferCostsNoOther) {
  CameraInterfaceConfig config = BayerConfig();
  config.frames_per_request = 4;
  const auto node = MakeRequestNode(config, kSecondStream);
  FedNode fed(node);
  allocator->failing_call = 2;
  for (const char frame : std::string_view("11-1"
                                           "2222"
                                           "-222"
                                           "0000")) {
    absl::flat_hash_set<int32_t> streams;
    if (frame >= '1') streams.insert(kRawStream);
    if (frame >= '2') streams.insert(kSecondStream);
    if (frame != '-') fed.Put(node->request(), MakeFrontEndRequest(0, streams));
    fed.Advance(1, PowerMode::kNormal);
  }
  EXPECT_EQ(fed.Pattern(node->raw_bayer_dma_allocation()), "x--xxxxx--------");
  EXPECT_EQ(fed.Pattern(node->raw_secondary_bayer_dma_allocation()), "----xxxx--------");
  EXPECT_EQ(fed.Pattern(node->frontend_nodes_ready_to_process()), "xxxxxxxx----xxxx");
}

TEST_F(FrontendRequestNodeTest, ACropGetsABufferOfItsSizeUnlessItCannotBeServed) {
  CameraInterfaceConfig config = BayerConfig();
  config.bayer_wdma_crop_enabled = true;
  const auto node = MakeRequestNode(config);
  FedNode fed(node);
  const auto send = [&](const Rect& crop, const absl::flat_hash_set<int32_t>& streams) {
    fed.Put(node->request(), MakeFrontEndRequest(0, streams))
        .Put(node->bayer_wdma_crop_rect(), crop)
        .Advance(1, PowerMode::kNormal);
  };
  send(Rect(160, 120, 644, 360), {});
  send(Rect(160, 120, 480, 360), {kRawStream});
  send(Rect(160, 120, 480, 360), {});
  ASSERT_EQ(fed.Pattern(node->raw_bayer_dma_allocation()), "--x");
  EXPECT_EQ(fed.Pattern(node->frontend_nodes_ready_to_process()), "--x");
  const Image& image = *fed.Last<RawImageSet>(node->raw_bayer_dma_allocation())->GetPrimaryExposure();
  EXPECT_EQ(image.GetSize(), Size(320, 240));
  EXPECT_EQ(image.GetSideband().crop_region, NormalizedCrop(0.25, 0.25, 0.5, 0.5));
}

}  // namespace
}  // namespace rezaz
