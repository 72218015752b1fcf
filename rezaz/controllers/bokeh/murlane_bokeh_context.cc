#include "rezaz/controllers/bokeh/murlane_bokeh_context.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/murlane/utils/bound_images.h"
#include "rezaz/murlane/utils/mur_frame_conversion.h"
#include "rezaz/qmis/stretched_timeout.h"

namespace rezaz {
namespace {

namespace tags = mur_tags;
using Role = AmurControllerUtils::Role;

constexpr MurNodeType kNodeType = MurNodeType::kVideoBokehNode;
constexpr Duration kInputTimeout = Milliseconds(60);
constexpr MurTag<double> kNoiseProfile{6};
constexpr MurTag<uint32_t> kLensState{180};
constexpr MurTag<uint32_t> kLensStateSecondary{181};

StaticPropertyData Convert(const BokehCamera& camera) {
  StaticPropertyData data = {.active_array_size = {camera.active_array_size.width, camera.active_array_size.height},
                             .focal_length_mm = camera.focal_length_mm,
                             .sensor_width_mm = camera.sensor_width_mm};
  data.lens_facing = camera.lens_facing;
  data.color_filter_arrangement = camera.color_filter_arrangement;
  return data;
}

MurAfMetadata Convert(const BokehFocus& focus) {
  MurAfMetadata data = {.mode = focus.af_mode, .state = focus.af_state, .trigger = focus.af_trigger};
  if (focus.region) {
    data.roi = ToMurRect(*focus.region);
    data.regions.assign(data.roi->begin(), data.roi->end());
    data.regions.push_back(0);  // the weight
  }
  return data;
}

// Both do nothing for null.
Status BindInput(const char* port, const Image* image, uint32_t planes, uint32_t format, BoundImages& images) {
  if (image == nullptr) return OkStatus();
  RETURN_IF_ERROR(Fence::WaitWithTimeout(image, Stretched(kInputTimeout))) << port << " is not ready";
  return images.Bind(port, ConvertConstImageToMurFrame(*image, planes, format));
}
Status BindOutput(const char* port, const Image* image, uint32_t planes, uint32_t format, BoundImages& images) {
  return image != nullptr ? images.Bind(port, ConvertImageToMurFrame(*image, planes, format)) : OkStatus();
}

uint32_t GetYuvFormat(const Image& image) {
  return image.format().GetHalPixelFormat() == HalPixelFormat::YCBCR_P010 ? kMurFormatP010 : kMurFormatNv12;
}

Status BindImages(const BokehContextInput& input, const BokehContextOutput& output, BoundImages& images) {
  const uint32_t yuv_format = GetYuvFormat(*input.main.image);
  RETURN_IF_ERROR(BindInput("yuv_primary", input.main.image, 2, yuv_format, images));
  // Without these two the picture is only less good.
  if (const Image* const pixels = input.phase_detection) {
    BindInput("pd_input", pixels, 1, static_cast<uint32_t>(pixels->GetHalPixelFormat()), images).IgnoreError();
  }
  if (input.second) BindInput("yuv_secondary", input.second->image, 2, yuv_format, images).IgnoreError();
  RETURN_IF_ERROR(BindOutput("yuv_output", output.picture, 2, kMurFormatNv12, images));
  return BindOutput("depth_map_output", output.depth_map, 1, kMurFormatGray8, images);
}

}  // namespace

// The records of one view to which the items of its frame point.
struct MurlaneBokehContext::ConvertedView {
  ConvertedView() = default;
  explicit ConvertedView(const BokehView& view)
      : af(Convert(view.focus)),
        crop{.focus_distance = view.focus.distance, .sensor_crop = ToMurRect(view.sensor_crop)} {}

  MurAfMetadata af;
  MurCropMetadata crop;
  StaticPropertyData camera;  // of the second view
};

void InitializeBokehLibrary() {
  CHECK_EQ(MurNodeWrapper::UpdateStaticSystemProperties(kNodeType), OkStatus());
  CHECK_EQ(MurNodeWrapper::InitStatic(kNodeType), OkStatus());
}

void MakeBokehNode(SharedBokehNode& made) {
  // What was set since the last session holds for this one.
  if (const Status status = MurNodeWrapper::UpdateStaticSystemProperties(kNodeType); !status.ok()) {
    LOG(ERROR) << "The blur of backgrounds keeps its old settings: " << status;
  }
  const MutexLock lock(made.mutex);
  made.node = std::make_unique<MurNodeWrapper>(kNodeType);
}

MurlaneBokehContext::MurlaneBokehContext(std::shared_ptr<SharedBokehNode> node, const BokehCamera& camera)
    : shared_(std::move(node)), camera_(Convert(camera)) {}

Status MurlaneBokehContext::Process(const BokehContextInput& input, const BokehContextOutput& output) {
  const PerfTrace trace(5, "MurlaneBokehContext::Process");
  const MutexLock lock(shared_->mutex);
  if (shared_->node == nullptr) return OkStatus();
  if (input.main.image == nullptr) return InvalidArgumentError("There is no image to blur.");
  MurNodeWrapper& node = *shared_->node;
  const int64_t frame = shared_->GetFrameIndex(input.frame_number);

  BoundImages images(node, frame);
  RETURN_IF_ERROR(BindImages(input, output, images));
  const MurExposureMetadata exposure(input.start_of_exposure, input.exposure_time, input.rolling_shutter_skew);
  const ConvertedView main(input.main);
  ConvertedView second;
  AmurControllerUtils::Items items;
  AddMainView(input, main, exposure, items);
  if (input.second) {
    second = ConvertedView(*input.second);
    AddSecondView(*input.second, second, items);
  }
  RETURN_IF_ERROR(node.SendData(items, frame));
  MurNodeHALCallProcessFrame(node.node(), frame);
  return OkStatus();
}

void MurlaneBokehContext::AddMainView(const BokehContextInput& input, const ConvertedView& view,
                                      const MurExposureMetadata& exposure, AmurControllerUtils::Items& items) {
  const BokehFocus& focus = input.main.focus;
  utils_.ConvertMetadata({tags::kActiveSensorArraySize, tags::kFocalLengthMm, tags::kSensorWidthMm, tags::kLensFacing,
                          tags::kSensorColorFilterArrangement},
                         camera_, nullptr, items);
  utils_.ConvertAfMetadata(
      {tags::kControlAfMode, tags::kControlAfRegions, tags::kControlAfTrigger, tags::kControlAfState, tags::kAfRoi},
      view.af, items);
  if (focus.lens_state) items.push_back(MurItem(kLensState, *focus.lens_state));
  if (!input.noise_profile.empty()) items.push_back(MurItem(kNoiseProfile, input.noise_profile));
  utils_.ConvertExposureMetadata({tags::kSoeAlignedTimestamp, tags::kExposureTime, tags::kRollingShutterSkew}, exposure,
                                 items);
  utils_.ConvertCropMetadata({tags::kFocusDistanceDiopter, tags::kSensorCropInfo}, view.crop, items);
  if (input.ois_samples != nullptr) {
    utils_.ConvertOisData(
        {tags::kOisXDacReadout, tags::kOisYDacReadout, tags::kOisXReadout, tags::kOisYReadout, tags::kOisTimestamp},
        input.ois_samples, /*ois_unit=*/0, Role::kLead, items);
  }
  if (!input.main.lens_positions.empty()) {
    utils_.ConvertLensPositions({tags::kLensVcmRaw}, input.main.lens_positions, {}, Role::kLead, 0, items);
  }
  utils_.ConvertFaces({tags::kFaceIds, tags::kFaceRects}, input.faces, /*keep_previous=*/false, items);
  // The record of some focus algorithms is longer than the library takes.
  if (const auto& types = focus.target_focus_types;
      !types.empty() && types.size() <= GetMurTagLimit(tags::kTargetFocusTypes)) {
    items.push_back(MurItem(tags::kTargetFocusTypes, types));
  }
  if (input.is_recording) items.push_back(MurItem(tags::kVideoStreamOn, *input.is_recording));
}

void MurlaneBokehContext::AddSecondView(const BokehView& second, ConvertedView& view,
                                        AmurControllerUtils::Items& items) {
  if (const auto camera = shared_->state.find(second.camera_number); camera != shared_->state.end()) {
    view.camera = Convert(camera->second);
    utils_.ConvertMetadata({tags::kFocalLengthMmSecondary, tags::kSensorWidthMmSecondary, tags::kLensFacingSecondary},
                           view.camera, nullptr, items);
  }
  utils_.ConvertAfMetadata({tags::kControlAfModeSecondary, tags::kControlAfRegionsSecondary,
                            tags::kControlAfTriggerSecondary, tags::kControlAfStateSecondary},
                           view.af, items);
  if (second.focus.lens_state) items.push_back(MurItem(kLensStateSecondary, *second.focus.lens_state));
  utils_.ConvertCropMetadata({tags::kFocusDistanceDiopterFollower, tags::kSensorCropInfoSecondary}, view.crop, items);
  if (!second.lens_positions.empty()) {
    utils_.ConvertLensPositions({tags::kLensVcmRawFollower}, second.lens_positions, {}, Role::kFollower, 0, items);
  }
}

}  // namespace rezaz
