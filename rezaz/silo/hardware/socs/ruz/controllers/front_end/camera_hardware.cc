#include "rezaz/silo/hardware/socs/ruz/controllers/front_end/camera_hardware.h"

#include <string>
#include <utility>

#include "rezaz/api/camera/module_spec.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/profiling/camera_perfetto_data_source.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/qmis/stretched_timeout.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/front_end/statistics_frame.h"

namespace rezaz {
namespace {

constexpr Property<bool> kEnableZ3aaProcessing{"vendor.camera.debug.enable_z3aa_processing", true,
                                               "false: the statistics engine is not used"};
constexpr Property<bool> kZ3aaDynamicAcquire{"vendor.camera.debug.z3aa_dynamic_acquire", true,
                                             "false: a camera keeps its context of the statistics engine in standby"};
constexpr Property<bool> kForceLazyAcquire{"vendor.camera.debug.force_lazy_frontend_driver_acquire_on", true,
                                           "false: most cameras take the front end when their nodes start"};

constexpr int32_t kOtfBitDepth = 14;
constexpr Duration kSensorStopLimit = Milliseconds(500);
constexpr int64_t kNoFurtherFrame = -1;

// Cameras that stream together get different ones. Later chips can move a stream, so there the driver chooses.
int32_t ChoosePdpChannel(const ModuleSpec& module, const FrontEndDrivers& drivers) {
  if (drivers.chip_revision > ChipRevision::kRuzProA0) return -1;
  const int32_t main_channel = drivers.large_sensor ? 1 : 0;
  const int32_t second_channel = 1 - main_channel;
  const bool foldable_front =
      module.position == CameraPosition::kFrontInner || module.position == CameraPosition::kFrontOuter;
  int32_t channel = -1;
  if (module.position == CameraPosition::kRear) {
    if (module.lens_type == LensType::kNormal) channel = main_channel;
    if (module.lens_type == LensType::kWide) channel = 2;
    if (module.lens_type == LensType::kTele) channel = second_channel;
  } else if (module.position == CameraPosition::kFront ||
             (foldable_front && module.instance == SensorInstance::kReal)) {
    if (module.lens_type == LensType::kNormal) channel = second_channel;
  }
  LOG(INFO) << "Camera position: " << CameraPositionToString(module.position)
            << " lens type: " << LensTypeToString(module.lens_type)
            << (channel != -1 ? " target pdp channel: " + std::to_string(channel)
                              : " pdp channel not specified, the channel will be selected in driver.");
  return channel;
}

uint8_t ToZ3aaBayerType(ColorFilterArrangement arrangement) {
  switch (arrangement) {
    case ColorFilterArrangement::kRggb: return 0;
    case ColorFilterArrangement::kGrbg: return 1;
    case ColorFilterArrangement::kGbrg: return 2;
    case ColorFilterArrangement::kBggr:
    case ColorFilterArrangement::kMono:
    case ColorFilterArrangement::kNir: return 3;
    default: LOG(ERROR) << "Unsupported color filter arrangement, use BGGR as default"; return 3;
  }
}

SecureMode ToSecureMode(BufferSecurity security) {
  return security == BufferSecurity::kSecure ? SecureMode::kSecure : SecureMode::kNonSecure;
}

void KeepFirstError(Status& first, Status next) {
  if (first.ok()) first = std::move(next);
}

}  // namespace

CameraHardware::CameraHardware(const FrontEndDrivers& drivers, const CameraId& camera, std::function<void()> on_hang,
                               bool recovery_enabled)
    : drivers_(drivers),
      camera_(camera),
      on_hang_(std::move(on_hang)),
      recovery_enabled_(recovery_enabled),
      z3aa_processing_enabled_(kEnableZ3aaProcessing.Get()),
      z3aa_dynamic_acquire_(kZ3aaDynamicAcquire.Get()),
      pdp_channel_(ChoosePdpChannel(camera.GetModuleSpec(), drivers)) {}

PowerMode CameraHardware::GetInitialMode(PowerMode requested) const {
  const ModuleSpec& module = camera_.GetModuleSpec();
  const bool lazy =
      kForceLazyAcquire.Get() || module.instance == SensorInstance::kVirtual || module.lens_type == LensType::kTele;
  return lazy ? requested : PowerMode::kNormal;
}

int32_t CameraHardware::csi_link() const {
  return camera_interface_requirements_.has_value()
             ? static_cast<int32_t>(camera_interface_requirements_->sensor.csi_port)
             : -1;
}

template <typename Requirements>
Requirements CameraHardware::MakeRequirements(const FrontEndRequirements& role) const {
  Requirements requirements;
  requirements.binding_id = role.binding_id();
  requirements.camera_id = camera_;
  requirements.sensor_mode = role.sensor_mode;
  requirements.hang_notification_callback = on_hang_;
  requirements.max_fps = role.max_fps;
  return requirements;
}

CsiRequirements CameraHardware::MakeCsiRequirements(const FrontEndRequirements& role, uint32_t usage) const {
  auto csi = MakeRequirements<CsiRequirements>(role);
  csi.usage = usage;
  csi.batch_size = role.batch_size;
  csi.enable_front_end_recovery = recovery_enabled_;
  return csi;
}

Z3aaRequirements CameraHardware::MakeZ3aaRequirements(const FrontEndStatsRequirements& stats, int32_t channel) const {
  Z3aaRequirements z3aa;
  z3aa.hang_notification_callback = on_hang_;
  z3aa.bayer_pipeline_enabled = true;
  z3aa.bayer_input_size = stats.bayer_size;
  z3aa.bayer_msb_padding = kOtfBitDepth - stats.sensor_mode.bits_per_pixel;
  z3aa.pdaf_pipeline_enabled = stats.pd_enabled;
  z3aa.pdaf_input_size = stats.pd_size;
  z3aa.sensor_bit_depth = stats.sensor_mode.bits_per_pixel;
  z3aa.max_fps = static_cast<int32_t>(stats.max_fps);
  z3aa.context_index = channel;
  z3aa.batch_size = stats.batch_size;
  z3aa.bayer_type = ToZ3aaBayerType(stats.color_filter_arrangement);
  z3aa.sensor_name = stats.sensor_mode.name;
  z3aa.camera_id = camera_;
  z3aa.sensor_start_barrier = drivers_.sensor_start_barrier;
  if (stats.yuv_routing.framework_stream_id.has_value()) {
    z3aa.framework_yuv_stream_id = stats.yuv_routing.framework_stream_id;
    z3aa.framework_yuv_output_index = GetYuvOutputPortIndex(YuvOutputUse::kFramework, stats.yuv_routing);
  }
  return z3aa;
}

Status CameraHardware::AcquireDriverContexts() {
  const MutexLock lock(mutex_);
  if (stats_requirements_.has_value()) RETURN_IF_ERROR(AcquireStatsDriverContexts(*stats_requirements_));
  if (raw_requirements_.has_value() && contexts_.raw_preprocessing_csi == nullptr) {
    RETURN_IF_ERROR(AcquireRawDriverContexts(*raw_requirements_));
    LOG(INFO) << "dpm: acquired frontend raw context for camera " << source_id();
  }
  if (camera_interface_requirements_.has_value() && contexts_.camera_interface_csi == nullptr) {
    RETURN_IF_ERROR(AcquireCameraInterfaceCsiContext(*camera_interface_requirements_));
    LOG(INFO) << "dpm: acquired frontend camif context for camera " << source_id();
  }
  return OkStatus();
}

StatusOr<int32_t> CameraHardware::AcquirePdpContext(const FrontEndRequirements& role, FrontEndRoutingConfig routing,
                                                    RuzPdpProcessingContext*& slot) {
  if (contexts_.stats_pdp != nullptr) return drivers_.pdp->GetPdpChannel(contexts_.stats_pdp);
  if (contexts_.raw_preprocessing_pdp != nullptr) return drivers_.pdp->GetPdpChannel(contexts_.raw_preprocessing_pdp);

  constexpr uint8_t kSecondChannelModeId = 2;
  routing.enable_bayer_output_to_z3aa = z3aa_processing_enabled_;
  routing.enable_pd_output_to_z3aa &= z3aa_processing_enabled_;
  routing.lic_configuration.lic_input_context_mode =
      routing.enable_pd_output_to_z3aa ? LicInputContextMode::k2PdMode3 : LicInputContextMode::kMspdNormal;
  routing.pdp_channel = pdp_channel_;
  routing.secure_operation_mode = ToSecureMode(role.security);
  auto pdp = MakeRequirements<PdpRequirements>(role);
  pdp.routing = routing;
  pdp.second_virtual_channel = role.sensor_mode.output.mode_id == kSecondChannelModeId;
  LOG(INFO) << "Acquiring PDP with requirement: " << routing;
  ASSIGN_OR_RETURN(slot, drivers_.pdp->AcquireProcessingContext(pdp));
  ASSIGN_OR_RETURN(const int32_t channel, drivers_.pdp->GetPdpChannel(slot));
  if (drivers_.chip_revision <= ChipRevision::kRuzProA0) pdp_channel_ = channel;
  return channel;
}

Status CameraHardware::AcquireStatsDriverContexts(const FrontEndStatsRequirements& stats) {
  if (stats.sensor_mode.bits_per_pixel > kOtfBitDepth) {
    return InvalidArgumentErrorBuilder() << "Bit padding should be greater than or equal to zero. Sensor bit depth ("
                                         << stats.sensor_mode.bits_per_pixel << "), OTF bit depth (" << kOtfBitDepth
                                         << ")";
  }
  if (!z3aa_processing_enabled_ && stats.bypass_tnr_align_stats) return OkStatus();
  ASSIGN_OR_RETURN(const int32_t channel, AcquirePdpContext(stats,
                                                            {.bayer_size = stats.bayer_size,
                                                             .pd_size = stats.pd_size,
                                                             .enable_bayer_output_to_ipp = stats.bayer_output_to_ipp,
                                                             .enable_pd_output_to_z3aa = stats.pd_enabled},
                                                            contexts_.stats_pdp));
  if (contexts_.stats_pdp != nullptr && contexts_.stats_csi == nullptr) {
    CsiRequirements csi = MakeCsiRequirements(stats, UsageMask::kPdpChannel);
    csi.pdp_channel = channel;
    ASSIGN_OR_RETURN(contexts_.stats_csi, drivers_.csi->AcquireProcessingContext(csi));
    LOG(INFO) << "dpm: acquired frontend stats context for camera " << source_id();
  }
  if (z3aa_processing_enabled_ && contexts_.z3aa == nullptr) {
    ASSIGN_OR_RETURN(contexts_.z3aa, drivers_.z3aa->AcquireProcessingContext(MakeZ3aaRequirements(stats, channel)));
  }
  if (!stats.bypass_tnr_align_stats) drivers_.ipp->EnableGp(channel);
  return OkStatus();
}

Status CameraHardware::AcquireRawDriverContexts(const RawPreprocessorRequirements& raw) {
  ASSIGN_OR_RETURN(const int32_t channel, AcquirePdpContext(raw,
                                                            {.bayer_size = raw.image_size,
                                                             .pd_size = raw.pd_size,
                                                             .enable_bayer_output_to_ipp = true,
                                                             .enable_pd_output_to_z3aa = raw.pd_enabled},
                                                            contexts_.raw_preprocessing_pdp));
  if (contexts_.ipp == nullptr) {
    auto ipp = MakeRequirements<IppRequirements>(raw);
    ipp.bayer_input_size = raw.image_size;
    ipp.fro_enabled = raw.high_speed_mode || raw.batch_size > 1;
    ipp.batch_size = raw.batch_size;
    ipp.context_index = channel;
    ipp.sensor_start_barrier = drivers_.sensor_start_barrier;
    ipp.sensor_stop_barrier = drivers_.sensor_stop_barrier;
    ASSIGN_OR_RETURN(contexts_.ipp, drivers_.ipp->AcquireProcessingContext(ipp));
  }
  if (contexts_.stream_interface == nullptr && drivers_.stream_interface != nullptr &&
      !raw.output_connections.empty() && raw.output_connections[0].compression != BufferCompression::kNone) {
    StreamInterfaceRequirements link{drivers_.csi->GetName(), raw.output_connections[0]};
    link.conn_info.stream_size = raw.image_size;
    ASSIGN_OR_RETURN(contexts_.stream_interface, drivers_.stream_interface->AcquireProcessingContext(link));
  }
  const bool feeds_pdp = contexts_.raw_preprocessing_pdp != nullptr;
  CsiRequirements csi = MakeCsiRequirements(raw, UsageMask::kZslWdma | (feeds_pdp ? UsageMask::kPdpChannel : 0));
  csi.pdp_channel = channel;
  ASSIGN_OR_RETURN(csi.ipp_context_index, drivers_.ipp->GetIppChannel(contexts_.ipp));
  csi.zsl_output.enabled = true;
  ASSIGN_OR_RETURN(csi.zsl_output.format, ImageFormat::Make(raw.image_size, raw.output_format));
  ASSIGN_OR_RETURN(contexts_.raw_preprocessing_csi, drivers_.csi->AcquireProcessingContext(csi));
  return OkStatus();
}

// This receiver takes frames from its link only, and passes them on whether or not someone asks for that.
Status CameraHardware::AcquireCameraInterfaceCsiContext(const CameraInterfaceRequirements& camif) {
  CsiRequirements csi =
      MakeCsiRequirements(camif, UsageMask::kCsiLink | (camif.write_dma_output ? UsageMask::kCsiWdma : 0));
  csi.frame_rate = camif.frame_rate;
  csi.csi_link = csi_link();
  csi.csi_info.num_lanes = camif.sensor.csi_lane_count;
  csi.csi_info.is_cphy = camif.sensor.use_cphy;
  csi.csi_info.immediate_stream_off = camif.sensor.immediate_stream_off;
  csi.sensor_start_barrier = drivers_.sensor_start_barrier;
  csi.sensor_stop_barrier = drivers_.sensor_stop_barrier;
  csi.raw_output = {camif.raw_dma_enabled, camif.bayer_format};
  csi.pd_output = {camif.pd_format.has_value(), camif.pd_format};
  csi.pd_types = camif.pd_types;
  csi.secure_operation_mode = ToSecureMode(camif.security);
  ASSIGN_OR_RETURN(contexts_.camera_interface_csi, drivers_.csi->AcquireProcessingContext(csi));
  return OkStatus();
}

// Every driver hears of it, whatever the others answer: each may hold the sensor back.
Status CameraHardware::UpdateDriverPowerModes(PowerMode mode, int64_t frame_number, bool incomplete) {
  power_mode_ = mode;
  statistics_power_save_ = false;
  Status status;
  if (contexts_.camera_interface_csi != nullptr) {
    status = drivers_.csi->UpdatePowerMode(contexts_.camera_interface_csi, mode, frame_number, incomplete);
  }
  if (contexts_.ipp != nullptr) {
    const Status ipp = drivers_.ipp->UpdatePowerMode(contexts_.ipp, mode, frame_number, incomplete);
    if (!ipp.ok()) LOG(ERROR) << "IPP driver failed to updated power mode: " << ipp;
  }
  for (RuzPdpProcessingContext* pdp : {contexts_.raw_preprocessing_pdp, contexts_.stats_pdp}) {
    if (pdp != nullptr) KeepFirstError(status, drivers_.pdp->UpdatePowerMode(pdp, mode, frame_number));
  }
  if (mode != PowerMode::kStandby) KeepFirstError(status, UpdateStatisticsPowerMode(mode, frame_number, incomplete));
  return status;
}

Status CameraHardware::UpdateStatisticsPowerMode(PowerMode mode, int64_t frame_number, bool incomplete) {
  if (contexts_.z3aa == nullptr) return OkStatus();
  const Status status = drivers_.z3aa->UpdatePowerMode(contexts_.z3aa, mode, frame_number, incomplete);
  if (!status.ok()) LOG(ERROR) << "Z3aa failed to update power mode: " << status;
  return status;
}

Status CameraHardware::WaitForSensorStop() {
  auto stopped = drivers_.sensor_streaming_barrier->Wait(camera_, Stretched(kSensorStopLimit));
  const StatusCode outcome = stopped.status().code();
  sensor_rest_ = std::move(stopped).value_or(nullptr);
  if (outcome == StatusCode::kDeadlineExceeded) {
    CameraPerfettoDataSource::ActivateTraceTrigger("android.hardware.camera.sensor-stop-timeout");
    return DeadlineExceededError("sensor stop taking too long?");
  }
  // Only now. A flush lets the sensor stop before frames that the statistics engine has, which would wait for them.
  UpdateStatisticsPowerMode(PowerMode::kStandby, kNoFurtherFrame, /*incomplete=*/false).IgnoreError();
  return OkStatus();
}

Status CameraHardware::ReleaseDriverContexts(bool all) {
  const MutexLock lock(mutex_);
  power_mode_ = PowerMode::kStandby;
  Status status;
  const auto release = [&](const auto& driver, auto*& context) {
    if (context != nullptr) KeepFirstError(status, driver->ReleaseProcessingContext(std::exchange(context, nullptr)));
  };
  release(drivers_.csi, contexts_.camera_interface_csi);
  {
    const PerfTrace trace(0, "RuzFrontEndController release raw_preprocessing_csi_context");
    release(drivers_.csi, contexts_.raw_preprocessing_csi);
  }
  release(drivers_.csi, contexts_.stats_csi);
  release(drivers_.pdp, contexts_.stats_pdp);
  release(drivers_.pdp, contexts_.raw_preprocessing_pdp);
  if (all || z3aa_dynamic_acquire_) {
    const PerfTrace trace(0, "RuzFrontEndController release z3aa_context");
    release(drivers_.z3aa, contexts_.z3aa);
  }
  release(drivers_.ipp, contexts_.ipp);
  if (all) {
    contexts_.stream_interface.reset();
    drivers_.z3aa->ForgetFrames(camera_);
  }
  sensor_rest_ = nullptr;
  return status;
}

void CameraHardware::TakeKeptContextsOf(FrontEndUnit& sibling) {
  auto& other = static_cast<CameraHardware&>(sibling);
  if (contexts_.z3aa != nullptr || other.contexts_.z3aa == nullptr) return;
  Z3aaContext* const kept = [&] {
    const MutexLock lock(other.mutex_);
    return std::exchange(other.contexts_.z3aa, nullptr);
  }();
  const MutexLock lock(mutex_);
  contexts_.z3aa = kept;
}

Status CameraHardware::BlockSensorStart() {
  if (drivers_.sensor_start_barrier == nullptr || sensor_start_blocker_ != nullptr) return OkStatus();
  ASSIGN_OR_RETURN(sensor_start_blocker_,
                   drivers_.sensor_start_barrier->AcquireBlocker(
                       camera_, "FrontEndBlockCam" + std::to_string(source_id()) + "ToStart", ZeroDuration()));
  return OkStatus();
}

void CameraHardware::UnblockSensorStart(const Status& outcome) {
  if (sensor_start_blocker_ != nullptr) sensor_start_blocker_->release_status = outcome;
  sensor_start_blocker_.reset();
}

// The sensor streams on, so the engine first completes the frames that it has: those before were promised statistics.
StatusOr<bool> CameraHardware::SetStatisticsPowerSave(const Use& use, bool power_save, int64_t frame_number) {
  if (statistics_power_save_ != power_save && (!power_save || drivers_.z3aa->IsIdle(*use->z3aa))) {
    RETURN_IF_ERROR(drivers_.z3aa->UpdatePowerMode(use->z3aa, power_save ? PowerMode::kStandby : power_mode_.load(),
                                                   frame_number,
                                                   /*incomplete_request=*/false));
    statistics_power_save_ = power_save;
  }
  return !power_save;
}

Status CameraHardware::Flush(bool long_exposure) {
  const Use use(*this);
  RETURN_IF_ERROR(FlushReceiverAndPreprocessor(use, long_exposure));
  if (use->z3aa != nullptr && !long_exposure)
    RETURN_IF_ERROR(drivers_.z3aa->Flush(use->z3aa)) << "Z3AA failed to flush";
  return OkStatus();
}

Status CameraHardware::FlushReceiverAndPreprocessor(const Use& use, bool long_exposure) {
  if (use->camera_interface_csi != nullptr) {
    RETURN_IF_ERROR(drivers_.csi->Flush(use->camera_interface_csi, long_exposure))
        << "Failed to flush CSI driver for cam_if context";
  }
  if (use->raw_preprocessing_csi != nullptr && use->raw_preprocessing_csi != use->camera_interface_csi) {
    RETURN_IF_ERROR(drivers_.csi->Flush(use->raw_preprocessing_csi, long_exposure))
        << "Failed to flush CSI driver for raw_pp context";
  }
  if (use->ipp != nullptr)
    RETURN_IF_ERROR(drivers_.ipp->Flush(use->ipp)) << "Failed to flush IPP driver for raw_pp context";
  return OkStatus();
}

int64_t CameraHardware::GetSofCount() const {
  const Use use(*this);
  const CsiContext* const csi =
      use->raw_preprocessing_csi != nullptr ? use->raw_preprocessing_csi : use->camera_interface_csi;
  return csi != nullptr ? drivers_.csi->GetSofCount(csi) : 0;
}

}  // namespace rezaz
