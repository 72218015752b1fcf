#include "rezaz/products/bench/aligner/bench_ml_aligner.h"

#include <algorithm>
#include <cstdint>
#include <utility>

#include "platform/algorithms/pixels/find_shift.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz_iq/z3_shared/ztnr/motion_vector_buffer.h"

namespace rezaz::bench {
namespace {

constexpr int kLevel = 2;

StatusOr<platform::Shift> FindShift(const ImagePyramid& current, const ImagePyramid& previous) {
  const Size size = current.GetLevelSize(kLevel);
  if (previous.GetLevelSize(kLevel) != size) return platform::Shift();
  ASSIGN_OR_RETURN(const int32_t stride, current.GetLevelStride(kLevel));
  ASSIGN_OR_RETURN(const auto current_level, current.GetBufferForLevel(kLevel));
  ASSIGN_OR_RETURN(const auto previous_level, previous.GetBufferForLevel(kLevel));
  const uint64_t bytes = uint64_t{static_cast<uint32_t>(stride)} * size.height;
  ASSIGN_OR_RETURN(const auto current_memory, current_level->Map(0, bytes, BufferAccessMode::kRead));
  ASSIGN_OR_RETURN(const auto previous_memory, previous_level->Map(0, bytes, BufferAccessMode::kRead));
  const platform::Shift shift = platform::FindShift({current_memory->GetData(), stride},
                                                    {previous_memory->GetData(), stride}, size.width, size.height);
  return platform::Shift{shift.x << kLevel, shift.y << kLevel};
}

class Context : public MlAlignerContext {
 public:
  Status Process(const MlAlignerInput& input, MlAlignerOutput& output) override {
    const auto previous = std::exchange(previous_, input.gaussian_pyramid);
    platform::Shift shift;
    if (previous != nullptr) {
      ASSIGN_OR_RETURN(shift, FindShift(*input.gaussian_pyramid, *previous));
    }
    const std::shared_ptr<Buffer>& buffer = output.alignment_map->GetBuffer();
    ASSIGN_OR_RETURN(const auto memory, buffer->Map(0, buffer->GetSize(), BufferAccessMode::kWrite));
    const uint32_t entry = MotionVector{.vertical = shift.y, .horizontal = shift.x}.IntoWord(0);
    std::fill_n(reinterpret_cast<uint32_t*>(memory->GetData()), buffer->GetSize() / sizeof(entry), entry);
    if (input.dump_options.buffer) {
      output.dump_data->buffer_holder_dumps.push_back(
          {StrCat("MlAligner_alignment_map_frame_", input.frame_number, ".dat"), buffer});
    }
    return OkStatus();
  }

  void Flush() override { previous_.reset(); }

 private:
  std::shared_ptr<const ImagePyramid> previous_;
};

}  // namespace

StatusOr<std::shared_ptr<MlAlignerContext>> BenchMlAligner::AcquireContext(std::shared_ptr<Allocator>) {
  return std::shared_ptr<MlAlignerContext>(std::make_shared<Context>());
}

}  // namespace rezaz::bench
