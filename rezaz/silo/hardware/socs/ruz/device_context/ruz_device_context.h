// The device context of the chip family: adds the image processor's drivers and controllers to the generic ones.
// A product derives from it and calls the steps in the order in which they stand.
//
// The driver of a block joins in CreateBlockDrivers, with a member below, and its controller in CreateControllers.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <ostream>
#include <vector>

#include "rezaz/controllers/generic_device_context.h"
#include "rezaz/products/sensor_creation.h"

namespace rezaz {

class CommonGdcDriver;
class CsiDriver;
class DpmBandwidthControllerV1;
class ItpDriver;
class McscDriver;
class PowerThrottleController;
class RuzIppDriver;
class RuzPdpDriver;
class RuzZtnrAlignDriver;
class SecureOperationController;
class SlcDriver;
class StreamInterfaceController;
class MulticamController;
class VotfDriver;
class Z3aaDriver;
class ZtnrMergeDriver;
struct LinkableBlock;

struct DpmOptions {
  static constexpr uint32_t kProKind = 1;

  const RealDeviceFactory* device_opener = nullptr;
  uint32_t kind = 0;
  bool inflight_increase_only = false;  // not for the Pro controller
};

struct BlockDriverOptions : GenericDeviceContextOptions {
  bool secure_operation = false;  // the product has secure sessions
  std::vector<SensorModuleDescription> sensor_modules;
};

struct RuzControllerOptions : GenericDeviceContextOptions {
  std::vector<SensorModuleDescription> sensor_modules;
  std::optional<int32_t> power_throttle_kind;
  bool front_end_recovery_enabled = false;
  // A product's own; empty: the chip's.
  std::function<std::shared_ptr<MulticamController>(const std::shared_ptr<ModelSpecificDataController>&)>
      make_multicam_controller;
};

class RuzDeviceContext : public GenericDeviceContext {
 public:
  RuzDeviceContext();
  ~RuzDeviceContext() override;

  Status CreateDpmController(const DpmOptions& options);

  // The customizer, which may be empty, sees what the chip wants and has the last word.
  Status CreateSchedulingControllers(SchedulingCustomizer customizer);

  // FailedPrecondition when the DSP is wanted on a chip that has none.
  Status CreateZ3aControllers(GenericDeviceContextOptions options);

  // Of the image processor, then of the peripherals and the sensors. A block that does not open fails the step.
  Status CreateBlockDrivers(const BlockDriverOptions& options);

  Status CreateControllers(const RuzControllerOptions& options);

  // The end of CreateControllers. The power throttle is not needed here: its users find it among the controllers.
  Status CreatePostProcessingControllers(const RuzControllerOptions& options,
                                         std::shared_ptr<MultiSensorController> multi_sensor_controller,
                                         std::shared_ptr<PowerThrottleController> power_throttle_controller);

  void DumpState(std::ostream& out) const override;

 private:
  Status CreateReceiverDrivers(const RealDeviceFactory& opener);
  Status CreateBackEndDrivers(const RealDeviceFactory& opener);
  void CreateBackEndControllers(const std::shared_ptr<StreamInterfaceController>& stream_interface_controller,
                                const std::shared_ptr<PowerThrottleController>& power_throttle_controller);
  Status CreateSensors(const BlockDriverOptions& options);
  Status CreateToneMappingControllers();
  StatusOr<std::shared_ptr<MultiSensorController>> CreateMultiSensorController(const RuzControllerOptions& options);
  void CreateFrontEndController(const RuzControllerOptions& options,
                                const std::shared_ptr<MultiSensorController>& sensors,
                                std::shared_ptr<StreamInterfaceController> stream_interface);
  bool HasLargeSensor() const;

  std::shared_ptr<DpmBandwidthControllerV1> dpm_controller_;
  std::unique_ptr<SecureOperationController> secure_operation_controller_;  // null: the product has no secure sessions
  std::shared_ptr<SlcDriver> slc_driver_;
  std::unique_ptr<Z3aaDriver> z3aa_driver_;
  std::unique_ptr<RuzIppDriver> ipp_driver_;
  std::shared_ptr<RuzPdpDriver> pdp_driver_;
  std::shared_ptr<CsiDriver> csi_driver_;
  std::shared_ptr<McscDriver> scsc_driver_;
  std::shared_ptr<McscDriver> mcsc_driver_;
  std::vector<std::shared_ptr<CommonGdcDriver>> gdc_drivers_;
  std::unique_ptr<RuzZtnrAlignDriver> ztnr_align_driver_;
  std::shared_ptr<ZtnrMergeDriver> ztnr_merge_driver_;
  std::shared_ptr<ItpDriver> itp_driver_;
  std::unique_ptr<VotfDriver> votf_driver_;
  std::vector<LinkableBlock> linkable_blocks_;  // each driver that a link can join adds itself
};

// The receiver's events for the sensor on that CSI port, 0 to 7.
SensorEvents GetSensorEvents(uint32_t csi_port);

}  // namespace rezaz
