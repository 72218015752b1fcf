// The scalers behind the Bayer downscaler: one for the small linear RGB image, and one with three YUV outputs. Each may
// halve its input, then crops it and scales it down by at most 4. Both read the downscaler's ratio from its group.

#include <algorithm>

#include "rezaz/api/strings/format.h"
#include "rezaz/silo/hardware/socs/common/drivers/z3aa_lmp_stats_common.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/blocks/block_utils.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/blocks/z3aa_blocks.h"
#include "rezaz/utils/normalized_rect.h"

namespace rezaz {
namespace {

constexpr Size kMinRgbOutput = {64, 48};
constexpr Size kMaxRgbOutput = {256, 192};
// A step is the number of source pixels per output pixel, with kScalerUnitStep standing for 1, so
// this is a reduction to a quarter.
constexpr uint32_t kMaxStep = 4 * kScalerUnitStep;
constexpr uint32_t kScalerLuts[kZ3aaNumYuvOutputs] = {z3aa::kScalerLut0, z3aa::kScalerLut1, z3aa::kScalerLut2};

Size GetBdsOutput(const Z3aaBlockJob& job) {
  // The block that owns this group must be configured before either scaler, or the size would come
  // from a stale exponent.
  const int exponent = job.record.values.bayer.wbg_bds_motion.bds.GetSwBdsParamDownscale();
  return DivideSize(job.bayer_size(), GetBdsRatio(exponent));
}

ScalerGeometry MakeGeometry(Size input, Size output) {
  // The 64-bit `from` keeps the product from overflowing. An output of 0 gives step 0 instead of a
  // division by zero; 640 to 320 gives two units.
  const auto step = [](int64_t from, int32_t to) -> uint32_t { return to > 0 ? from * kScalerUnitStep / to : 0; };
  return {step(input.width, output.width), step(input.height, output.height), input, output};
}

const ScalerCoefficients& GetDefaultCoefficients() {
  // Coefficients for a ratio of 1, computed at the first call and shared by all default frames
  // afterwards.
  static const ScalerCoefficients kTable = ComputeScalerCoefficients(MakeGeometry({1, 1}, {1, 1}));
  return kTable;
}

void CheckOutputSize(Size size, int32_t min_width, int32_t max_width) {
  const Status status = CheckScalerOutputSize(size.width, size.height, min_width, max_width);
  // A bad size stops the process, unlike the other limits here, which return a status. Requests
  // must therefore be checked before they reach a Configure.
  CHECK(status.ok()) << "Scaler output is not valid. Status: " << status;
}

StatusOr<Size> Halve(Size bds_output, std::string_view who_needs) {
  // Halving has to be exact on both axes, so 1000 x 750 becomes 500 x 375 while a width of 1001 is
  // refused. The caller's phrase opens the message.
  if (bds_output.width % 2 != 0)
    return InvalidArgumentErrorBuilder() << who_needs << " but BDS output width " << bds_output.width
                                         << " is not even.";
  if (bds_output.height % 2 != 0)
    return InvalidArgumentErrorBuilder() << who_needs << " but BDS output height " << bds_output.height
                                         << " is not even.";
  return DivideSize(bds_output, 2);
}

// Tells an image, which is not shared yet, the part of its source that the scaler really takes.
void NarrowCropRegion(Image* image, const NormalizedCrop& taken) {
  if (image == nullptr) return;
  Image::Sideband sideband = image->GetSideband();
  // The image may itself show only a part of a larger one, so the new crop is applied within the
  // region it already has. The rest of the sideband is carried over unchanged.
  sideband.crop_region = CropAgain(sideband.crop_region.value_or(NormalizedCrop()), taken);
  image->SetSideband(std::move(sideband));
}

// The hardware needs this scaler running even when nobody takes its output.
struct Z3aaRgbScaler {
  // Looks only at the registers, so it serves configured and default frames alike. It must run
  // after SetGeometry has filled them.
  static Status CheckScalerConstraints(const RgbScalerConfigValue& group) {
    const int width = group.GetSwScaleDstWidthRgb();
    const int height = group.GetSwScaleDstHeightRgb();
    if (width < kMinRgbOutput.width || width > kMaxRgbOutput.width || height < kMinRgbOutput.height ||
        height > kMaxRgbOutput.height) {
      return OutOfRangeError(fmt::format("RGB scaler output dimensions is out of range: {}, {}", width, height));
    }
    const int left = group.GetSwRgbScalerCropLeft(), right = group.GetSwRgbScalerCropRight();
    const int top = group.GetSwRgbScalerCropTop(), bottom = group.GetSwRgbScalerCropBottom();
    // The limit applies to what is left after cropping: a source 1000 wide with margins of 100 on
    // each side counts as 800.
    if (group.GetSwScaleSrcWidthRgb() - left - right > kRgbScalerMaxInput.width ||
        group.GetSwScaleSrcHeightRgb() - top - bottom > kRgbScalerMaxInput.height) {
      return OutOfRangeError(
          fmt::format("RGB scaler input dimensions is out of range: {}, {} with crop x: {}, {}, and crop y: {}, {}",
                      group.GetSwScaleSrcWidthRgb(), group.GetSwScaleSrcHeightRgb(), left, right, top, bottom));
    }
    const uint32_t horizontal = group.GetSwHorScaleFactorRgb();
    const uint32_t vertical = group.GetSwVerScaleFactorRgb();
    // The smaller step catches enlargement, and also the 0 that MakeGeometry returns for an empty
    // output; the larger one catches reductions beyond 4.
    if (std::min(horizontal, vertical) >= kScalerUnitStep && std::max(horizontal, vertical) <= kMaxStep)
      return OkStatus();
    return OutOfRangeError(
        fmt::format("RGB scaler scaling ratio is out of range: HW Values {}, {} = Scale factor {:1.4f}x, {:1.4f}x",
                    horizontal, vertical, 1.0 * horizontal / kScalerUnitStep, 1.0 * vertical / kScalerUnitStep));
  }

  static ScalerGeometry SetGeometry(RgbScalerConfigValue& group, Size source, const ScalerPixelCrop& crop,
                                    Size output) {
    // The steps follow from the cropped size, not from the source, whose full size is registered
    // along with the margins.
    const ScalerGeometry geometry = MakeGeometry(crop.size, output);
    group.SetSwScaleSrcWidthRgb(source.width);
    group.SetSwScaleSrcHeightRgb(source.height);
    group.SetSwRgbScalerCropLeft(crop.left);
    group.SetSwRgbScalerCropRight(crop.right_margin);
    group.SetSwRgbScalerCropTop(crop.top);
    group.SetSwRgbScalerCropBottom(crop.bottom_margin);
    group.SetSwScaleDstWidthRgb(output.width);
    group.SetSwScaleDstHeightRgb(output.height);
    group.SetSwHorScaleFactorRgb(geometry.horizontal_step);
    group.SetSwVerScaleFactorRgb(geometry.vertical_step);
    // Bypass needs both axes to match; Configure turns away frames where just one does.
    group.SetSwRgbScalerBypass(crop.size == output);
    return geometry;
  }

  static void SetDefaults(RgbScalerConfigValue& group, const Z3aaRequirements& requirements) {
    const Size input = requirements.bayer_input_size;
    const Size source = DivideSize(input, GetBdsRatio(DefaultBdsDownsampleRatio(input)));
    group.SetSwInputScaleRgb(true);
    // Takes the whole source and limits the output to 256 x 192, rounding odd sizes down: a source
    // of 201 x 151 gives 200 x 150.
    SetGeometry(group, source, {.size = source},
                {std::min(source.width, kMaxRgbOutput.width) & ~1, std::min(source.height, kMaxRgbOutput.height) & ~1});
  }

  static Status Configure(RgbScalerConfigValue& group, const Z3aaFrame& frame, Z3aaBlockJob& job) {
    const Size output = {frame.rgb_scaler.width, frame.rgb_scaler.height};
    CheckOutputSize(output, kMinRgbOutput.width, kMaxRgbOutput.width);
    Size source = GetBdsOutput(job);
    const Size unbinned = ComputeScalerCrop(source, frame.rgb_scaler.crop).size;
    // Decided by the cropped size, so a small crop of a large image keeps its full resolution.
    group.SetSwBinningEnable(unbinned.width > kRgbScalerMaxInput.width || unbinned.height > kRgbScalerMaxInput.height);
    if (group.GetSwBinningEnable()) {
      ASSIGN_OR_RETURN(source, Halve(source, "Rgb scaler needs binning"));
    }

    // Computed anew, because binning may have halved the source and the first crop was in unbinned
    // pixels.
    const ScalerPixelCrop crop = ComputeScalerCrop(source, frame.rgb_scaler.crop);
    // Both axes may be at ratio 1, which is the bypass, or neither. A crop of 256 x 384 for an
    // output of 256 x 192 is refused because only its width matches.
    if ((crop.size.width == output.width) != (crop.size.height == output.height))
      return InvalidArgumentError("Scaling ratio cannot be 1.");
    const ScalerGeometry geometry = SetGeometry(group, source, crop, output);
    // Comes before the image and the table are touched, so a frame that fails here leaves both as
    // they were.
    RETURN_IF_ERROR(CheckScalerConstraints(group));
    NarrowCropRegion(job.record.outputs.scaled_rgb.get(), MakeNormalizedCrop(source, crop, 0, 0));
    if (!group.GetSwRgbScalerBypass())
      job.WriteTable("rgb_scaler_lut", z3aa::kRgbScalerLut, ComputeScalerCoefficients(geometry));
    return OkStatus();
  }

  static Status ConfigureFromRegisters(RgbScalerConfigValue& group, Z3aaBlockJob& job) {
    RETURN_IF_ERROR(CheckScalerConstraints(group));
    if (!group.GetSwRgbScalerBypass()) job.WriteTable("rgb_scaler_lut", z3aa::kRgbScalerLut, GetDefaultCoefficients());
    return OkStatus();
  }
};

// Its chroma is 4:2:2; the output formatters drop the rows.
struct Z3aaScaler {
  static void SetSource(ScalerConfigValue& group, Size size) {
    group.SetSwScaleSrcWidth(size.width);
    group.SetSwScaleSrcHeight(size.height);
    // Only the width is halved for chroma: luma of 1000 x 750 goes with chroma of 500 x 750.
    group.SetSwScaleSrcWidthCh(size.width / 2);
    group.SetSwScaleSrcHeightCh(size.height);
  }

  // It never scales up.
  static ScalerGeometry SetOutput(ScalerConfigValue& group, int i, Size input, Size output) {
    ScalerGeometry geometry = MakeGeometry(input, output);
    // Raises a step below one unit, such as the half unit that 320 to 640 would give, and the 0 of
    // an empty output.
    geometry.horizontal_step = std::max(geometry.horizontal_step, kScalerUnitStep);
    geometry.vertical_step = std::max(geometry.vertical_step, kScalerUnitStep);
    group.SetSwYuvScalerBypass(i, input == output);
    group.SetSwScaleDstWidth(i, output.width);
    group.SetSwScaleDstHeight(i, output.height);
    group.SetSwScaleDstWidthCh(i, output.width / 2);
    group.SetSwScaleDstHeightCh(i, output.height);
    group.SetSwHorScaleFactor(i, geometry.horizontal_step);
    group.SetSwVerScaleFactor(i, geometry.vertical_step);
    return geometry;
  }

  static void SetDefaults(ScalerConfigValue& group, const Z3aaRequirements& requirements) {
    // Every output starts with the size of this quarter-size source, which makes its step one unit
    // and turns its bypass on.
    const Size size = DivideSize(requirements.bayer_input_size, 4);
    SetSource(group, size);
    for (int i = 0; i < kZ3aaNumYuvOutputs; ++i) SetOutput(group, i, size, size);
  }

  static void EnableOutput(ScalerConfigValue& group, int i, const Z3aaYuvScalerOutput& settings, Size source,
                           Z3aaBlockJob& job) {
    const ScalerPixelCrop crop = ComputeScalerCrop(source, settings.crop);
    // A crop of 641 x 481 is taken as 640 x 480: the spare column and row join the right and
    // bottom margins, and the steps are computed from the even size. Margins and steps must use
    // the same size, or the scaler would read past its crop.
    const Size odd = {crop.size.width % 2, crop.size.height % 2};  // left out
    group.SetSwInputScale(i, true);
    group.SetSwYuvScalerCropLeft(i, crop.left);
    group.SetSwYuvScalerCropRight(i, crop.right_margin + odd.width);
    group.SetSwYuvScalerCropTop(i, crop.top);
    group.SetSwYuvScalerCropBottom(i, crop.bottom_margin + odd.height);
    const ScalerGeometry geometry = SetOutput(group, i, {crop.size.width - odd.width, crop.size.height - odd.height},
                                              Size(settings.width, settings.height));
    job.WriteTable("scaler_lut", kScalerLuts[i], ComputeScalerCoefficients(geometry));
    // The odd column and row are passed along, so the region noted on the image matches the pixels
    // that were scaled.
    if (const auto& images = job.record.outputs.scaled_yuv)
      NarrowCropRegion((*images)[i].get(), MakeNormalizedCrop(source, crop, odd.width, odd.height));
  }

  static Status Configure(ScalerConfigValue& group, const Z3aaFrame& frame, Z3aaBlockJob& job) {
    const ScalerOutputRequests requests = GetScalerChainRequest(frame).yuv;
    for (const ScalerOutputRequest& request : requests)
      CheckOutputSize(request.size, IsZ3aaPro() ? 2 : 64, job.bayer_size().width);
    Size source = GetBdsOutput(job);
    // The three outputs share one source, so a single downsample factor has to suit all requests
    // and is settled before any output is set up.
    ASSIGN_OR_RETURN(const int downsample, FindYuvDownsample(source, requests, /*full_frame=*/false));
    if (downsample > 1) {
      ASSIGN_OR_RETURN(source, Halve(source, "Scaler needs downsample"));
    }
    group.SetSwYuvDownsample(downsample > 1);
    SetSource(group, source);
    for (int i = 0; i < kZ3aaNumYuvOutputs; ++i) {
      // A disabled output keeps its default registers, and its coefficient table isn't sent.
      if (frame.yuv_scalers[i].enabled) EnableOutput(group, i, frame.yuv_scalers[i], source, job);
    }
    return OkStatus();
  }

  static Status ConfigureFromRegisters(ScalerConfigValue&, Z3aaBlockJob& job) {
    // A default frame loads all three tables, whichever outputs are on; WriteTable drops those
    // that the shadow set already holds.
    for (const uint32_t table : kScalerLuts) job.WriteTable("scaler_lut", table, GetDefaultCoefficients());
    return OkStatus();
  }
};

}  // namespace

const Z3aaBlock kZ3aaRgbScaler =
    MakeZ3aaBlock<Z3aaRgbScaler, &ShadeletCsrConfigValue::rgb_scaler>("z3aa-rgb-scaler", z3aa::kRgbScaler);
const Z3aaBlock kZ3aaScaler = MakeZ3aaBlock<Z3aaScaler, &ShadeletCsrConfigValue::scaler>("z3aa-scaler", z3aa::kScaler);

}  // namespace rezaz
