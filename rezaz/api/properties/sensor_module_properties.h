// Debug properties about sensors and their modules that several folders read. A reader whose own default differs asks
// `Find().value_or(...)`, and the text tells of it.
#pragma once

#include <algorithm>

#include "rezaz/api/properties/property.h"

namespace rezaz {

inline constexpr Property<bool> kFactoryTest{
    "persist.vendor.camera.fatp.enable", false,
    "for the factory: publishes in \"vendor.camera.fatp.\" which cameras answer, their calibration and link rates, "
    "writes each module's calibration into text files, and lets enable_sensor_dpc switch the correction of defects"};
inline constexpr Property<bool> kDumpSensorEepromData{
    "vendor.camera.debug.dump_sensor_eeprom_data", false,
    "writes each module's calibration, and its shading beside the golden module's, into text files"};
inline constexpr Property<bool> kEnableSimulatedCalibrationData{
    "vendor.camera.debug.enable_simulated_calibration_data", false,
    "modules have a built-in calibration in place of their EEPROM's, and log what it lacks; unset: as the product has "
    "it"};
inline constexpr Property<bool> kEnableForcePowerdown{
    "vendor.camera.debug.enable_force_powerdown", false,
    "sensors, stabilisers and lenses go off between two configurations of a session"};
inline constexpr Property<bool> kEnablePhotoDodud{
    "vendor.camera.debug.enable_photo_dodud", false,
    "true: the dodud mode may be used up to revision 10; false: the pixels of the test device that stands in for "
    "sensors (sensorless_mode) have 10 bits instead of 12"};
inline constexpr Property<int32_t> kMaximumActiveSensor{
    "vendor.camera.debug.maximum_active_sensor", 3,
    "how many sensors may stream at once, up to the value at the start of the process; unset: as many as the product "
    "says, of which 3 share the elastic buffer"};
inline constexpr Property<int32_t> kEbufMaxNumCameras{
    "vendor.camera.debug.ebuf_max_num_cameras", 3,
    "cameras that share the elastic buffer; no more sensors stream at once; read when the process starts"};

// How many sensors the receiver takes at once. It is set up for them when the process starts.
inline int32_t GetReceiverLimit() {
  const int32_t cameras = std::min(kEbufMaxNumCameras.Get(), kMaximumActiveSensor.Get());
  return cameras >= 1 ? cameras : kEbufMaxNumCameras.default_value;
}

}  // namespace rezaz
