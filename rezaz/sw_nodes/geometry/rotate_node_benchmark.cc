// A quarter turn of a 1920 x 1080 picture; the node should take at most twice the library calls in it.
#include <benchmark/benchmark.h>
#include <libyuv.h>

#include "rezaz/api/test_support/benchmark_references.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/post_processing/test_support/output_test_support.h"
#include "rezaz/sw_nodes/geometry/rotate_node.h"

namespace rezaz {
namespace {

// Measures the node in the state loop, then times it against the same three libyuv steps called
// directly and reports the ratio of the best times as to_bare_calls.
void QuarterTurn(benchmark::State& state) {
  // kNarrow is 1080 * 1080 / 1920 = 607.5 cut to an even number. It has to match what
  // RotateParams::Make computes, or the two sides do different work.
  constexpr int kWidth = 1920, kHeight = 1080, kNarrow = 606;
  const auto allocator = std::make_shared<OutputAllocator>();
  const auto image = OutputAllocator().MakeFinishedImage(Yuv420({kWidth, kHeight}));
  allocator->reuses_buffers = true;
  const auto node = *RotateNode::Make("rotate", {}, allocator);
  FedNode fed(node);
  const auto turn = [&] {
    fed.Put(node->request(), Settings().Request()).Put(node->image_input(), image);
    fed.Put(node->scaler_request(), ScalerRequest{.rotation = 90}).Advance();
  };
  // Two bytes per pixel are more than the one and a half needed, which leaves room to start the
  // chroma planes at round offsets.
  std::vector<uint8_t> in(2 * kWidth * kHeight), small = in, turned = in, out = in;
  const auto bare = [&] {
    constexpr int kLuma = kWidth * kHeight;
    libyuv::NV12Scale(&in[0], kWidth, &in[kLuma], kWidth, kWidth, kHeight, &small[0], kHeight, &small[kLuma], kHeight,
                      kHeight, kNarrow, libyuv::kFilterBox);
    libyuv::NV12ToI420Rotate(&small[0], kHeight, &small[kLuma], kHeight, &turned[0], kNarrow, &turned[kLuma],
                             kNarrow / 2, &turned[kLuma * 3 / 2], kNarrow / 2, kHeight, kNarrow, libyuv::kRotate90);
    libyuv::I420ToNV12(&turned[0], kNarrow, &turned[kLuma], kNarrow / 2, &turned[kLuma * 3 / 2], kNarrow / 2, &out[0],
                       kWidth, &out[kLuma], kWidth, kNarrow, kHeight);
  };
  // These runs also let the node's own buffers grow to size before the comparison starts.
  for (auto _ : state) turn();
  double ours = 1e9, reference = 1e9;
  // Taking turns exposes both sides to the same conditions, and the minimum discards runs that
  // were interrupted.
  for (int i = 0; i < 20; ++i) {
    ours = std::min(ours, SecondsPerCall(1, turn));
    reference = std::min(reference, SecondsPerCall(1, bare));
  }
  state.counters["to_bare_calls"] = ours / reference;
}
BENCHMARK(QuarterTurn)->Iterations(20)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace rezaz
