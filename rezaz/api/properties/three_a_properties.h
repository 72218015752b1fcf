// Debug properties about exposure, focus, white balance and flash that several folders read. A reader whose own default
// differs asks `Find().value_or(...)`, and the text tells of it.
#pragma once

#include "rezaz/api/properties/property.h"

namespace rezaz {

inline constexpr Property<bool> kEnable3aCropRoi{"vendor.camera.debug.enable_3a_crop_roi", true,
                                                 "3A meters the stabilised crop"};
inline constexpr Property<bool> kEnableRangingSensor{"vendor.camera.debug.af_enable_ldaf_controller", true,
                                                     "focus and flicker detection read the ranging sensor"};
inline constexpr Property<bool> kForceDefaultPdafConfig{"vendor.camera.debug.force_default_pdaf_config", false,
                                                        "phase detection always measures in its default windows, which "
                                                        "can lie beside the picture of a sensor mode below 12 "
                                                        "megapixels"};
inline constexpr Property<bool> kEnableFlickerProcessing{
    "vendor.camera.debug.enable_flicker_processing", true,
    "flicker detection; unset: only where the product has its algorithm"};
inline constexpr Property<bool> kEnableVqp{
    "persist.vendor.camera.vqp.enable", false,
    "the algorithms run on the DSP, which the older chip lacks; unset: as the product has it"};
inline constexpr Property<float> kAmberlynValue{
    "vendor.camera.debug.amberlyn_value", 0,
    "the f-number of every frame, whatever requests ask for, and that whose tuning is used; unset: as asked, with the "
    "tuning for 1.7"};
inline constexpr Property<float> kMaxTorchCurrent{
    "vendor.camera.max_torch_current", 0,
    "mA that exposure and applications may ask of the torch; unset: what it can take"};

}  // namespace rezaz
