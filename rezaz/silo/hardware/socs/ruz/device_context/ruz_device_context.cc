/*
 * Builds the camera stack for one chip in stages: a bandwidth controller, scheduling and 3A
 * controllers, then a driver for each hardware block, then the controllers that clients look up by
 * interface. The stages talk through members: CreateBlockDrivers needs dpm_controller_ to be set,
 * and CreateControllers consumes the drivers and linkable_blocks_ that CreateBlockDrivers left
 * behind, moving several of them out, so each of these runs once and in that order. Most steps
 * return a Status and stop at the first error. The chip revision and a handful of debug properties
 * decide which variants are made.
 */
#include "rezaz/silo/hardware/socs/ruz/device_context/ruz_device_context.h"

#include <fcntl.h>

#include <string>
#include <utility>

#include "rezaz/api/controllers/auto_exposure_controller.h"
#include "rezaz/api/controllers/debug_intercept_controller.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/feature_properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/properties/three_a_properties.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/controllers/esp/snapshot_esp_controller.h"
#include "rezaz/controllers/esp/video_esp_controller.h"
#include "rezaz/controllers/jpeg_compressor/sw_jpeg_compressor_controller.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"
#include "rezaz/controllers/power_throttle/generic_power_throttle_controller.h"
#include "rezaz/controllers/scaler/broker_scaler_controller.h"
#include "rezaz/controllers/secure_operation/secure_operation_controller.h"
#include "rezaz/controllers/ultrahdr/ultrahdr_encoder_controller.h"
#include "rezaz/controllers/ziz_communication/ziz_communication_controller_impl.h"
#include "rezaz/drivers/sensors/multisensor/multisensor_controller_impl.h"
#include "rezaz/drivers/sensors/sensor_driver.h"
#include "rezaz/murlane/mur_node_wrapper.h"
#include "rezaz/qmis/device/real_device.h"
#include "rezaz/qmis/dpm/dpm_bandwidth_controller_v1.h"
#include "rezaz/qmis/qmis_client.h"
#include "rezaz/silo/hardware/socs/common/drivers/slc/slc_driver.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/dpm/dpm_bandwidth_controller.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/facestab/ruz_facestab_controller.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/front_end/front_end_controller.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/jpeg/ruz_jpeg_compressor_controller.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/local_tone_mapping/identity_tone_mapping_controllers.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/local_tone_mapping/ruz_adaptive_lens_shading_controller.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/local_tone_mapping/ruz_local_tone_mapping_controller.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/mesh_warp/ruz_mesh_warp_controller.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/multicam/ruz_pro_multicam_controller.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/phase_detection/phase_detection_controller.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/power_throttle/power_throttle_controller.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/raw_to_yuv/generic_raw_to_yuv_controller.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/scaler/ruz_scaler_controller.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/segmentation/ruz_segmentation_controller.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/stream_interface/stream_interface_controller.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/z3a_parser/ruz_input_parsers.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/ztnr_align/ruz_ztnr_align_controller.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/ztnr_merge/ruz_ztnr_merge_controller.h"
#include "rezaz/silo/hardware/socs/ruz/device_context/sensor_checks.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_driver.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/gdc/common_gdc_driver.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ipp/ipp_driver.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/itp_driver.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/pdp/pdp_driver.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/scaler/mcsc_driver.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/votf/votf_driver.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_align/ztnr_align_driver.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/ztnr_merge_driver.h"
#include "rezaz/silo/hardware/socs/ruz_pro/controllers/dpm/ruz_pro_dpm_bandwidth_controller.h"
#include "rezaz/silo/hardware/socs/ruz_pro/controllers/z3a_parser/ruz_pro_z3a_parser_controller.h"
#include "rezaz_iq/cam_data_dump/ruz_cam_data_dump_controller.h"
#include "rezaz_iq/ruz/controllers/davad_controller_impl.h"

namespace rezaz {
namespace {

constexpr Property<bool> kHardwareJpeg{"vendor.camera.debug.enable_hw_jpeg_encoding", true,
                                       "false: JPEGs are compressed in software"};
constexpr Property<bool> kExternalAppThrottle{"vendor.camera.debug.external_app_throttle_enabled", true,
                                              "false: the configuration provider is not asked what applications want"};
constexpr Property<bool> kScscController{"vendor.camera.debug.enable_scsc_controller", true,
                                         "false: no scaler node is given the single-channel scaler"};
// Compared only with 0, so 1, 2 or a negative value all select the real tone mapping controller.
constexpr Property<int32_t> kToneMappingMode{"vendor.camera.debug.local_tone_mapping_controller_v1.mode", 1,
                                             "0: local tone mapping changes nothing"};
// Independent of the mode above: the lens shading stage can be switched off while tone mapping
// stays on, and the reverse.
constexpr Property<int32_t> kToneMappingPostProcessingMode{
    "vendor.camera.debug.local_tone_mapping_post_processing_controller_v1.mode", 1,
    "0: no lens shading within local tone mapping"};

// The comparison in HasLargeSensor is strict: a width of 4496 still counts as ordinary, 4497 as
// large.
constexpr int32_t kWidestOrdinarySensor = 4496;  // pixels

// For blocks whose client has no event thread: here the DPM, the system level cache and VOTF. The
// opened device is moved into the client, so the client owns it from then on, and a failure to
// open or to create comes back as the status.
StatusOr<std::unique_ptr<QmisClient>> OpenBlock(const RealDeviceFactory& opener, const std::string& node,
                                                BlockDevice group) {
  ASSIGN_OR_RETURN(auto device, opener.Open(node, O_RDONLY, group));
  ASSIGN_OR_RETURN(auto client, QmisClient::Create(std::move(device), node), node);
  return client;
}

// An empty thread name stands for the client's.
StatusOr<std::unique_ptr<QmisClientWithEventThread>> OpenBlockWithEventThread(const RealDeviceFactory& opener,
                                                                              const std::string& node,
                                                                              BlockDevice group, std::string name,
                                                                              std::string thread_name = "") {
  ASSIGN_OR_RETURN(auto device, opener.Open(node, O_RDONLY, group));
  ASSIGN_OR_RETURN(auto client,
                   QmisClientWithEventThread::Create(std::move(device), std::move(thread_name), std::move(name)), node);
  return client;
}

// Copies the module spec and CSI port of each sensor module, so the result doesn't depend on the
// options staying alive. The order of options.sensor_modules is kept.
std::unique_ptr<SecureOperationController> MakeSecureOperationController(const BlockDriverOptions& options) {
  std::vector<SecureOperationController::Module> modules;
  for (const SensorModuleDescription& module : options.sensor_modules) {
    modules.push_back({module.description.module_spec, module.description.csi_port});
  }
  return std::make_unique<SecureOperationController>(std::move(modules));
}

// `ziz` may be null.
std::shared_ptr<PowerThrottleController> MakePowerThrottleController(int32_t kind,
                                                                     std::shared_ptr<ZIZCommunicationController> ziz) {
  // Kind 0 gives the chip's own controller, kind 1 the generic one with slc_usage on, and any
  // other value the generic one with slc_usage off.
  constexpr int32_t kChipsOwnKind = 0;
  constexpr int32_t kCacheSavingKind = 1;
  AppConfigHintSource hints;
  // The lambda holds a shared_ptr, so the communication controller lives at least as long as the
  // throttle controller that keeps the hints. With a null `ziz` the hint source stays empty.
  if (ziz != nullptr) hints = [ziz](const CameraId& camera) { return ziz->GetAppConfigHints(camera); };
  if (kind == kChipsOwnKind) return std::make_shared<RuzPowerThrottleController>(std::move(hints));
  return std::make_shared<GenericPowerThrottleController>(
      PowerThrottleConfig{.switches = {.slc_usage = kind == kCacheSavingKind}}, std::move(hints));
}

// Overwrites the two settings it touches and leaves the rest of the configuration alone. The limit
// of 4 applies just to the exact combination of realtime priority, automatic affinity and the
// camera performance group; operator[] adds that entry if it is absent.
void AdjustSchedulingToChip(SchedulingConfiguration& configuration) {
  configuration.scheduling_flags.require_retiming_node_shutter_notification_to_realtime = true;
  auto& limits = configuration.thread_configs.thread_config_limits;
  limits[{Priority::kRealtime, CpuAffinity::kAuto, ProcessGroup::kCameraServicePerformance}] = 4;
}

// Tells apart a check that could not be carried out, which logs the status, from one that ran and
// found bad data. Both end in a warning and nothing is returned, so neither stops the sensor from
// being brought up.
void ValidateCalibration(SensorDriver& sensor) {
  LOG(INFO) << sensor.GetName() << " validate calibration data";
  if (const StatusOr<bool> valid = sensor.ValidateCalibrationData(); !valid.ok()) {
    LOG(WARNING) << sensor.GetName() << " failed to validate " << valid.status();
  } else if (!*valid) {
    LOG(WARNING) << sensor.GetName() << " calibration data is not valid.";
  }
}

// For those that pause the sensors. Weak, since the controller keeps some of them alive.
SensorNotificationFunc NotificationOf(std::weak_ptr<MultiSensorController> sensors) {
  // Each call locks the pointer anew and holds the controller alive until RecoverSensors returns.
  // Once the controller is gone the call does nothing: neither the barrier nor the fences are
  // touched.
  return [sensors = std::move(sensors)](bool resume_streaming, bool full_recovery, const auto& barrier, auto* fences) {
    if (const auto controller = sensors.lock())
      controller->RecoverSensors(resume_streaming, full_recovery, barrier, fences);
  };
}

}  // namespace

// Maps a CSI port to the hardware event codes that mark its frames. Codes are spaced 0x20 apart
// per unit, so port 3 gives a frame start of 0x200 + 0x60 = 0x260 and a frame end of 0x101 + 0x60
// = 0x161.
SensorEvents GetSensorEvents(uint32_t csi_port) {
  constexpr uint32_t kCsiPorts = 8;
  constexpr uint32_t kCodesPerUnit = 0x20;
  constexpr uint32_t kLinkFrameStart = 0x200;
  constexpr uint32_t kLinkFrameEnd = 0x101;
  constexpr uint32_t kCommonFrameEnd = 0x001;
  // Ports 0 to 7 are accepted; a larger one ends the process. Port 7 yields a frame end of 0x1E1,
  // still below 0x200 where the frame starts begin, so the two ranges don't meet.
  CHECK_LT(csi_port, kCsiPorts);
  const auto event = [](uint32_t first_code, uint32_t unit) { return HwEvent(first_code + kCodesPerUnit * unit); };
  // The alternative frame ends don't depend on the port: every sensor gets the same three codes,
  // 0x001, 0x021 and 0x041.
  return {.frame_start_event = event(kLinkFrameStart, csi_port),
          .frame_end_event = event(kLinkFrameEnd, csi_port),
          .alternative_frame_end_events = {event(kCommonFrameEnd, 0), event(kCommonFrameEnd, 1),
                                           event(kCommonFrameEnd, 2)}};
}

// Constructor and destructor are defaulted here, where the driver and controller headers are
// included, because a unique_ptr can only destroy its object where the type is complete.
RuzDeviceContext::RuzDeviceContext() = default;
RuzDeviceContext::~RuzDeviceContext() = default;

// Has to succeed before CreateBlockDrivers, since the block drivers copy dpm_controller_ when they
// are constructed and would otherwise keep a null pointer. inflight_increase_only matters just for
// the clock bandwidth manager; the pro kind ignores it.
Status RuzDeviceContext::CreateDpmController(const DpmOptions& options) {
  ASSIGN_OR_RETURN(auto client, OpenBlock(*options.device_opener, "/dev/qmis-dpm", BlockDevice::kDpm));
  if (options.kind == DpmOptions::kProKind) {
    dpm_controller_ = std::make_shared<RuzProDpmBandwidthController>(std::move(client));
  } else {
    dpm_controller_ = std::make_shared<RuzDpmClockBandwidthManager>(std::move(client), options.inflight_increase_only);
  }
  return OkStatus();
}

// The chip's adjustments go in first and the caller's customizer second, so the customizer has the
// last word. One that writes the same thread limit key, for example, replaces the 4 set by
// AdjustSchedulingToChip. An empty customizer is allowed.
Status RuzDeviceContext::CreateSchedulingControllers(SchedulingCustomizer customizer) {
  return GenericDeviceContext::CreateSchedulingControllers([&](SchedulingConfiguration* configuration) {
    AdjustSchedulingToChip(*configuration);
    if (customizer) customizer(configuration);
  });
}

// Picks the parser for 3A statistics by chip: pro chips get RuzProZ3aParserController with the DSP
// on or off, other chips get RuzZ3aParserController and must run without the DSP.
Status RuzDeviceContext::CreateZ3aControllers(GenericDeviceContextOptions options) {
  CHECK(kChipRevision.has_value());
  // A property that has been set wins in both directions; vqp_enabled_default counts only when it
  // is unset. Setting it to false therefore lets a non-pro chip start even if the default asks for
  // the DSP.
  const bool enable_dsp = kEnableVqp.Find().value_or(options.vqp_enabled_default);
  std::shared_ptr<Z3aParserController> parser;
  if (IsPro(kChipRevision)) {
    // The property is set even when enable_dsp is false, so the node gets an explicit value either
    // way, and it is set before the 3A controllers are created. A failure here ends the process
    // instead of returning a status.
    CHECK_EQ(MurNodeWrapper::SetStaticProperty(MurNodeType::kNone, "enable_dsp", MetadataType::Bool, 1, &enable_dsp),
             OkStatus());
    parser = std::make_shared<RuzProZ3aParserController>();
  } else if (enable_dsp) {
    return FailedPreconditionErrorBuilder() << "DSP cannot be enabled on chip: " << *kChipRevision;
  } else {
    parser = std::make_shared<RuzZ3aParserController>();
  }
  // The parser is passed as a copy of the shared_ptr first and moved into the registry afterwards.
  // Swapping these two steps would hand Create3aControllers a null parser.
  RETURN_IF_ERROR(Create3aControllers(options, parser));
  AddController<Z3aParserController>(std::move(parser));
  return OkStatus();
}

// Opens the blocks in dependency order. dpm_controller_ and the chip revision must already exist;
// sensors come last. An error returns at once and leaves the drivers made so far in their members.
Status RuzDeviceContext::CreateBlockDrivers(const BlockDriverOptions& options) {
  const RealDeviceFactory& opener = *options.device_opener;
  // Comes before any driver because the CSI, scaler, GDC and ITP drivers take a raw pointer to
  // this controller in their constructors. Without secure operation the member stays null and they
  // receive nullptr. The pointer does not own, so the controller must not be replaced while those
  // drivers exist.
  if (options.secure_operation) secure_operation_controller_ = MakeSecureOperationController(options);

  ASSIGN_OR_RETURN(auto slc, OpenBlock(opener, "/dev/qmis-slc", BlockDevice::kSystemLevelCache));
  slc_driver_ = std::make_shared<SlcDriver>(std::move(slc));

  ASSIGN_OR_RETURN(auto z3aa, OpenBlockWithEventThread(opener, "/dev/qmis-z3aa", BlockDevice::kFrontEnd, "Z3aa"));
  ASSIGN_OR_RETURN(z3aa_driver_, Z3aaDriver::Create(std::move(z3aa), dpm_controller_, /*input_dma_requested=*/false));
  RETURN_IF_ERROR(CreateReceiverDrivers(opener));

  RETURN_IF_ERROR(CreateBackEndDrivers(opener));

  ASSIGN_OR_RETURN(auto votf, OpenBlock(opener, "/dev/qmis-votf", BlockDevice::kBackEnd));
  votf_driver_ = std::make_unique<VotfDriver>(std::move(votf), *kChipRevision);

  RETURN_IF_ERROR(CreatePeripheralDevices(options));
  return CreateSensors(options);
}

// Creates the IPP, PDP and CSI drivers. PDP and CSI are also added to linkable_blocks_, which
// shares ownership with the member, so the stream interface controller and the front end
// controller later work on the same driver objects. IPP is not linkable and has a single owner.
Status RuzDeviceContext::CreateReceiverDrivers(const RealDeviceFactory& opener) {
  ASSIGN_OR_RETURN(auto ipp, OpenBlockWithEventThread(opener, "/dev/qmis-ipp", BlockDevice::kFrontEnd, "Ipp"));
  ipp_driver_ = std::make_unique<RuzIppDriver>(std::move(ipp), dpm_controller_, *kChipRevision);

  ASSIGN_OR_RETURN(auto pdp, OpenBlockWithEventThread(opener, "/dev/qmis-pdp", BlockDevice::kFrontEnd, "Pdp"));
  pdp_driver_ = std::make_shared<RuzPdpDriver>(std::move(pdp), dpm_controller_, *kChipRevision);
  linkable_blocks_.push_back(MakeLinkableBlock<PdpRequirements>(LinkableBlock::kPdp, pdp_driver_));

  ASSIGN_OR_RETURN(auto csi, OpenBlockWithEventThread(opener, "/dev/qmis-csi", BlockDevice::kFrontEnd, "Csi"));
  csi_driver_ =
      std::make_shared<CsiDriver>(std::move(csi), dpm_controller_, *kChipRevision, secure_operation_controller_.get());
  linkable_blocks_.push_back(MakeLinkableBlock<CsiRequirements>(LinkableBlock::kCsi, csi_driver_));
  return OkStatus();
}

// Creates the scaler, warp, temporal noise reduction and ITP drivers. All but the align driver can
// enter linkable_blocks_, the list from which CreateControllers builds the stream interface
// controller; a block left out of it can't be linked there.
Status RuzDeviceContext::CreateBackEndDrivers(const RealDeviceFactory& opener) {
  SecureOperationController* const secure = secure_operation_controller_.get();

  ASSIGN_OR_RETURN(auto scsc, OpenBlockWithEventThread(opener, "/dev/qmis-scsc", BlockDevice::kBackEnd, "Scsc"));
  // The driver is created whatever the property says; the property decides only whether it is
  // linkable here and whether CreateBackEndControllers gives it a scaler controller.
  scsc_driver_ = std::make_shared<McscDriver>(ScalerKind::kSingleChannel, std::move(scsc), dpm_controller_,
                                              *kChipRevision, secure);
  if (kScscController.Get()) {  // else no scaler node would take the link that a warp engine is promised
    linkable_blocks_.push_back(MakeLinkableBlock<ScalerRequirement>(LinkableBlock::kScsc, scsc_driver_));
  }

  ASSIGN_OR_RETURN(auto mcsc, OpenBlockWithEventThread(opener, "/dev/qmis-mcsc", BlockDevice::kBackEnd, "Mcsc"));
  mcsc_driver_ =
      std::make_shared<McscDriver>(ScalerKind::kMultiChannel, std::move(mcsc), dpm_controller_, *kChipRevision, secure);
  linkable_blocks_.push_back(MakeLinkableBlock<ScalerRequirement>(LinkableBlock::kMcsc, mcsc_driver_));

  for (const LinkableBlock::Kind block : {LinkableBlock::kGdc0, LinkableBlock::kGdc1}) {
    // The index is the number of warp drivers made so far, so the first pass opens /dev/qmis-gdc0
    // for kGdc0 and the second /dev/qmis-gdc1 for kGdc1. This pairing holds only if gdc_drivers_
    // is empty on entry and the kinds are listed in ascending order.
    const auto index = static_cast<uint32_t>(gdc_drivers_.size());
    const std::string number = std::to_string(index);
    ASSIGN_OR_RETURN(auto gdc,
                     OpenBlockWithEventThread(opener, "/dev/qmis-gdc" + number, BlockDevice::kBackEnd, "Gdc" + number));
    gdc_drivers_.push_back(
        std::make_shared<CommonGdcDriver>(std::move(gdc), dpm_controller_, *kChipRevision, index, secure));
    linkable_blocks_.push_back(MakeLinkableBlock<GdcRequirement>(block, gdc_drivers_.back()));
  }

  ASSIGN_OR_RETURN(auto align,
                   OpenBlockWithEventThread(opener, "/dev/qmis-ztnr-align", BlockDevice::kBackEnd, "TnrAl"));
  ztnr_align_driver_ = std::make_unique<RuzZtnrAlignDriver>(std::move(align), dpm_controller_, *kChipRevision);

  // The merge driver has to exist before the ITP driver, whose constructor is given the merge
  // block's device id.
  ASSIGN_OR_RETURN(auto merge,
                   OpenBlockWithEventThread(opener, "/dev/qmis-ztnr-merge", BlockDevice::kBackEnd, "TnrMg"));
  ztnr_merge_driver_ = std::make_shared<ZtnrMergeDriver>(std::move(merge), dpm_controller_, *kChipRevision);
  linkable_blocks_.push_back(MakeLinkableBlock<ZtnrMergeRequirement>(LinkableBlock::kZtnrMerge, ztnr_merge_driver_));

  // The one block here that names its thread explicitly.
  ASSIGN_OR_RETURN(auto itp, OpenBlockWithEventThread(opener, "/dev/qmis-itp", BlockDevice::kBackEnd, "Itp", "Itp"));
  itp_driver_ = std::make_shared<ItpDriver>(std::move(itp), dpm_controller_, *kChipRevision, secure,
                                            ztnr_merge_driver_->GetDeviceId());
  linkable_blocks_.push_back(MakeLinkableBlock<ItpRequirements>(LinkableBlock::kItp, itp_driver_));
  return OkStatus();
}

// Creates the sensor drivers and checks them against the chip. The drivers stay in sensor_drivers_
// only until CreateMultiSensorController hands them on.
Status RuzDeviceContext::CreateSensors(const BlockDriverOptions& options) {
  SensorCreationOptions creation;
  creation.sensor_events.emplace();
  for (const SensorModuleDescription& module : options.sensor_modules) {
    // One entry is pushed per module, in module order, so entry i of sensor_events belongs to
    // entry i of sensor_modules. Skipping a module here would shift the events of all later ones.
    creation.sensor_events->push_back(GetSensorEvents(module.description.csi_port));
  }
  ASSIGN_OR_RETURN(sensor_drivers_, CreateSensorDrivers(*options.device_opener, options.sensor_modules, creation,
                                                        calibration_.controllers()));
  RegisterSensorStaticInfo(options.sensor_modules, sensor_drivers_);
  for (const std::unique_ptr<SensorDriver>& sensor : sensor_drivers_) {
    // An entry may be null, and a null one is passed over, so one absent sensor does not fail the
    // whole bring-up.
    if (sensor == nullptr) continue;
    // A sensor that does not fit the chip is an error that ends the setup, unlike bad calibration
    // data, which is merely logged.
    RETURN_IF_ERROR(
        CheckSensorFitsChip(sensor->GetModuleInfo(), sensor->GetProperties().pixel_array_size, sensor->GetModes()));
    if (sensor->GetModuleInfo().validates_calibration_data) ValidateCalibration(*sensor);
  }
  return OkStatus();
}

// Wires the drivers into controllers. The order matters: the multi-sensor controller supplies
// barriers to the front end, the communication controller must be registered before the throttle
// controller looks it up, and the stream interface controller must exist before the front end and
// back end controllers that share it. Afterwards votf_driver_ and linkable_blocks_ are moved from,
// so a second call would not find them.
Status RuzDeviceContext::CreateControllers(const RuzControllerOptions& options) {
  ASSIGN_OR_RETURN(const auto multi_sensor_controller, CreateMultiSensorController(options));
  // With the property off no communication controller is made here, and the model data controller
  // is not asked for its camera map.
  if (kExternalAppThrottle.Get()) {
    ASSIGN_OR_RETURN(auto cameras, options.model_data_controller->GetPhysicalCameraIdMap());
    Make<ZIZCommunicationController, ZIZCommunicationControllerImpl>(std::move(cameras),
                                                                     /*default_for_single_cameras=*/true);
  }
  // A supplied factory replaces the default multicam controller altogether; both are given the
  // same model data controller.
  if (options.make_multicam_controller) {
    AddController<MulticamController>(options.make_multicam_controller(options.model_data_controller));
  } else {
    Make<MulticamController, RuzProMulticamController>(options.model_data_controller);
  }
  RETURN_IF_ERROR(CreatePerCameraControllers(options, multi_sensor_controller));

  // An unset kind becomes 0, the chip's own controller. Find looks the communication controller up
  // without failing the setup when there is none, in which case throttling runs without
  // application hints.
  const std::shared_ptr<PowerThrottleController> power_throttle_controller =
      MakePowerThrottleController(options.power_throttle_kind.value_or(0), Find<ZIZCommunicationController>());
  AddController<PowerThrottleController>(power_throttle_controller);
  // slc_driver_ is copied, not moved, because the merge controller and DumpState still need it.
  // linkable_blocks_ must be complete by now, as it is handed over whole.
  const auto stream_interface_controller = Make<StreamInterfaceController, RuzStreamInterfaceController>(
      std::move(votf_driver_), slc_driver_, std::move(linkable_blocks_), *kChipRevision);
  CreateFrontEndController(options, multi_sensor_controller, stream_interface_controller);
  CreateBackEndControllers(stream_interface_controller, power_throttle_controller);
  return CreatePostProcessingControllers(options, multi_sensor_controller, power_throttle_controller);
}

// Looks only at the module whose spec is the rear position with every other field at its default.
// If there is no such module the answer is false, however wide the other sensors are.
bool RuzDeviceContext::HasLargeSensor() const {
  const auto rear = sensor_static_info_.find(ModuleSpec{.position = CameraPosition::kRear});
  return rear != sensor_static_info_.end() && rear->second.pixel_array_size.width > kWidestOrdinarySensor;
}

// Gathers the front end drivers into one bundle and builds a single controller from it.
// ipp_driver_ and z3aa_driver_ are moved out of the context; the CSI and PDP drivers remain shared
// with the stream interface controller.
void RuzDeviceContext::CreateFrontEndController(const RuzControllerOptions& options,
                                                const std::shared_ptr<MultiSensorController>& sensors,
                                                std::shared_ptr<StreamInterfaceController> stream_interface) {
  FrontEndDrivers drivers{.ipp = std::move(ipp_driver_),
                          .z3aa = std::move(z3aa_driver_),
                          .csi = csi_driver_,
                          .pdp = pdp_driver_,
                          .tuning = tuning_controller_,
                          .stream_interface = std::move(stream_interface),
                          .sensor_start_barrier = sensors->sensor_start_barrier(),
                          .sensor_stop_barrier = sensors->sensor_stop_barrier(),
                          .chip_revision = *kChipRevision,
                          .large_sensor = HasLargeSensor()};
  // Barriers run both ways: the start and stop barriers come from the sensors, while the streaming
  // barrier belongs to the bundle and is given to them. This must happen before the bundle is
  // moved into the controller on the next statement.
  sensors->SetSensorStreamingBarrier(drivers.sensor_streaming_barrier);
  const auto controller = std::make_shared<RuzFrontEndController>(std::move(drivers), NotificationOf(sensors),
                                                                  options.front_end_recovery_enabled);
  // The same object is registered under three interfaces, so a client that looks up any of them
  // shares its state and its drivers with users of the other two.
  AddController<FrontEndStatsController>(controller);
  AddController<RawPreprocessorController>(controller);
  AddController<CameraInterfaceController>(controller);
}

// Turns the sensor drivers, listed per module, into one controller keyed by camera. It needs
// CreateSensors to have filled sensor_drivers_, and it empties that list.
StatusOr<std::shared_ptr<MultiSensorController>> RuzDeviceContext::CreateMultiSensorController(
    const RuzControllerOptions& options) {
  // Each sensor is told the same answer, since the question is whether the device has a large rear
  // sensor, not whether this sensor is large. It has to be done before the drivers are handed over
  // and the list is cleared.
  for (const std::unique_ptr<SensorDriver>& sensor : sensor_drivers_) {
    if (sensor != nullptr) sensor->GetLargeSensorDeferrable().Set(HasLargeSensor());
  }
  ASSIGN_OR_RETURN(SensorDrivers camera_sensors, MapSensorDriversToCameraIds(*options.model_data_controller,
                                                                             options.sensor_modules, sensor_drivers_));
  // From here on camera_sensors is the set in use. Clearing destroys anything still held in the
  // list, so no later step can go through sensor_drivers_.
  sensor_drivers_.clear();
  // An auto exposure controller must be registered by now, or the setup stops with an error. The
  // base ISO is applied while the drivers are still at hand, before they are moved into the
  // controller.
  ASSIGN_OR_RETURN(const auto auto_exposure, GetController<AutoExposureController>());
  RETURN_IF_ERROR(ApplyBaseIsoToSensorDrivers(*auto_exposure, camera_sensors));
  const std::shared_ptr<MultiSensorController> controller =
      Make<MultiSensorController, MultiSensorControllerImpl>(std::move(camera_sensors), dpm_controller_);
  // The sensor controller holds dpm_controller_, and dpm_controller_ now holds a callback to the
  // sensor controller. The weak pointer in the callback keeps this from becoming an ownership
  // cycle in which neither is ever freed.
  dpm_controller_->SetSensorNotification(NotificationOf(controller));
  return controller;
}

// Builds the processing controllers on top of the back end drivers. Just the align driver is moved
// out of the context; the others are passed as shared pointers, since the stream interface
// controller also holds those that are linkable.
void RuzDeviceContext::CreateBackEndControllers(
    const std::shared_ptr<StreamInterfaceController>& stream_interface_controller,
    const std::shared_ptr<PowerThrottleController>& power_throttle_controller) {
  Make<RawToYuvController, GenericRawToYuvController>(itp_driver_, stream_interface_controller, tuning_controller_,
                                                      power_throttle_controller);
  Make<ZtnrAlignController, RuzZtnrAlignController>(std::move(ztnr_align_driver_), tuning_controller_,
                                                    Find<DebugInterceptController>());
  Make<ZtnrMergeController, RuzZtnrMergeController>(ztnr_merge_driver_, slc_driver_, stream_interface_controller,
                                                    tuning_controller_, power_throttle_controller);
  Make<MeshWarpController, RuzMeshWarpController>(gdc_drivers_, stream_interface_controller, power_throttle_controller);

  const auto controller_of = [&](const std::shared_ptr<McscDriver>& driver) {
    return std::make_shared<RuzScalerController>(driver, stream_interface_controller, power_throttle_controller);
  };
  // The multi-channel scaler is always present and comes first in the list. The single-channel one
  // follows only if its property is on, the same condition under which its block was made
  // linkable, so a link is not offered without a controller to take it. Clients see one
  // ScalerController, the broker over this list.
  std::vector<std::shared_ptr<ScalerController>> scalers = {controller_of(mcsc_driver_)};
  if (kScscController.Get()) scalers.push_back(controller_of(scsc_driver_));
  Make<ScalerController, BrokerScalerController>(std::move(scalers));
}

// Creates the controllers that remain, stopping at the first failure. Some depend on earlier ones
// in this same method, so their order is not free.
Status RuzDeviceContext::CreatePostProcessingControllers(const RuzControllerOptions& options,
                                                         std::shared_ptr<MultiSensorController> multi_sensor_controller,
                                                         std::shared_ptr<PowerThrottleController>) {
  RETURN_IF_ERROR(CreateCommonSoftwareControllers(options, tuning_controller_, std::move(multi_sensor_controller)));
  Make<DavadController, DavadControllerImpl>(tuning_controller_, Find<DebugInterceptController>());
  RETURN_IF_ERROR(CreateToneMappingControllers());
  ASSIGN_OR_RETURN(std::unique_ptr<SegmentationController> segmentation, RuzSegmentationController::Create());
  AddController<SegmentationController>(std::move(segmentation));
  // No facestab controller is registered here unless the property forces it on.
  if (kForceFacestabOn.Get()) Make<FacestabController, RuzFacestabController>();
  Make<PhaseDetectionController, RuzPhaseDetectionController>(options.phase_detection_capability_mode);
  AddController<CamDataDumpController>(MakeRuzCamDataDumpController());
  if (kHardwareJpeg.Get()) {
    Make<JpegCompressorController, RuzJpegCompressorController>();
  } else {
    Make<JpegCompressorController, SwJpegCompressorController>();
  }
  // The UltraHDR encoder reuses whichever JPEG compressor was just registered, hardware or
  // software, so this lookup has to follow that choice.
  ASSIGN_OR_RETURN(auto jpeg_compressor, GetController<JpegCompressorController>());
  Make<UltraHdrEncoderController>(std::move(jpeg_compressor));
  Make<SnapshotEspController>();
  if (IsPro(kChipRevision)) Make<VideoEspController>();
  return OkStatus();
}

// For each of the two stages registers either a working controller or an identity one. An
// interface is therefore registered even when its stage is off, and clients need no special case
// for it.
Status RuzDeviceContext::CreateToneMappingControllers() {
  if (kToneMappingMode.Get() == 0) {
    Make<LocalToneMappingV1Controller, IdentityRuzLocalToneMappingController>();
  } else {
    // Motion sensors are required only on this branch: without a registered MotionSensorController
    // the setup fails here, whereas mode 0 never looks for one.
    ASSIGN_OR_RETURN(auto motion_sensors, GetController<MotionSensorController>());
    Make<LocalToneMappingV1Controller, RuzLocalToneMappingController>(tuning_controller_, std::move(motion_sensors),
                                                                      Find<DebugInterceptController>());
  }
  if (kToneMappingPostProcessingMode.Get() == 0) {
    Make<LocalToneMappingPostProcessingV1Controller, IdentityRuzLocalToneMappingPostProcessingController>();
  } else {
    Make<LocalToneMappingPostProcessingV1Controller, RuzAdaptiveLensShadingController>();
  }
  return OkStatus();
}

// Reports on the system level cache only. Before CreateBlockDrivers has made that driver the
// pointer is null and nothing is written.
void RuzDeviceContext::DumpState(std::ostream& out) const {
  if (slc_driver_ != nullptr) slc_driver_->DumpState(out);
}

}  // namespace rezaz
