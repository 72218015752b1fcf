/*
 * Turns camera metadata into the tagged items that the murlane library takes, and works out the
 * time span for which a frame needs motion samples. The Convert methods hand a table of rows to
 * AppendItems, which picks the requested tags from it. Items point at their values, so the
 * caller's data must outlive them, and values computed here stay in members until a later
 * conversion of the same kind replaces them. Converting a gyro or accelerometer packet also
 * records its last timestamp, from which the next query window can continue.
 */
#include "rezaz/murlane/utils/amur_controller_utils.h"

#include <algorithm>
#include <iterator>
#include <sstream>

#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/saturating_cast.h"
#include "rezaz/core/data_types/distortion_coefficients.h"
#include "rezaz/murlane/utils/proto/murlane_metadata.pb.h"
#include "rezaz/utils/crop_exposure.h"
#include "rezaz/utils/three_a/algo_parsers/roi_utils.h"

namespace rezaz {
namespace {

namespace tags = mur_tags;

// What a conversion has for a tag.
class Row {
 public:
  // Absent when there are no values.
  template <typename T>
  Row(MurTag<T> tag, std::type_identity_t<std::span<const T>> values)
      : item_(MurItem(tag, values)), present_(!values.empty()) {}
  // `T` comes from the tag alone, and the item keeps the address of `value`. The argument must
  // therefore have exactly the tag's type: a converted one would be a temporary that dies with the
  // AppendItems call, while the item still points at it.
  template <typename T>
  Row(MurTag<T> tag, const std::type_identity_t<T>& value) : item_{tag, 1, &value}, present_(true) {}
  // An empty optional still makes a row, with a null pointer. AppendItems then finds the tag and
  // leaves it out quietly, instead of logging it as unrecognized.
  template <typename T>
  Row(MurTag<T> tag, const std::optional<std::type_identity_t<T>>& value)
      : item_{tag, 1, value ? &*value : nullptr}, present_(value.has_value()) {}

  // Meaningful only if present() is true, since otherwise it has no value to point at.
  const MurMetadataItem& item() const { return item_; }
  bool present() const { return present_; }

 private:
  MurMetadataItem item_;
  bool present_;
};

// Null means that the table lacks the tag, which is not the same as a row without a value. The
// pointer leads into `rows` and is valid only as long as that list.
const Row* FindRow(std::span<const Row> rows, CameraMetadataTagId tag) {
  const auto row = std::ranges::find(rows, tag, [](const Row& r) { return r.item().tag; });
  return row != rows.end() ? &*row : nullptr;
}

// Goes by the request and not by the table: items are added in the order of `requested`, a tag
// that is listed twice is added twice, and rows that nobody asked for are ignored. What `items`
// already holds stays. Since a tag without a row is logged as an error, a caller should pass each
// conversion only tags that its table has.
void AppendItems(AmurControllerUtils::Tags requested, std::initializer_list<Row> rows,
                 AmurControllerUtils::Items& items) {
  for (const CameraMetadataTagId tag : requested) {
    const Row* const row = FindRow(rows, tag);
    if (row == nullptr) {
      LOG_EVERY_N_SEC(ERROR, 1) << "unrecognized metadata tag: " << GetMurMetadataInfo(tag).name;
    } else if (row->present()) {
      items.push_back(row->item());
    }
  }
}

// A view into `values`, not a copy. The minimum is needed because asking a span for more elements
// than it has is undefined.
template <typename T>
std::span<const T> LastOf(const std::vector<T>& values, size_t count) {
  return std::span(values).last(std::min(values.size(), count));
}

// Leaves that many, evenly from the first to the last.
template <typename T>
void ThinOut(size_t count, std::vector<T>& values) {
  // Short lists stay as they are. Beyond this point the size exceeds `count`, so the source index
  // below is never less than `i`, and no element is read after it was overwritten.
  if (values.size() <= count) return;
  // With 10 values and a count of 4, the indexes are 0, 9 / 3 = 3, 18 / 3 = 6 and 27 / 3 = 9, so
  // both ends survive. A count of 1 would divide by zero; limits have to be larger.
  for (size_t i = 0; i < count; ++i) values[i] = values[i * (values.size() - 1) / (count - 1)];
  values.resize(count);
}

// A long frame has more samples than the library takes. It must follow the movement all the way, so none of the time is
// left out.
template <typename Packet, typename Lists>
void Unpack(const Packet& packet, size_t limit, Lists& lists, std::atomic<int64_t>& last_timestamp) {
  // All lists are thinned by the same rule and limit, so lists of equal length keep the same
  // indexes and a value stays next to its timestamp.
  packet.Unpack(&lists.timestamps, &lists.arrival_timestamps, &lists.x, &lists.y, &lists.z);
  ThinOut(limit, lists.timestamps);
  ThinOut(limit, lists.arrival_timestamps);
  for (std::vector<float>* const axis : {&lists.x, &lists.y, &lists.z}) ThinOut(limit, *axis);
  // ThinOut keeps the last element, so thinning does not move this time back. An empty list leaves
  // the earlier timestamp in place, and the next window continues from there.
  if (!lists.timestamps.empty()) last_timestamp = lists.timestamps.back();
}

// Both are in nanoseconds, on the clock of the frame's start of exposure.
struct ReadoutTimes {
  int64_t middle;  // of the exposure of the first row that is shown
  // of the readout, with the caller's margin added
  int64_t end;
};

// Timing values that the frame lacks count as zero, so without a start of exposure the times are
// relative to 0. Only a missing array height is an error.
StatusOr<ReadoutTimes> GetReadoutTimes(const FrameTiming& timing, const StaticPropertyData& data,
                                       std::optional<Duration> margin) {
  const int64_t array_height = data.active_array_size[1];
  if (array_height == 0) {
    LOG_EVERY_N_SEC(ERROR, 1) << "Invalid zero value in active_array_size[1]";
    return InvalidArgumentError("Invalid zero value of active_array_size[1]");
  }
  const int64_t start = timing.start_of_exposure.value_or(0);
  const Duration exposure = timing.exposure_time.value_or(ZeroDuration());
  const Duration skew = timing.rolling_shutter_skew.value_or(ZeroDuration());
  const CropExposure crop = GetCropExposure(start, exposure, skew, data.crop[3], array_height);
  // Takes the later of two ends: that of the crop, and the end of the exposure plus half the skew.
  // With a start of 1000, an exposure of 400 and a skew of 600, the second is 1000 + 400 + 300 =
  // 1700; a crop with its middle at 1250 and a skew of 500 ends at 1750, which wins.
  const int64_t end =
      std::max(crop.middle + crop.skew, start + ToInt64Nanoseconds(exposure) + ToInt64Nanoseconds(skew) / 2);
  return ReadoutTimes{crop.middle, end + ToInt64Nanoseconds(margin.value_or(ZeroDuration()))};
}

// The order is left, top, width, height, weight, so these are sizes and not the right and bottom
// edges that ConvertFaces writes. A plain cast of a float beyond the range of int32_t would be
// undefined, hence the saturating one.
std::array<int32_t, 5> ToMurRegion(const SaliencyRegion& region) {
  const auto whole = [](float value) { return SaturatingCast<int32_t>(value); };
  return {whole(region.rect.left()), whole(region.rect.top()), whole(region.rect.width()), whole(region.rect.height()),
          region.weight};
}

}  // namespace

MurExposureMetadata::MurExposureMetadata(std::optional<int64_t> timestamp, std::optional<Duration> exposure,
                                         std::optional<Duration> skew)
    : soe_aligned_timestamp(timestamp) {
  // Limited to what 32 unsigned bits can hold, about 4.29 seconds: an exposure of 5 s becomes
  // 4294967295 ns instead of wrapping round, and a negative one becomes 0. An absent exposure
  // leaves the field at its default.
  if (exposure) exposure_time = std::clamp<int64_t>(ToInt64Nanoseconds(*exposure), 0, UINT32_MAX);
  if (skew) rolling_shutter_skew = ToInt64Nanoseconds(*skew);
}

// For the front cameras the position settles the id, whatever the lens; kFront and kFrontOuter
// share one. Only kRear leaves the first switch and is told apart by lens type, so a rear kTele
// gives 3. Anything else is logged and gives kUnknownCameraId, which callers have to expect.
uint32_t AmurControllerUtils::ToMurlaneCameraId(const ModuleSpec& module) {
  switch (module.position) {
    case CameraPosition::kFront:
    case CameraPosition::kFrontOuter: return 1;
    case CameraPosition::kFrontInner: return 5;
    case CameraPosition::kRear: break;
    default:
      LOG_EVERY_N_SEC(ERROR, 1) << "Unknown camera position to be converted to Murlane camera id: "
                                << CameraPositionToString(module.position);
      return kUnknownCameraId;
  }
  switch (module.lens_type) {
    case LensType::kNormal: return 0;
    case LensType::kWide: return 2;
    case LensType::kTele: return 3;
    default:
      LOG_EVERY_N_SEC(ERROR, 1) << "Unknown camera lens type to be converted to Murlane camera id: "
                                << LensTypeToString(module.lens_type);
      return kUnknownCameraId;
  }
}

// Does not set `lens_facing` and `color_filter_arrangement`, which ConvertMetadata also reads;
// they keep what `data` had before.
Status AmurControllerUtils::InitStaticPropertyData(const ModuleSpec& module, const StaticPropertyInputs& inputs,
                                                   StaticPropertyData* data) {
  const auto [width, height] = inputs.active_array_size;
  data->is_remosaicked = module.position == CameraPosition::kRear && module.instance == SensorInstance::kVirtual;
  data->input_frame_size = {static_cast<uint32_t>(inputs.input_frame_size.width),
                            static_cast<uint32_t>(inputs.input_frame_size.height)};
  // On this error the two fields above are already written, while the others keep their former
  // values, so `data` should not be used as a whole. GetReadoutTimes also refuses an array height
  // of zero.
  if (width == 0 || height == 0) {
    LOG_EVERY_N_SEC(ERROR, 1) << "Invalid value in active_array_size: " << inputs.active_array_size;
    return AbortedError("Invalid value in active_array_size");
  }
  data->active_array_size = {width, height};
  data->focal_length_mm = static_cast<float>(inputs.focal_length_mm);
  data->sensor_width_mm = inputs.sensor_width_mm;
  data->crop = ToMurRect(inputs.crop);
  data->binning_factor = inputs.binning_factor;
  data->gyro_mapping = inputs.gyro_mapping;
  return OkStatus();
}

MurLensDistortionData AmurControllerUtils::InitMurLensDistortionData(const LensDistortionCalibration& calibration) {
  // Gives edges, not a size: a rectangle from (10, 20) to (110, 220) becomes {10, 20, 110, 220}.
  const auto corners = [](const Rect& rect) {
    return std::array{static_cast<uint32_t>(rect.left()), static_cast<uint32_t>(rect.top()),
                      static_cast<uint32_t>(rect.right()), static_cast<uint32_t>(rect.bottom())};
  };
  return {.coefficients = GetDistortionCoefficients(calibration),
          .optical_center = {calibration.optical_center.x, calibration.optical_center.y},
          .normalization = {calibration.normalization.x, calibration.normalization.y},
          .active_rectangle = corners(calibration.active_rectangle),
          .valid_rectangle = corners(calibration.valid_rectangle)};
}

std::optional<MurLensDistortionData> AmurControllerUtils::FindLensDistortion(
    Span<const LensDistortionCalibration> calibrations) {
  constexpr uint8_t kLibrarysModel = 2;
  std::optional<MurLensDistortionData> found;
  for (const LensDistortionCalibration& calibration : calibrations) {
    // The loop goes on after a match, so the last of several matching calibrations wins. Other
    // models are passed over, and if none matches the result is empty.
    if (calibration.model == kLibrarysModel) found = InitMurLensDistortionData(calibration);
  }
  return found;
}

// The items point into `data` and at `*camera_id`, so both must stay alive and unchanged until the
// items have been used.
void AmurControllerUtils::ConvertMetadata(Tags requested, const StaticPropertyData& data, const uint32_t* camera_id,
                                          Items& items) {
  // A null `camera_id` becomes an empty span, which makes the rows of both id tags absent.
  const std::span<const uint32_t> id(camera_id, camera_id != nullptr ? 1 : 0);
  const std::span<const GyroMapping> mapping(data.gyro_mapping ? &*data.gyro_mapping : nullptr,
                                             data.gyro_mapping ? 1 : 0);
  // Picks one of the mapping's arrays by member pointer. The span leads into `data` and not to a
  // local copy, so it may outlive this call; without a mapping it is empty and the tag is left
  // out.
  const auto triple = [&](std::array<int32_t, 3> GyroMapping::* member) {
    return mapping.empty() ? std::span<const int32_t>() : std::span<const int32_t>(mapping[0].*member);
  };
  // Tags that differ only in a suffix share one value. The request decides under which of them it
  // goes out, so the same method serves either camera of a pair.
  AppendItems(requested,
              {{tags::kCameraId, id},
               {tags::kCameraIdFollower, id},
               {tags::kIsRemosaicked, data.is_remosaicked},
               {tags::kInputFrameSize, data.input_frame_size},
               {tags::kActiveSensorArraySize, data.active_array_size},
               {tags::kActiveSensorArraySizeSecondary, data.active_array_size},
               {tags::kSensorBinningFactor, data.binning_factor},
               {tags::kFocalLengthMm, data.focal_length_mm},
               {tags::kFocalLengthMmSecondary, data.focal_length_mm},
               {tags::kSensorWidthMm, data.sensor_width_mm},
               {tags::kSensorWidthMmSecondary, data.sensor_width_mm},
               {tags::kLensFacing, data.lens_facing},
               {tags::kLensFacingSecondary, data.lens_facing},
               {tags::kSensorColorFilterArrangement, data.color_filter_arrangement},
               {tags::kGyroAxisToCamera, triple(&GyroMapping::axis)},
               {tags::kGyroSignToCamera, triple(&GyroMapping::sign)}},
              items);
}

// `data` must outlive the items, so the result of FindLensDistortion has to be stored first and
// not passed as a temporary.
void AmurControllerUtils::ConvertLensDistortion(Tags requested, const MurLensDistortionData& data, Items& items) {
  AppendItems(requested,
              {{tags::kLensDistortionCoefficients, data.coefficients},
               {tags::kLensDistortionOpticalCenter, data.optical_center},
               {tags::kLensDistortionNormalization, data.normalization},
               {tags::kLensDistortionActiveRectangle, data.active_rectangle},
               {tags::kLensDistortionValidRectangle, data.valid_rectangle}},
              items);
}

// The AF state tags are in the table of ConvertAfMetadata too. If both methods are asked for them
// with the same `items`, each one that has a value adds its own item.
void AmurControllerUtils::ConvertCropMetadata(Tags requested, const MurCropMetadata& data, Items& items) {
  AppendItems(requested,
              {{tags::kSensorCropInfo, data.sensor_crop},
               {tags::kSensorCropInfoSecondary, data.sensor_crop},
               {tags::kSensorFdBufferCropInfo, data.fd_buffer_crop},
               {tags::kSensorFdBufferCropInfoSecondary, data.fd_buffer_crop},
               {tags::kScalerCropRegion, data.scaler_crop_region},
               {tags::kScalerCropRegionSecondary, data.scaler_crop_region},
               {tags::kFocusDistanceDiopter, data.focus_distance},
               {tags::kFocusDistanceDiopterFollower, data.focus_distance},
               {tags::kControlAfState, data.af_state},
               {tags::kControlAfStateSecondary, data.af_state}},
              items);
}

// An absent time adds no item, so the library is not given a zero in its place.
void AmurControllerUtils::ConvertExposureMetadata(Tags requested, const MurExposureMetadata& data, Items& items) {
  AppendItems(requested,
              {{tags::kExposureTime, data.exposure_time},
               {tags::kRollingShutterSkew, data.rolling_shutter_skew},
               {tags::kSoeAlignedTimestamp, data.soe_aligned_timestamp}},
              items);
}

void AmurControllerUtils::ConvertAfMetadata(Tags requested, const MurAfMetadata& data, Items& items) {
  constexpr size_t kRegionSize = GetMurTagLimit(tags::kControlAfRegions);
  // Takes only the first region. A list too short for a whole one counts as none, so that the
  // library never reads a partial region.
  const std::span<const uint32_t> region =
      data.regions.size() >= kRegionSize ? std::span(data.regions).first(kRegionSize) : std::span<const uint32_t>();
  const std::span<const int32_t> roi = data.roi ? std::span<const int32_t>(*data.roi) : std::span<const int32_t>();
  AppendItems(requested,
              {{tags::kControlAfMode, data.mode},
               {tags::kControlAfModeSecondary, data.mode},
               {tags::kControlAfRegions, region},
               {tags::kControlAfRegionsSecondary, region},
               {tags::kControlAfState, data.state},
               {tags::kControlAfStateSecondary, data.state},
               {tags::kControlAfTrigger, data.trigger},
               {tags::kControlAfTriggerSecondary, data.trigger},
               {tags::kAfRoi, roi}},
              items);
}

// With null `samples` the lists of the role's previous call are sent again; an empty vector, in
// contrast, clears them, and nothing goes out.
void AmurControllerUtils::ConvertOisData(Tags requested, const std::vector<OisSample>* samples,
                                         std::optional<uint32_t> ois_unit, Role role, Items& items) {
  // Each role has its own lists, so converting the samples of one camera does not disturb items
  // that point at those of another role.
  OisLists& lists = ois_[static_cast<size_t>(role)];
  if (samples != nullptr) {
    // A unit of 0 or none selects the offset, 1 the angle. Larger values are logged and select
    // nothing: the shifts are then left out, while DAC values and timestamps still go out.
    std::optional<PointF> OisSample::* shift = ois_unit.value_or(0) == 0 ? &OisSample::offset : &OisSample::angle;
    if (ois_unit.value_or(0) > 1) {
      LOG_EVERY_N_SEC(ERROR, 1) << "Failed to map OisUnit on HAL side to Murlane side, value: " << *ois_unit;
      shift = nullptr;
    }
    lists = {};
    // If there are more samples than the tag can take, the earliest in the vector are dropped and
    // the last are kept. Unlike motion samples, they are not thinned.
    for (const OisSample& sample : LastOf(*samples, GetMurTagLimit(tags::kOisTimestamp))) {
      lists.x_dac.push_back(sample.dac.x);
      lists.y_dac.push_back(sample.dac.y);
      lists.timestamps.push_back(GetVsyncAlignedTimestamp(sample));
      // Comes after the DAC values and the timestamp, which do not depend on the shift. Both axes
      // are skipped together, so the two shift lists stay equally long.
      if (shift == nullptr || !(sample.*shift)) continue;
      lists.x_shift.push_back((sample.*shift)->x);
      lists.y_shift.push_back((sample.*shift)->y);
    }
  }
  AppendItems(requested,
              {{tags::kOisXReadout, lists.x_shift},
               {tags::kOisXPixelFollower, lists.x_shift},
               {tags::kOisYReadout, lists.y_shift},
               {tags::kOisYPixelFollower, lists.y_shift},
               {tags::kOisTimestamp, lists.timestamps},
               {tags::kOisTimestampFollower, lists.timestamps},
               {tags::kOisXDacReadout, lists.x_dac},
               {tags::kOisXDacReadoutFollower, lists.x_dac},
               {tags::kOisYDacReadout, lists.y_dac},
               {tags::kOisYDacReadoutFollower, lists.y_dac}},
              items);
}

void AmurControllerUtils::ConvertLensPositions(Tags requested, Span<const RawFocusTarget> positions,
                                               Span<const int64_t> timestamps, Role role, int32_t position_scale,
                                               Items& items) {
  LensLists& lists = lens_[static_cast<size_t>(role)];
  // Cleared on every call, so empty `positions` send nothing, whereas ConvertOisData can repeat
  // its last lists.
  lists = {};
  const size_t count = std::min(positions.size(), GetMurTagLimit(tags::kLensVcmRaw));
  // Timestamps are optional, but if there are some they must cover all positions used, or the
  // process ends here. For 3 positions, 5 timestamps are fine and the first 3 are taken; 2 are
  // fatal. The copy below relies on this to stay within the span.
  CHECK(timestamps.empty() || timestamps.size() >= count) << "lens_position_timestamps.size(): " << timestamps.size();
  for (const RawFocusTarget& position : positions.first(count)) {
    lists.raw.push_back(position.code);
    // Scaled before the conversion, to keep part of the fraction in an integer: 0.25 with a scale
    // of 1000 gives 250.
    lists.positions.push_back(SaturatingCast<int32_t>(position.position * static_cast<float>(position_scale)));
  }
  if (!timestamps.empty()) lists.timestamps.assign(timestamps.begin(), timestamps.begin() + count);
  AppendItems(requested,
              {{tags::kLensVcmRaw, lists.raw},
               {tags::kLensVcmRawFollower, lists.raw},
               {tags::kLensVcmPosition, lists.positions},
               {tags::kLensVcmTimestamp, lists.timestamps},
               {tags::kLensVcmTimestampFollower, lists.timestamps}},
              items);
}

void AmurControllerUtils::ConvertGyroData(Tags requested, const GyroSamplePacket& packet, Items& items) {
  // The timestamp tag's limit is applied to the axes as well, so that times and values are thinned
  // alike.
  constexpr size_t kLimit = GetMurTagLimit(tags::kGyroTimestamp);
  // Also moves the point from which GetGyroQueryWindow continues, even if no gyro tag was
  // requested.
  Unpack(packet, kLimit, gyro_, last_gyro_timestamp_);
  AppendItems(requested,
              {{tags::kGyroAzimuth, gyro_.x},
               {tags::kGyroPitch, gyro_.y},
               {tags::kGyroRoll, gyro_.z},
               {tags::kGyroTimestamp, gyro_.timestamps},
               {tags::kGyroArrivalTimestamp, gyro_.arrival_timestamps}},
              items);
}

// Works like ConvertGyroData, with its own lists and its own last timestamp, so the two sensors
// advance independently. The arrival times are unpacked too, but no row offers them.
void AmurControllerUtils::ConvertAccelerometerData(Tags requested, const AccelerometerSamplePacket& packet,
                                                   Items& items) {
  constexpr size_t kLimit = GetMurTagLimit(tags::kAccelTimestamp);
  Unpack(packet, kLimit, accelerometer_, last_accelerometer_timestamp_);
  AppendItems(requested,
              {{tags::kAccelX, accelerometer_.x},
               {tags::kAccelY, accelerometer_.y},
               {tags::kAccelZ, accelerometer_.z},
               {tags::kAccelTimestamp, accelerometer_.timestamps}},
              items);
}

// Without `continue_after_last`, the window starts in the middle of the first shown row's
// exposure. With it, the window starts at the last converted sample, so that consecutive frames
// leave no gap.
StatusOr<SampleQueryWindow> AmurControllerUtils::GetGyroQueryWindow(const FrameTiming& timing,
                                                                    const StaticPropertyData& data,
                                                                    bool continue_after_last,
                                                                    std::optional<Duration> margin) const {
  ASSIGN_OR_RETURN(const ReadoutTimes times, GetReadoutTimes(timing, data, margin));
  // Read once into a local, so that the test for 0 and the use see the same value even if a
  // conversion on another thread stores a new one. 0 stands for no sample so far; the window then
  // starts with the exposure, if that is known.
  const int64_t last = last_gyro_timestamp_;
  const int64_t start = !continue_after_last ? times.middle
                        : last != 0          ? last
                                             : timing.start_of_exposure.value_or(times.middle);
  // Keeps the window at least 1 ns long when the samples are already ahead of the frame: a start
  // of 5000 and an end of 4900 give 5000 to 5001.
  return SampleQueryWindow{start, std::max(times.end, start + 1)};
}

StatusOr<SampleQueryWindow> AmurControllerUtils::GetAccelerometerQueryWindow(const FrameTiming& timing,
                                                                             const StaticPropertyData& data,
                                                                             bool continue_after_last,
                                                                             std::optional<Duration> margin) const {
  ASSIGN_OR_RETURN(const ReadoutTimes times, GetReadoutTimes(timing, data, margin));
  const int64_t last = last_accelerometer_timestamp_;
  // Before the first packet this falls back to the middle of the first shown row's exposure, and
  // not to the start of exposure as the gyro window does.
  const int64_t start = continue_after_last && last != 0 ? last : times.middle;
  return SampleQueryWindow{start, std::max(times.end, start + 1)};
}

// With `keep_previous`, `faces` is ignored and the lists of the last call are sent again.
// Otherwise they are rebuilt, and no faces means no items.
void AmurControllerUtils::ConvertFaces(Tags requested, Span<const rezaz_api::DetectedFace> faces, bool keep_previous,
                                       Items& items) {
  constexpr size_t kMaxFaces = GetMurTagLimit(tags::kFaceIds);
  constexpr size_t kMaxLandmarks = GetMurTagLimit(tags::kFaceLandmarksZ);
  if (!keep_previous) faces_ = {};
  if (!keep_previous && faces.size() > kMaxFaces) {
    LOG_EVERY_N_SEC(INFO, 1) << "Face count exceeds: " << faces.size() << " faces found, but "
                             << faces.size() - kMaxFaces << " dropped";
  }
  for (const rezaz_api::DetectedFace& face : faces.first(keep_previous ? 0 : std::min(faces.size(), kMaxFaces))) {
    // The landmark limit is for all faces together, and `landmarks_z`, with one entry per
    // landmark, serves as the count so far. If 10 places are left, a face with 20 landmarks keeps
    // its first 10 and later faces get 0, but their boxes and ids still go out. The subtraction
    // cannot wrap, as no face adds more than what is left.
    const size_t landmarks = std::min(face.landmarks.size(), kMaxLandmarks - faces_.landmarks_z.size());
    if (landmarks < face.landmarks.size()) {
      LOG_EVERY_N_SEC(INFO, 1) << "Landmark count excceds: " << face.landmarks.size() - landmarks
                               << " landmarks dropped";
    }
    const RectF& box = face.rectangle;
    faces_.ids.push_back(face.id);
    faces_.rectangles.insert(faces_.rectangles.end(), {box.left(), box.top(), box.right(), box.bottom()});
    faces_.poses.insert(faces_.poses.end(), {face.tilt, face.pan, face.roll});
    // The landmarks of all faces lie one after another in flat lists, so these counts are what
    // tells where each face's part ends. It has to be the shortened number, not the face's own.
    faces_.landmark_counts.push_back(static_cast<int32_t>(landmarks));
    for (const auto& landmark : std::span(face.landmarks).first(landmarks)) {
      faces_.landmarks_xy.insert(faces_.landmarks_xy.end(), {landmark.x, landmark.y});
      faces_.landmarks_z.push_back(landmark.z);
    }
  }
  AppendItems(requested,
              {{tags::kFaceRects, faces_.rectangles},
               {tags::kFaceIds, faces_.ids},
               {tags::kFaceLandmarksXy, faces_.landmarks_xy},
               {tags::kFaceLandmarksZ, faces_.landmarks_z},
               {tags::kFaceNumLandmarks, faces_.landmark_counts},
               {tags::kFace3dPose, faces_.poses}},
              items);
}

Status AmurControllerUtils::ConvertSaliency(Tags requested, const SaliencyData& data, int64_t& last_id, bool log,
                                            Items& items) {
  // A missing id is replaced by `last_id` and so counts as already seen. A result that is
  // unfinished, has no id or was sent before is no error, but adds no items. Beyond this line
  // `data.id` has a value.
  if (!data.IsDone() || data.id.value_or(last_id) == last_id) return OkStatus();
  const std::vector<SaliencyRegion>& regions = data.GetRegionsOfInterest();
  // Regions 0 and 2 are read below, so three are needed although the one between them is not used.
  if (regions.size() < 3) {
    LOG_EVERY_N_SEC(ERROR, 1) << "SaliencyData::GetRegionsOfInterest returns ROIs of size < 3";
    return AbortedError("SaliencyData size is less than 3");
  }
  for (const size_t i : {0, 2}) {
    if (log) {
      LOG(INFO) << "input saliency roi size = " << regions.size() << "; saliency_roi[" << i
                << "] roi = " << regions[i].rect;
    }
  }
  // Kept in members because the items point at them after this method has returned.
  saliency_raw_roi_ = ToMurRegion(regions[0]);
  saliency_filtered_roi_ = ToMurRegion(regions[2]);
  // Set only once the regions are known to be usable, so a result that failed above is not marked
  // as sent and is tried again if it comes back.
  last_id = *data.id;
  AppendItems(requested,
              {{tags::kSaliencyRoiRaw, saliency_raw_roi_}, {tags::kSaliencyRoiFiltered, saliency_filtered_roi_}},
              items);
  return OkStatus();
}

// Only stores the state; ConvertRoiTracking makes the items from it. `roi` alone gives a size, but
// the tracked point also needs `region`.
Status AmurControllerUtils::UpdateRoiTrackingState(uint32_t mode, std::optional<RectF> roi, std::optional<SizeF> region,
                                                   std::optional<float> confidence, bool log) {
  // Replaces the whole state, so nothing of an earlier target remains when an argument is absent.
  // This happens before the check, so after an error only the mode is set.
  tracking_ = {.mode = mode};
  if (region && (region->width == 0 || region->height == 0)) {
    LOG_EVERY_N_SEC(ERROR, 1) << "Invalid region to normalize: " << *region;
    return InvalidArgumentErrorBuilder() << "Invalid region to normalize" << *region;
  }
  if (roi) tracking_.roi_size = {SaturatingCast<int32_t>(roi->width()), SaturatingCast<int32_t>(roi->height())};
  if (roi && region) {
    // The centre as a fraction of the region. A roi from (100, 50) to (300, 250) in a region of
    // 1000 x 500 gives 200 / 1000 = 0.2 and 150 / 500 = 0.3. The check above keeps the divisors
    // from being zero.
    tracking_.tracked_point = {(roi->left() + roi->right()) / 2 / region->width,
                               (roi->top() + roi->bottom()) / 2 / region->height};
  }
  // Sent as a whole percentage: 0.5 becomes 50.
  if (confidence) tracking_.confidence = SaturatingCast<int32_t>(*confidence * 100);
  if (log) {
    std::ostringstream text;
    if (roi) text << "tracking_roi = [" << *roi << "]; ";
    if (confidence) text << "confidence = " << *confidence;
    LOG(INFO) << text.str() << "; glidder mode = " << mode;
  }
  return OkStatus();
}

// Sends what UpdateRoiTrackingState stored last, so that has to be called first. The items point
// into `tracking_`, and the next update changes what they show.
void AmurControllerUtils::ConvertRoiTracking(Tags requested, Items& items) {
  // Takes the optional by reference, since the span must lead to the member; with a copy it would
  // point at a dead local.
  const auto values = [](const auto& pair) {
    using T = typename std::decay_t<decltype(*pair)>::value_type;
    return pair ? std::span<const T>(*pair) : std::span<const T>();
  };
  AppendItems(requested,
              {{tags::kStabilizationMode, tracking_.mode},
               {tags::kStabilizationTrackedPoint, values(tracking_.tracked_point)},
               {tags::kStabilizationTrackedRoiSize, values(tracking_.roi_size)},
               {tags::kStabilizationTrackedPointConfidence, tracking_.confidence}},
              items);
}

Status AmurControllerUtils::ConvertAfRoiTracking(Tags requested, const RectF& af_roi, const RectF& scaler_crop_region,
                                                 std::optional<float> confidence, bool log, Items& items) {
  constexpr uint32_t kFollowFocusRegion = 4;
  const std::optional<RectF> shown = IntersectRects(af_roi, scaler_crop_region);
  if (!shown) {
    // An application may leave its focus region behind when it zooms.
    LOG_EVERY_N_SEC(INFO, 1) << "No intersection between AF roi and scaler crop region. ROI: " << af_roi
                             << " region: " << scaler_crop_region;
    // Succeeds without adding items, and `tracking_` keeps its earlier state.
    return OkStatus();
  }
  const SizeF region = {scaler_crop_region.width(), scaler_crop_region.height()};
  // Passes the visible part and not the whole focus region, so size and centre are those of what
  // is shown: a region from 0 to 200 across, in a crop from 100 to 500, counts as 100 wide.
  RETURN_IF_ERROR(UpdateRoiTrackingState(kFollowFocusRegion, shown, region, confidence, log));
  ConvertRoiTracking(requested, items);
  return OkStatus();
}

Status AmurControllerUtils::ConvertRoiTrackingOutput(Tags requested, const std::vector<RoiTrackingResult>* outputs,
                                                     Size crop, uint32_t mode, bool log, Items& items) {
  if (outputs != nullptr && outputs->empty()) LOG_EVERY_N_SEC(INFO, 1) << "The roi tracking output is empty";
  if (outputs != nullptr && !outputs->empty()) {
    // Only the first result is used; any others are ignored.
    const RoiTrackingResult& first = outputs->front();
    const SizeF region = {static_cast<float>(crop.width), static_cast<float>(crop.height)};
    RETURN_IF_ERROR(UpdateRoiTrackingState(mode, first.roi, region, first.confidence, log));
  } else {
    // Without a result the mode still goes out, and the update clears the previous target. A null
    // pointer gets here like an empty list, but without the log line.
    RETURN_IF_ERROR(UpdateRoiTrackingState(mode, std::nullopt, std::nullopt, std::nullopt, log));
  }
  ConvertRoiTracking(requested, items);
  return OkStatus();
}

bool AmurControllerUtils::IsZirInitiatedRoiTracking(const std::vector<RoiTrackingResult>& tracked, bool log) {
  using enum rezaz_api::RoiTrackingInitiator;
  if (tracked.empty()) return false;
  const rezaz_api::RoiTrackingInitiator initiator = tracked.front().initiator;
  // Compares by the order of the enumerators, so one that is inserted between kZirAf and kZirAwb
  // counts as well, and moving either end changes the answer. Only the first result is looked at.
  const bool is_zir = initiator >= kZirAf && initiator <= kZirAwb;
  if (log && is_zir) LOG(INFO) << "roi_tracking_initiator = " << static_cast<uint32_t>(initiator);
  return is_zir;
}

bool AmurControllerUtils::IsTrackingVendorTagSet(const CameraMetadata& request) {
  using namespace rezaz_vendor_tags;
  const std::optional<int32_t> focus = request.GetFirst<int32_t>(kAfRoiTrackingRequest);
  // The exposure tag counts only if the focus tag is absent: focus 0 with exposure 1 gives false,
  // exposure 1 alone gives true.
  return focus.value_or(request.GetFirst<int32_t>(kAeRoiTrackingRequest).value_or(0)) != 0;
}

// Sends all cameras in one message: per camera id its sizes, and within it the scale factors to
// each other camera it has a mapping for. For a node from SharedMurNode, the caller must hold that
// node's mutex.
Status AmurControllerUtils::SendPerCameraSpecData(const std::string& property, const CameraFovRecords& cameras,
                                                  MurNodeWrapper& node) {
  murlane_metadata::PerCameraSpecData message;
  for (const auto& [id, camera] : cameras) {
    // Indexing a protobuf map creates the entry if it is not there, so the reference can be filled
    // in directly.
    murlane_metadata::CameraSpecData& data = (*message.mutable_camera_spec_data())[static_cast<int32_t>(id)];
    data.set_sensor_width_mm(camera.sensor_width_mm);
    data.set_focal_length_mm(camera.focal_length_mm);
    for (const auto& [other_id, mapping] : camera.mapping) {
      murlane_metadata::FovMappingParams& params = (*data.mutable_fov_mapping_params())[static_cast<int32_t>(other_id)];
      params.set_factor_x(mapping.scale.x);
      params.set_factor_y(mapping.scale.y);
    }
  }
  const std::string bytes = message.SerializeAsString();
  // Serialized bytes may contain zeros, so the length goes along and the data cannot be treated as
  // a C string.
  return node.SetProperty(property, MetadataType::Byte, static_cast<uint32_t>(bytes.size()), bytes.data());
}

// Always fails with an unavailable status, so callers must check it before they use the pointer.
StatusOr<std::shared_ptr<murlane_metadata::DeviceSpecificCinematicRenderingData>>
AmurControllerUtils::GetDeviceSpecificCinematicRenderingData() {
  return UnavailableError("The device does not render a depth of field");
}

}  // namespace rezaz
