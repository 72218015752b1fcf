/*
 * Feeds camera frames to a library node that filters them in place. The controller keeps one node
 * for each camera position and starts its setup in the background; each context holds a share of
 * that node. Process drops frames that need no work, waits for the setup, and has Convert collect
 * the frame's metadata without the node's mutex. Run then takes the mutex, sends the metadata,
 * binds the images and has the frame processed. The request identifier of the last frame is shared
 * as well, so lateness is judged across the contexts of a node.
 */
#include "rezaz/controllers/eaf/murlane_eaf_controller.h"

#include <array>
#include <utility>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/core/data_types/multicam_state.h"
#include "rezaz/murlane/utils/amur_controller_utils.h"
#include "rezaz/murlane/utils/bound_images.h"
#include "rezaz/murlane/utils/mur_frame_conversion.h"

namespace rezaz {
namespace {

namespace tags = mur_tags;

constexpr MurNodeType kNodeType = MurNodeType::kEafNode;
constexpr std::string_view kName = "MurlaneEafController";

using SharedNode = SharedMurNode<EafNodeState>;

// Runs as the node's initialization task. The first error ends it and becomes the result that
// Process waits for.
Status Initialize(const EafRequirements& requirements, SharedNode& shared) {
  const MutexLock lock(shared.mutex);
  MurNodeWrapper& node = *shared.node;
  // The two optional settings are left unset when the requirements do not have them, instead of
  // being sent as zeros.
  if (const auto& size = requirements.ztnr_domain_resolution) {
    const int32_t values[] = {size->width, size->height};
    RETURN_IF_ERROR(node.SetProperty("ztnr_domain_resolution", MetadataType::Int32, std::size(values), values));
  }
  if (const auto& crop = requirements.post_warp_crop_info; !crop.empty()) {
    RETURN_IF_ERROR(node.SetProperty("post_warp_crop_info", MetadataType::Float, crop.size(), crop.data()));
  }
  RETURN_IF_ERROR(node.SetProperty("thermal_fuse_threshold", requirements.thermal_fuse_threshold));
  RETURN_IF_ERROR(node.SetProperty("offline_process", requirements.offline_process));
  RETURN_IF_ERROR(node.SetProperty("eaf_lite", requirements.eaf_lite));
  RETURN_IF_ERROR(node.SetProperty("enableopencl", requirements.enableopencl));
  RETURN_IF_ERROR(node.SetProperty("enable_preview_dynamic_llv", requirements.enable_preview_dynamic_llv));
  RETURN_IF_ERROR(node.UpdateSystemProperties());
  // Input and output have the same size because the picture is filtered in place.
  node.SetupFrameDimension(std::array{ToPortDimension("frame_in", requirements.input_size),
                                      ToPortDimension("frame_out", requirements.input_size)});
  return OkStatus();
}

// The values of one frame, as the library takes them.
struct FrameData {
  // Converts what the library takes in another form than the input has it. The results live beside
  // the items that are built from them, and Process keeps both until Run has returned.
  explicit FrameData(const EafContextInput& input)
      : frame_duration(ToInt64Nanoseconds(input.frame_duration)),
        crop_region(ToMurRect(input.crop_region)),
        sensor_crop(ToMurRect(input.sensor_crop)),
        image_crop(ToMurRect(input.sensor_fd_buffer_crop)) {}

  const int64_t frame_duration;
  const MurRect crop_region;
  const MurRect sensor_crop;
  const MurRect image_crop;
  uint8_t encoded_frame_type = 0;
  std::vector<MurMetadataItem> items;
};

void AddEncoderStatistics(const EcoStats& stats, FrameData& data) {
  // Set before the list below, which builds the keyframe item from this field.
  data.encoded_frame_type = static_cast<uint8_t>(stats.frame_type);
  data.items.insert(
      data.items.end(),
      {MurItem(tags::kCodecType, stats.encoder_type), MurItem(tags::kCodecProfile, stats.encoder_profile),
       MurItem(tags::kCodecLevel, stats.encoder_level), MurItem(tags::kEcoserviceTimestamp, stats.frame_pts_us),
       MurItem(tags::kEcoserviceFrameSequenceNo, stats.frame_num), MurItem(tags::kEncodeVideoWidth, stats.output_width),
       MurItem(tags::kEncodeVideoHeight, stats.output_height),
       MurItem(tags::kEncodeVideoFrameRate, stats.framerate_fps),
       MurItem(tags::kEncodeKeyframeInterval, stats.kfi_frames),
       MurItem(tags::kEncodeTargetBitRate, stats.target_bitrate_bps), MurItem(tags::kEncodeAverageQp, stats.avg_qp),
       MurItem(tags::kEncodeKeyframeType, data.encoded_frame_type),
       MurItem(tags::kEncodeFrameSize, stats.frame_size_bytes)});
}

class MurlaneEafContext : public EafContext {
 public:
  explicit MurlaneEafContext(std::shared_ptr<SharedNode> shared) : shared_(std::move(shared)) {}

  Status Process(Allocator& allocator, const EafContextInput& input) override;

 private:
  bool IsLate(uint32_t request_id) const;
  void Convert(const EafContextInput& input, FrameData& data);
  Status Run(Allocator& allocator, const EafContextInput& input, const FrameData& data);

  // Keeps the node alive for as long as the context exists.
  const std::shared_ptr<SharedNode> shared_;
  AmurControllerUtils utils_;
};

Status MurlaneEafContext::Process(Allocator& allocator, const EafContextInput& input) {
  const PerfTrace trace(5, "MurlaneEafContext::Process");
  // Without metadata, or when the state cannot be read from it, the frame is processed as usual.
  if (input.metadata != nullptr) {
    const StatusOr<MulticamState> state = GetMulticamState(*input.metadata);
    if (state.ok() && state->current_camera_id != state->lead_camera_id) return OkStatus();
  }
  // Comes before the wait, so a late frame does not block on the setup.
  if (IsLate(input.framework_request_id)) return OkStatus();
  // The node must not be used before its setup is over. Since the image is checked afterwards, a
  // failed setup is reported even for a call without one.
  RETURN_IF_ERROR(shared_->initialization.Wait());
  if (input.image == nullptr) return OkStatus();
  FrameData data(input);
  // Needs nothing of the shared node, so other contexts can use it meanwhile.
  Convert(input, data);
  return Run(allocator, input, data);
}

bool MurlaneEafContext::IsLate(uint32_t request_id) const {
  const MutexLock lock(shared_->mutex);
  const std::optional<uint32_t>& last = shared_->state.last_request_id;
  // After request 7, request 6 is late but another 7 is not. Before the first frame nothing is
  // late.
  if (!last || *last <= request_id) return false;
  LOG(VERBOSE) << "skip this frame position_resources_->last_request_id > input.framework_request_id.value() " << *last
               << " > " << request_id;
  return true;
}

void MurlaneEafContext::Convert(const EafContextInput& input, FrameData& data) {
  const auto add = [&](const auto& tag, const auto& value) { data.items.push_back(MurItem(tag, value)); };
  // The session may be there without statistics yet, so both levels are checked.
  if (input.eco_session_data && input.eco_session_data->stats) {
    AddEncoderStatistics(*input.eco_session_data->stats, data);
  }
  // A value that is absent adds no item, so the library gets no made-up default.
  if (input.sof_timestamp) add(tags::kSofHalTimestamp, *input.sof_timestamp);
  add(tags::kSensorFrameDuration, data.frame_duration);
  add(tags::kScalerCropRegion, data.crop_region);
  add(tags::kSensorCropInfo, data.sensor_crop);
  add(tags::kSensorFdBufferCropInfo, data.image_crop);
  if (input.device_orientation) add(tags::kDeviceOrientation, *input.device_orientation);
  add(tags::kControlAfRegions, input.af_regions);
  add(tags::kControlAfState, input.af_state);
  add(tags::kControlAfType, input.af_type);
  add(tags::kSensorBinningFactor, input.sensor_binning_factor);
  if (input.warp_mesh != nullptr) add(tags::kRectifiedGridTransform, input.warp_mesh->mesh());
  // A wait of zero only asks whether the detection is done. If it is not, the frame goes without
  // face items rather than being delayed.
  if (input.face_data != nullptr && input.face_data->WaitForDone(ZeroDuration())) {
    utils_.ConvertFaces({tags::kFaceIds, tags::kFaceRects}, input.face_data->face_data(), /*keep_previous=*/false,
                        data.items);
    if (input.face_data->face_data().empty()) {  // the library must learn that the last face has gone
      // Empty items are not the same as none: a finished detection without faces sends these two,
      // an unfinished one sends nothing.
      data.items.push_back(MurItem(tags::kFaceIds, std::span<const int32_t>()));
      data.items.push_back(MurItem(tags::kFaceRects, std::span<const float>()));
    }
  }
}

Status MurlaneEafContext::Run(Allocator& allocator, const EafContextInput& input, const FrameData& data) {
  // Held until the frame has been processed, so that the data and images of two contexts do not
  // mix in the shared node.
  const MutexLock lock(shared_->mutex);
  MurNodeWrapper& node = *shared_->node;
  const int64_t frame = shared_->GetFrameIndex(input.framework_request_id);
  // Noted before the steps that can fail, so an earlier request is late even if this one ends in
  // an error.
  shared_->state.last_request_id = input.framework_request_id;
  RETURN_IF_ERROR(node.SendData(data.items, frame));

  // Declared after the lock and therefore destroyed before it is released, while the node is still
  // reserved for this frame.
  BoundImages images(node, frame);
  AttachBuffer(shared_, *input.image->buffers().front(), kName);
  // Converted once and bound to both ports below, which makes the library write into the picture
  // that it reads.
  const StatusOr<HeldMurFrame> picture = ConvertWritableYuvImageToMurFrame(*input.image);
  RETURN_IF_ERROR(images.Bind("frame_in", picture));
  RETURN_IF_ERROR(images.Bind("frame_out", picture));
  // The remaining ports are optional, and each is bound only when its image was given.
  if (input.analysis_image != nullptr) {
    RETURN_IF_ERROR(images.Bind("analysis_frame_in", ConvertYuvImageToMurFrame(*input.analysis_image)));
  }
  if (input.external_subject_mask != nullptr) {
    RETURN_IF_ERROR(images.Bind("external_subject_mask",
                                ConvertConstImageToMurFrame(*input.external_subject_mask, 1, kMurFormatGray8)));
  }
  if (input.alignment_map != nullptr) {
    // This conversion is the one that needs the allocator.
    RETURN_IF_ERROR(
        images.Bind("ztnr_motion_vector_map", ConvertAlignmentMapToMurFrame(*input.alignment_map, allocator)));
  }
  const PerfTrace trace(5, "MurlaneEafContext::ProcessFrame");
  // Comes last, since the metadata and images must already be with the node under the same frame
  // index.
  MurNodeHALCallProcessFrame(node.node(), frame);
  return OkStatus();
}

}  // namespace

MurlaneEafController::MurlaneEafController() {
  // A failure of either static step ends the process, so a controller that exists has a library
  // that is ready for nodes.
  CHECK_EQ(MurNodeWrapper::UpdateStaticSystemProperties(kNodeType), OkStatus());
  CHECK_EQ(MurNodeWrapper::InitStatic(kNodeType), OkStatus());
}

StatusOr<std::unique_ptr<EafContext>> MurlaneEafController::CreateContext(const EafRequirements& requirements) {
  // The function passed here sets up a node that is new for this position. The context is returned
  // without waiting for the setup, and a failure of it shows in Process.
  return std::make_unique<MurlaneEafContext>(
      nodes_.GetOrMake(requirements.camera.GetModuleSpec().position, [&](SharedNode& made) {
        {
          // Released again before the task starts, because Initialize locks the same mutex.
          const MutexLock lock(made.mutex);
          // Has to exist before the task starts, since Initialize uses it without a check.
          made.node = std::make_unique<MurNodeWrapper>(kNodeType);
        }
        // The requirements are copied because the task can outlast the caller's object.
        made.initialization.Start([requirements, &made] { return Initialize(requirements, made); });
      }));
}

}  // namespace rezaz
