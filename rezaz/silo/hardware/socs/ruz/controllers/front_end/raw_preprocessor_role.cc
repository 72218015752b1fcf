/*
 * Programs one window of raw pre-processing and answers two side queries. Process enters the
 * shared context's ProgramWindow, where Program builds the IPP configuration from the inputs and
 * the interpolated tuning, hands the raw image to the IPP, runs the PDP and lets the CSI's write
 * DMA take the output images, in that order. The outcome then goes to the raw image's fence. The
 * class keeps no state between windows, so what a frame gets depends on its inputs, its tuning
 * point and the hardware in use.
 */
#include "rezaz/silo/hardware/socs/ruz/controllers/front_end/raw_preprocessor_role.h"

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/enum.h"
#include "rezaz/memory/two_stage_software_fence_helper.h"

namespace rezaz {
namespace {

// SensorGammaTuning has to stay first, because the list of required blocks is made by dropping the
// first entry. A bundle without it is accepted.
constexpr std::string_view kTuningBlocks[] = {"SensorGammaTuning", "BlcTuning", "LscTuning", "DpcTuning",
                                              "DisparityTuning"};
constexpr auto kRequiredBlocks = std::span(kTuningBlocks).subspan(1);

}  // namespace

// This pre-processor takes one exposure.
Status RawPreprocessorRole::Process(std::span<const RawPreprocessorInputs> inputs,
                                    std::span<const int64_t> frame_numbers, std::span<RawPreprocessorOutputs> outputs) {
  // One exposure means that the first input and the first output are used. The frame numbers are
  // different: the whole span goes on to the CSI, while the window and the PDP go by the first.
  CHECK(!inputs.empty());
  CHECK(!outputs.empty());
  CHECK(!frame_numbers.empty());
  CHECK(inputs[0].raw_image != nullptr);
  const Status status = context_->ProgramWindow(
      "RawPp", inputs[0].target, frame_numbers[0],
      [&](const CameraHardware::Use& use) { return Program(use, inputs[0], frame_numbers, outputs[0]); });
  // The fence gets the status whether programming worked or not, so that whoever waits for the
  // image learns of a failure too. If signalling itself fails, that is logged at most once a
  // second and the caller still receives the status of the programming.
  if (const Status signalled = TwoStageSoftwareFenceHelper::SignalReadyToStart(*inputs[0].raw_image, status);
      !signalled.ok()) {
    LOG_EVERY_N_SEC(WARNING, 1) << signalled << "RuzFrontendContext: Failed to signal ready-to-process fence";
  }
  return status;
}

// Fills the configuration from the frame's settings, then adds the tuning. `white_balance_gains`
// points into `input`, so the configuration must not outlive it.
StatusOr<IppRawConfig> RawPreprocessorRole::MakeIppConfig(const RawPreprocessorInputs& input) const {
  IppRawConfig config{.sensor_bit_depth = sensor_bit_depth_,
                      .digital_gain = input.isp_gain,
                      .white_balance_gains = &input.white_balance_config,
                      .lsc_override = input.factored_lsc_tuning,  // the residual is left to tone mapping
                      .hold_offsets = input.settings.black_level_lock,
                      .shading_mode = EnumToValue(input.settings.shading_mode),
                      .hot_pixel_mode = EnumToValue(input.settings.hot_pixel_mode),
                      .sensor_gamma_enable = static_cast<uint32_t>(input.settings.tonemap_mode),
                      .frame_duration = input.target.frame_duration};
  // No tuning point is no error here: the configuration goes out without a bundle.
  // GetDynamicBlackLevel refuses the same case.
  if (input.tuning_point == nullptr) return config;
  ASSIGN_OR_RETURN(config.tuning_bundle, context_->Interpolate(input.tuning_point, kTuningBlocks));
  // Interpolation can succeed and still lack a block, so the four required ones are looked up by
  // name. One that is missing fails the window before the IPP is given the image.
  for (const std::string_view name : kRequiredBlocks) {
    if (config.tuning_bundle->GetBlock(name) == nullptr) {
      return UnavailableErrorBuilder() << "Front end controller get " << name << " failed when RawPP Process";
    }
  }
  return config;
}

Status RawPreprocessorRole::Program(const CameraHardware::Use& use, const RawPreprocessorInputs& input,
                                    std::span<const int64_t> frame_numbers, RawPreprocessorOutputs& output) const {
  // Without a CSI stream there is nothing to store the images with, so the window ends as in
  // standby before tuning is interpolated.
  if (use->raw_preprocessing_csi == nullptr) return InStandbyError();
  drivers().ipp->CompareCounts(use->ipp, drivers().csi->GetLatestStart(use->raw_preprocessing_csi));
  const Time tuning_start = Now();
  ASSIGN_OR_RETURN(const IppRawConfig config, MakeIppConfig(input));

  const Time ipp_start = Now();
  // Starts out as what was requested. The driver gets it by reference, and what it holds after the
  // call is reported as the applied settings.
  IppRawOutput applied{.hold_offsets = config.hold_offsets,
                       .applied_shading_mode = config.shading_mode,
                       .applied_hot_pixel_mode = config.hot_pixel_mode,
                       .dump_data = output.dump_options.any() ? &output.dump : nullptr};
  Status status = drivers()
                      .ipp
                      ->ProcessRaw(use->ipp, input.target.frame_count, *input.raw_image, config,
                                   static_cast<int32_t>(output.images.size()), applied)
                      .status();
  const Time pdp_start = Now();
  // The PDP and the CSI run only if what came before succeeded, so no image is stored for a window
  // that the IPP refused.
  if (status.ok()) status = context_->RunPdp(use->raw_preprocessing_pdp, frame_numbers[0]);
  const Time csi_start = Now();
  if (status.ok()) {
    status = drivers()
                 .csi
                 ->ProcessZslWdma(use->raw_preprocessing_csi, output.images, frame_numbers, input.target.frame_count,
                                  input.target.frame_duration)
                 .status();
  }
  // For this code the message gains the time each stage took. A stage that was skipped shows next
  // to nothing: if the IPP returned it, the PDP and CSI times are close to zero. This return also
  // leaves the applied settings and the black level of `output` as they were, whereas other errors
  // fall through and fill them in.
  if (status.code() == StatusCode::kNotFound) {
    return StatusBuilder(status) << "Tuning took " << ipp_start - tuning_start
                                 << " to CreateTuningBundleAndInterpolate, IPP took " << pdp_start - ipp_start
                                 << " to process, PDP took " << csi_start - pdp_start << " to process, CSI took "
                                 << Now() - csi_start << " to process";
  }
  output.applied_settings = {.black_level_lock = applied.hold_offsets,
                             .shading_mode = static_cast<CorrectionMode>(applied.applied_shading_mode),
                             .hot_pixel_mode = static_cast<CorrectionMode>(applied.applied_hot_pixel_mode),
                             .tonemap_mode = input.settings.tonemap_mode};
  output.dynamic_black_level = applied.dynamic_black_level;
  return status;
}

// With no stream interface in use, the answer is that the images are uncompressed.
BufferCompression RawPreprocessorRole::GetOutputCompression() const {
  const CameraHardware::Use use(context_->hardware());
  return use->stream_interface != nullptr ? use->stream_interface->GetCompression() : BufferCompression::kNone;
}

// Interpolates just the black level block and computes from it, without a CameraHardware::Use. It
// therefore does not depend on a window being programmed.
StatusOr<BlackLevels> RawPreprocessorRole::GetDynamicBlackLevel(const std::shared_ptr<const TuningPoint>& tuning_point,
                                                                ColorFilterArrangement arrangement) {
  constexpr std::string_view kBlackLevel[] = {"BlcTuning"};
  if (tuning_point == nullptr) return InvalidArgumentError("Can't get the data without tuning point.");
  ASSIGN_OR_RETURN(const std::shared_ptr<TuningBundle> bundle, context_->Interpolate(tuning_point, kBlackLevel));
  const std::shared_ptr<const TuningBlock> block = bundle->GetBlock(kBlackLevel[0]);
  if (block == nullptr)
    return UnavailableError("Front end controller get BlcTuning failed when RawPP GetDynamicBlackLevel");
  return RuzIppDriver::GetDynamicBlackLevel(arrangement, block);
}

}  // namespace rezaz
