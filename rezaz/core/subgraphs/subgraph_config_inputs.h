// Gathers what the switches of a camera's subgraph depend on, alike for a single and a logical camera.
#pragma once

#include <cstdint>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/status/status.h"
#include "rezaz/core/subgraphs/subgraph_config.h"

namespace rezaz_api {
struct SensorStaticProperties;
}

namespace rezaz {

class CameraMetadata;
class DeviceContext;
class GraphConfiguration;

// All that does not concern several cameras; the caller adds those members. Fails without the camera's sensor.
StatusOr<SubgraphConfigInputs> GatherSubgraphConfigInputs(const CameraId& camera,
                                                          const GraphConfiguration& configuration,
                                                          const DeviceContext& device_context);

StatusOr<rezaz_api::SensorStaticProperties> GetSensorStaticPropertiesForCamera(const CameraId& camera,
                                                                               const DeviceContext& device_context);

// Session parameters may be null.
bool HasSecureOutputStream(const GraphConfiguration& configuration);
bool IsSimpleComputerVisionRequested(const CameraMetadata* session_params);
bool IsHfrRawStreamingRequested(const CameraMetadata* session_params);

struct CamDataDumpSettings {
  uint32_t mode = 0;     // 0 off, 1 into results, 2 into files, 3 both
  uint32_t bit_map = 0;  // a bit for each of the DumpOptions
};

// What the session asks for, unless a property forces files; on a user build only the property makes any.
// `vendor_tag_default`: the mode is 1 where it is not given.
CamDataDumpSettings GetCamDataDumpSettings(const CameraMetadata* session_params, bool vendor_tag_default);

}  // namespace rezaz
