/*
 * Looks for contradictions in the metadata a model publishes and returns them as readable
 * sentences. FindInconsistencies walks the cameras; for each one CheckCamera builds the static
 * metadata and the default requests and passes them to the three other Find functions, which also
 * work alone on metadata the caller supplies. Those run the Check helpers, which append to a
 * common list and carry on, so one run reports many faults. Values are read as lists of doubles
 * whatever their type, and an empty list stands for a tag without values.
 */
#include "rezaz/controllers/model_specific_data/test_support/consistency_checker.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <set>
#include <string_view>
#include <utility>

#include "absl/algorithm/container.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/metadata/camera_characteristics_utils.h"
#include "rezaz/metadata/default_request_metadata.h"

namespace rezaz {
namespace {

using Faults = std::vector<std::string>;
using Numbers = std::vector<double>;

// A listed key that is present exactly when another tag holds a value.
struct ConditionalKey {
  uint32_t key;
  uint32_t claimed_in;
  // Compared with the values read as doubles, so true matches a flash tag that holds 1.
  int claim;
};

constexpr uint32_t kCapabilities = ANDROID_REQUEST_AVAILABLE_CAPABILITIES;
constexpr int kLogical = ANDROID_REQUEST_AVAILABLE_CAPABILITIES_LOGICAL_MULTI_CAMERA;
constexpr int kDepth = ANDROID_REQUEST_AVAILABLE_CAPABILITIES_DEPTH_OUTPUT;
// The lookup stops at the first row with a key, so a key can have only one condition. The table is
// consulted only for keys that the camera lists.
constexpr ConditionalKey kConditionalKeys[] = {
    {ANDROID_FLASH_INFO_STRENGTH_MAXIMUM_LEVEL, ANDROID_FLASH_INFO_AVAILABLE, true},
    {ANDROID_FLASH_INFO_STRENGTH_DEFAULT_LEVEL, ANDROID_FLASH_INFO_AVAILABLE, true},
    {ANDROID_FLASH_SINGLE_STRENGTH_DEFAULT_LEVEL, ANDROID_FLASH_INFO_AVAILABLE, true},
    {ANDROID_FLASH_SINGLE_STRENGTH_MAX_LEVEL, ANDROID_FLASH_INFO_AVAILABLE, true},
    {ANDROID_FLASH_TORCH_STRENGTH_DEFAULT_LEVEL, ANDROID_FLASH_INFO_AVAILABLE, true},
    {ANDROID_FLASH_TORCH_STRENGTH_MAX_LEVEL, ANDROID_FLASH_INFO_AVAILABLE, true},
    {ANDROID_CONTROL_LOW_LIGHT_BOOST_INFO_LUMINANCE_RANGE, ANDROID_CONTROL_AE_AVAILABLE_MODES,
     ANDROID_CONTROL_AE_MODE_ON_LOW_LIGHT_BOOST_BRIGHTNESS_PRIORITY},
    {ANDROID_CONTROL_AVAILABLE_HIGH_SPEED_VIDEO_CONFIGURATIONS, kCapabilities,
     ANDROID_REQUEST_AVAILABLE_CAPABILITIES_CONSTRAINED_HIGH_SPEED_VIDEO},
    {ANDROID_SCALER_AVAILABLE_INPUT_OUTPUT_FORMATS_MAP, kCapabilities,
     ANDROID_REQUEST_AVAILABLE_CAPABILITIES_PRIVATE_REPROCESSING},
    {ANDROID_LOGICAL_MULTI_CAMERA_PHYSICAL_IDS, kCapabilities, kLogical},
    {ANDROID_LOGICAL_MULTI_CAMERA_SENSOR_SYNC_TYPE, kCapabilities, kLogical},
    {ANDROID_REQUEST_AVAILABLE_PHYSICAL_CAMERA_REQUEST_KEYS, kCapabilities, kLogical},
    {ANDROID_DEPTH_AVAILABLE_DEPTH_STREAM_CONFIGURATIONS, kCapabilities, kDepth},
    {ANDROID_DEPTH_AVAILABLE_DEPTH_MIN_FRAME_DURATIONS, kCapabilities, kDepth},
    {ANDROID_DEPTH_AVAILABLE_DEPTH_STALL_DURATIONS, kCapabilities, kDepth},
};

// Listed keys whose presence is itself the claim of a feature.
constexpr uint32_t kOptionalKeys[] = {
    ANDROID_SCALER_AVAILABLE_RECOMMENDED_STREAM_CONFIGURATIONS,
    ANDROID_SCALER_MULTI_RESOLUTION_STREAM_SUPPORTED,
    ANDROID_SCALER_PHYSICAL_CAMERA_MULTI_RESOLUTION_STREAM_CONFIGURATIONS,
    ANDROID_SCALER_TAG1C,
    ANDROID_SENSOR_INFO_BINNING_FACTOR,
};

// Ties a table of streams to the two duration tables that must cover it and to the pixel array
// that bounds its sizes.
struct StreamTags {
  uint32_t streams;
  uint32_t min_frame_durations;
  uint32_t stall_durations;
  uint32_t pixel_array;
};

// A camera without maximum resolution streams has no rows under the second entry, so nothing is
// checked for it.
constexpr StreamTags kStreamTags[] = {
    {ANDROID_SCALER_AVAILABLE_STREAM_CONFIGURATIONS, ANDROID_SCALER_AVAILABLE_MIN_FRAME_DURATIONS,
     ANDROID_SCALER_AVAILABLE_STALL_DURATIONS, ANDROID_SENSOR_INFO_PIXEL_ARRAY_SIZE},
    {ANDROID_SCALER_AVAILABLE_STREAM_CONFIGURATIONS_MAXIMUM_RESOLUTION,
     ANDROID_SCALER_AVAILABLE_MIN_FRAME_DURATIONS_MAXIMUM_RESOLUTION,
     ANDROID_SCALER_AVAILABLE_STALL_DURATIONS_MAXIMUM_RESOLUTION,
     ANDROID_SENSOR_INFO_PIXEL_ARRAY_SIZE_MAXIMUM_RESOLUTION},
};

// These must be present as well as positive, and both ends of a range count: an exposure range
// that starts at 0 is a fault.
constexpr uint32_t kPositiveTags[] = {
    ANDROID_SENSOR_INFO_PIXEL_ARRAY_SIZE,           ANDROID_SENSOR_INFO_PHYSICAL_SIZE,
    ANDROID_SENSOR_INFO_EXPOSURE_TIME_RANGE,        ANDROID_SENSOR_INFO_MAX_FRAME_DURATION,
    ANDROID_SENSOR_INFO_SENSITIVITY_RANGE,          ANDROID_CONTROL_ZOOM_RATIO_RANGE,
    ANDROID_CONTROL_AE_AVAILABLE_TARGET_FPS_RANGES, ANDROID_JPEG_MAX_SIZE,
    ANDROID_REQUEST_PARTIAL_RESULT_COUNT,
};

// A setting, and the characteristic that says which values it may have.
using SettingAndOffer = std::pair<uint32_t, uint32_t>;

// An offer is a flat list that is cut into rows as wide as the setting. A frame rate range or a
// thumbnail size takes two numbers, a mode takes one.
constexpr SettingAndOffer kChoices[] = {
    {ANDROID_COLOR_CORRECTION_ABERRATION_MODE, ANDROID_COLOR_CORRECTION_AVAILABLE_ABERRATION_MODES},
    {ANDROID_CONTROL_AE_ANTIBANDING_MODE, ANDROID_CONTROL_AE_AVAILABLE_ANTIBANDING_MODES},
    {ANDROID_CONTROL_AE_MODE, ANDROID_CONTROL_AE_AVAILABLE_MODES},
    {ANDROID_CONTROL_AE_TARGET_FPS_RANGE, ANDROID_CONTROL_AE_AVAILABLE_TARGET_FPS_RANGES},
    {ANDROID_CONTROL_AF_MODE, ANDROID_CONTROL_AF_AVAILABLE_MODES},
    {ANDROID_CONTROL_AWB_MODE, ANDROID_CONTROL_AWB_AVAILABLE_MODES},
    {ANDROID_CONTROL_EFFECT_MODE, ANDROID_CONTROL_AVAILABLE_EFFECTS},
    {ANDROID_CONTROL_MODE, ANDROID_CONTROL_AVAILABLE_MODES},
    {ANDROID_CONTROL_SCENE_MODE, ANDROID_CONTROL_AVAILABLE_SCENE_MODES},
    {ANDROID_CONTROL_SETTINGS_OVERRIDE, ANDROID_CONTROL_AVAILABLE_SETTINGS_OVERRIDES},
    {ANDROID_CONTROL_VIDEO_STABILIZATION_MODE, ANDROID_CONTROL_AVAILABLE_VIDEO_STABILIZATION_MODES},
    {ANDROID_DISTORTION_CORRECTION_MODE, ANDROID_DISTORTION_CORRECTION_AVAILABLE_MODES},
    {ANDROID_EDGE_MODE, ANDROID_EDGE_AVAILABLE_EDGE_MODES},
    {ANDROID_HOT_PIXEL_MODE, ANDROID_HOT_PIXEL_AVAILABLE_HOT_PIXEL_MODES},
    {ANDROID_JPEG_THUMBNAIL_SIZE, ANDROID_JPEG_AVAILABLE_THUMBNAIL_SIZES},
    {ANDROID_LENS_APERTURE, ANDROID_LENS_INFO_AVAILABLE_APERTURES},
    {ANDROID_LENS_FILTER_DENSITY, ANDROID_LENS_INFO_AVAILABLE_FILTER_DENSITIES},
    {ANDROID_LENS_FOCAL_LENGTH, ANDROID_LENS_INFO_AVAILABLE_FOCAL_LENGTHS},
    {ANDROID_LENS_OPTICAL_STABILIZATION_MODE, ANDROID_LENS_INFO_AVAILABLE_OPTICAL_STABILIZATION},
    {ANDROID_NOISE_REDUCTION_MODE, ANDROID_NOISE_REDUCTION_AVAILABLE_NOISE_REDUCTION_MODES},
    {ANDROID_SCALER_ROTATE_AND_CROP, ANDROID_SCALER_AVAILABLE_ROTATE_AND_CROP_MODES},
    {ANDROID_SENSOR_TEST_PATTERN_MODE, ANDROID_SENSOR_AVAILABLE_TEST_PATTERN_MODES},
    {ANDROID_SHADING_MODE, ANDROID_SHADING_AVAILABLE_MODES},
    {ANDROID_STATISTICS_FACE_DETECT_MODE, ANDROID_STATISTICS_INFO_AVAILABLE_FACE_DETECT_MODES},
    {ANDROID_STATISTICS_HOT_PIXEL_MAP_MODE, ANDROID_STATISTICS_INFO_AVAILABLE_HOT_PIXEL_MAP_MODES},
    {ANDROID_STATISTICS_LENS_SHADING_MAP_MODE, ANDROID_STATISTICS_INFO_AVAILABLE_LENS_SHADING_MAP_MODES},
    {ANDROID_STATISTICS_OIS_DATA_MODE, ANDROID_STATISTICS_INFO_AVAILABLE_OIS_DATA_MODES},
    {ANDROID_TONEMAP_MODE, ANDROID_TONEMAP_AVAILABLE_TONE_MAP_MODES},
};

// The offer is a lowest and a highest value, or only a highest one.
constexpr SettingAndOffer kRanges[] = {
    {ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION, ANDROID_CONTROL_AE_COMPENSATION_RANGE},
    {ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST, ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST_RANGE},
    {ANDROID_CONTROL_ZOOM_RATIO, ANDROID_CONTROL_ZOOM_RATIO_RANGE},
    {ANDROID_LENS_FOCUS_DISTANCE, ANDROID_LENS_INFO_MINIMUM_FOCUS_DISTANCE},
    {ANDROID_SENSOR_EXPOSURE_TIME, ANDROID_SENSOR_INFO_EXPOSURE_TIME_RANGE},
    {ANDROID_SENSOR_FRAME_DURATION, ANDROID_SENSOR_INFO_MAX_FRAME_DURATION},
    {ANDROID_SENSOR_SENSITIVITY, ANDROID_SENSOR_INFO_SENSITIVITY_RANGE},
};

// Gives the visitor an answer for the variant's empty alternative; callers recognize it by the
// empty list.
Numbers ToNumbers(std::monostate) { return {}; }

// Being no template, this overload wins over the general one for rationals. The numerator becomes
// a double before the division, so 1/3 is not cut to 0. A zero denominator gives infinity or NaN,
// which CheckValues reports.
Numbers ToNumbers(const CameraMetadata::Entry<Rational>& values) {
  Numbers numbers;
  for (const Rational& value : values) numbers.push_back(static_cast<double>(value.numerator) / value.denominator);
  return numbers;
}

// Doubles hold integers exactly up to 2^53. In nanoseconds that is about 104 days, far beyond an
// exposure time or a frame duration.
template <typename T>
Numbers ToNumbers(const CameraMetadata::Entry<T>& values) {
  return Numbers(values.begin(), values.end());
}

// The values of a tag, whatever its type.
Numbers Read(const CameraMetadata& metadata, uint32_t tag) {
  return std::visit([](const auto& values) { return ToNumbers(values); }, metadata.GetEntry(tag));
}

// The width must not be 0, or the loop would never advance. An incomplete row at the end is
// dropped: 9 values with width 4 give two rows.
std::vector<Numbers> ReadRows(const CameraMetadata& metadata, uint32_t tag, size_t width) {
  const Numbers values = Read(metadata, tag);
  std::vector<Numbers> rows;
  // Adding to i, rather than subtracting the width from the size, avoids an unsigned wrap when the
  // list is shorter than one row.
  for (size_t i = 0; i + width <= values.size(); i += width)
    rows.emplace_back(values.begin() + i, values.begin() + i + width);
  return rows;
}

// Tags are stored as signed numbers. One with its top bit set is negative there and gets its
// unsigned value back on conversion.
absl::flat_hash_set<uint32_t> ReadKeys(const CameraMetadata& characteristics, uint32_t tag) {
  const auto keys = characteristics.GetEntryData<int32_t>(tag);
  return {keys.begin(), keys.end()};
}

std::string Fault(uint32_t tag, std::string_view what, const Numbers& values = {}) {
  return fmt::format("{} {}{}{}", MetadataTagToStringSafe(tag), what, values.empty() ? "" : ": ",
                     fmt::join(values, " "));
}

// The rectangle is left, top, width and height.
bool LiesInside(const Numbers& rect, double width, double height) {
  // The size test comes first because it guards the indexing. Touching the far edge is allowed, an
  // empty rectangle is not: {0, 0, 4000, 3000} fits 4000 by 3000, {8, 0, 4000, 3000} does not, as
  // 4008 exceeds 4000.
  return rect.size() == 4 && rect[0] >= 0 && rect[1] >= 0 && rect[2] > 0 && rect[3] > 0 && rect[0] + rect[2] <= width &&
         rect[1] + rect[3] <= height;
}

// Compares the list of keys with the tags in both directions: a listed key must be present when it
// is due, and a present tag must be listed.
void CheckCharacteristicsKeys(const CameraMetadata& camera, Faults& faults) {
  const auto listed = ReadKeys(camera, ANDROID_REQUEST_AVAILABLE_CHARACTERISTICS_KEYS);
  for (uint32_t key : listed) {
    if (absl::c_linear_search(kOptionalKeys, key)) continue;
    const auto condition = std::ranges::find(kConditionalKeys, key, &ConditionalKey::key);
    // A key without a condition is always due. With a condition it is due only if the other tag
    // holds the claimed value: when the flash tag holds 0, a listed strength level must be absent.
    const bool is_due = condition == std::end(kConditionalKeys) ||
                        absl::c_linear_search(Read(camera, condition->claimed_in), condition->claim);
    if (camera.Exists(key) != is_due)
      faults.push_back(Fault(key, is_due ? "is listed but missing" : "is present without its feature"));
  }
  for (const auto& [tag, entry] : camera) {
    // Vendor tags are exempt from the listing.
    if (tag < platform::kFirstVendorTag && !listed.contains(tag)) faults.push_back(Fault(tag, "is not listed"));
  }
}

void CheckFrameKeys(const CameraMetadata& camera, Faults& faults) {
  const auto request_keys = ReadKeys(camera, ANDROID_REQUEST_AVAILABLE_REQUEST_KEYS);
  // The braced list holds copies of both sets and lives as long as the loop, so the temporary set
  // can be used in it.
  for (const auto& keys : {request_keys, ReadKeys(camera, ANDROID_REQUEST_AVAILABLE_RESULT_KEYS)}) {
    for (uint32_t key : keys) {
      if (camera.GetTagType(key) == kNoMetadataType) faults.push_back(Fault(key, "is listed but unknown"));
    }
  }
  // Session keys are a subset of the request keys, because a session parameter is set through a
  // request.
  for (uint32_t key : ReadKeys(camera, ANDROID_REQUEST_AVAILABLE_SESSION_KEYS)) {
    if (!request_keys.contains(key)) faults.push_back(Fault(key, "is a session key but no request key"));
  }
}

// A choice that no request can make is none.
void CheckOffers(const CameraMetadata& camera, Faults& faults) {
  const auto request_keys = ReadKeys(camera, ANDROID_REQUEST_AVAILABLE_REQUEST_KEYS);
  const auto result_keys = ReadKeys(camera, ANDROID_REQUEST_AVAILABLE_RESULT_KEYS);
  // A setting that stands in neither list gives two faults, one for each list.
  const auto expect_key = [&](uint32_t setting) {
    if (!request_keys.contains(setting)) faults.push_back(Fault(setting, "is offered but no request key"));
    if (!result_keys.contains(setting)) faults.push_back(Fault(setting, "is offered but no result key"));
  };
  // The tables differ in length and so in type; spans give them one type for the loop.
  for (const auto& offers : {std::span<const SettingAndOffer>(kChoices), std::span<const SettingAndOffer>(kRanges)}) {
    for (const auto& [setting, offer] : offers) {
      const Numbers values = Read(camera, offer);
      // Finds two neighbours that differ, which is what makes an offer a choice. {0, 1} requires
      // the keys, while {0} or {0, 0} does not. A lone upper limit, such as the maximum frame
      // duration, has no neighbour and requires nothing either.
      if (!values.empty() && std::ranges::adjacent_find(values, std::not_equal_to()) != values.end())
        expect_key(setting);
    }
  }

  if (absl::c_linear_search(Read(camera, ANDROID_SENSOR_AVAILABLE_TEST_PATTERN_MODES),
                            ANDROID_SENSOR_TEST_PATTERN_MODE_SOLID_COLOR))
    expect_key(ANDROID_SENSOR_TEST_PATTERN_DATA);
  // The shading map is produced by the camera and not set by a request, so only the result key is
  // required.
  if (absl::c_linear_search(Read(camera, ANDROID_STATISTICS_INFO_AVAILABLE_LENS_SHADING_MAP_MODES),
                            ANDROID_STATISTICS_LENS_SHADING_MAP_MODE_ON) &&
      !result_keys.contains(ANDROID_STATISTICS_LENS_SHADING_MAP))
    faults.push_back(Fault(ANDROID_STATISTICS_LENS_SHADING_MAP, "is offered but no result key"));

  // A minimum focus distance of 0 marks a fixed lens. A missing tag reads as an empty list, which
  // is not {0}, so such a lens counts as movable.
  const bool can_focus = Read(camera, ANDROID_LENS_INFO_MINIMUM_FOCUS_DISTANCE) != Numbers{0};
  const Numbers focus_modes = Read(camera, ANDROID_CONTROL_AF_AVAILABLE_MODES);
  // A fixed lens may offer exactly one mode, off; an empty list is a fault too.
  if (!can_focus && focus_modes != Numbers{ANDROID_CONTROL_AF_MODE_OFF})
    faults.push_back(Fault(ANDROID_CONTROL_AF_AVAILABLE_MODES, "needs a lens that moves", focus_modes));
  const Numbers exposure_modes = Read(camera, ANDROID_CONTROL_AE_AVAILABLE_MODES);
  // A missing flash tag counts as no flash, since only a value of 1 is accepted.
  if (Read(camera, ANDROID_FLASH_INFO_AVAILABLE) != Numbers{1} &&
      absl::c_linear_search(exposure_modes, ANDROID_CONTROL_AE_MODE_ON_ALWAYS_FLASH))
    faults.push_back(Fault(ANDROID_CONTROL_AE_AVAILABLE_MODES, "needs a flash", exposure_modes));

  // The tag holds the counts for exposure, white balance and focus in this order, so focus is at
  // index 2.
  constexpr size_t kAe = 0, kAf = 2;
  const Numbers most_regions = Read(camera, ANDROID_CONTROL_MAX_REGIONS);
  // Leaves the function when the focus count cannot be read. A check added below this line would
  // be skipped for such a camera.
  if (most_regions.size() <= kAf) return;
  if (most_regions[kAe] > 0) expect_key(ANDROID_CONTROL_AE_REGIONS);
  // Focus regions mean nothing on a fixed lens, so they are not required there.
  if (can_focus && most_regions[kAf] > 0) expect_key(ANDROID_CONTROL_AF_REGIONS);
}

void CheckValues(const CameraMetadata& camera, Faults& faults) {
  for (const auto& [tag, entry] : camera) {
    const Numbers values = Read(camera, tag);
    // An empty list passes; whether a tag has to be present is decided elsewhere.
    if (!std::ranges::all_of(values, [](double value) { return std::isfinite(value); }))
      faults.push_back(Fault(tag, "is not finite", values));
  }
  for (uint32_t tag : kPositiveTags) {
    const Numbers values = Read(camera, tag);
    // The empty test must come first, because the minimum of an empty range is undefined.
    if (values.empty() || std::ranges::min(values) <= 0) faults.push_back(Fault(tag, "is not positive", values));
  }
  for (const auto& [setting, range] : kRanges) {
    // Equal ends are accepted, and a lone upper limit is trivially sorted. {3200, 100} is a fault.
    if (!std::ranges::is_sorted(Read(camera, range))) faults.push_back(Fault(range, "is inverted"));
  }
  const Numbers pixels = Read(camera, ANDROID_SENSOR_INFO_PIXEL_ARRAY_SIZE);
  for (uint32_t tag : {ANDROID_SENSOR_INFO_ACTIVE_ARRAY_SIZE, ANDROID_SENSOR_INFO_PRE_CORRECTION_ACTIVE_ARRAY_SIZE}) {
    // The pixel count is tested before its two values are used. In a 4000 by 3000 array, an active
    // array of {8, 8, 3984, 2984} ends at 3992 and 2992 and so fits.
    if (pixels.size() != 2 || !LiesInside(Read(camera, tag), pixels[0], pixels[1]))
      faults.push_back(Fault(tag, "is not inside the pixel array"));
  }
}

// A row is format, width, height and the direction or duration.
void CheckStreams(const CameraMetadata& camera, const StreamTags& tags, Faults& faults) {
  const Numbers sensor = Read(camera, tags.pixel_array);
  const std::vector<Numbers> min_frame_durations = ReadRows(camera, tags.min_frame_durations, 4);
  const std::vector<Numbers> stall_durations = ReadRows(camera, tags.stall_durations, 4);
  // Whole rows are remembered, direction included, so one format and size may appear both as input
  // and as output.
  std::set<Numbers> seen;
  for (const Numbers& stream : ReadRows(camera, tags.streams, 4)) {
    const auto has_duration = [&](const std::vector<Numbers>& rows, double least) {
      return std::ranges::any_of(rows, [&](const Numbers& row) {
        // Only format, width and height are compared; the last column is a direction in the stream
        // table but a duration in this one.
        return std::equal(row.begin(), row.end() - 1, stream.begin()) && row.back() >= least;
      });
    };
    // Treating the stream as a rectangle at the origin also rejects a width or height of 0.
    if (sensor.size() != 2 || !LiesInside({0, 0, stream[1], stream[2]}, sensor[0], sensor[1])) {
      faults.push_back(Fault(tags.streams, "has a stream that does not fit the sensor", stream));
    }
    if (!seen.insert(stream).second) faults.push_back(Fault(tags.streams, "repeats a stream", stream));
    // A frame takes at least 1 ns, but a stall of 0 is a valid entry for a format that does not
    // stall.
    if (!has_duration(min_frame_durations, 1))
      faults.push_back(Fault(tags.min_frame_durations, "lacks a stream", stream));
    if (!has_duration(stall_durations, 0)) faults.push_back(Fault(tags.stall_durations, "lacks a stream", stream));
  }
}

void CheckRegions(const CameraMetadata& request, const CameraMetadata& camera, Faults& faults) {
  const Numbers active = Read(camera, ANDROID_SENSOR_INFO_ACTIVE_ARRAY_SIZE);
  const auto check = [&](uint32_t tag, const Numbers& rect) {
    // Only the width and height of the active array matter, since crop and metering coordinates
    // start at its own top left corner.
    if (active.size() != 4 || !LiesInside(rect, active[2], active[3]))
      faults.push_back(Fault(tag, "is not inside the active array", rect));
  };
  // The presence test is needed because a missing crop would read as an empty rectangle and be
  // reported.
  if (request.Exists(ANDROID_SCALER_CROP_REGION))
    check(ANDROID_SCALER_CROP_REGION, Read(request, ANDROID_SCALER_CROP_REGION));
  // The second corner is inclusive, hence the + 1: {0, 0, 3999, 2999, 1} becomes 4000 by 3000 and
  // exactly fills an active array of that size. A missing tag has no rows and passes, and the
  // weight is not checked.
  for (uint32_t tag : {ANDROID_CONTROL_AE_REGIONS, ANDROID_CONTROL_AF_REGIONS, ANDROID_CONTROL_AWB_REGIONS}) {
    // Two corners that belong to the region, and a weight.
    for (const Numbers& region : ReadRows(request, tag, 5))
      check(tag, {region[0], region[1], region[2] - region[0] + 1, region[3] - region[1] + 1});
  }
}

void Append(std::string_view subject, const Faults& found, Faults& faults) {
  for (const std::string& fault : found) faults.push_back(fmt::format("{}: {}", subject, fault));
}

// An error status means that something could not be fetched or built, and it ends the checks of
// this camera. Faults found up to then are already in the list and stay there.
Status CheckCamera(const ModelSpecificDataController& model_data, const MultiSensorController* sensors,
                   const CameraId& id, Faults& faults) {
  ASSIGN_OR_RETURN(const CameraCharacteristics* record, model_data.GetCameraCharacteristics(id));
  ASSIGN_OR_RETURN(const Span<const CameraId> physical_cameras, model_data.GetPhysicalCameraIds(id));
  ASSIGN_OR_RETURN(const auto camera, BuildStaticCameraMetadata(*record, physical_cameras));
  Append(CameraIdToString(id), FindCharacteristicsInconsistencies(*camera), faults);
  // The sensor check is optional twice over: the caller may pass no controller, and a camera whose
  // properties cannot be read is skipped without a fault.
  if (sensors != nullptr) {
    const auto sensor = sensors->GetSensorProperties(id);
    if (sensor.ok()) Append(CameraIdToString(id), FindSensorInconsistencies(*camera, *sensor), faults);
  }

  using enum RequestTemplate;
  // Each of these templates must exist for each camera; the first one that is lacking ends the
  // loop with its error.
  for (RequestTemplate kind : {kPreview, kStillCapture, kVideoRecord, kVideoSnapshot, kZeroShutterLag, kManual}) {
    ASSIGN_OR_RETURN(const DefaultRequestSettings* settings, model_data.GetDefaultRequest(id, kind));
    // A new object for each template, so that settings of one cannot remain in the next.
    CameraMetadataImplementation request;
    RETURN_IF_ERROR(
        BuildDefaultRequestMetadata(*settings, ReadKeys(*camera, ANDROID_REQUEST_AVAILABLE_REQUEST_KEYS), &request));
    Append(fmt::format("{}, template {}", CameraIdToString(id), static_cast<uint32_t>(kind)),
           FindRequestInconsistencies(request, *camera), faults);
  }
  return OkStatus();
}

}  // namespace

// Visits only the cameras that GetCameraIds returns; a physical camera that is not among them gets
// no check of its own. An empty result means that no contradiction was found.
Faults FindInconsistencies(const ModelSpecificDataController& model_data, const MultiSensorController* sensors) {
  Faults faults;
  for (const CameraId& camera : model_data.GetCameraIds()) {
    // A failed camera becomes one more entry in the list, and the loop goes on to the next camera.
    if (const Status status = CheckCamera(model_data, sensors, camera, faults); !status.ok())
      faults.push_back(status.ToString());
  }
  return faults;
}

Faults FindCharacteristicsInconsistencies(const CameraMetadata& characteristics) {
  Faults faults;
  CheckCharacteristicsKeys(characteristics, faults);
  CheckFrameKeys(characteristics, faults);
  CheckOffers(characteristics, faults);
  CheckValues(characteristics, faults);
  for (const StreamTags& tags : kStreamTags) CheckStreams(characteristics, tags, faults);
  // CheckStreams has nothing to report when there are no rows, so a camera without streams needs
  // this check.
  if (Read(characteristics, ANDROID_SCALER_AVAILABLE_STREAM_CONFIGURATIONS).empty()) {
    faults.push_back(Fault(ANDROID_SCALER_AVAILABLE_STREAM_CONFIGURATIONS, "is empty"));
  }
  return faults;
}

Faults FindSensorInconsistencies(const CameraMetadata& characteristics,
                                 const rezaz_api::SensorStaticProperties& sensor) {
  // With the margin, a mode of 29.97 allows up to about 30.27.
  constexpr double kRounding = 1.01;  // 29.97 frames a second are published as 30
  constexpr HalPixelFormat kRawFormats[] = {HalPixelFormat::RAW10, HalPixelFormat::RAW12, HalPixelFormat::RAW16};
  // Gives the highest rate among the sensor modes that the predicate accepts, with the margin
  // added. If none is accepted the result is 0, so a stream that no mode can fill is reported as
  // too fast.
  const auto fastest = [&](const auto& fills) {
    double frame_rate = 0;
    for (const rezaz_api::SensorPictures& mode : sensor.pictures) {
      if (fills(mode.size)) frame_rate = std::max<double>(frame_rate, mode.frame_rate);
    }
    return frame_rate * kRounding;
  };
  Faults faults;
  for (const Numbers& range : ReadRows(characteristics, ANDROID_CONTROL_AE_AVAILABLE_TARGET_FPS_RANGES, 2)) {
    // Only the upper end of the range is compared, with the fastest mode of any size.
    if (range[1] > fastest([](Size) { return true; }))
      faults.push_back(Fault(ANDROID_CONTROL_AE_AVAILABLE_TARGET_FPS_RANGES, "is too fast for the sensor", range));
  }
  const Numbers own_size = {static_cast<double>(sensor.pixel_array_size.width),
                            static_cast<double>(sensor.pixel_array_size.height)};
  bool has_own_size = false;
  for (const Numbers& row : ReadRows(characteristics, ANDROID_SCALER_AVAILABLE_MIN_FRAME_DURATIONS, 4)) {
    const bool is_raw = absl::c_linear_search(kRawFormats, static_cast<HalPixelFormat>(static_cast<int32_t>(row[0])));
    // Raw rows do not count: the full size must be available in a processed format.
    has_own_size |= !is_raw && Numbers{row[1], row[2]} == own_size;
    const double frame_rate = fastest([&](Size size) {
      // A raw stream needs a mode of exactly its size, while a processed one can be scaled or
      // cropped from a larger mode.
      return is_raw ? size.width == row[1] && size.height == row[2] : size.width >= row[1] && size.height >= row[2];
    });
    // Durations are in nanoseconds. 33333333 is about 30 frames a second and passes with a mode of
    // 30, whose limit is 30.3; 16666667 is about 60 and does not.
    if (1e9 / row[3] > frame_rate)
      faults.push_back(Fault(ANDROID_SCALER_AVAILABLE_MIN_FRAME_DURATIONS, "is too fast for the sensor", row));
  }
  if (!has_own_size) {
    faults.push_back(Fault(ANDROID_SCALER_AVAILABLE_STREAM_CONFIGURATIONS, "lacks the sensor's own size", own_size));
  }
  return faults;
}

// Checks a request against what the camera publishes: its tags must be request keys, its choices
// must be offered and its numbers must lie in their ranges. Settings that the request leaves out
// are not reported.
Faults FindRequestInconsistencies(const CameraMetadata& request, const CameraMetadata& characteristics) {
  Faults faults;
  const auto keys = ReadKeys(characteristics, ANDROID_REQUEST_AVAILABLE_REQUEST_KEYS);
  for (const auto& [tag, entry] : request) {
    if (!keys.contains(tag)) faults.push_back(Fault(tag, "is no request key"));
  }
  for (const auto& [setting, offer] : kChoices) {
    const Numbers value = Read(request, setting);
    // The empty test must come first, as it keeps a width of 0 from ReadRows. With offers of {15,
    // 30, 30, 30}, a frame rate range of {30, 30} equals the second row and {15, 15} equals none.
    // A setting whose offer is missing is a fault.
    if (!value.empty() && !absl::c_linear_search(ReadRows(characteristics, offer, value.size()), value)) {
      faults.push_back(Fault(setting, "is not offered", value));
    }
  }
  for (const auto& [setting, offer] : kRanges) {
    const Numbers value = Read(request, setting);
    Numbers range = Read(characteristics, offer);
    // A lone value is an upper limit, so 0 becomes the lower one: a minimum focus distance of 10
    // allows 0 to 10.
    if (range.size() == 1) range.insert(range.begin(), 0);
    // Both ends belong to the range. A missing offer leaves it without two values, so a setting
    // without a published range is reported.
    if (!value.empty() && (range.size() != 2 || value[0] < range[0] || value[0] > range[1]))
      faults.push_back(Fault(setting, "is out of range", value));
  }
  CheckRegions(request, characteristics, faults);
  return faults;
}

}  // namespace rezaz
