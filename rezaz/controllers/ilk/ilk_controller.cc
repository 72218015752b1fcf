#include "rezaz/controllers/ilk/ilk_controller.h"

#include <array>
#include <atomic>
#include <string_view>
#include <utility>

#include "rezaz/api/controllers/tuning_controller.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/math/size_utils.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/murlane/mur_node_wrapper.h"
#include "rezaz/murlane/utils/mur_frame_conversion.h"
#include "rezaz_iq/z3_shared/ruz/translators/ztnr_motion_filter.h"

namespace rezaz {
namespace {

constexpr Property<bool> kIlkLog{"vendor.camera.debug.enable_ilk_log", false, "logs every 64th frame of the aligner"};

constexpr int64_t kLoggedFrames = 64;
constexpr std::string_view kTunedBlocks[] = {"ZtnrTuning"};

class IlkContextImpl : public IlkContext {
 public:
  IlkContextImpl(const IlkRequirements& requirements, std::shared_ptr<TuningController> tuning_controller,
                 std::shared_ptr<Allocator> allocator)
      : requirements_(requirements),
        log_enabled_(kIlkLog.Get()),
        tuning_controller_(std::move(tuning_controller)),
        allocator_(std::move(allocator)) {
    SetNodeProperties({.zero_motion_sensitivity = -1}, /*all=*/true);
    CHECK_EQ(ilk_murnode_wrapper_.UpdateSystemProperties(), OkStatus());
    constexpr int64_t kMapReduction = 16;
    const Size size = requirements.input_image_size;
    const Size map_size = {static_cast<int32_t>(DivideRoundUp(size.width, kMapReduction)),
                           static_cast<int32_t>(DivideRoundUp(size.height, kMapReduction))};
    ilk_murnode_wrapper_.SetupFrameDimension(
        std::array{ToPortDimension("frame_in", size), ToPortDimension("alignment_map_out", map_size)});
    CHECK_EQ(GetDefaultZtnrPro(&align_tuning_values_, &align_fixed_tuning_values_), OkStatus());
  }

  Status Process(const IlkProcessInput& input, std::span<const std::shared_ptr<AlignmentMap>> outputs) override {
    if (input.images.empty()) return InvalidArgumentError("No frame to process");
    if (input.tnr_input_size.width == 0 || input.tnr_input_size.height == 0)
      return InvalidArgumentError("tnr_input_size cannot be zero");
    if (tnr_input_size_ == Size{}) tnr_input_size_ = input.tnr_input_size;
    if (tnr_input_size_ != input.tnr_input_size) {
      return InvalidArgumentErrorBuilder() << "ILK does not support a change in TNR input size from " << tnr_input_size_
                                           << " to " << input.tnr_input_size;
    }
    if (input.images.size() != outputs.size())
      return InvalidArgumentErrorBuilder()
             << "input size " << input.images.size() << " != output size " << outputs.size();
    if (input.tuning_point != nullptr) UpdateTuning(input);

    for (size_t i = 0; i < outputs.size(); ++i) {
      const auto frame = static_cast<int64_t>(input.frame_number + i);
      if (input.images[i] == nullptr) {
        if (outputs[i] == nullptr) continue;
        outputs[i]->Signal(InvalidArgumentErrorBuilder() << "Input is null for frame " << frame << " from camera "
                                                         << CameraIdToString(requirements_.camera_id));
        continue;
      }
      if (outputs[i] == nullptr)
        return InvalidArgumentErrorBuilder() << "Missing alignment map output buffer " << frame;
      RETURN_IF_ERROR(Align(frame, *input.images[i], *outputs[i]));
      if (log_enabled_ && frame % kLoggedFrames == 0) {
        LOG(INFO) << "ILK processed frame " << frame << " from camera " << CameraIdToString(requirements_.camera_id);
      }
      outputs[i]->Signal(OkStatus());
    }
    return OkStatus();
  }

  void RestartAlignPipeline() override { restarts_ = true; }

 private:
  // With the filter, the node writes into a map of its own.
  Status Align(int64_t frame, const Image& image, const AlignmentMap& output) {
    const std::shared_ptr<Buffer>& result = output.GetBuffer();
    std::shared_ptr<Buffer> unfiltered = result;
    if (mvlpf_.enable_mvlpf) {
      ASSIGN_OR_RETURN(unfiltered, AllocateBuffer(*allocator_, result->GetSize(), requirements_.allocation_flags,
                                                  GetDoneFenceFactory(), {"IlkContextImpl::Process", frame}));
    }
    RETURN_IF_ERROR(
        RunNode(frame, image,
                *AlignmentMap::Make(tnr_input_size_, unfiltered, AlignmentMap::EntryType::kPacked, /*level=*/2,
                                    /*tile_size=*/16)));
    if (!mvlpf_.enable_mvlpf) return OkStatus();
    ASSIGN_OR_RETURN(const auto from, unfiltered->Map(0, unfiltered->GetSize(), BufferAccessMode::kRead));
    ASSIGN_OR_RETURN(const auto to, result->Map(0, result->GetSize(), BufferAccessMode::kWrite));
    FilterMotionVectors(MakeMvFilterOptions(mvlpf_, align_tuning_values_), tnr_input_size_,
                        reinterpret_cast<const uint32_t*>(from->GetData()), reinterpret_cast<uint32_t*>(to->GetData()));
    return OkStatus();
  }

  Status RunNode(int64_t frame, const Image& image, const AlignmentMap& map) {
    ASSIGN_OR_RETURN(const HeldMurFrame input, ConvertYuvImageToMurFrame(image),
                     "Failed to convert yuv frame " << frame << " to a MurFrame object");
    ASSIGN_OR_RETURN(const HeldMurFrame output, ConvertPackedAlignmentMapToMurFrame(map),
                     "Failed to convert alignment map " << frame << " to a MurFrame object");
    RETURN_IF_ERROR(ilk_murnode_wrapper_.BindFrame("frame_in", frame, &input.frame))
        << "Failed to bind yuv input " << frame;
    RETURN_IF_ERROR(ilk_murnode_wrapper_.BindFrame("alignment_map_out", frame, &output.frame))
        << "Failed to bind alignment map " << frame;
    const bool restarts = restarts_.exchange(false);
    if (restarts) SetNodeProperty("restart_align_pipeline", true);
    MurNodeHALCallProcessFrame(ilk_murnode_wrapper_.node(), frame);
    if (restarts) SetNodeProperty("restart_align_pipeline", false);
    return OkStatus();
  }

  // The first point is only what later ones are compared with. After a failure the values stay.
  void UpdateTuning(const IlkProcessInput& input) {
    if (tuning_point_ == nullptr) tuning_point_ = input.tuning_point;
    const StatusOr<bool> needs_update = tuning_controller_->NeedsTuningUpdate(*input.tuning_point, *tuning_point_);
    if (needs_update.ok() && !*needs_update) return;
    const auto bundle = tuning_controller_->CreateTuningBundleAndInterpolate(input.tuning_point, kTunedBlocks);
    if (!bundle.ok()) {
      LOG_EVERY_N_SEC(ERROR, 1) << "Failed to CreateTuningBundleAndInterpolate in IlkController, " << bundle.status();
      return;
    }
    const auto block = *bundle != nullptr ? (*bundle)->GetBlock(kTunedBlocks[0]) : nullptr;
    if (block == nullptr) {
      LOG_EVERY_N_SEC(ERROR, 1) << "Missing tuning input for ILK";
      return;
    }
    tuning_point_ = input.tuning_point;
    ZtnrIlkValues values = tuning_values_;
    if (const Status status = TranslateZtnr(*block, {input.tnr_gp_input_size, input.tnr_input_size}, &values);
        status.ok()) {
      SetNodeProperties(values, /*all=*/false);
    } else {
      LOG_EVERY_N_SEC(ERROR, 1) << "Failed to translate ILK tuning values " << status;
    }
    if (const Status status = TranslateZtnr(*block, &mvlpf_); !status.ok())
      LOG_EVERY_N_SEC(ERROR, 1) << "Failed to translate mvlpf tuning values " << status;
  }

  void SetNodeProperties(const ZtnrIlkValues& values, bool all) {
    const auto set = [&](const char* name, auto ZtnrIlkValues::* value) {
      if (all || values.*value != tuning_values_.*value) SetNodeProperty(name, values.*value);
    };
    set("zero_motion_sensitivity", &ZtnrIlkValues::zero_motion_sensitivity);
    set("global_regularization_strength", &ZtnrIlkValues::global_regularization_strength);
    set("ztnr_reference_location_y_max_threshold", &ZtnrIlkValues::ztnr_reference_location_y_max_threshold);
    tuning_values_ = values;
  }

  template <typename T>
  void SetNodeProperty(const char* name, T value) {
    CHECK_EQ(ilk_murnode_wrapper_.SetProperty(name, value), OkStatus()) << name;
  }

  const IlkRequirements requirements_;
  const bool log_enabled_;
  const std::shared_ptr<TuningController> tuning_controller_;
  const std::shared_ptr<Allocator> allocator_;
  MurNodeWrapper ilk_murnode_wrapper_{MurNodeType::kIlkNode};
  std::atomic<bool> restarts_ = false;  // before the next frame
  Size tnr_input_size_ = {};            // of the first batch

  std::shared_ptr<const TuningPoint> tuning_point_;  // behind the values
  ZtnrIlkValues tuning_values_;
  ZtnrMsaRegisters align_tuning_values_;
  ZtnrMsaFixedRegisters align_fixed_tuning_values_;
  ZtnrMvlpfValues mvlpf_;
};

}  // namespace

IlkController::IlkController(std::shared_ptr<TuningController> tuning_controller)
    : tuning_controller_(std::move(tuning_controller)) {
  CHECK_EQ(MurNodeWrapper::UpdateStaticSystemProperties(MurNodeType::kIlkNode), OkStatus());
  CHECK_EQ(MurNodeWrapper::InitStatic(MurNodeType::kIlkNode), OkStatus());
}

StatusOr<std::shared_ptr<IlkContext>> IlkController::CreateContext(const IlkRequirements& requirements,
                                                                   std::shared_ptr<Allocator> allocator) {
  // Not IsPro(): it does not run on later chips.
  if (kChipRevision != ChipRevision::kRuzProA0) {
    return FailedPreconditionError("The ILK aligner does not support this chip revision");
  }
  CHECK(allocator != nullptr);
  return std::make_shared<IlkContextImpl>(requirements, tuning_controller_, std::move(allocator));
}

}  // namespace rezaz
