#include "rezaz_iq/controller/common_tuning_controller.h"

#include <array>
#include <optional>
#include <tuple>
#include <utility>

#include <fmt/format.h>

#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/metadata/camera_metadata_utils.h"
#include "rezaz_iq/controller/tuning_proto_conversions.h"
#include "rezaz_iq/tuning_controller_util.h"
#include "rezaz_iq/tuning_usecase_resolution.h"
#include "rezaz_iq/z3_shared/protos/debug/tuning_debug_metadata.pb.h"
#include "rezaz_iq/z3_shared/provider/tuning_properties.h"

namespace rezaz {
namespace {

using zeruzeve::TuningUsecase;

constexpr Property<bool> kDisableCache{"vendor.camera.debug.disable_tuning_cache", false,
                                       "every block is interpolated for every frame"};
constexpr Property<bool> kCacheMissLog{"vendor.camera.debug.enable_tuning_cache_miss_log", false,
                                       "the log says which coordinate has a block interpolated again"};
constexpr Property<bool> kIqThreshold{"vendor.camera.debug.tuning_point_iq_threshold", true,
                                      "false: a block is kept only for exactly the same coordinates"};
constexpr Property<bool> kBlockControl{"vendor.camera.debug.enable_tuning_block_control", false,
                                       "the two lists of blocks that are forced on and off are read"};
constexpr Property<std::string> kForceEnable{"vendor.camera.debug.tuning_block_control_force_enable", "",
                                             "blocks that run whatever their tuning says, such as PrcTuning,StkTuning"};
constexpr Property<std::string> kForceDisable{"vendor.camera.debug.tuning_block_control_force_disable", "",
                                              "blocks that are bypassed whatever their tuning says"};
constexpr Property<int32_t> kForceSensor{"vendor.camera.debug.force_isp_tuning_camera_sensor", 0,
                                         "the camera sensor whose tuning every frame gets"};
constexpr Property<int32_t> kForceSensorMode{"vendor.camera.debug.force_isp_tuning_sensor_mode", 0,
                                             "the sensor mode whose tuning every frame gets"};
constexpr Property<int32_t> kForceCameraUsecase{"vendor.camera.debug.force_isp_tuning_camera_usecase", 0,
                                                "the use case whose tuning every frame gets"};

// The first frame is part of the camera's start, which every trace shows.
int TraceLevel(const CommonTuningPoint& point) { return point.frame_number() == 0 ? 0 : 5; }

bool HasUsecaseChanged(const CommonTuningPoint& a, const CommonTuningPoint& b) {
  const auto identity = [](const CommonTuningPoint& point) {
    const auto& [mode, stream_size, module_spec, lens] = point.sensor_state();
    return std::tie(point.use_case(), mode.frame_rate_range, mode.requested_fps_range, stream_size, module_spec,
                    lens.focal_length, lens.aperture, lens.near_focus_distance, lens.far_focus_distance,
                    lens.fixed_focus);
  };
  return identity(a) != identity(b);
}

std::string Describe(const TuningUsecase& usecase) {
  return fmt::format("SENSOR {}, {}, {}", usecase.camera_sensor(), SensorMode_Name(usecase.sensor_mode()),
                     CameraUsecase_Name(usecase.camera_usecase()));
}

}  // namespace

struct CommonTuningController::BuildTuningBundleContext {
  // What blocks are interpolated for.
  struct Target {
    std::shared_ptr<const CommonTuningPoint> point;  // a copy, since the cache keeps it and nodes may move the frame's
    TuningUsecase selected_usecase;
    zeruzeve::CameraState camera_state = {};
  };

  const CommonTuningPoint& point;
  std::optional<Target> target = {};  // none while the cache has served every block
  // Whose blocks serve. Each block that the cache serves leaves its own here: most were interpolated for the same one,
  // and the next block need not compare it again.
  std::shared_ptr<const CommonTuningPoint> similar = {};
  bool usecase_changed = false;
};

CommonTuningController::CommonTuningController(std::string_view name, ProductId product_id,
                                               std::unique_ptr<TuningProviderBase> provider,
                                               std::vector<TuningBlockSource> blocks)
    : name_(name),
      product_id_(product_id),
      provider_(std::move(provider)),
      disable_tuning_cache_(kDisableCache.Get()),
      enable_tuning_cache_miss_log_(kCacheMissLog.Get()),
      tuning_point_iq_threshold_(kIqThreshold.Get()),
      enable_tuning_block_control_(kBlockControl.Get()),
      enable_tuning_usecase_log_(kEnableTuningUsecaseLog.Get()),
      forced_tuning_usecase_(MakeTuningUsecase(kForceSensor.Get(), zeruzeve::SensorMode{kForceSensorMode.Get()},
                                               zeruzeve::CameraUsecase{kForceCameraUsecase.Get()})) {
  for (TuningBlockSource& source : blocks) {
    block_indices_.emplace(source.type->name(), slots_.size());
    slots_.push_back(std::make_unique<BlockSlot>(std::move(source)));
  }
}

std::shared_ptr<TuningPoint> CommonTuningController::CreateTuningPoint(const UseCase& use_case,
                                                                       const TuningSensorState& sensor_state,
                                                                       const TuningCoordinates& coordinates,
                                                                       const TuningStreamInfo& stream_info,
                                                                       uint64_t frame_number) {
  const auto [overridden, usecase] = ResolveTuningUsecase(use_case, sensor_state, forced_tuning_usecase_, product_id_);
  return std::make_shared<CommonTuningPoint>(
      use_case, sensor_state, coordinates, stream_info, frame_number,
      std::make_shared<const TuningUsecase>(overridden ? usecase : Select(usecase)));
}

TuningUsecase CommonTuningController::GetTuningPointUsecase(const TuningPoint& tuning_point) const {
  if (const auto usecase = tuning_point.GetTuningUsecase()) return *usecase;
  const CommonTuningPoint& point = CommonTuningPoint::From(tuning_point);
  return ResolveTuningUsecase(point.use_case(), point.sensor_state(), forced_tuning_usecase_, product_id_).usecase;
}

TuningUsecase CommonTuningController::Select(const TuningUsecase& usecase) const {
  return provider_ != nullptr ? provider_->SelectUsecaseTuning(usecase) : usecase;
}

StatusOr<std::shared_ptr<TuningBundle>> CommonTuningController::CreateTuningBundleAndInterpolate(
    std::shared_ptr<const TuningPoint> tuning_point, Span<const std::string_view> block_names) {
  if (provider_ == nullptr) return FailedPreconditionError("Invalid provider");
  if (tuning_point == nullptr) return FailedPreconditionError("Invalid tuning point");
  const CommonTuningPoint& point = CommonTuningPoint::From(*tuning_point);
  const PerfTrace trace(TraceLevel(point), [&] {
    return StrCat("CommonTuningController::CreateTuningBundleAndInterpolate (frame ", point.frame_number(), ")");
  });
  return BuildTuningBundle(point, block_names);
}

StatusOr<std::shared_ptr<TuningBundle>> CommonTuningController::BuildTuningBundle(
    const CommonTuningPoint& point, Span<const std::string_view> block_names) {
  absl::InlinedVector<bool, kUsualBlocks> requested(slots_.size());
  for (const std::string_view name : block_names) {
    const auto index = block_indices_.find(name);
    if (index == block_indices_.end()) return InvalidArgumentError(StrCat("Unrecognized block name: ", name));
    requested[index->second] = true;
  }
  BuildTuningBundleContext context = {point};
  const auto controls = ApplyBlockControlOverrides();

  auto bundle = std::make_shared<TuningBundle>();
  Status first_error;
  for (size_t i = 0; i < slots_.size(); ++i) {
    if (!requested[i]) continue;
    if (auto block = FillSubBlocksTuning(context, *slots_[i], controls[i]); block.ok()) {
      bundle->AddBlock(*std::move(block));
    } else if (first_error.ok()) {
      first_error = block.status();
    }
  }
  if (enable_tuning_usecase_log_ && context.usecase_changed) {
    LogUsecase(GetTuningPointUsecase(point), context.target->selected_usecase, block_names);
  }
  RETURN_IF_ERROR(first_error);
  return bundle;
}

// Two frames that miss at once both interpolate, and the later one stays.
StatusOr<std::shared_ptr<const TuningBlock>> CommonTuningController::FillSubBlocksTuning(
    BuildTuningBundleContext& context, BlockSlot& slot, SubBlockControl control) {
  const CommonTuningPoint& point = context.point;
  const PerfTrace trace(TraceLevel(point), [&] {
    return StrCat("CommonTuningController::FillSubBlocksTuning (", slot.source.type->full_name(), ") (frame ",
                  point.frame_number(), ")");
  });
  const ModuleSpec& module = point.sensor_state().module_spec;
  CachedBlock cached;
  {
    MutexLock lock(slot.mutex);
    if (const auto found = slot.cache.find(module); found != slot.cache.end()) cached = found->second;
  }
  const bool has_same_control = cached.control == control;
  if (has_same_control && cached.point != nullptr &&
      (cached.point == context.similar || !IsOutdated(*cached.point, point))) {
    context.similar = std::move(cached.point);
    return std::move(cached.block);
  }

  context.usecase_changed |= cached.point == nullptr || HasUsecaseChanged(point, *cached.point);
  if (!context.target) {
    context.target = {std::make_shared<CommonTuningPoint>(point), Select(GetTuningPointUsecase(point))};
    FillLevelCoordinatesProto(point.GetCoordinates(), context.target->camera_state.mutable_level_coordinates());
  }
  const auto& [kept_point, selected_usecase, camera_state] = *context.target;
  const TuningBlockSource::EmptyBlock fresh = slot.source.acquire();
  RETURN_IF_ERROR(provider_->GetSubBlockTuning(selected_usecase, camera_state, fresh.message,
                                               /*allow_closest_match=*/false, control))
      << "in " << slot.source.type->name();
  MutexLock lock(slot.mutex);
  slot.cache[module] = {fresh.block, kept_point, control};
  return fresh.block;
}

void CommonTuningController::LogUsecase(const TuningUsecase& requested, const TuningUsecase& selected,
                                        Span<const std::string_view> block_names) const {
  if (MakeUsecaseKey(requested) == MakeUsecaseKey(selected)) {
    LOG(INFO) << "TuningUsecaseInfo: Tuning usecase is updated: " << Describe(requested)
              << "\n           sub blocks: " << StrJoin(block_names, ",");
    return;
  }
  LOG(INFO) << "TuningUsecaseInfo: Tuning usecase is updated.\nRequested TuningUsecase for: " << Describe(requested)
            << "\n           but matched with: " << Describe(selected) << "\n           via "
            << (provider_->IsBackupFallbackUsecase(requested, selected) ? "the backup usecase fallback method"
                                                                        : "the closest match method")
            << "\n           sub blocks: " << StrJoin(block_names, ",");
}

auto CommonTuningController::ApplyBlockControlOverrides() const -> absl::InlinedVector<SubBlockControl, kUsualBlocks> {
  absl::InlinedVector<SubBlockControl, kUsualBlocks> controls(slots_.size(), SubBlockControl::kFromTuning);
  if (!enable_tuning_block_control_) return controls;
  const auto apply = [&](const std::string& list, SubBlockControl control) {
    std::vector<std::string_view> names = StrSplit(list, ',');
    if (names.back().empty()) names.pop_back();
    for (const std::string_view name : names) {
      const auto index = block_indices_.find(name);
      if (index == block_indices_.end()) {
        LOG(ERROR) << "Unrecognized block name: " << name;
        return;
      }
      controls[index->second] = control;
    }
  };
  apply(kForceEnable.Get(), SubBlockControl::kForceEnable);
  apply(kForceDisable.Get(), SubBlockControl::kForceDisable);
  return controls;
}

StatusOr<bool> CommonTuningController::IsBlockEnabled(const TuningPoint& tuning_point, std::string_view block_name) {
  if (provider_ == nullptr) return FailedPreconditionError("Invalid provider");
  const auto index = block_indices_.find(block_name);
  if (index == block_indices_.end()) return FailedPreconditionError(StrCat("Invalid block name ", block_name));
  const SubBlockControl control = ApplyBlockControlOverrides()[index->second];
  if (control == SubBlockControl::kFromTuning) {
    return provider_->IsSubBlockEnabled(GetTuningPointUsecase(tuning_point), block_name, /*allow_closest_match=*/true);
  }
  LOG(VERBOSE) << block_name
               << " enable / disable tuning status has been overridden by debug flag: " << static_cast<int>(control);
  return control == SubBlockControl::kForceEnable;
}

StatusOr<bool> CommonTuningController::NeedsTuningUpdate(const TuningPoint& tuning_point, const TuningPoint& previous) {
  return IsOutdated(CommonTuningPoint::From(previous), CommonTuningPoint::From(tuning_point));
}

bool CommonTuningController::IsOutdated(const CommonTuningPoint& previous, const CommonTuningPoint& point) const {
  if (disable_tuning_cache_) return true;
  const TuningCoordinates& now = point.GetCoordinates();
  const TuningCoordinates& before = previous.GetCoordinates();
  const bool is_near = !tuning_point_iq_threshold_     ? now == before
                       : enable_tuning_cache_miss_log_ ? now.IsWithinIqThresholdWithLog(before)
                                                       : now.IsWithinIqThreshold(before);
  return !is_near || HasUsecaseChanged(point, previous);
}

StatusOr<zeruzeve::SensorMode> CommonTuningController::GetTuningSensorMode(const TuningPoint& tuning_point) {
  const CommonTuningPoint& point = CommonTuningPoint::From(tuning_point);
  const TuningSensorState& state = point.sensor_state();
  const zeruzeve::SensorMode mode =
      ToTuningSensorMode(product_id_, state.sensor_mode, state.stream_size, point.use_case());
  if (mode == zeruzeve::INVALID_SENSOR_MODE) return InvalidArgumentError("Cannot get a valid use case");
  return mode;
}

std::shared_ptr<const TuningUsecase> CommonTuningController::GetSelectedTuningUsecase(const TuningPoint* tuning_point) {
  if (tuning_point == nullptr) return nullptr;
  if (auto usecase = tuning_point->GetTuningUsecase()) return usecase;
  return std::make_shared<const TuningUsecase>(Select(GetTuningPointUsecase(*tuning_point)));
}

Status CommonTuningController::FillResponseMetadata(const TuningPoint& tuning_point,
                                                    CameraMetadata* response_metadata) {
  CHECK(response_metadata != nullptr);
  const TuningUsecase usecase = GetTuningPointUsecase(tuning_point);
  const std::array<int32_t, 3> key = {static_cast<int32_t>(usecase.camera_sensor()), usecase.sensor_mode(),
                                      usecase.camera_usecase()};
  RETURN_IF_ERROR(UpdateMetadata(rezaz_vendor_tags::kTuningUseCase, key, response_metadata));
  if (CommonTuningPoint::From(tuning_point).use_case().face_auth_use_case() == FaceAuthSessionType::kNone) {
    return OkStatus();
  }
  return UpdateMetadata(rezaz_vendor_tags::kFaceAuthenticationCode, GetFaceAuthenticationCode(product_id_),
                        response_metadata);
}

TuningPointOpaqueMetadata CommonTuningController::CreateTuningPointOpaqueMetadata(
    std::shared_ptr<const TuningPoint> tuning_point) {
  const TuningUsecase usecase = GetTuningPointUsecase(*tuning_point);
  TuningPointOpaqueMetadata record;
  record.tuning_point = std::move(tuning_point);
  record.tuning_usecase = usecase.SerializeAsString();
  record.selected_tuning_usecase = Select(usecase).SerializeAsString();
  return record;
}

void CommonTuningController::FillTuningPointDebugMetadata(const TuningPoint& tuning_point,
                                                          zeruzeve::TuningPoint* debug_metadata) {
  const CommonTuningPoint& point = CommonTuningPoint::From(tuning_point);
  FillLevelCoordinatesProto(point.GetCoordinates(), debug_metadata->mutable_level_coordinates());
  *debug_metadata->mutable_tuning_usecase() = GetTuningPointUsecase(point);
  *debug_metadata->mutable_selected_tuning_usecase() = Select(debug_metadata->tuning_usecase());
  ToUseCaseProto(point.use_case(), debug_metadata->mutable_use_case());
  ToStreamInfoProto(point.stream_info(), debug_metadata->mutable_stream_info());
}

Status CommonTuningController::EnqueueTuningPoint(std::shared_ptr<TuningPoint> tuning_point) {
  signaller_.Enqueue(std::move(tuning_point));
  return OkStatus();
}

}  // namespace rezaz
