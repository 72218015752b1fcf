#include "rezaz/core/bench/raw_correction_node.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/core/node_utils/output_images.h"
#include "rezaz_iq/z3_shared/protos/lsc_tables.pb.h"

namespace rezaz::bench {
namespace {

constexpr auto kSingleExposure = rezaz_api::ExposureMode::kSingleExposure;
constexpr int kSensorBits = 10;
constexpr int kOutputBits = 14;
constexpr float kWhite = (1 << kOutputBits) - 1;
constexpr float kLowest = -4096;  // noise lies below black, too; without it dark things turn purple
constexpr std::string_view kShadingBlock[] = {"LscTuning"};

enum Channel { kR, kGr, kGb, kB };
// By how many of a pixel's row and column are odd: the row counts twice.
constexpr std::array<Channel, 4> kChannels[] = {
    {kB, kGb, kGr, kR}, {kGb, kB, kR, kGr}, {kGr, kR, kB, kGb}, {kR, kGr, kGb, kB}};

struct Correction {
  std::array<Channel, 4> channels;
  std::array<float, 4> offsets;  // these two by the same position
  std::array<float, 4> gains;
  const zeruzeve::LscTables* shading;  // null: none
};

StatusOr<Correction> MakeCorrection(const Image& raw, const CameraMetadata& result, const WhiteBalanceConfig& balance,
                                    float gain, const TuningBlock* shading) {
  const std::optional<ColorFilterArrangement> order = raw.GetSideband().color_filter_arrangement;
  if (!order || static_cast<size_t>(*order) >= std::size(kChannels)) return InvalidArgumentError("No Bayer image");
  const auto black_levels = result.GetEntryData<float>(ANDROID_SENSOR_DYNAMIC_BLACK_LEVEL);
  if (black_levels.size() != 4) return InvalidArgumentError("The frame's result has no black level");

  Correction correction = {.channels = kChannels[static_cast<size_t>(*order)]};
  const std::array<float, 4> white_balance = {balance.r, balance.g_even, balance.g_odd, balance.b};
  for (int position = 0; position < 4; ++position) {
    const float black = black_levels[position] * (1 << (kOutputBits - kSensorBits));
    if (!(black < kWhite)) return InvalidArgumentError("The black level leaves no range");
    correction.offsets[position] = -black;
    correction.gains[position] = kWhite / (kWhite - black) * gain * white_balance[correction.channels[position]];
  }
  const auto mode = result.GetFirst<uint8_t>(ANDROID_SHADING_MODE);
  const auto* const block = dynamic_cast<const LscTuningBlock*>(shading);
  const bool shades = block != nullptr && block->GetEnable() && mode != ANDROID_SHADING_MODE_OFF;
  correction.shading = shades ? &block->GetLscTables() : nullptr;
  return correction;
}

// The gains of one colour along an image row, between the nodes of a grid whose outer ones lie on the edges.
class ShadingRow {
 public:
  ShadingRow(const zeruzeve::LscTables& tables, Size image) : tables_(tables), image_(image), row_(image.width, 1.f) {}

  const std::vector<float>& Interpolate(Channel channel, int y) {
    const std::array tables = {&tables_.lsc_grid_gain_r(), &tables_.lsc_grid_gain_gr(), &tables_.lsc_grid_gain_gb(),
                               &tables_.lsc_grid_gain_b()};
    const auto& gains = *tables[channel];
    const int columns = tables_.width(), rows = tables_.height();
    if (columns < 2 || rows < 2 || gains.size() < columns * rows) return row_;
    const float position = static_cast<float>(y) * (rows - 1) / std::max(image_.height - 1, 1);
    const int above = std::min(static_cast<int>(position), rows - 2);
    const auto node = [&](int x) {
      const float first = gains[above * columns + x], second = gains[(above + 1) * columns + x];
      return first + (second - first) * (position - above);
    };
    const float step = static_cast<float>(columns - 1) / std::max(image_.width - 1, 1);
    int left = -1;
    float start = 1, rise = 0;
    for (int x = 0; x < image_.width; ++x) {
      const int interval = std::min(static_cast<int>(x * step), columns - 2);
      if (interval != left) {
        left = interval;
        start = node(left);
        rise = node(left + 1) - start;
      }
      row_[x] = start + rise * (x * step - left);
    }
    return row_;
  }

 private:
  const zeruzeve::LscTables& tables_;
  const Size image_;
  std::vector<float> row_;
};

// Four pixels take five bytes; the last has their lowest bits.
int Unpack(const uint8_t* row, int x) {
  const uint8_t* const group = row + ptrdiff_t{x / 4} * 5;
  return group[x % 4] << 2 | (group[4] >> 2 * (x % 4) & 3);
}

Status CorrectImage(const Image& raw, const Correction& correction, const Image& corrected) {
  ASSIGN_OR_RETURN(const auto from, Image::MappedImage::Make(raw));
  ASSIGN_OR_RETURN(const auto to, Image::MappedImage::Make(corrected, BufferAccessMode::kWrite));
  const Size size = raw.GetSize();
  const std::vector<float> flat(size.width, 1.f);
  std::optional<ShadingRow> even, odd;
  if (correction.shading != nullptr) even.emplace(*correction.shading, size), odd.emplace(*correction.shading, size);
  for (int y = 0; y < size.height; ++y) {
    const uint8_t* const in = from->GetPointer(0) + ptrdiff_t{y} * from->format().components()[0].row_stride_bytes;
    auto* const out =
        reinterpret_cast<uint16_t*>(to->GetPointer(0) + ptrdiff_t{y} * to->format().components()[0].row_stride_bytes);
    const int first = y % 2 * 2;
    const std::vector<float>* const shading[] = {even ? &even->Interpolate(correction.channels[first], y) : &flat,
                                                 odd ? &odd->Interpolate(correction.channels[first + 1], y) : &flat};
    for (int x = 0; x < size.width; ++x) {
      const int position = first + x % 2;
      const float value = ((Unpack(in, x) << (kOutputBits - kSensorBits)) + correction.offsets[position]) *
                          correction.gains[position] * (*shading[x % 2])[x];
      out[x] = static_cast<int16_t>(std::lround(std::clamp(value, kLowest, kWhite)));
    }
  }
  return OkStatus();
}

}  // namespace

RawCorrectionNode::RawCorrectionNode(std::string_view name, std::shared_ptr<TuningController> tuning_controller,
                                     std::shared_ptr<Allocator> allocator, Size size, bool has_lsc_tuning)
    : Node(name, /*instance_parallelizable=*/false, std::move(allocator)),
      tuning_controller_(std::move(tuning_controller)),
      corrected_image_set_(
          "corrected_image_set", raw_image_,
          FrameTypePattern::ForImageSet(kSingleExposure, FrameTypePattern::Formats{HalPixelFormat::RAW16}, size.width,
                                        size.height)
              .AddTransport(BufferTransport::kDmaBuf)) {
  AddInputGroup(EnabledInputs({{&raw_image_},
                               {&metadata_},
                               {&white_balance_config_},
                               {&tuning_point_set_},
                               {&lsc_tuning_, has_lsc_tuning}}),
                {&corrected_image_set_, &applied_gain_set_});
}

Status RawCorrectionNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, raw_image_);
  return run.Finish(Correct(run));
}

StatusOr<std::shared_ptr<const TuningBlock>> RawCorrectionNode::GetShading(const NodeRun& run) const {
  if (std::shared_ptr<const TuningBlock> shading = run.GetShared(lsc_tuning_)) return shading;
  ASSIGN_OR_RETURN(const auto bundle, tuning_controller_->CreateTuningBundleAndInterpolate(
                                          run.Get(tuning_point_set_)->GetPrimaryExposure(), kShadingBlock));
  return bundle != nullptr ? bundle->GetBlock(kShadingBlock[0]) : nullptr;
}

Status RawCorrectionNode::Correct(NodeRun& run) {
  constexpr float kUnitBoost = 100;
  const Image* const raw = run.Get(raw_image_);
  const Metadata* const result = run.Get(metadata_);
  const WhiteBalanceConfig* const balance = run.Get(white_balance_config_);
  if (raw == nullptr || result == nullptr || balance == nullptr || run.Get(tuning_point_set_) == nullptr) {
    return OkStatus();
  }
  const CameraMetadata& metadata = *result->GetMetadata();
  const float gain =
      metadata.GetFirst<int32_t>(ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST).value_or(kUnitBoost) / kUnitBoost;
  ASSIGN_OR_RETURN(const auto shading, GetShading(run));
  ASSIGN_OR_RETURN(const Correction correction, MakeCorrection(*raw, metadata, *balance, gain, shading.get()));

  OutputImages images(*GetAllocator(), "RawCorrectionNode::ProcessInput");
  ASSIGN_OR_RETURN(const ImageFormat format, ImageFormat::Make(raw->GetSize(), HalPixelFormat::RAW16));
  ASSIGN_OR_RETURN(const AllocationFlags flags, corrected_image_set_.frame_type_pattern().CheckAllocationFlags());
  ASSIGN_OR_RETURN(const auto corrected, images.Allocate({format, flags}, raw->GetSideband()));
  RETURN_IF_ERROR(images.Complete(CorrectImage(*raw, correction, *corrected)));
  run.Send(corrected_image_set_, RawImageSet(ExposureSetBase<std::shared_ptr<Image>>(kSingleExposure, {corrected})));
  run.Send(applied_gain_set_, AppliedGainSet(ExposureSetBase<float>(kSingleExposure, {gain})));
  return OkStatus();
}

}  // namespace rezaz::bench
