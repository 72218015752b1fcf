#include "rezaz/core/proxy_camera/sdr_to_hlg_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>

#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/post_processing/test_support/output_test_support.h"
#include "rezaz/core/proxy_camera/convert_bt709_to_bt2100.h"
#include "rezaz/core/proxy_camera/frame_drop_node.h"
#include "rezaz/fabric/test_support/node_contract.h"

namespace rezaz {
namespace {

using Order = ImageFormat::InterleavedChromaOrder;
using rezaz_api::DynamicRangeProfile;

// By the two standards' own formulas.
double HlgOf709(double value) {
  value = std::clamp(value, 0.0, 1.0);
  const double light = value < 0.0812 ? value / 4.5 : std::pow((value + 0.0993) / 1.0993, 1 / 0.45);
  return light < 1.0 / 12 ? std::sqrt(3 * light) : 0.17883277 * std::log(12 * light - 0.28466892) + 0.55991073;
}

std::array<double, 3> Convert(double y, double cb, double cr) {
  const double r = HlgOf709(y + 1.5748 * cr), g = HlgOf709(y - 0.1873 * cb - 0.4681 * cr);
  const double b = HlgOf709(y + 1.8556 * cb), luma = 0.2627 * r + 0.678 * g + 0.0593 * b;
  return {16 + 219 * luma, 128 + 224 * (b - luma) / 1.8814, 128 + 224 * (r - luma) / 1.4746};
}

TEST(ConvertBT709ToBT2100, FollowsTheStandards) {
  constexpr int kSteps = 16;
  OutputAllocator allocator;
  for (const Order order : {Order::kCbCr, Order::kCrCb}) {
    // One colour for each block of four pixels, and a last column and row without a block.
    const ImageFormat format = Yuv420({2 * kSteps * kSteps + 1, 2 * kSteps + 1}, order);
    const auto sdr = allocator.MakeFinishedImage(format), hlg = allocator.MakeFinishedImage(format);
    const auto color = [](int x, int y) { return std::array{y * 17, x % kSteps * 17, x / kSteps * 17}; };
    for (int y = 0; y < 2 * kSteps; ++y) {
      for (int x = 0; x < 2 * kSteps * kSteps; ++x) {
        for (int c = 0; c < 3; ++c) {
          SampleOf(*sdr, c, c ? x / 2 : x, c ? y / 2 : y) = color(x / 2, y / 2)[c];
        }
      }
    }
    ASSERT_OK(ConvertBT709ToBT2100(*sdr, *hlg));
    double largest_error = 0;
    for (int y = 0; y < 2 * kSteps; ++y) {
      for (int x = 0; x < 2 * kSteps * kSteps; ++x) {
        const auto [luma, cb, cr] = color(x / 2, y / 2);
        const auto expected = Convert(luma / 255.0, (cb - 128) / 255.0, (cr - 128) / 255.0);
        for (int c = 0; c < 3; ++c) {
          const double actual = SampleOf(*hlg, c, c ? x / 2 : x, c ? y / 2 : y) + 0.5;
          largest_error = std::max(largest_error, std::abs(actual - expected[c]));
        }
      }
    }
    EXPECT_LT(largest_error, 1.5);
  }
}

TEST(ConvertBT709ToBT2100, GreyStaysGrey) {
  OutputAllocator allocator;
  const ImageFormat format = Yuv420({512, 2}, Order::kCrCb);
  const auto sdr = allocator.MakeFinishedImage(format), hlg = allocator.MakeFinishedImage(format);
  for (int x = 0; x < 512; ++x) {
    for (const int y : {0, 1}) SampleOf(*sdr, 0, x, y) = x / 2;
    for (const int c : {1, 2}) SampleOf(*sdr, c, x / 2, 0) = 128;
  }
  ASSERT_OK(ConvertBT709ToBT2100(*sdr, *hlg));
  for (int x = 0; x < 256; ++x) {
    for (const int c : {1, 2}) ASSERT_EQ(SampleOf(*hlg, c, x, 0), 128) << x;
  }
}

TEST(SdrToHlgNode, DropsWhatItCannotConvert) {
  const auto allocator = std::make_shared<OutputAllocator>();
  auto node = *SdrToHlgNode::Make("hlg", allocator);
  const auto sdr = allocator->MakeFinishedImage(Yuv420({16, 8}, Order::kCbCr));
  ExpectAnswersEveryFrame(node, {Feed(node->sdr_input(), [&](int64_t) { return sdr; })});

  const auto hdr = allocator->MakeFinishedImage(Yuv420({16, 8}, Order::kCbCr));
  hdr->SetSideband({.dynamic_range_profile = DynamicRangeProfile::kHlg10});
  const auto raw = allocator->MakeFinishedImage(*ImageFormat::Make({16, 8}, HalPixelFormat::RAW10));
  const LogCapture quiet;
  node = *SdrToHlgNode::Make("hlg", allocator);
  FedNode fed(node);
  allocator->failing_call = allocator->calls + 1;
  for (const auto& image : {hdr, raw, sdr, sdr}) fed.Put(node->sdr_input(), image).Advance();
  EXPECT_EQ(fed.Pattern(node->hlg_output()), "---x");
  EXPECT_EQ(fed.Last<Image>(node->hlg_output())->GetSideband().dynamic_range_profile, DynamicRangeProfile::kHlg10);
}

TEST(FrameDropNode, AnswersEveryFrameWithADrop) {
  const auto node = *FrameDropNode::Make("drops");
  FedNode fed(node);
  fed.Put(node->request(), Settings().Request()).Advance(2);
  EXPECT_EQ(fed.Pattern(node->image()), "--");
}

}  // namespace
}  // namespace rezaz
