// Tuning files know a camera module by one number, the camera sensor. This is which product has which.
#pragma once

#include <cstdint>

#include "rezaz/api/camera/module_spec.h"
#include "rezaz/api/sensor/camera_sensor.h"
#include "rezaz_iq/z3_shared/protos/tuning_usecase.pb.h"

namespace rezaz {

// The values are those by which a product names itself.
enum class ProductId : uint32_t {
  PRODUCT_01 = 1,
  PRODUCT_02 = 2,
  PRODUCT_03 = 3,
  PRODUCT_04 = 4,
  PRODUCT_05 = 5,
  PRODUCT_06 = 6,
  PRODUCT_07 = 7,
  PRODUCT_08 = 8,
  PRODUCT_09 = 0xEA089015,
  PRODUCT_10 = 10,
  PRODUCT_11 = 11,
  PRODUCT_12 = 12,
  PRODUCT_13 = 13,
  PRODUCT_14 = 14,
  PRODUCT_15 = 15,
  PRODUCT_16 = 16,
  PRODUCT_17 = 17,
  PRODUCT_18 = 18,
  PRODUCT_19 = 19,
  PRODUCT_20 = 20,
  PRODUCT_21 = 21,
  PRODUCT_22 = 22,
  PRODUCT_23 = 23,
  PRODUCT_24 = 24,
  PRODUCT_25 = 25,
  PRODUCT_26 = 26,
  PRODUCT_27 = 27,
  PRODUCT_28 = 28,
  PRODUCT_29 = 29,
  PRODUCT_30 = 30,
  PRODUCT_31 = 31,
  PRODUCT_32 = 32,
  PRODUCT_33 = 33,
  PRODUCT_34 = 34,
  PRODUCT_35 = 35,
  PRODUCT_36 = 36,
  PRODUCT_37 = 37,
  PRODUCT_38 = 38,
};

// INVALID_CAMERA_SENSOR for an infrared module, and with a warning for one that the product does not have.
CameraSensor ToCameraSensor(ProductId product, const ModuleSpec& module);

// Whose tuning serves the modules of the product's generation until they have their own.
CameraSensor GetBringupCameraSensor(ProductId product);
zeruzeve::TuningUsecase GetBringupTuningUsecase(ProductId product);

// What results of face authentication say of the product; 0 for most.
int32_t GetFaceAuthenticationCode(ProductId product);

}  // namespace rezaz
