#include "rezaz/silo/hardware/socs/ruz/controllers/segmentation/ruz_segmentation_controller.h"

#include <array>
#include <optional>
#include <vector>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/murlane/mur_node_wrapper.h"
#include "rezaz/murlane/utils/mur_frame_conversion.h"
#include "rezaz/utils/normalized_rect.h"

namespace rezaz {
namespace {

constexpr MurNodeType kNodeType = MurNodeType::kSegmentationNode;
constexpr int kTraceLevel = 5;
constexpr size_t kMaxFaceValues = 40;  // the corners of ten faces

class RuzSegmentationContext : public SegmentationContext {
 public:
  explicit RuzSegmentationContext(Size active_array_size) : active_array_size_(active_array_size) {}

  Status Process(Span<const SegmentationInput> inputs, Span<const std::shared_ptr<Image>> masks) override {
    const PerfTrace trace(kTraceLevel, "RuzSegmentationContext::Process");
    CHECK_EQ(inputs.size(), masks.size());
    for (size_t i = 0; i < inputs.size(); ++i) {
      const StatusOr<int64_t> frame = Admit(inputs[i]);
      if (frame.ok()) RETURN_IF_ERROR(Run(*frame, inputs[i], *masks[i]));
      masks[i]->SignalFences(frame.status());
    }
    return OkStatus();
  }

 private:
  // The frame's number in the library, once its image is complete.
  StatusOr<int64_t> Admit(const SegmentationInput& input) {
    if (!first_request_id_) first_request_id_ = input.request_id;
    {
      const PerfTrace trace(kTraceLevel, "RuzSegmentationControllerWaitOnYuvImage");
      const Status produced = Fence::WaitWithTimeout(input.yuv_image, InfiniteDuration());
      if (!produced.ok()) LOG_EVERY_N_SEC(INFO, 1) << "time out waiting for yuv buffer fence.";  // as after a flush
      RETURN_IF_ERROR(produced) << "YUV buffer fence waiting time out";
    }
    const int64_t frame = int64_t{input.request_id} - *first_request_id_;
    if (frame <= last_frame_) {
      LOG(WARNING) << "Received out-of-order preview request id: " << input.request_id << " frame_id: " << frame
                   << " last frame_id: " << last_frame_;
      return InternalError("Received out of order frame.");
    }
    last_frame_ = frame;
    return frame;
  }

  Status Run(int64_t frame, const SegmentationInput& input, const Image& mask) {
    const int32_t orientation = input.device_orientation.value_or(0);
    std::vector<MurMetadataItem> items = {MurItem(mur_tags::kDeviceOrientation, orientation)};
    const std::vector<float> faces = GetFaceCorners(input.face_detect_data);
    if (!faces.empty()) items.push_back(MurItem(mur_tags::kFaceRects, faces));
    CHECK(input.yuv_image->GetSideband().crop_region.has_value())
        << "input.yuv_image.GetSideband().crop_region.has_value()";
    const Rect crop = NormalizedRect::ToPixelRect(*input.yuv_image->GetSideband().crop_region, active_array_size_);
    const std::array<int32_t, 4> corners = {crop.left(), crop.top(), crop.right(), crop.bottom()};
    items.push_back(MurItem(mur_tags::kScalerCropRegion, corners));

    RETURN_IF_ERROR(node_.SendData(items, frame));
    ASSIGN_OR_RETURN(const HeldMurFrame image, ConvertYuvImageToMurFrame(*input.yuv_image));
    RETURN_IF_ERROR(node_.BindFrame("frame_in", frame, &image.frame));
    ASSIGN_OR_RETURN(const HeldMurFrame output, ConvertGray8ImageToMurFrame(mask));
    RETURN_IF_ERROR(node_.BindFrame("mask_out", frame, &output.frame));
    const PerfTrace trace(kTraceLevel, "MurNodeWrapperProcessFrame");
    MurNodeHALCallProcessFrame(node_.node(), frame);
    return OkStatus();
  }

  // Nothing while the detection is in work.
  static std::vector<float> GetFaceCorners(rezaz_api::FaceDetectData* data) {
    std::vector<float> corners;
    if (data == nullptr || !data->WaitForDone(Duration())) return corners;
    for (const rezaz_api::DetectedFace& face : data->face_data()) {
      if (corners.size() == kMaxFaceValues) break;
      const RectF& box = face.rectangle;
      corners.insert(corners.end(), {box.left(), box.top(), box.right(), box.bottom()});
    }
    return corners;
  }

  const Size active_array_size_;
  MurNodeWrapper node_{kNodeType};
  std::optional<uint32_t> first_request_id_;
  int64_t last_frame_ = -1;
};

}  // namespace

StatusOr<std::unique_ptr<RuzSegmentationController>> RuzSegmentationController::Create() {
  RETURN_IF_ERROR(MurNodeWrapper::UpdateStaticSystemProperties(kNodeType));
  RETURN_IF_ERROR(MurNodeWrapper::InitStatic(kNodeType));
  return std::make_unique<RuzSegmentationController>();
}

StatusOr<std::shared_ptr<SegmentationContext>> RuzSegmentationController::CreateContext(Size active_array_size) {
  return std::make_shared<RuzSegmentationContext>(active_array_size);
}

}  // namespace rezaz
