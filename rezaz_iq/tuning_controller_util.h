// The sensor mode and the camera use case under which a frame's tuning is filed. Both are 0, with a warning, for a
// frame that fits none.
#pragma once

#include "rezaz/api/tuning/use_case.h"
#include "rezaz_iq/camera_sensor.h"
#include "rezaz_iq/tuning_sensor_state.h"
#include "rezaz_iq/z3_shared/protos/tuning_usecase.pb.h"

namespace rezaz {

zeruzeve::SensorMode ToTuningSensorMode(ProductId product, const TuningSensorModeInfo& mode, Size stream_size,
                                        const UseCase& use_case);

// Fatal for reprocessing in a face-authentication session.
zeruzeve::CameraUsecase ToCameraUsecase(const UseCase& use_case);

}  // namespace rezaz
