// What is derived from a camera's characteristics (its static metadata and default requests), and the small
// computations with which products fill them.

#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/camera/default_request_settings.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/sensor/sensor_properties.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/util/containers.h"

namespace rezaz {

// The static metadata that the framework sees. A platform tag is written only when it is among the record's
// characteristics keys. `physical_cameras` are those of a logical camera. InvalidArgument for a record without a lens.
StatusOr<std::shared_ptr<CameraMetadata>> BuildStaticCameraMetadata(const CameraCharacteristics& characteristics,
                                                                    Span<const CameraId> physical_cameras = {});

// Picks every setting from what the camera offers, by the preferences of the template.
std::unique_ptr<DefaultRequestSettings> BuildDefaultRequestSettings(const CameraCharacteristics& characteristics,
                                                                    RequestTemplate request_template);

// The same for all six templates.
using DefaultRequestMap = absl::flat_hash_map<RequestTemplate, std::unique_ptr<DefaultRequestSettings>>;
DefaultRequestMap BuildDefaultRequestMap(const CameraCharacteristics& characteristics);

bool SupportsReprocessing(const CameraCharacteristics& characteristics);
bool OffersRaw(const CameraCharacteristics& characteristics, rezaz_api::StreamType direction, Size size);
bool IsFrontFacing(const CameraMetadata& characteristics);

// The remote camera that the parameters name in place of the opened one. They may be null.
std::optional<int32_t> GetGlimwickTagValue(const CameraMetadata* session_params);

// From a module's orientation code, 0 to 3.
int32_t RotationToDegrees(int32_t rotation);

// The platform's number for the arrangement.
uint8_t ToColorFilterArrangement(ColorFilterArrangement value);

// Lists of modes that several members of the record share.
std::vector<uint8_t> GetFaceDetectModes();
std::vector<uint8_t> GetModes1To6();
std::vector<uint8_t> GetModesOffFastHighQuality();
std::vector<uint8_t> GetModesOffOn();
std::vector<uint8_t> GetModesFastHighQuality();
std::vector<uint8_t> GetModesFast();
std::vector<uint8_t> GetEdgeModes(bool zsl);
std::vector<uint8_t> GetNoiseReductionModes(bool zsl);

int32_t GetPartialResultCount();
uint64_t GetYuv420BufferSize(Size size);  // bytes

// fx, fy, cx, cy and skew, in pixels, of an ideal lens. The lengths are in mm.
std::vector<float> ComputeIntrinsicCalibration(Size pixel_array_size, float physical_width, double focal_length);

std::vector<StreamConfiguration> BuildOutputConfigurations(Span<const Size> sizes, HalPixelFormat format,
                                                           int64_t min_frame_duration, int64_t stall_duration);

// The currents of a flash unit and the steps in which they can be set.
struct RangeDescription {
  int32_t count = 0;   // of LEDs
  float minimum1 = 0;  // torch
  float maximum1 = 0;
  float minimum2 = 0;  // single flash
  float step1 = 0;
  float step2 = 0;
  float maximum2 = 0;  // torch without a camera: default
  float maximum3 = 0;  // torch without a camera: highest
  float maximum4 = 0;  // torch of a request: highest
  float maximum5 = 0;  // torch of a request: default
  float maximum6 = 0;  // single flash: highest
  float maximum7 = 0;  // single flash: default
  bool valid = false;
};

// All are 0 for a description that is not valid or has no count. A step count is the level, from 1, of one current.
int32_t GetRangeValid(const RangeDescription& range);
int32_t GetRangeStepCount1(const RangeDescription& range);  // of maximum3
int32_t GetRangeStepCount2(const RangeDescription& range);  // of maximum2
int32_t GetRangeStepCount3(const RangeDescription& range);  // of maximum7
int32_t GetRangeStepCount4(const RangeDescription& range);  // of maximum6
int32_t GetRangeStepCount5(const RangeDescription& range);  // of maximum5
int32_t GetRangeStepCount6(const RangeDescription& range);  // of maximum4
int32_t GetRangeSpan(const RangeDescription& range);        // whole steps from minimum1 to maximum1

// The sensitivities that the sensor's gains reach when a gain of 1 is `base_iso`.
float ScaleTiming1(const rezaz_api::SensorStaticProperties& properties, float base_iso);  // lowest
float ScaleTiming2(const rezaz_api::SensorStaticProperties& properties, float base_iso);  // highest
float ScaleTiming3(const rezaz_api::SensorStaticProperties& properties, float base_iso);  // highest analog
// The last two again, with the analog gain that the sensor offers through vendor tags.
float ScaleTiming4(const rezaz_api::SensorStaticProperties& properties, float base_iso);
float ScaleTiming5(const rezaz_api::SensorStaticProperties& properties, float base_iso);

}  // namespace rezaz
