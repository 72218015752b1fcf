// The align and the merge node over blocks that do nothing; a frame should take less than one copy of a 1920 x 1080
// picture.
#include <benchmark/benchmark.h>

#include "rezaz/api/test_support/benchmark_references.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/core/fe/test_support/front_end_inputs.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/post_processing/test_support/output_test_support.h"
#include "rezaz/core/tnr/tnr_align_node.h"
#include "rezaz/core/tnr/tnr_merge_node.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/test_support/align_rig.h"

namespace rezaz {
namespace {

// The results are kept, but need no memory of their own.
class ReusingAllocator : public OutputAllocator {
 public:
  StatusOr<Allocation> Allocate(const AllocationSpec& spec, const AllocationLogMetadata& metadata,
                                SourceLocation location) override {
    const auto [known, is_new] = by_size_.try_emplace(*spec.GetSize());
    if (is_new) known->second = OutputAllocator::Allocate(spec, metadata, location)->buffers().front();
    return Allocation({known->second},
                      spec.image_format() != nullptr ? std::optional(*spec.image_format()) : std::nullopt);
  }

 private:
  std::map<uint64_t, std::shared_ptr<Buffer>> by_size_;
};

class IdleAligner : public ZtnrAlignController {
 public:
  class Context : public ZtnrAlignContext {
    Status UpdateTuning(std::shared_ptr<const TuningPointSet>) override { return OkStatus(); }
    StatusOr<ZtnrAlignAllocationConfig> GetAllocationConfig(Size, const Rect&) const override {
      return ZtnrAlignAllocationConfig();
    }
    Status Process(const ZtnrAlignControllerInput&, ZtnrAlignControllerOutput& output, Allocator&) override {
      for (const auto& map : output.alignment_maps) map->Signal(OkStatus());
      for (const auto& map : output.noise_maps) map->Signal(OkStatus());
      return OkStatus();
    }
    Status Flush() override { return OkStatus(); }
    Status UpdatePowerMode(PowerMode, int64_t) override { return OkStatus(); }
  };
  std::string GetName() const override { return "IdleAligner"; }
  StatusOr<std::shared_ptr<ZtnrAlignContext>> CreateContext(const ZtnrAlignProcessingRequirements&) override {
    return std::shared_ptr<ZtnrAlignContext>(std::make_shared<Context>());
  }
};

class IdleMerger : public ZtnrMergeController {
 public:
  class Context : public ZtnrMergeContext {
    Status Process(const ZtnrMergeControllerInput&, ZtnrMergeControllerOutput& output,
                   const NodePerformanceAnalyzer*) override {
      for (const auto& image : output.sharpened_outputs_dma) image->SignalFences(OkStatus());
      for (const auto& image : output.denoised_outputs) image->SignalFences(OkStatus());
      return OkStatus();
    }
    Status Flush() override { return OkStatus(); }
    Status UpdatePowerMode(PowerMode, int64_t) override { return OkStatus(); }
    bool IsInputLinked() const override { return false; }
    BufferCompression GetOutputCompression() const override { return BufferCompression::kNone; }
  };
  std::string GetName() const override { return "IdleMerger"; }
  StatusOr<std::shared_ptr<ZtnrMergeContext>> CreateContext(const ZtnrMergeRequirement&) override {
    return std::shared_ptr<ZtnrMergeContext>(std::make_shared<Context>());
  }
  bool IsSupportedFormat(const HalImageFormat&, const HalImageFormat&) const override { return true; }
};

void AlignAndMerge(benchmark::State& state) {
  constexpr Size kSize = {1920, 1080};
  constexpr double kShareOfReferenceImage = kSize.area() / 8e6;
  const LogCapture log;
  const AlignRig rig;
  const auto allocator = std::make_shared<ReusingAllocator>();
  const auto image = OutputAllocator().MakeFinishedImage(Yuv420(kSize));
  const CameraId camera(nullptr, 0, 0);
  const auto align = std::make_shared<TnrAlignNode>("align", TnrAlignNodeSettings(), std::make_shared<IdleAligner>(),
                                                    nullptr, allocator, camera);
  align->tnr_input_image_size().Set(kSize);
  TnrMergeNodeSettings settings;
  settings.pipeline_info.pipeline_use_case = PipelineUseCase::kRealtime;
  const auto merge =
      std::make_shared<TnrMergeNode>("merge", settings, std::make_shared<IdleMerger>(), nullptr, allocator, camera);
  merge->max_frame_rate().Set(30);
  merge->input_image_size().Set(kSize);
  merge->tnr_input_image_format().Set(HalPixelFormat::YCBCR_420_888);
  FedNode aligning(
      align, {{align->align_map_loopback(), align->align_map()}, {align->noise_map_loopback(), align->noise_map()}});
  FedNode merging(merge, {{merge->merge_feedback_input(), merge->merge_feedback_output()}});

  const auto pyramids = std::make_shared<GaussianPyramidSet>(rig.NewPyramid({}, kSize));
  const auto alias_map = rig.NewBuffer(4096);
  alias_map->Signal(OkStatus());
  const auto stats = std::make_shared<TnrAlignStats>();
  stats->gp_input_resolution = stats->pre_scaler_output_size = kSize;
  stats->pre_scaler_crop = Rect(0, 0, kSize.width, kSize.height);
  stats->fence->Signal(OkStatus());
  const auto request = MakeFrontEndRequest(1);
  const auto frame = [&] {
    aligning.Put(align->request(), request).Put(align->alias_map(), alias_map).Put(align->stats(), stats);
    aligning.Put(align->gaussian_pyramid_set(), pyramids).Advance();
    const auto align_map = aligning.Sent(align->align_map()).back()->GetSharedPayload<AlignmentMap>();
    const auto noise_map = aligning.Sent(align->noise_map()).back()->GetSharedPayload<Buffer>();
    if (align_map.ok()) merging.Put(merge->align_map(), *align_map);  // the first frame has none
    if (noise_map.ok()) merging.Put(merge->noise_map(), *noise_map);
    merging.Put(merge->initial_image(), image).Put(merge->stats(), stats).Advance();
  };
  for (int i = 0; i < 3; ++i) frame();
  CHECK(!merging.Sent(merge->merge_feedback_output()).back()->IsFrameDrop()) << "it denoises";
  for (auto _ : state) frame();
  state.counters["copies"] = SecondsPerCall(200, frame) / (kShareOfReferenceImage * SecondsToCopyImage());
}
BENCHMARK(AlignAndMerge)->Iterations(1000)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace rezaz
