// Keeps what the graph knew of each raw frame that went to the framework, until the frame comes back to be developed.
// A product that can reprocess registers one.
#pragma once

#include <cstdint>
#include <memory>

#include "rezaz/api/algo/data_types/three_a_types.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/statistics/stats_config.h"
#include "rezaz/api/tuning/local_tone_mapping_data_v1.h"
#include "rezaz/core/data_types/front_end_payloads.h"
#include "rezaz/core/data_types/scaler_request.h"
#include "rezaz/core/data_types/sensor_properties.h"
#include "rezaz/core/data_types/shutter_notification.h"
#include "rezaz/core/data_types/statistics_payloads.h"
#include "rezaz/core/data_types/warp_mesh.h"
#include "rezaz/metadata/shared_metadata_source.h"
#include "rezaz/utils/deferrable.h"

namespace rezaz {

// The payloads of one frame, which nobody changes. Those that the graph does not have are null.
struct ReprocessingData {
  std::shared_ptr<AeStatsConfig> ae_stats_config;
  std::shared_ptr<AeFrameData> ae_data;
  std::shared_ptr<AwbStatsConfig> awb_config;
  std::shared_ptr<AwbFrameData> awb_frame_data;
  std::shared_ptr<ExposureConfig> exposure_configs;
  std::shared_ptr<TuningPointSet> tuning_point;
  std::shared_ptr<ExposureStats> stats_exposure;
  std::shared_ptr<LocalToneMappingDataV1> local_tone_mapping;
  std::shared_ptr<WhiteBalanceConfig> white_balance_config;
  std::shared_ptr<CdafStatsConfigV1> cdaf_config;
  std::shared_ptr<rezaz_api::PdafStatsConfig> pdaf_config;
  std::shared_ptr<SharedMetadataSource> metadata;
  std::shared_ptr<SharedMetadataSource> early_metadata;
  std::shared_ptr<ShutterNotification> shutter_notification;
  std::shared_ptr<SensorProperties> sensor_properties;
  std::shared_ptr<WarpMesh> warp_mesh;
  std::shared_ptr<DavadLscTuning> davad_lsc_tuning;
  std::shared_ptr<DavadLscTuning> davad_factored_lsc_tuning;
  std::shared_ptr<ScalerRequest> gp_scaler_request;
  std::shared_ptr<CamDataDump> cam_data_dump_sensor;
  std::shared_ptr<CamDataDump> cam_data_dump_awb;
  std::shared_ptr<CamDataDump> cam_data_dump_davad;
  std::shared_ptr<CamDataDump> cam_data_dump_local_tone_mapping;
};

// Of one camera. Thread-safe.
class ReprocessingDataStore {
 public:
  virtual ~ReprocessingDataStore() = default;

  // What the warp of the streaming graph leaves of the picture. It belongs to the saving node, which sets null before
  // it goes.
  virtual void SetReprocessingCrop(Deferrable<NormalizedCrop>* crop) = 0;
  virtual Deferrable<NormalizedCrop>* GetReprocessingCrop() = 0;

  // `raw_fd` is the descriptor by which the framework knows the frame's buffer.
  virtual Status Save(int64_t sensor_timestamp, ReprocessingData&& data, int32_t raw_fd) = 0;
  virtual StatusOr<ReprocessingData> Fetch(int64_t sensor_timestamp) = 0;
};

class ReprocessingDataController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kReprocessingData;

  // The same for all callers with that camera.
  virtual std::shared_ptr<ReprocessingDataStore> GetStore(const CameraId& camera, bool debug_log) = 0;
};

}  // namespace rezaz
