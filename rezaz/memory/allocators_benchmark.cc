// What a node pays for an image a frame once its allocator is warm, as a share of copying that image.
#include <benchmark/benchmark.h>
#include <sys/resource.h>

#include "rezaz/api/memory/image.h"
#include "rezaz/api/test_support/benchmark_references.h"
#include "rezaz/memory/gralloc_proxy_impl.h"
#include "rezaz/memory/grallocator.h"
#include "rezaz/memory/pool_allocator.h"
#include "rezaz/memory/recycling_allocator.h"

namespace rezaz {
namespace {

AllocationSpec EightMegapixels() {
  return AllocationSpec(*ImageFormat::Make({3264, 2448}, HalPixelFormat::YCBCR_420_888), kAllocGpuAccess);
}

int64_t PageFaults() {
  rusage usage;
  getrusage(RUSAGE_THREAD, &usage);
  return usage.ru_minflt;
}

// The memory is new, so touching a pixel would show as a page fault.
void StreamImages(benchmark::State& state, Allocator& allocator) {
  const AllocationSpec spec = EightMegapixels();
  const AllocationLogMetadata metadata{.name = "ScalerNode::ProcessInput"};
  const Image::Sideband sideband;
  const auto one_frame = [&] { (*AllocateImage(allocator, sideband, spec, metadata))->Signal(OkStatus()); };
  one_frame();
  const int64_t faults = PageFaults();
  const Stopwatch stopwatch;
  for (auto _ : state) one_frame();
  const double seconds = stopwatch.Seconds() / state.iterations();
  state.counters["page_faults"] = PageFaults() - faults;
  state.counters["percent_of_copy"] = 100 * seconds / SecondsToCopyImage();
}

void BM_RecyclingAllocator(benchmark::State& state) {
  GrallocProxyImpl proxy;
  StreamImages(state, **RecyclingAllocator::Create("recycler", *Grallocator::Create(&proxy, 0), ItemQuota{4}));
}
BENCHMARK(BM_RecyclingAllocator);

void BM_PoolAllocator(benchmark::State& state) {
  GrallocProxyImpl proxy;
  StreamImages(state, **PoolAllocator::Create("pool", *Grallocator::Create(&proxy, 0), {4, EightMegapixels()}, {}));
}
BENCHMARK(BM_PoolAllocator);

}  // namespace
}  // namespace rezaz
