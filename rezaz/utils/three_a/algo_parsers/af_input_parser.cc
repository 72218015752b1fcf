#include "rezaz/utils/three_a/algo_parsers/af_input_parser.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/algo/data_types/aligned_detection_and_segmentation.h"
#include "rezaz/api/memory/exposure_set.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/utils/three_a/algo_parsers/face_roi.h"
#include "rezaz/utils/three_a/algo_parsers/roi_mapping.h"
#include "rezaz/utils/three_a/algo_parsers/roi_utils.h"

namespace rezaz {
namespace {

using rezaz_api::DetectedFace;
using rezaz_api::FaceDetectData;

constexpr Property<bool> kParseRois{"vendor.camera.debug.project_skerl_parse_af_rois", true,
                                    "focus gets its regions: crop, touch, faces and subjects"};

constexpr int kTraceLevel = 5;
constexpr int32_t kMaxRegionWeight = 1000;

// Far beyond any pixel or age, and defined for whatever a detector may answer.
int32_t TruncateToInt(float value) {
  constexpr float kLimit = 1 << 24;
  return std::isnan(value) ? 0 : static_cast<int32_t>(std::clamp(value, -kLimit, kLimit));
}

std::optional<MeteringRegion> ParseTouchRegion(const std::vector<MeteringRegion>* regions, const RectF& crop_window,
                                               const AfGeometry& geometry) {
  constexpr float kMinSide = std::numeric_limits<float>::epsilon();
  if (regions == nullptr || regions->empty()) return std::nullopt;
  const int32_t weight = regions->front().weight;
  const RectF rect = ClipRect(regions->front().rect, crop_window).value_or(RectF());
  if (rect.width() <= kMinSide || rect.height() <= kMinSide || weight < 1 || weight > kMaxRegionWeight)
    return std::nullopt;
  return MeteringRegion{geometry.ToSensorOutput(rect), weight};
}

std::vector<SaliencyRegion> ParseSaliencyRoi(const SaliencyData* saliency, const AfGeometry& geometry) {
  if (saliency == nullptr || !Fence::GetStatus(*saliency).ok() || saliency->GetRegionsOfInterest().empty()) {
    LOG_EVERY_N_SEC(DEBUG, 5) << "AfInputParser - Saliency input invalid.";
    return {};
  }
  std::vector<SaliencyRegion> regions = saliency->GetRegionsOfInterest();
  for (SaliencyRegion& region : regions) region.rect = geometry.ToSensorOutput(region.rect);
  return regions;
}

std::vector<RoiTrackingResult> ParseTrackedRois(const RoiTrackingOutputs* outputs, const AfGeometry& geometry) {
  std::vector<RoiTrackingResult> regions;
  if (outputs == nullptr) return regions;
  for (const std::shared_ptr<RoiTrackingOutput>& output : *outputs) {
    if (output == nullptr || output->results.empty()) continue;
    RoiTrackingResult& region = regions.emplace_back(output->results.front());
    region.roi = geometry.ToSensorOutput(region.roi.value_or(RectF()));
  }
  return regions;
}

AfFaceRoi ConvertFace(const DetectedFace& face, int64_t timestamp, const AfGeometry& geometry) {
  AfFaceRoi roi = {.rect = geometry.ToSensorOutput(face.rectangle),
                   .score = face.score,
                   .id = static_cast<uint32_t>(face.id),
                   .turned_away = IsTurnedAway(face),
                   .tilt = face.tilt,
                   .pan = face.pan,
                   .roll = face.roll,
                   .soe_timestamp = static_cast<uint64_t>(timestamp)};
  const auto age =
      std::ranges::find(face.attributes, rezaz_api::FaceAttributeType::kAge, &DetectedFace::Attribute::type);
  if (age != face.attributes.end()) roi.age = TruncateToInt(age->value);

  constexpr size_t kEyesAndMouth[] = {0, 1, 3};
  for (size_t i = 0; const size_t index : kEyesAndMouth) {
    const DetectedFace::Landmark point = face.landmarks.size() >= 4 ? face.landmarks[index] : DetectedFace::Landmark();
    roi.landmarks[i++] = {(TruncateToInt(point.x) - geometry.origin().x) / std::max(geometry.binning.x, 1),
                          (TruncateToInt(point.y) - geometry.origin().y) / std::max(geometry.binning.y, 1)};
  }
  return roi;
}

// None when nothing was detected; faces outside the sensor's crop are left out.
std::optional<std::vector<AfFaceRoi>> ConvertFaces(const std::vector<DetectedFace>& faces, int64_t timestamp,
                                                   const AfGeometry& geometry) {
  if (faces.empty()) return std::nullopt;
  std::vector<AfFaceRoi> rois;
  for (const DetectedFace& face : faces) {
    const AfFaceRoi roi = ConvertFace(face, timestamp, geometry);
    if (roi.rect.width() != 0 || roi.rect.height() != 0) rois.push_back(roi);
  }
  return rois;
}

void ParseZAfFaceRoi(const FaceDetectData* faces, const AfGeometry& geometry, AfAlgoInput& parsed) {
  if (faces == nullptr) {
    LOG(DEBUG) << "ParseZAfFaceRoi face_input is nullptr.";
    return;
  }
  parsed.heads = ConvertFaces(faces->head_data(), faces->GetStartOfExposure().value_or(0), geometry);
  parsed.face_result_flag = parsed.heads && faces->GetResultFlag();
  if (!parsed.heads) LOG_EVERY_N_SEC(DEBUG, 5) << "ParseZAfFaceRoi head_detect_data is empty.";
}

// Adds the pets to the heads.
void ParseFaceDetectData(const FaceDetectData* faces, const AfGeometry& geometry, AfAlgoInput& parsed) {
  if (faces == nullptr) {
    LOG(DEBUG) << "ParseFaceDetectData face_input is nullptr.";
    return;
  }
  const int64_t timestamp = faces->GetStartOfExposure().value_or(0);
  parsed.cats = ConvertFaces(faces->cat_data(), timestamp, geometry);
  parsed.dogs = ConvertFaces(faces->dog_data(), timestamp, geometry);
  if (!parsed.heads && !parsed.cats && !parsed.dogs)
    LOG_EVERY_N_SEC(DEBUG, 5) << "ParseFaceDetectData head, cat and dog faces are empty.";
}

std::optional<std::vector<AfPetBody>> ParseBodyDetectData(const McssdDetectionResult* result, int64_t timestamp,
                                                          const AfGeometry& geometry) {
  if (result == nullptr) {
    LOG(DEBUG) << "ParseBodyDetectData mcssd_result is nullptr.";
    return std::nullopt;
  }
  std::vector<AfPetBody> bodies;
  for (const McssdDetectionResult::BoundingBox& box : result->GetBoundingBoxes(McssdDetectionResult::kPetBody)) {
    if (!box.active_array_rect) {
      LOG(DEBUG) << "ParseBodyDetectData pet body object_id: " << box.object_id << " no active array coords.";
      continue;
    }
    bodies.push_back(
        {box.object_id, geometry.ToSensorOutput(*box.active_array_rect), static_cast<uint64_t>(timestamp), box.score});
  }
  return bodies;
}

std::optional<RectF> ParseMaskCropToSensorOutput(const SegmentationMaskView* mask, const AfGeometry& geometry) {
  if (mask == nullptr) {
    LOG(DEBUG) << "[ROI_DEBUG] ParseMaskCropToSensorOutput mcsegmenter_mask is nullptr.";
    return std::nullopt;
  }
  return geometry.ToSensorOutput(mask->GetCropRegion().value_or(NormalizedCrop()).ToRectF(geometry.active_array_size));
}

void ParseRois(const AfInput& input, const AfSynchronizedInput& frame, const AfGeometry& geometry,
               AfAlgoInput& parsed) {
  const CameraMetadata* settings = input.settings_view;
  const RectF active_bounds = GetBounds(geometry.active_array_size);
  const RectF crop_window = GetCropWindow(frame.crop_roi, settings, geometry.active_array_size).value_or(active_bounds);
  parsed.crop_window = geometry.ToSensorOutput(crop_window);
  parsed.final_crop_window =
      ScaleRoiByValue(GetRoiScaleValue(settings), crop_window, geometry.binning, geometry.origin(), parsed.crop_window);

  const RectF scaler_crop = GetScalerCropRegion(settings).value_or(active_bounds);
  parsed.af_regions = ParseMeteringRegions(settings, ANDROID_CONTROL_AF_REGIONS, /*first_only=*/false);
  for (MeteringRegion& region : *parsed.af_regions) region.rect = ClipRect(region.rect, scaler_crop).value_or(RectF());
  parsed.touch_region = ParseTouchRegion(input.regions_view, crop_window, geometry);
  parsed.saliency_regions = ParseSaliencyRoi(frame.saliency_data.get(), geometry);
  parsed.tracked_regions = ParseTrackedRois(frame.roi_tracking_data.get(), geometry);

  if (geometry.active_array_size.width < geometry.output_size.width ||
      geometry.active_array_size.height < geometry.output_size.height) {
    LOG(WARNING) << "Warning: Abnormal active array vs maximum frame size.";
    return;
  }
  const AlignedDetectionAndSegmentation* scene = input.aligned_detection_and_segmentation.get();
  if (scene == nullptr) return;
  ParseZAfFaceRoi(scene->face_detection.get(), geometry, parsed);
  ParseFaceDetectData(scene->face_detection.get(), geometry, parsed);
  parsed.pet_bodies = ParseBodyDetectData(scene->mcssd_detection.get(), scene->start_of_exposure, geometry);
  parsed.segmentation_mask_crop = ParseMaskCropToSensorOutput(scene->class_mask.get(), geometry);
}

}  // namespace

AfGeometry::AfGeometry(const AfConfigData& config) {
  CHECK(config.sensor_mode != nullptr);
  active_array_size = config.sensor_mode->active_array_size;
  output_size = config.isp_input_raw_image_size == Size() ? config.sensor_mode->output.image.size
                                                          : config.isp_input_raw_image_size;
  binning = GetBinning(*config.sensor_mode);
  sensor_crop = MakeCenteredRect(active_array_size, output_size, binning);
}

RectF AfGeometry::ToSensorOutput(const RectF& rect) const {
  return MapActiveArrayToSensorOutput(rect, sensor_crop, binning);
}

RectF AfGeometry::ToActiveArray(const RectF& rect) const {
  return MapSensorOutputToActiveArray(rect, GetBounds(active_array_size), binning, origin());
}

Point AfGeometry::origin() const {
  return {static_cast<int32_t>(sensor_crop.left()), static_cast<int32_t>(sensor_crop.top())};
}

AfInputParser::AfInputParser() : parse_af_rois_(kParseRois.Get()) {}

Status AfInputParser::Parse(AfInput& input_data, const AfConfigData& config) const {
  CHECK_GT(input_data.synchronized_input.size(), 0u);
  const AfSynchronizedFrame& newest = input_data.synchronized_input.back();
  const AfSynchronizedInput* frame_synchronized_input = newest.input.get();
  CHECK(frame_synchronized_input != nullptr);
  const AfSynchronizedInput& frame = *frame_synchronized_input;

  auto parsed = std::make_shared<AfAlgoInput>();
  if (input_data.processing_mode == AfProcessingMode::kEarly) parsed->motion = ParseMotion(frame);
  if (!input_data.throttle_control.skip_3a) {
    parsed->cdaf = ParseContrast(frame);
    if (parsed->cdaf != nullptr) parsed->primary_region = std::make_unique<CdafPrimaryRegion>(parsed->cdaf->primary);
    parsed->flag =
        frame.sensor_properties != nullptr && frame.sensor_properties->sensor_frame_count < newest.frame_number;
  }
  if (frame.exposure_stats == nullptr) LOG(DEBUG) << "AfInputParser: Could not find exposure stats set";
  if (parse_af_rois_) ParseRois(input_data, frame, AfGeometry(config), *parsed);
  input_data.parsed_af = std::move(parsed);
  return OkStatus();
}

std::unique_ptr<ParsedMotionStats> AfInputParser::ParseMotion(const AfSynchronizedInput& frame) const {
  if (frame.motion_stats == nullptr) {
    LOG(DEBUG) << "AfInputParser: Could not find motion metering stats to parse";
    return nullptr;
  }
  auto motion = std::make_unique<ParsedMotionStats>();
  motion->width = frame.motion_stats->GetGridWidth();
  motion->height = frame.motion_stats->GetGridHeight();
  motion->cells.resize(motion->width * motion->height);
  if (!ParseMotionMeteringStats(*frame.motion_stats, motion->cells).ok()) return nullptr;
  motion->metadata = frame.motion_stats->GetMotionMeteringMetadata();
  return motion;
}

std::unique_ptr<CdafCommonRecord> AfInputParser::ParseContrast(const AfSynchronizedInput& frame) const {
  PerfTrace trace(kTraceLevel, "AfInputParser::ParseCdafCommonROIStats");
  const auto& set = frame.cdaf_roi_stats;
  if (set == nullptr || set->size() == 0 || set->GetPrimaryExposure() == nullptr) {
    LOG_EVERY_N_SEC(INFO, 5) << "AfInputParser cdaf_stats_set is a nullptr or size is 0";
    return nullptr;
  }
  const rezaz_api::CdafCommonStatistics& stats = *set->GetPrimaryExposure();
  if (stats.GetNumRegions() == 0) {
    LOG(DEBUG) << "AfInputParser primary roi empty";
    return nullptr;
  }
  const rezaz_api::CdafMetaDataV1 metadata = stats.GetCdafMetaDataV1();
  if (size_t{metadata.roi_grid_width} * metadata.roi_grid_height != stats.GetNumRegions()) {
    LOG(ERROR) << "AfInputParser mismatch roi region count " << metadata.roi_grid_width << "x"
               << metadata.roi_grid_height << " != " << stats.GetNumRegions();
    return nullptr;
  }
  StatusOr<std::unique_ptr<CdafCommonRecord>> record = ParseCdafCommonROIStats(stats, metadata);
  if (!record.ok()) LOG(DEBUG) << "AfInputParser: " << record.status();
  return std::move(record).value_or(nullptr);
}

StatusOr<CdafPrimaryRegion> AfInputParser::ParsePrimaryRoi(const rezaz_api::CdafCommonStatistics& stats,
                                                           const rezaz_api::CdafMetaDataV1& metadata) const {
  PerfTrace trace(kTraceLevel, "AfInputParser::ParsePrimaryRoi");
  const auto last_pixel = [](uint32_t start, uint32_t cells, uint32_t cell_size) {
    return start + std::max(cells * cell_size, 1u) - 1;
  };
  CdafPrimaryRegion region = {.grid_width = metadata.roi_grid_width,
                              .grid_height = metadata.roi_grid_height,
                              .x0 = metadata.roi_x,
                              .y0 = metadata.roi_y,
                              .x1 = last_pixel(metadata.roi_x, metadata.roi_grid_width, metadata.roi_cell_width),
                              .y1 = last_pixel(metadata.roi_y, metadata.roi_grid_height, metadata.roi_cell_height),
                              .regions = std::vector<CdafRegionValues>(stats.GetNumRegions())};
  const int32_t bayer_quads = uint32_t{metadata.roi_cell_width} * metadata.roi_cell_height / 4;
  RETURN_IF_ERROR(ParseCdafRoiStats(stats, bayer_quads, region.regions));
  return region;
}

}  // namespace rezaz
