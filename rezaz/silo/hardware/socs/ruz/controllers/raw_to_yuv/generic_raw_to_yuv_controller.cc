/*
 * Drives the image pipe for raw-to-YUV nodes. CreateContext builds a context and has
 * SetRequirements acquire the links and then the driver's context; after that, Process turns each
 * batch into an ItpFrame, adds the tuning and submits it. The contexts of one controller share its
 * driver, its mutex and the tuning point last applied, which decides whether the next batch must
 * force a tuning update. A hang reported by the driver is flushed away within the same Process
 * call.
 */
#include "rezaz/silo/hardware/socs/ruz/controllers/raw_to_yuv/generic_raw_to_yuv_controller.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "rezaz/api/controllers/tuning_controller.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/power_throttle/power_throttle_controller.h"
#include "rezaz/controllers/stream_interface/stream_interface_controller.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/itp_driver.h"

namespace rezaz {
namespace {

using rezaz_api::ColorCorrectionTransformParams;
using rezaz_api::ColorSpace;

// Interpolate requests this whole list for each bundle, whether or not an update is forced.
constexpr std::string_view kTunedBlocks[] = {
    "ClutTuning",  "DmscTuning", "EdgedetTuning",          "GammaTuning", "HqdnsTuning", "LtmTuning",   "NfltrTuning",
    "NsmixTuning", "PrcTuning",  "RgbYuvConversionTuning", "SharpTuning", "SkindTuning", "SnaddTuning", "StkTuning"};

// The first image is the reference and must exist; later ones may be null and are passed over. An
// image, a null and another image of the same format are accepted.
Status CheckOutputs(const std::vector<std::shared_ptr<Image>>& images) {
  if (images.empty() || images.front() == nullptr)
    return InvalidArgumentError("There must be one valid output image at least");
  const auto differs = [&](const auto& image) {
    return image != nullptr && image->format() != images.front()->format();
  };
  if (std::ranges::any_of(images, differs)) return InvalidArgumentError("All output images' formats must be the same");
  return OkStatus();
}

// All but the bundle.
ItpFrame DescribeFrame(const std::vector<int64_t>& frame_numbers, const RawToYuvControllerInput& input,
                       const RawToYuvControllerOutput& output) {
  // Leaves `performance` and `force_iq_update` for Process and Interpolate to fill in as well.
  // `dump` is a bare pointer, so `output` remains the owner.
  ItpFrame frame{.frame_numbers = frame_numbers,
                 .out_images = output.yuv_images,
                 .crop = input.input_crop,
                 .settings = input.settings,
                 .votf_output_enabled = input.hw_dma_sync_enabled,
                 .dump = output.dump.get()};
  // Only the first exposure of each image set reaches the pipe, matching the controls, which are
  // also read from the first exposure.
  for (const ImageSet& exposures : input.raw_images) frame.in_images.push_back(exposures.GetFirstExposure());
  // The overrides go into the frame's copy of the settings. `input.settings` keeps the requested
  // modes, which Process later reports as the applied ones.
  frame.settings.edge_mode = input.edge_override.value_or(input.settings.edge_mode);
  frame.settings.noise_reduction_mode = input.noise_reduction_override.value_or(input.settings.noise_reduction_mode);

  const RawToYuvExposureControls& controls = input.exposure_controls.GetFirstExposure();
  frame.tuning = {.digital_gain = controls.post_sensor_gain, .tone_mapping = controls.tone_mapping};
  // Without white-balance data the matrix stays unset, and Process then has nothing to convert.
  if (controls.awb_data != nullptr) frame.tuning.color_matrix = controls.awb_data->GetColorCorrectionTransform();
  if (const auto& gains = controls.white_balance_config) {
    frame.tuning.white_balance_gains = {gains->r, gains->g_even, gains->g_odd, gains->b};
  }
  return frame;
}

// The colour matrix lies ahead of the tone curve, the one place where primaries can be changed exactly. Passes over one
// frame can differ in them, such as those for a preview and for an UltraHDR picture.
StatusOr<ColorCorrectionTransformParams> ToPrimariesOf(const ColorSpace& color_space,
                                                       const ColorCorrectionTransformParams& transform) {
  enum Type : uint32_t { kSrgb = 1, kDisplayP3 = 2, kBt2020 = 3 };
  switch (color_space.standard) {
    case ColorSpace::Standard::kDciP3: return ConvertColorSpaceType(transform, kDisplayP3);
    case ColorSpace::Standard::kBt2020: return ConvertColorSpaceType(transform, kBt2020);
    // Any other standard is taken as sRGB, so a matrix goes through a conversion in every case.
    default: return ConvertColorSpaceType(transform, kSrgb);
  }
}

}  // namespace

// Holds the controller and its driver by reference, so the controller must outlive its contexts.
// It is usable only once SetRequirements has succeeded, as the other calls pass driver_context_ on
// without a null test.
class GenericRawToYuvContext : public RawToYuvContext {
 public:
  GenericRawToYuvContext(GenericRawToYuvController& controller, const CameraId& camera)
      : controller_(controller), driver_(*controller.isp_driver_), camera_(camera) {}

  ~GenericRawToYuvContext() override {
    // Null when SetRequirements failed before or at the driver's acquisition; the driver then has
    // nothing to take back.
    if (driver_context_ == nullptr) return;
    // Standby is requested before the release, and the release is tried even if that fails, so
    // that an error in the first step does not keep the context. The links are members and go only
    // after this body, when the driver no longer holds the context.
    const Status drained = driver_.UpdatePowerMode(driver_context_, PowerMode::kStandby, /*frame_number=*/-1);
    const Status released = driver_.ReleaseProcessingContext(driver_context_);
    // A destructor cannot return a status, so the error is logged; if both steps fail, the earlier
    // one is shown.
    if (!drained.ok() || !released.ok())
      LOG(ERROR) << "Reset() of the raw-to-YUV context: " << (drained.ok() ? released : drained);
  }

  // Acquires in order of dependence: links first, since the output link may supply the cache
  // partition that the driver's requirements carry. An error returns at once and leaves what was
  // acquired to the destructor.
  Status SetRequirements(const RawToYuvRequirements& requirements) {
    ItpRequirements of_driver{.camera_id = requirements.camera_id,
                              .dpm_mode = requirements.dpm_mode,
                              .bayer_input_size = requirements.input_size,
                              .input_pixel_format = requirements.input_pixel_format,
                              .output_size = requirements.output_size,
                              .output_format = requirements.output_format,
                              .fps = requirements.max_frame_rate,
                              .active_array_size = requirements.active_array_size,
                              .sensor_crop_offset = requirements.sensor_crop_offset,
                              .security = requirements.security};
    // Asked once, with no frame, heat or exposure to go by, so the answer holds for the life of
    // the context.
    const bool slc_enabled = !Throttle(ThrottleFeature::kSlc, PowerMode::kUndefined, -1, nullptr).IsBypassSlc();
    if (!requirements.input_connections.empty()) {
      // A copy, because AcquireLink writes the cache choice and the stream size into it while the
      // requirements are const. Only the first connection is used.
      IpConnection connection = requirements.input_connections.front();
      ASSIGN_OR_RETURN(input_link_, AcquireLink(connection, slc_enabled, requirements.input_size));
    }
    if (!requirements.output_connections.empty()) {
      IpConnection connection = requirements.output_connections.front();
      ASSIGN_OR_RETURN(output_link_, AcquireLink(connection, slc_enabled, requirements.output_size));
      of_driver.votf_output_enabled = connection.hw_dma_sync_enabled;
      // A partition is requested only if the cache is allowed and the output is synchronised in
      // hardware; otherwise the driver's field keeps its default.
      if (slc_enabled && connection.hw_dma_sync_enabled) {
        ASSIGN_OR_RETURN(of_driver.output0_slc_partition, output_link_->GetSlcBuffer());
      }
    }
    // Last, so that any earlier failure leaves driver_context_ null and the destructor makes no
    // driver calls.
    ASSIGN_OR_RETURN(driver_context_, driver_.AcquireProcessingContext(of_driver));
    return OkStatus();
  }

  Status Process(bool async, const std::vector<int64_t>& frame_numbers, const RawToYuvControllerInput& input,
                 RawToYuvControllerOutput& output, const NodePerformanceAnalyzer* performance) override {
    // The link has to know the image and frame before the pipe starts to produce into it. A
    // failure here returns before anything is submitted and leaves the applied tuning point as it
    // was.
    if (input.hw_dma_sync_enabled) RETURN_IF_ERROR(SetUpOutputLink(output.yuv_images, frame_numbers));
    ItpFrame frame = DescribeFrame(frame_numbers, input, output);
    frame.performance = performance;
    const std::shared_ptr<const TuningPoint>& tuning_point = input.exposure_controls.GetFirstExposure().tuning_point;
    // The target primaries come from the tuning point, so without one the matrix is passed on
    // unconverted.
    if (auto& matrix = frame.tuning.color_matrix; matrix && tuning_point != nullptr) {
      ASSIGN_OR_RETURN(matrix, ToPrimariesOf(tuning_point->GetColorSpace(), *matrix),
                       "Cannot convert the colour matrix");
    }

    // Taken only now, as the steps above touch no state shared between contexts. It stays held
    // through a recovery, which works because Flush does not lock it.
    const MutexLock lock(controller_.mutex_);
    RETURN_IF_ERROR(Interpolate(tuning_point, controller_.applied_tuning_point_.get(), frame.tuning));
    ItpResult result;
    const Status status = driver_.Process(driver_context_, async, frame, result);
    // Three outcomes: a successful forced update records this point; a successful batch without
    // one keeps the older point; a failure clears it, because what the pipe holds is then unknown,
    // and the next batch forces an update. With updates due at a gain ratio reached by 1.024 but
    // not 1.012, both are compared with 1.0, and 1.036 is then compared with 1.024.
    if (!status.ok() || frame.tuning.force_iq_update)
      controller_.applied_tuning_point_ = status.ok() ? tuning_point : nullptr;
    if (status.ok()) {
      output.applied_settings = {input.settings.edge_mode, input.settings.noise_reduction_mode,
                                 std::move(result.applied.tonemap)};
    }
    // Checked apart from the status, which is still returned after a successful recovery: the
    // batch that met the hang is not run again, but the next can be. If the flush fails, its error
    // is returned instead.
    if (result.is_hung) {
      RETURN_IF_ERROR(Flush());
      LOG(INFO) << "Hang recovery successful for " << driver_.GetName();
    }
    return status;
  }

  // The batch that runs ends over the link.
  Status Flush() override {
    // Both are flushed before either result is looked at, so a failing pipe does not leave the
    // link unflushed. If both fail, the link's error is returned.
    const Status pipe = driver_.Flush(driver_context_);
    const Status link = output_link_ != nullptr ? output_link_->Flush() : OkStatus();
    RETURN_IF_ERROR(link) << "Failed to flush stream interface controller from raw to yuv controller";
    return Annotate(pipe, "Failed to flush driver from raw to yuv controller!");
  }

  Status UpdatePowerMode(PowerMode mode, int64_t frame_number) override {
    return Annotate(driver_.UpdatePowerMode(driver_context_, mode, frame_number),
                    "Failed to update power mode to driver from raw to yuv controller!");
  }

  bool IsHwDmaSyncEnabled(PowerMode thermal_status, int64_t frame_number,
                          const ExposureConfig* exposure) const override {
    // Without a link the throttle is not consulted. A bypass of TNR denoising also turns the sync
    // off, so the answer can change from frame to frame with heat and exposure.
    return output_link_ != nullptr && output_link_->IsHwDmaSyncEnabled() &&
           !Throttle(ThrottleFeature::kTnrDenoise, thermal_status, frame_number, exposure).IsBypass();
  }

  BufferCompression GetOutputCompression() const override {
    return output_link_ != nullptr ? output_link_->GetCompression() : BufferCompression::kNone;
  }

  Status ComputeHdrWeightMap(const RawToYuvControllerInput&, Size, RawToYuvControllerOutput&) override {
    return UnimplementedError("Unexpected call from GenericRawToYuvContext");
  }

 private:
  // The context has no request at hand, so throttle rules that need request metadata cannot apply
  // to these queries. `exposure` may be null, as it is for the cache query.
  ThrottleDecision Throttle(ThrottleFeature feature, PowerMode thermal_status, int64_t frame_number,
                            const ExposureConfig* exposure) const {
    return controller_.power_throttle_controller_->GetThrottleDecision(
        {camera_, feature, thermal_status, frame_number, /*request_metadata=*/nullptr, exposure});
  }

  // Changes `connection`, so callers pass their own copy. Requirements that name a connection fail
  // here if the controller was built without a stream interface.
  StatusOr<std::unique_ptr<StreamInterfaceContext>> AcquireLink(IpConnection& connection, bool slc_enabled,
                                                                Size size) const {
    if (controller_.stream_interface_controller_ == nullptr) {
      return FailedPreconditionError(
          "Stream interface controller cannot be undefined if DMA connection info is provided");
    }
    connection.slc_enabled = slc_enabled;
    connection.stream_size = size;
    return AcquireLinkOrMemory(*controller_.stream_interface_controller_, driver_.GetName(), connection);
  }

  // Announces one batch to the link, described by its first image and known by its first frame
  // number. `frame_numbers` must not be empty, since front() is read unchecked.
  Status SetUpOutputLink(const std::vector<std::shared_ptr<Image>>& images,
                         const std::vector<int64_t>& frame_numbers) const {
    if (output_link_ == nullptr) return FailedPreconditionError("The raw-to-YUV context has no output link");
    // Also what makes the dereference below valid: it has established that the first image is
    // there and not null.
    RETURN_IF_ERROR(CheckOutputs(images)) << "Cannot process frame due to invalid inputs and/or outputs";
    const Image& image = *images.front();
    return output_link_->SetUpConnection({LinkRole::kProducer, image.GetHalImageFormat(), image.GetSize(),
                                          /*component_dma_ids=*/{0, 1}, frame_numbers.front()});
  }

  Status Interpolate(const std::shared_ptr<const TuningPoint>& point, const TuningPoint* applied,
                     ItpTuningInput& tuning) const {
    // Starts as true so that each early way out, and a missing applied point, leads to a full
    // update. Only a comparison with a known applied point can lower it.
    tuning.force_iq_update = true;
    TuningController* const tuner = controller_.tuning_controller_.get();
    if (tuner == nullptr || point == nullptr) return OkStatus();
    if (applied != nullptr) {
      ASSIGN_OR_RETURN(tuning.force_iq_update, tuner->NeedsTuningUpdate(*point, *applied));
    }
    // The bundle is made even if no update is forced; the flag travels beside it in the tuning
    // input.
    ASSIGN_OR_RETURN(tuning.bundle, tuner->CreateTuningBundleAndInterpolate(point, kTunedBlocks),
                     "Failed to CreateTuningBundleAndInterpolate within RawToYuvController.");
    // A null bundle is refused here, so that a frame goes to the driver without one only when
    // there is no tuner or no tuning point.
    if (tuning.bundle == nullptr)
      return InternalError("CreateTuningBundleAndInterpolate succeeded but returned a nullptr.");
    return OkStatus();
  }

  GenericRawToYuvController& controller_;
  ItpDriver& driver_;
  const CameraId camera_;
  std::unique_ptr<StreamInterfaceContext> input_link_;  // either may be null
  std::unique_ptr<StreamInterfaceContext> output_link_;
  // Obtained from the driver and handed back to it in the destructor; not deleted here.
  ItpProcessingContext* driver_context_ = nullptr;
};

GenericRawToYuvController::GenericRawToYuvController(
    std::shared_ptr<ItpDriver> isp_driver, std::shared_ptr<StreamInterfaceController> stream_interface_controller,
    std::shared_ptr<TuningController> tuning_controller,
    std::shared_ptr<PowerThrottleController> power_throttle_controller)
    : isp_driver_(std::move(isp_driver)),
      stream_interface_controller_(std::move(stream_interface_controller)),
      tuning_controller_(std::move(tuning_controller)),
      power_throttle_controller_(std::move(power_throttle_controller)) {
  // Contexts use these two without a null test, the throttle as early as SetRequirements, so a
  // missing one stops the program at construction.
  CHECK(isp_driver_ != nullptr);
  CHECK(power_throttle_controller_ != nullptr);
}

std::string GenericRawToYuvController::GetName() const { return isp_driver_->GetName(); }

std::vector<ScalerSpec> GenericRawToYuvController::GetScalerSpecs() const { return isp_driver_->GetScalerSpecs(); }

StatusOr<std::shared_ptr<RawToYuvContext>> GenericRawToYuvController::CreateContext(
    const RawToYuvRequirements& requirements) {
  // If the requirements are refused, the half-built context is destroyed on return, and its
  // destructor copes with a missing driver context.
  auto context = std::make_shared<GenericRawToYuvContext>(*this, requirements.camera_id);
  RETURN_IF_ERROR(context->SetRequirements(requirements));
  return context;
}

bool GenericRawToYuvController::IsOutputFormatSupported(const HalImageFormat& format) const {
  return ItpDriver::IsSupportedYuvFormat(format);
}

}  // namespace rezaz
