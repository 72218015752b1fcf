#include "rezaz/silo/hardware/socs/ruz/controllers/ztnr_align/ruz_ztnr_align_controller.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <span>
#include <string_view>
#include <utility>

#include "platform/algorithms/z3a/communication_manager.h"
#include "rezaz/api/algo/data_types/segmentation_mask_view.h"
#include "rezaz/api/controllers/debug_intercept_controller.h"
#include "rezaz/api/controllers/tuning_controller.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/tuning/local_tone_mapping_data_v1.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_align/ztnr_align_driver.h"
#include "rezaz_iq/z3agui/intercept_proto.h"

namespace rezaz {
namespace {

using z3a_coordinator::CommunicationManager;

constexpr std::string_view kTunedBlocks[] = {"RgbYuvConversionTuning", "GammaTuning", "ZtnrTuning"};

// Values that the debug GUI may watch and replace.
struct GuiItem {
  std::string_view name;
  uint64_t key;
  CommunicationManager::DataType type;
};
constexpr GuiItem kGtmGainItem = {"[ztnr/nmap/gtm_gain]", 0x2B366A24EBDDDE70, CommunicationManager::DataType::kFloat};
constexpr GuiItem kNoiseModelItem = {"[ztnr/nmap/noise_model]", 0x49FE36FAA88412FE,
                                     CommunicationManager::DataType::kDouble};

// What the GUI puts in their place for this frame; empty when it leaves them alone.
template <typename T>
std::vector<T> Exchange(CommunicationManager* gui, const GuiItem& item, std::span<const T> values, uint32_t frame) {
  if (gui == nullptr || !CanIntercept(*gui)) return {};
  const std::vector<uint8_t> received = gui->FetchOverride(item.key, frame);
  if (gui->IsKeyRequested(item.key)) {
    gui->SendToNetworkImpl(SourceLocation::current(), CommunicationManager::Property::kMessage, item.name, item.key,
                           values.size_bytes(), frame, item.type, values.data());
  }
  std::vector<T> replacement(received.size() / sizeof(T));
  if (!replacement.empty()) std::memcpy(replacement.data(), received.data(), replacement.size() * sizeof(T));
  return replacement;
}

// Of the luma: slope and offset, from those of the colours.
StatusOr<std::array<double, 2>> ComputeLumaNoiseModel(const std::vector<double>& profile,
                                                      ColorFilterArrangement arrangement) {
  constexpr double kRed = 0.299f;
  constexpr double kGreen = 0.2935f;  // each
  constexpr double kBlue = 0.114f;
  constexpr struct {
    ColorFilterArrangement arrangement;
    std::array<double, 4> weights;  // by place in the tile
  } kLumaWeights[] = {
      {ColorFilterArrangement::kBggr, {kBlue, kGreen, kGreen, kRed}},
      {ColorFilterArrangement::kGbrg, {kGreen, kBlue, kRed, kGreen}},
      {ColorFilterArrangement::kGrbg, {kGreen, kRed, kBlue, kGreen}},
      {ColorFilterArrangement::kRggb, {kRed, kGreen, kGreen, kBlue}},
  };
  const auto* const found =
      std::ranges::find(kLumaWeights, arrangement, [](const auto& row) { return row.arrangement; });
  if (found == std::end(kLumaWeights)) {
    return InvalidArgumentErrorBuilder() << "Unsupported bayer pattern " << ColorFilterArrangementToString(arrangement)
                                         << " in TNR align tuning inputs.";
  }
  if (profile.size() != 2 * found->weights.size())
    return FailedPreconditionError("TNR align controller did not receive noise model data.");
  std::array<double, 2> model{};
  for (size_t k = 0; k < profile.size(); ++k) model[k % 2] += found->weights[k / 2] * profile[k];
  return model;
}

bool operator==(const ZtnrAlignFrameInputs& a, const ZtnrAlignFrameInputs& b) {
  return a.gp_input_resolution == b.gp_input_resolution && a.pre_scaler_crop == b.pre_scaler_crop &&
         a.pre_scaler_output_size == b.pre_scaler_output_size &&
         a.brightness_converging_frame_count == b.brightness_converging_frame_count;
}

}  // namespace

class RuzZtnrAlignContext : public ZtnrAlignContext {
 public:
  RuzZtnrAlignContext(RuzZtnrAlignController& controller, std::unique_ptr<RuzZtnrAlignDriverContext> driver_context)
      : controller_(controller),
        tnr_driver_context_(std::move(driver_context)),
        bypass_tuning_(kBypassZtnrAlignTuning.Get()) {}

  ~RuzZtnrAlignContext() override { controller_.Forget(this); }

  Status UpdateTuning(std::shared_ptr<const TuningPointSet> tuning_points) override {
    if (tuning_points == nullptr) return InvalidArgumentError("Cannot get TNR align tuning values from null.");
    std::vector<ExposureTuning> tuning;
    for (const std::shared_ptr<TuningPoint>& point : tuning_points->set()) {
      if (point == nullptr) {
        return InvalidArgumentErrorBuilder()
               << "Cannot get TNR align tuning values from null for exposure index: " << tuning.size();
      }
      const ExposureTuning* const previous = tuning.size() < tuning_.size() ? &tuning_[tuning.size()] : nullptr;
      ASSIGN_OR_RETURN(tuning.emplace_back(), Interpolate(point, previous));
    }
    tuning_ = std::move(tuning);
    return OkStatus();
  }

  StatusOr<ZtnrAlignAllocationConfig> GetAllocationConfig(Size pre_scaler_output_size,
                                                          const Rect& pre_scaler_crop) const override {
    if (tuning_.empty()) return FailedPreconditionError("No tuning data available in TNR align.");
    const auto block = tuning_.front().bundle->GetBlock("ZtnrTuning");
    if (block == nullptr) return InternalError("Tuning data does not contain TNR block.");
    ASSIGN_OR_RETURN(const ZtnrAllocationConfig config,
                     GetZtnrAllocationConfig(*block, pre_scaler_output_size, pre_scaler_crop),
                     "Failed to obtain tnr allocation config from tuning.");
    return ZtnrAlignAllocationConfig{config.align_bypass, config.noise_map_bypass, config.noise_map_target_level};
  }

  Status Process(const ZtnrAlignControllerInput& input, ZtnrAlignControllerOutput& output,
                 Allocator& allocator) override {
    if (input.current_pyramid_sets.empty()) return InvalidArgumentError("TNR align has no frame to process.");
    std::vector<ZtnrAlignTuningInputs> exposures(input.current_pyramid_sets.front().size());
    for (size_t i = 0; i < exposures.size(); ++i) {
      if (i >= tuning_.size()) continue;
      ASSIGN_OR_RETURN(exposures[i], MakeTuningInputs(input, tuning_[i].bundle));
    }

    const MutexLock lock(controller_.mutex_);
    if (controller_.accepted_ && !input.alignment_bypassed) {
      for (ZtnrAlignTuningInputs& exposure : exposures) {
        exposure.tuning_unchanged = exposure.tuning_bundle == controller_.accepted_->bundle;
        exposure.geometry_and_tuning_unchanged =
            exposure.tuning_unchanged && exposure.align == controller_.accepted_->inputs;
      }
    }
    RETURN_IF_ERROR(tnr_driver_context_->Process(input, exposures, output, allocator));
    if (!input.alignment_bypassed)
      controller_.accepted_ = {this, exposures.front().tuning_bundle, exposures.front().align};
    TellMasks(input, output);
    return OkStatus();
  }

  Status Flush() override {
    controller_.Forget(this);
    return tnr_driver_context_->Flush();
  }

  Status UpdatePowerMode(PowerMode mode, int64_t frame_number) override {
    return tnr_driver_context_->UpdatePowerMode(mode, frame_number);
  }

 private:
  struct ExposureTuning {
    std::shared_ptr<const TuningPoint> point;  // from which the bundle was made
    std::shared_ptr<const TuningBundle> bundle;
  };

  StatusOr<ExposureTuning> Interpolate(std::shared_ptr<const TuningPoint> point, const ExposureTuning* previous) const {
    TuningController& tuner = *controller_.tuning_controller_;
    if (previous != nullptr) {
      ASSIGN_OR_RETURN(const bool needs_update, tuner.NeedsTuningUpdate(*point, *previous->point));
      if (!needs_update) return *previous;
    }
    ASSIGN_OR_RETURN(std::shared_ptr<const TuningBundle> bundle,
                     tuner.CreateTuningBundleAndInterpolate(point, kTunedBlocks),
                     "Failed to CreateTuningBundleAndInterpolate in ZtnrAlignController.");
    if (bundle == nullptr) {
      return InternalError("CreateTuningBundleAndInterpolate succeeded but returned a nullptr in ZtnrAlignController.");
    }
    return ExposureTuning{std::move(point), std::move(bundle)};
  }

  StatusOr<ZtnrAlignTuningInputs> MakeTuningInputs(const ZtnrAlignControllerInput& input,
                                                   std::shared_ptr<const TuningBundle> bundle) const {
    ZtnrAlignTuningInputs exposure{.tuning_bundle = std::move(bundle)};
    if (bypass_tuning_) return exposure;
    if (!input.alignment_bypassed) {
      exposure.align = {.gp_input_resolution = input.gp_input_resolution,
                        .pre_scaler_crop = input.pre_scaler_crop,
                        .pre_scaler_output_size = input.pre_scaler_output_size};
      if (input.is_brightness_changing)
        exposure.align.brightness_converging_frame_count = input.brightness_converging_frame_count;
    }
    if (!input.noise_map_bypassed)
      RETURN_IF_ERROR(FillNoiseMapInputs(input, *exposure.tuning_bundle, exposure.noise_map));
    return exposure;
  }

  Status FillNoiseMapInputs(const ZtnrAlignControllerInput& input, const TuningBundle& bundle,
                            ZtnrNmapFrameInputs& noise_map) const {
    if (input.sensor_properties == nullptr)
      return FailedPreconditionError("TNR align controller did not receive noise model data.");
    if (input.awb_data == nullptr) return FailedPreconditionError("TNR align controller did not receive ccm data.");
    if (input.white_balance_config == nullptr)
      return FailedPreconditionError("TNR align controller did not receive wb data.");
    if (input.lsc_tables == nullptr) return FailedPreconditionError("TNR align controller did not receive lsc table.");

    const WhiteBalanceConfig& gains = *input.white_balance_config;
    noise_map = {.ccm = input.awb_data->GetColorCorrectionTransform().matrix,
                 .gamma = bundle.GetBlock("GammaTuning"),
                 .lsc_tables = input.lsc_tables,
                 .wb = WhiteBalanceGainArray{gains.r, gains.g_even, gains.g_odd, gains.b},
                 .rgb2yuv = bundle.GetBlock("RgbYuvConversionTuning"),
                 .gtm_gain = std::vector(kZtnrNoiseLutSize, 1.f),
                 .pre_scaler_crop = input.pre_scaler_crop,
                 .pre_scaler_output_size = input.pre_scaler_output_size,
                 .gp_input_resolution = input.gp_input_resolution};
    ASSIGN_OR_RETURN(noise_map.noise_model,
                     ComputeLumaNoiseModel(input.sensor_properties->noise_profile, input.color_filter_arrangement));
    CommunicationManager* const gui = controller_.debug_intercept_controller_ != nullptr
                                          ? controller_.debug_intercept_controller_->GetCommunicationManager()
                                          : nullptr;
    const auto frame = static_cast<uint32_t>(input.frame_number);
    if (input.tone_mapping != nullptr) {
      RETURN_IF_ERROR(input.tone_mapping->GetGlobalToneMap(kZtnrNoiseLutSize, noise_map.gtm_gain.data()));
      auto gtm_gain = Exchange<float>(gui, kGtmGainItem, noise_map.gtm_gain, frame);
      if (!gtm_gain.empty()) noise_map.gtm_gain = std::move(gtm_gain);
    }
    const auto noise_model = Exchange<double>(gui, kNoiseModelItem, noise_map.noise_model, frame);
    if (noise_model.size() >= noise_map.noise_model.size())
      std::copy_n(noise_model.begin(), noise_map.noise_model.size(), noise_map.noise_model.begin());
    return OkStatus();
  }

  void TellMasks(const ZtnrAlignControllerInput& input, ZtnrAlignControllerOutput& output) {
    output.prev_segmentation_mask =
        std::exchange(segmentation_mask_,
                      input.segmentation_mask != nullptr ? input.segmentation_mask->GetUnderlyingBuffer() : nullptr);
    output.segmentation_mask = segmentation_mask_;
  }

  RuzZtnrAlignController& controller_;
  const std::unique_ptr<RuzZtnrAlignDriverContext> tnr_driver_context_;
  const bool bypass_tuning_;
  std::vector<ExposureTuning> tuning_;
  std::shared_ptr<Buffer> segmentation_mask_;  // of the latest batch
};

RuzZtnrAlignController::RuzZtnrAlignController(std::unique_ptr<RuzZtnrAlignDriver> driver,
                                               std::shared_ptr<TuningController> tuning_controller,
                                               std::shared_ptr<DebugInterceptController> debug_intercept_controller)
    : ztnr_align_driver_(std::move(driver)),
      tuning_controller_(std::move(tuning_controller)),
      debug_intercept_controller_(std::move(debug_intercept_controller)) {
  CHECK(tuning_controller_ != nullptr);
  CHECK(ztnr_align_driver_ != nullptr);
}

RuzZtnrAlignController::~RuzZtnrAlignController() = default;

std::string RuzZtnrAlignController::GetName() const { return ztnr_align_driver_->GetName() + "-controller"; }

StatusOr<std::shared_ptr<ZtnrAlignContext>> RuzZtnrAlignController::CreateContext(
    const ZtnrAlignProcessingRequirements& requirements) {
  ASSIGN_OR_RETURN(auto driver_context, ztnr_align_driver_->AcquireProcessingContext(requirements));
  return std::make_shared<RuzZtnrAlignContext>(*this, std::move(driver_context));
}

void RuzZtnrAlignController::Forget(const ZtnrAlignContext* owner) {
  const MutexLock lock(mutex_);
  if (accepted_ && accepted_->owner == owner) accepted_.reset();
}

}  // namespace rezaz
