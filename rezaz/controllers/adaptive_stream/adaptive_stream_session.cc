#include "rezaz/controllers/adaptive_stream/adaptive_stream_session.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/murlane/utils/mur_frame_conversion.h"

namespace rezaz {
namespace {

namespace tags = mur_tags;

constexpr MurNodeType kNodeType = MurNodeType::kAdaptiveStreamNode;

constexpr Property<bool> kMulticamSync{"vendor.camera.debug.force_adaptive_stream_multicam_sync_on", true,
                                       "the adaptive stream brings the cameras of a logical camera together"};
constexpr Property<bool> kAlwaysOn{"vendor.camera.debug.adaptive_stream.always_on_streaming", true,
                                   "the adaptive stream may keep a second camera ready"};
constexpr Property<bool> kUltraWideAlwaysOn{"vendor.camera.debug.adaptive_stream.uw_always_on_streaming", false,
                                            "the ultra-wide is kept ready"};
constexpr Property<int32_t> kUltraWideMaxFps{"vendor.camera.debug.adaptive_stream.always_on_uw_fps_max", 15,
                                             "no effect: nothing reads this rate"};
constexpr Property<int32_t> kUltraWideMinFps{"vendor.camera.debug.adaptive_stream.always_on_uw_fps_min", 15,
                                             "no effect: nothing reads this rate"};
constexpr Property<bool> kTeleAlwaysOn{"vendor.camera.debug.adaptive_stream.tele_always_on_streaming", true,
                                       "the tele is kept ready, on a device that can"};
constexpr Property<int32_t> kTeleFps{"vendor.camera.debug.adaptive_stream.always_on_tele_fps", 30,
                                     "no effect: nothing reads this rate"};

std::optional<uint32_t> ToLibraryTime(const std::optional<Duration>& exposure_time) {
  return MurExposureMetadata(std::nullopt, exposure_time, std::nullopt).exposure_time;
}

bool IsReady(const FencedObject* object) {
  return object != nullptr && Fence::WaitWithTimeout(object, InfiniteDuration()).ok();
}

}  // namespace

StatusOr<AlwaysOnStreamingConfig> MakeAlwaysOnStreamingConfig(const AdaptiveStreamOptions& options) {
  if (!kAlwaysOn.Get()) return UnavailableError("Always on streaming not enabled");
  const auto [slowest, fastest] = std::minmax({kUltraWideMinFps.Get(), kUltraWideMaxFps.Get()});
  return AlwaysOnStreamingConfig{
      .uw_always_on_streaming = kUltraWideAlwaysOn.Get(),
      .uw_fps_range = {slowest, fastest},
      .tele_always_on_streaming = options.tele_always_on_supported && kTeleAlwaysOn.Get(),
      .fusion_zoom_range = options.fusion_zoom_range,
      .tele_fps = kTeleFps.Get(),
  };
}

void ClearDecision(AdaptiveStreamOutput& output) {
  output.turn_on_aux = false;
  output.upload_primary_aux = 0;
  output.face_deblur_triggered = 0;
}

AdaptiveStreamSession::AdaptiveStreamSession() : synchronises_(kMulticamSync.Get()) {
  shared_.initialization.Start([this]() -> Status {
    const MutexLock lock(shared_.mutex);
    shared_.node = std::make_unique<MurNodeWrapper>(kNodeType);
    RETURN_IF_ERROR(shared_.node->UpdateSystemProperties());
    CHECK_EQ(MurNodeWrapper::UpdateStaticSystemProperties(kNodeType), OkStatus());
    return OkStatus();
  });
}

void AdaptiveStreamSession::AddCamera(uint32_t number) {
  const MutexLock lock(mutex_);
  cameras_.insert(number);
}

bool AdaptiveStreamSession::HasCamera(uint32_t number) const {
  const MutexLock lock(mutex_);
  return cameras_.contains(number);
}

AdaptiveStreamOutput AdaptiveStreamSession::GetLatestResult() const {
  const MutexLock lock(mutex_);
  return latest_result_;
}

Status AdaptiveStreamSession::BindMotionVectors(const AlignmentMap* map, int64_t frame, Allocator& allocator) {
  NodeState& state = shared_.state;
  std::shared_ptr<const void>& kept = state.motion_vectors[state.next_motion_vectors++ % state.motion_vectors.size()];
  kept.reset();
  if (map == nullptr) return OkStatus();
  ASSIGN_OR_RETURN(const HeldMurFrame vectors, ConvertMotionVectorsToMurFrame(*map, allocator));
  kept = vectors.memory;
  return shared_.node->BindFrame("ztnr_motion_vector_map", frame, &vectors.frame);
}

Status AdaptiveStreamSession::Decide(Allocator& allocator, const AdaptiveStreamInput& lead,
                                     std::optional<Size> active_array_size, const AdaptiveStreamInput* follower,
                                     AdaptiveStreamOutput* output) {
  const PerfTrace trace(5, "AdaptiveStreamSession::Decide");
  if (!IsReady(lead.yuv_image.get()) || !IsReady(lead.segmentation_mask.get())) {
    return InvalidArgumentError("Invalid yuv image or segmentation mask");
  }
  ASSIGN_OR_RETURN(const HeldMurFrame picture, ConvertYuvImageToMurFrame(*lead.yuv_image));
  ASSIGN_OR_RETURN(const HeldMurFrame mask, ConvertConstImageToMurFrame(*lead.segmentation_mask, 1, kMurFormatGray8));

  const MutexLock lock(shared_.mutex);
  MurNodeWrapper& node = *shared_.node;
  const int64_t frame = shared_.GetFrameIndex(lead.framework_request_id);
  RETURN_IF_ERROR(BindMotionVectors(lead.alignment_map.get(), frame, allocator));

  // The items point to these.
  const std::optional<uint32_t> exposure_time = ToLibraryTime(lead.exposure_time);
  const std::optional<uint32_t> second_exposure_time =
      follower != nullptr ? ToLibraryTime(follower->exposure_time) : std::nullopt;
  const Size size = active_array_size.value_or(Size());
  const std::array<int32_t, 2> array = {size.width, size.height};
  const MurRect crop = ToMurRect(lead.yuv_crop);

  AmurControllerUtils::Items items = {
      MurItem(tags::kSensorAnalogGain, lead.analog_gain), MurItem(tags::kDigitalGain, lead.digital_gain),
      MurItem(tags::kIspGain, lead.isp_gain), MurItem(tags::kFaceDeblurAlwaysOn, lead.always_on),
      MurItem(tags::kSensorFdBufferCropInfo, crop)};
  if (exposure_time) items.push_back(MurItem(tags::kExposureTime, *exposure_time));
  if (active_array_size) items.push_back(MurItem(tags::kActiveSensorArraySize, array));
  if (lead.aux_camera_signal.value_or(0) != 0) {
    items.push_back(MurItem(tags::kFaceDeblurAfDepth, *lead.aux_camera_signal));
  }
  if (lead.brightness) items.push_back(MurItem(tags::kFaceDeblurNbv, *lead.brightness));
  if (lead.faces != nullptr && lead.faces->GetFence()->IsSignaled()) {
    shared_.state.utils.ConvertFaces({tags::kFaceIds, tags::kFaceRects}, lead.faces->face_data(),
                                     /*keep_previous=*/false, items);
  }
  if (follower != nullptr) {
    if (second_exposure_time) items.push_back(MurItem(tags::kExposureTimeFollower, *second_exposure_time));
    items.push_back(MurItem(tags::kSensorAnalogGainFollower, follower->analog_gain));
    items.push_back(MurItem(tags::kDigitalGainFollower, follower->digital_gain));
    items.push_back(MurItem(tags::kIspGainFollower, follower->isp_gain));
  }
  RETURN_IF_ERROR(node.SendData(items, frame));
  MurNodeHALCallProcessData(node.node(), tags::kEndOfInputMetadata, frame);
  RETURN_IF_ERROR(node.BindFrame("frame_primary_in", frame, &picture.frame));
  RETURN_IF_ERROR(node.BindFrame("external_subject_mask", frame, &mask.frame));
  MurNodeHALCallProcessFrame(node.node(), frame);

  uint8_t turn_on = 0;
  AdaptiveStreamOutput result = *output;
  RETURN_IF_ERROR(node.ReceiveData(tags::kFaceDeblurTurnonAux, frame, &turn_on));
  RETURN_IF_ERROR(node.ReceiveData(tags::kFaceDeblurUploadPrimaryAux, frame, &result.upload_primary_aux));
  RETURN_IF_ERROR(node.ReceiveData(tags::kFaceDeblurTriggered, frame, &result.face_deblur_triggered));
  result.turn_on_aux = turn_on != 0;
  result.turn_on_aux_is_one = turn_on == 1;
  const MutexLock result_lock(mutex_);
  *output = latest_result_ = std::move(result);
  return OkStatus();
}

}  // namespace rezaz
