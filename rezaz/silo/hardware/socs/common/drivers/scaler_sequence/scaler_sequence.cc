/*
 * Plans how one batch passes through a shared enlarging stage and then, for each output, a
 * crop-and-scale stage and a reducing stage. Configure describes the buffers first, because the
 * input size and the list of chains come from them, then settles the shared stage, and last the
 * chains, which cut their crops out of whatever image that stage passes on. The steps hand their
 * results on through the members of the sequence, so their order matters. DebugStr and
 * PublishScalerSetting only read the finished plan.
 */
#include "rezaz/silo/hardware/socs/common/drivers/scaler_sequence/scaler_sequence.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <limits>
#include <utility>

#include "fmt/format.h"
#include "fmt/ostream.h"
#include "rezaz/api/math/size_utils.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/utils/rect_utils.h"
#include "rezaz/utils/scaler/scaler_utils.h"

namespace rezaz {
namespace {

constexpr Property<bool> kCheckBufferSize{"vendor.camera.debug.scaler_sequence_check_buffer_size", true,
                                          "false: a scaler is given buffers that are too small for their format"};

Rect Whole(Size size) { return {0, 0, size.width, size.height}; }

// The least aligned region about that centre which holds `roi`; none when `bounds` have no room for it.
std::optional<Rect> Enclose(const Rect& roi, Point center, const PixelAlignment& alignment, const Rect& bounds) {
  // Both half extents become multiples of this step, so the full extent is a multiple of twice the
  // step. With crop_start 2 and size 4 the step is 2: a region from 253 to 387 about 320 has half
  // extent 67, which grows to 68 and gives 252 to 388, 136 wide.
  const int32_t step = std::max(alignment.crop_start, (alignment.size + 1) / 2);
  const auto half = [&](int32_t start, int32_t end, int32_t middle) {
    // The longer side counts, since the centre need not be the exact middle of the region; taking
    // the shorter would cut off part of it.
    return static_cast<int32_t>(AlignUp(std::max(middle - start, end - middle), step));
  };
  const int32_t across = half(roi.left(), roi.right(), center.x), down = half(roi.top(), roi.bottom(), center.y);
  const Rect region(center.x - across, center.y - down, center.x + across, center.y + down);
  const bool fits = region.left() >= bounds.left() && region.top() >= bounds.top() &&
                    region.right() <= bounds.right() && region.bottom() <= bounds.bottom();
  return fits ? std::optional(region) : std::nullopt;
}

Status ValidateRoi(Size size, const Rect& roi) {
  // Right and bottom are exclusive, so a region may end exactly at the width and height. The crop
  // bounds go through this check as well.
  if (roi.left() < 0 || roi.top() < 0 || roi.right() > size.width || roi.bottom() > size.height) {
    return InvalidArgumentErrorBuilder() << "ROI " << roi << " exceeds image dimension " << Whole(size);
  }
  if (roi.left() >= roi.right() || roi.top() >= roi.bottom()) {
    return InvalidArgumentErrorBuilder() << "ROI " << roi << " is empty";
  }
  return OkStatus();
}

// The registers describe the first image; the others only have addresses of their own.
StatusOr<ScalerIoBuffer> Describe(const ScalerIoOptions& options, const std::vector<const Image*>& images,
                                  bool read_only, QmisClient* device) {
  // Read once per process; a later change of the property has no effect until restart.
  static const bool check_buffer_size = kCheckBufferSize.Get();
  ASSIGN_OR_RETURN(ScalerIoBuffer io, MakeScalerIoBuffer(options, *images.front()));
  // The first image is visited too: it matches itself, and its addresses have to come first for
  // dma_addresses to follow the order of the frames.
  for (const Image* image : images) {
    ASSIGN_OR_RETURN(const ScalerIoBuffer own, MakeScalerIoBuffer(options, *image));
    if (own.size != io.size || own.strides != io.strides || own.yuv_data_format != io.yuv_data_format ||
        own.compression != io.compression) {
      return InvalidArgumentErrorBuilder() << "The frames of a batch differ: " << images.front()->format().DebugStr()
                                           << " and " << image->format().DebugStr();
    }
    // Without a device the plan is complete except for its addresses, which is enough to compute
    // crops and sizes.
    if (device != nullptr) RETURN_IF_ERROR(AppendDmaAddresses(*image, *device, check_buffer_size, read_only, io));
  }
  return io;
}

// None: the chains can do without the first stage.
StatusOr<std::optional<float>> ChooseUpScalerRatio(const std::vector<float>& ratios, float highest,
                                                   const rezaz_api::Range<float>& of_chains) {
  constexpr std::optional<float> kBypass;
  // A first stage that cannot go beyond 1x has nothing to offer.
  if (highest == 1 || ratios.empty()) return kBypass;
  const auto [least, most] = std::ranges::minmax(ratios);
  // The first stage only enlarges, so it cannot help an output that is too small for the chains.
  if (least < of_chains.min) {
    return OutOfRangeError(
        fmt::format("Unable to down scale to {:f}x even with max CropAndScaler and DownScaler down scaling.", least));
  }
  if (most <= 1) return kBypass;
  // The most that all stages reach together: 2.5x before chains of 24x gives 60x, so 65x is
  // refused.
  if (most > highest * of_chains.max) {
    return OutOfRangeError(
        fmt::format("Unable to up scale to {:f}x even with max CropAndUpScaler and CropAndScaler up scaling.", most));
  }
  // Every output is larger than its crop, so the shared stage takes on as much as the smallest one
  // needs, and no chain has to shrink what was just enlarged. For 2x and 3x it picks 2x; for 3x
  // and 4x it stops at its own limit, say 2.5x. The quotient makes sure that the chains can cover
  // the rest.
  if (least > 1 && most / least <= of_chains.max) return std::optional(std::min(highest, least));
  // Otherwise the first stage does only what the chains cannot: 30x with chains of 24x leaves
  // 1.25x, while 20x leaves less than 1 and the stage is bypassed.
  const float needed = most / of_chains.max;
  if (needed <= 1) return kBypass;
  // Enlarging first makes the smallest output harder to reach, as its chain must now reduce to
  // least / needed. With 0.02x beside 48x the stage would double the image and leave 0.01x to that
  // chain.
  if (least >= of_chains.min * needed) return std::optional(needed);
  return OutOfRangeError(
      fmt::format("Unable to up scale to {:f}x and down scale to {:f}x at the same time.", most, least));
}

void AppendBuffer(std::string& text, std::string_view indent, std::string_view title, const ScalerIoBuffer& io) {
  const auto out = std::back_inserter(text);
  fmt::format_to(out, "{}-> {} {}x{}, format {}\n", indent, title, io.size.width, io.size.height,
                 static_cast<int32_t>(io.yuv_data_format));
  // Prints nothing for a plan made without a device or for an image without memory.
  for (size_t k = 0; k < io.dma_addresses.size(); ++k) {
    const auto& [header, frame] = io.dma_addresses[k];
    fmt::format_to(out, "{}-> frame[{}][{:#x}, {:#x}, {:#x}]\n", indent, k, frame[0], frame[1], frame[2]);
    if (io.compression == BufferCompression::kNone) continue;
    fmt::format_to(out, "{}-> header[{}][{:#x}, {:#x}]\n", indent, k, header[0], header[1]);
  }
}

void AppendCrop(std::string& text, std::string_view title, const Rect& crop) {
  // A crop that starts at the origin is left out even when it is smaller than the image, so a
  // missing line does not mean that nothing was cut.
  if (crop.left() == 0 && crop.top() == 0) return;
  text += fmt::format("{} at ({},{}) to {}x{}\n", title, crop.left(), crop.top(), crop.width(), crop.height());
}

void AppendScaling(std::string& text, std::string_view title, Size size) {
  text += fmt::format("{} scale to {}x{}\n", title, size.width, size.height);
}

}  // namespace

StatusOr<ScalerSequence> ScalerSequence::Configure(const ScalerStageSpecs& specs, const Options& options,
                                                   const ScalerBatch& batch, QmisClient* device) {
  // An empty batch or unequal frame counts are fatal, unlike bad regions or formats, which come
  // back as a status.
  CHECK(!batch.inputs.empty());
  CHECK_EQ(batch.inputs.size(), batch.outputs.size());
  ScalerSequence sequence;
  sequence.batch_size_ = batch.inputs.size();
  sequence.roi_ = batch.roi;
  // Must come first: it sets input_.size, which the region is checked against, and creates the
  // chains that both planning steps walk through.
  RETURN_IF_ERROR(sequence.DescribeBuffers(options.io, batch, device));
  RETURN_IF_ERROR(ValidateRoi(sequence.input_.size, batch.roi));
  if (batch.crop_bounds) RETURN_IF_ERROR(ValidateRoi(sequence.input_.size, *batch.crop_bounds));
  if (options.up_scaler_mode != CropAndUpScalerMode::kDisabled) {
    RETURN_IF_ERROR(sequence.PlanCropAndUpScaler(specs, options, batch.crop_bounds));
  }
  // Must come last: it reads crop_and_up_scaler_ to learn which image the chains receive. If the
  // first stage is disabled, its default bypass stands.
  RETURN_IF_ERROR(sequence.PlanChains(specs, options.crop_policy, batch.crop_bounds));
  return sequence;
}

Status ScalerSequence::DescribeBuffers(const ScalerIoOptions& options, const ScalerBatch& batch, QmisClient* device) {
  std::vector<const Image*> images;
  for (const auto& input : batch.inputs) images.push_back(input.get());
  ASSIGN_OR_RETURN(input_, Describe(options, images, /*read_only=*/true, device));

  for (size_t output = 0; output < batch.outputs.front().size(); ++output) {
    images.clear();
    for (const auto& of_frame : batch.outputs) {
      if (output < of_frame.size() && of_frame[output] != nullptr) images.push_back(of_frame[output].get());
    }
    // Absent in every frame: no chain is made and later outputs move up. With outputs {none, A,
    // none, B}, A is chain 0 and B is chain 1.
    if (images.empty()) continue;
    // An output must be present in all frames or in none, because one chain serves the whole batch
    // with one address entry per frame.
    if (images.size() != batch_size_) {
      return InvalidArgumentErrorBuilder()
             << "Output " << output << " has an image in only " << images.size() << " of " << batch_size_ << " frames";
    }
    ScalerChain& chain = chains_.emplace_back();
    ASSIGN_OR_RETURN(chain.output, Describe(options, images, /*read_only=*/false, device));
    // Noted here while the image is at hand; PlanChains carries it over when it fills in the rest
    // of the stage.
    chain.down_scaler.is_yuv420 =
        images.front()->format().GetChromaSubsampling() == ImageFormat::ChromaSubsampling::k420;
  }
  return OkStatus();
}

Status ScalerSequence::PlanCropAndUpScaler(const ScalerStageSpecs& specs, const Options& options,
                                           std::optional<Rect> bounds) {
  const ScalerSpec overall = CombineScalerSpecs(specs);
  const Point center = GetRoiCenter(roi_, input_.size, overall.alignment);
  const auto find_crop = [&](Size target, const PixelAlignment& alignment, const CropLimits& limits) -> StatusOr<Rect> {
    // Under kRoi the region is used as it stands, without alignment or fitting, here and for the
    // chains.
    if (options.crop_policy == ScalerCropPolicy::kRoi) return roi_;
    return FindValidRoi(roi_, center, target, alignment, limits, bounds);
  };

  for (const ScalerChain& chain : chains_) {
    const Size size = chain.output.size;
    // A provisional crop, used only to learn the ratio each output needs. PlanChains chooses the
    // final one, perhaps from the enlarged image.
    ASSIGN_OR_RETURN(const Rect crop, find_crop(size, overall.alignment,
                                                ComputeCropLimits(input_.size, size, overall.supported_scale_ratio)));
    global_scaling_ratios_.push_back(static_cast<float>(size.width) / crop.width());
    global_scaling_ratios_.push_back(static_cast<float>(size.height) / crop.height());
  }
  ASSIGN_OR_RETURN(
      const std::optional<float> chosen,
      ChooseUpScalerRatio(global_scaling_ratios_, specs.crop_and_up_scaler.supported_scale_ratio.max,
                          CombineScalerSpecs(specs.crop_and_scaler, specs.down_scaler).supported_scale_ratio));
  // The ratios stay recorded although the stage is bypassed.
  if (!chosen) return OkStatus();

  constexpr float kAnySize = std::numeric_limits<float>::max();
  Rect crop = roi_;
  if (options.crop_policy == ScalerCropPolicy::kFitRoi) {
    // The chains cut the region out of the enlarged image, whose pixels are finer.
    const PixelAlignment& own = specs.crop_and_up_scaler.alignment;
    // A region about the same centre that holds all of it is preferred, so that the chains can cut
    // finely inside it. Near an edge or tight bounds there may be no room, and then a crop is
    // fitted to the region's own shape.
    if (const auto around = Enclose(roi_, center, own, bounds.value_or(Whole(input_.size)))) {
      crop = *around;
    } else {
      ASSIGN_OR_RETURN(
          crop, find_crop({roi_.width(), roi_.height()}, own, {{0, 0}, {kAnySize, kAnySize}, Whole(input_.size)}));
    }
  }
  // Whole steps only: 2.5 becomes 2, and 1.25 becomes 1, which keeps the stage in use but leaves
  // the size as it is.
  const float ratio = options.up_scaler_mode == CropAndUpScalerMode::kInteger ? std::floor(*chosen) : *chosen;
  const auto enlarge = [&](int32_t length) {
    // The product is truncated and then rounded up to the alignment: 2.5 * 132 = 330 becomes 332
    // for a size alignment of 4. Width and height can thus end up with slightly different ratios.
    return static_cast<int32_t>(AlignUp(static_cast<int64_t>(ratio * length), overall.alignment.size));
  };
  crop_and_up_scaler_ = {false, input_.size, crop, {enlarge(crop.width()), enlarge(crop.height())}};
  return OkStatus();
}

// The second stage reduces as far as it can, and leaves the rest to the third.
Status ScalerSequence::PlanChains(const ScalerStageSpecs& specs, ScalerCropPolicy policy, std::optional<Rect> bounds) {
  const PixelAlignment alignment = CombineScalerSpecs(specs).alignment;
  const ScalerSpec of_chain = CombineScalerSpecs(specs.crop_and_scaler, specs.down_scaler);
  const bool enlarged = !crop_and_up_scaler_.bypass;
  const Size image = enlarged ? crop_and_up_scaler_.output_size : input_.size;
  RectF region = ToOrderedRectF(roi_);
  if (enlarged) {
    const Rect& taken = crop_and_up_scaler_.crop;
    // Taken from the real sizes of each axis, not from the chosen ratio, because of the rounding
    // of the output size.
    const float x = 1.f * image.width / taken.width(), y = 1.f * image.height / taken.height();
    // Moves the region into the pixels of the enlarged image: with a crop from 252, a region from
    // 253 and a factor of 2.5, it starts at 2.5. The limits keep it inside when the crop does not
    // hold the whole region.
    region = RectF(std::max(0.f, x * (roi_.left() - taken.left())), std::max(0.f, y * (roi_.top() - taken.top())),
                   std::min<float>(image.width, x * (roi_.right() - taken.left())),
                   std::min<float>(image.height, y * (roi_.bottom() - taken.top())));
  }
  // Once the first stage has made its cut, only the alignment of the chain's own stages still
  // matters.
  const Point center = GetRoiCenter(region, image, enlarged ? of_chain.alignment : alignment);
  if (enlarged) bounds.reset();  // they count in the input, and the first stage has kept them

  const auto reduce = [&](int32_t crop, int32_t target) {
    const auto least = static_cast<int32_t>(specs.crop_and_scaler.supported_scale_ratio.min * crop);
    // A target within reach is met directly and needs no third stage. Otherwise the second stage
    // goes to its limit: a crop of 4010 at a minimum of 0.25 gives 1002, aligned down to 1000 for
    // a target of 640.
    return target >= least ? target : static_cast<int32_t>(AlignDown(least, alignment.size));
  };
  for (ScalerChain& chain : chains_) {
    const Size target = chain.output.size;
    // After an enlargement under kRoi the region is already cut out, so the whole image is what
    // remains of it.
    Rect crop = enlarged ? Whole(image) : roi_;
    if (policy == ScalerCropPolicy::kFitRoi) {
      ASSIGN_OR_RETURN(crop, FindValidRoi(region, center, target, of_chain.alignment,
                                          ComputeCropLimits(image, target, of_chain.supported_scale_ratio), bounds));
    }
    const Size between{reduce(crop.width(), target.width), reduce(crop.height(), target.height)};
    chain.crop_and_scaler = {crop, between};
    // Bypassed only if both axes are met; one axis that falls short engages the third stage for
    // both. Its output size is set even in bypass, and PublishScalerSetting relies on that.
    chain.down_scaler = {between == target, between, target, chain.down_scaler.is_yuv420};
  }
  return OkStatus();
}

// Stages in bypass are left out, so the text shows only the steps that change the image.
std::string ScalerSequence::DebugStr() const {
  std::string text = fmt::format("Scaler sequence matrix (1x{}): roi {}\n", chains_.size(), fmt::streamed(roi_));
  AppendBuffer(text, "", "Input", input_);
  if (!crop_and_up_scaler_.bypass) {
    AppendCrop(text, "-> crop_and_upscaler crop", crop_and_up_scaler_.crop);
    AppendScaling(text, "-> crop_and_upscaler", crop_and_up_scaler_.output_size);
  }
  for (size_t k = 0; k < chains_.size(); ++k) {
    const auto& [crop_and_scaler, down_scaler, output] = chains_[k];
    text += fmt::format(" -> chain[{}]\n", k);
    AppendCrop(text, "  -> crop", crop_and_scaler.crop);
    AppendScaling(text, "  -> crop_and_scaler", crop_and_scaler.output_size);
    if (!down_scaler.bypass) AppendScaling(text, "  -> downscaler", down_scaler.output_size);
    AppendBuffer(text, "  ", "output size", output);
  }
  return text;
}

void PublishScalerSetting(const ScalerSequence& sequence, std::string_view key, CamDataDump& dump) {
  auto setting = std::make_shared<ScalerSettingMetadata>();
  for (const ScalerChain& chain : sequence.chains()) {
    setting->crops.push_back(chain.crop_and_scaler.crop);
    setting->output_sizes.push_back(chain.down_scaler.output_size);
    setting->formats.push_back(static_cast<int32_t>(chain.output.yuv_data_format));
  }
  setting->up_scaler_crop = sequence.crop_and_up_scaler().crop;
  setting->up_scaler_output_size = sequence.crop_and_up_scaler().output_size;
  const ScalerIoBuffer& input = sequence.input();
  // An input without addresses may carry the default kYuyv, which would be misleading in the dump.
  if (!input.dma_addresses.empty()) setting->input_format = static_cast<int32_t>(input.yuv_data_format);
  setting->roi = sequence.roi();
  dump.tuning_records.push_back({std::string(key), std::move(setting)});
}

}  // namespace rezaz
