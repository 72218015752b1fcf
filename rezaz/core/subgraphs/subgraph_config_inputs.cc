/*
 * Turns the properties, session parameters, sensor properties and device controllers that bear on
 * one camera into the values its subgraph is configured from. GatherSubgraphConfigInputs is the
 * main path: it first gets the stream configuration mode and the sensor, either of which can end
 * it with an error, and then derives the other members, where an absent controller merely leaves a
 * feature off. Zavav is the one decision that looks at all cameras of the configuration. The
 * exported queries keep no state between calls, so they can also be asked on their own.
 */
#include "rezaz/core/subgraphs/subgraph_config_inputs.h"

#include <algorithm>

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/image/usage.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/diagnosis_properties.h"
#include "rezaz/api/properties/feature_properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/properties/system_properties.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/core/subgraphs/isp_stages.h"
#include "rezaz/core/subgraphs/parsed_stream_info.h"
#include "rezaz/drivers/sensors/multisensor_controller.h"
#include "rezaz/fabric/graph/graph_configuration.h"
#include "rezaz/utils/camera_mode/session_parameters.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;

constexpr Property<bool> kForceComputerVision{"persist.vendor.camera.debug.force_simple_computer_vision_graph", false,
                                              "every session gets the graph without features"};
constexpr Property<bool> kStrobeConfig{"vendor.camera.debug.enable_flash_strobe_config", true,
                                       "a sensor that can fires the flash itself"};
constexpr Property<bool> kLocalToneMapping{"vendor.camera.debug.force_local_tone_mapping_on", true,
                                           "local tone mapping, which needs the tuning node; unset: where that is"};
constexpr Property<bool> kLtmPostProcessing{"vendor.camera.debug.force_local_tone_mapping_post_processing_on", true,
                                            "lens shading within local tone mapping"};
constexpr Property<bool> kDodud{"vendor.camera.debug.enable_dodud", true, "the sensor's dodud mode may be used"};
constexpr Property<bool> kPdNode{"vendor.camera.debug.force_pd_node_on", true, "phase detection"};
constexpr Property<bool> kPdNodeAtHighSpeed{"vendor.camera.debug.enable_af_hfr", true, "phase detection at high speed"};
constexpr Property<bool> kLegacyZavav{"vendor.camera.debug.enable_zavav_non_dodud", false,
                                      "the sensor's zavav mode without dodud"};
constexpr Property<bool> kZavav{"vendor.camera.debug.enable_zavav", false, "the sensor's zavav mode with dodud"};

constexpr uint32_t kDumpIntoResults = 1;
constexpr uint32_t kDumpIntoFiles = 2;
// Bits 1 and 7 give the mask 0x82; GetCamDataDumpSettings clears the other bits on a user build.
constexpr uint32_t kKindsInResults = 1 << 1 | 1 << 7;  // tuning records and registers

bool IsLegacyZavavSensorModeEnabled() {
  const bool enabled = kLegacyZavav.Get();
  LOG(INFO) << "Legacy (Zavav + non-Dodud) sensor mode system property: " << enabled;
  return enabled;
}

// The session may ask on one camera for what another camera's sensor has.
bool IsZavavSensorModeSystemEnabled(const GraphConfiguration& configuration, const DeviceContext& device_context) {
  // The legacy mode wins: while its property is true this returns false even if kZavav is set, so
  // the two modes are not asked for together.
  if (kLegacyZavav.Get()) {
    LOG(INFO) << "Legacy (Zavav + non-Dodud) sensor mode is enabled, disabling (Zavav + Dodud).";
    return false;
  }
  const bool system = kZavav.Get();
  LOG(INFO) << "Zavav system property (from enable_zavav): " << system;
  bool session = false;
  bool sensor = false;
  // Both flags gather over the cameras, so a request on the first and a capable sensor on the
  // second add up to true. The logged values are therefore running totals, not the answer for the
  // camera named beside them.
  for (const CameraId& camera : configuration.camera_ids()) {
    session |= IsSessionSwitchOn(configuration.GetSessionParams(camera), tags::kZavavRequest);
    LOG(INFO) << "Zavav session enabled (from ZIR) : " << session << " for camera " << CameraIdToString(camera);
    const auto properties = GetSensorStaticPropertiesForCamera(camera, device_context);
    // A camera whose sensor properties cannot be had counts as one without the mode; it does not
    // make the decision fail.
    sensor |= properties.ok() && properties->zavav_supported;
    LOG(INFO) << "Zavav sensor enabled (from sensor properties): " << sensor << " for camera "
              << CameraIdToString(camera);
  }
  // The property suffices by itself, whereas a session's request also needs a sensor that has the
  // mode.
  return system || (session && sensor);
}

// True only if device, sensor and properties all agree. The camera must have characteristics,
// since the pointer to them is dereferenced without a test.
bool IsFlashFiredBySensor(const CameraId& camera, const rezaz_api::SensorStaticProperties& sensor) {
  const CameraCharacteristics& characteristics = *camera.GetCameraCharacteristics();
  return IsFlashNodeAllowed() && characteristics.flash.info.available && kStrobeConfig.Get() &&
         characteristics.device.flash_strobe_capable && sensor.strobe_supported;
}

void DecideToneMapping(const DeviceContext& device_context, SubgraphConfigInputs& inputs) {
  // Find tells an unset property from one set to false, so a set value wins either way and only an
  // unset one falls back to kForceTuningOn. The default in the property's declaration plays no
  // part here.
  inputs.ltm_enabled = kLocalToneMapping.Find().value_or(kForceTuningOn.Get());
  inputs.ltm_controller_enabled =
      inputs.ltm_enabled && device_context.GetController(ControllerId::kToneAdjustment).ok();
  // Leaves the member as the caller passed it and skips the message below, which is about missing
  // support and not about a property that was turned off.
  if (!kLtmPostProcessing.Get()) return;
  inputs.ltm_post_processing_enabled =
      inputs.ltm_enabled && device_context.GetController(ControllerId::kLocalToneMappingPostProcessingV1).ok();
  if (!inputs.ltm_post_processing_enabled) {
    LOG(INFO) << "Force LTMPostProcessingNode to be disabled because is not supported by current device or LTM is "
                 "disabled.";
  }
}

}  // namespace

StatusOr<SubgraphConfigInputs> GatherSubgraphConfigInputs(const CameraId& camera,
                                                          const GraphConfiguration& configuration,
                                                          const DeviceContext& device_context) {
  SubgraphConfigInputs inputs;
  // Comes before the choice of the phase detection property, which depends on this mode.
  ASSIGN_OR_RETURN(inputs.stream_configuration_mode, configuration.GetStreamConfigurationMode(camera),
                   "Unable to get stream configuration mode");
  ASSIGN_OR_RETURN(const auto sensor, GetSensorStaticPropertiesForCamera(camera, device_context));
  const CameraMetadata* const session_params = configuration.GetSessionParams(camera);

  // A protected output stream changes the default: a session that has parameters but gives no dump
  // mode then gets mode 1 instead of 0.
  const CamDataDumpSettings dump = GetCamDataDumpSettings(session_params, HasSecureOutputStream(configuration));
  inputs.cam_data_dump_mode = dump.mode;
  inputs.cam_data_dump_flags = dump.bit_map;
  inputs.strobe_controlled_flash_enabled = IsFlashFiredBySensor(camera, sensor);
  inputs.fe_yuv_to_framework_requested = IsFrontEndYuvOutputRequested(session_params);
  inputs.fps_range = GetAeTargetFpsRange(session_params);
  // In rear wide portrait mode neither tone mapping nor phase detection is decided, and their
  // members keep the defaults of SubgraphConfigInputs.
  if (!IsRearWidePortraitMode(session_params, camera)) {
    DecideToneMapping(device_context, inputs);
    const bool in_batches =
        IsHfrRawStreamingRequested(session_params) ||
        inputs.stream_configuration_mode == rezaz_api::StreamConfigurationMode::kConstrainedHighSpeed;
    // Either kind of batched streaming selects the high speed property, so phase detection can be
    // turned off there and stay on at normal rates.
    inputs.pd_node_enabled = (in_batches ? kPdNodeAtHighSpeed : kPdNode).Get();
  }
  inputs.ilk_available = device_context.GetController(ControllerId::kIlk).ok();
  inputs.ml_aligner_available = device_context.GetController(ControllerId::kMlAligner).ok();
  inputs.dodud_supported = sensor.dodud.supported && kDodud.Get();
  if (inputs.dodud_supported) LOG(INFO) << "Camera " << CameraIdToString(camera) << " supports Dodud";
  inputs.legacy_zavav_sensor_mode_enabled = IsLegacyZavavSensorModeEnabled();
  inputs.zavav_sensor_mode_enabled = IsZavavSensorModeSystemEnabled(configuration, device_context);
  return inputs;
}

// Passes on the error if the camera has no multi-sensor controller, which is what makes
// GatherSubgraphConfigInputs fail without a sensor.
StatusOr<rezaz_api::SensorStaticProperties> GetSensorStaticPropertiesForCamera(const CameraId& camera,
                                                                               const DeviceContext& device_context) {
  ASSIGN_OR_RETURN(const auto sensors, device_context.GetController<MultiSensorController>(camera));
  return sensors->GetSensorProperties(camera);
}

// One protected output is enough; input streams do not count, whatever their usage.
bool HasSecureOutputStream(const GraphConfiguration& configuration) {
  return std::ranges::any_of(configuration.streams(), [](const auto& entry) {
    return entry.second.stream_type == rezaz_api::StreamType::kOutput && (entry.second.usage & kUsageProtected) != 0;
  });
}

bool IsSimpleComputerVisionRequested(const CameraMetadata* session_params) {
  return IsSessionSwitchOn(session_params, tags::kSimpleComputerVision) || kForceComputerVision.Get();
}

bool IsHfrRawStreamingRequested(const CameraMetadata* session_params) {
  return GetSessionParameter<int32_t>(session_params, tags::kHfrRawBatchSize) > 0;
}

// Applies its sources in order: the session's wishes, then the property, and the limits of a user
// build only if the property is 0. Without session parameters both members start at 0, and
// `vendor_tag_default` is not used.
CamDataDumpSettings GetCamDataDumpSettings(const CameraMetadata* session_params, bool vendor_tag_default) {
  CamDataDumpSettings settings;
  if (session_params != nullptr) {
    settings.bit_map = session_params->GetFirst<int32_t>(tags::kCamDataDumpBitMap).value_or(0);
    settings.mode = session_params->GetFirst<int32_t>(tags::kCamDataDumpMode).value_or(vendor_tag_default);
  }
  // The property's value replaces the session's bit map outright. A session mode of 1 becomes 3,
  // so that its results still arrive beside the files, and a mode of 0 becomes 2.
  if (const int32_t forced = kForceCamDataDump.GetWithPersistFallback(); forced != 0) {
    settings.bit_map = forced;
    settings.mode = settings.mode == kDumpIntoResults ? kDumpIntoResults | kDumpIntoFiles : kDumpIntoFiles;
  } else if (SystemProperties::GetInstance().Get("ro.build.type", "user") == "user") {
    // Any application may ask, and none may fill the user's disk.
    settings.mode &= ~kDumpIntoFiles;
    // For example, mode 3 with bit map 0xFF ends as mode 1 with 0x82. A build type that is not set
    // is treated as "user" and limited in the same way.
    settings.bit_map &= kKindsInResults;
  }
  return settings;
}

}  // namespace rezaz
