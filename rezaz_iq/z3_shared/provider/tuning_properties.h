/*
 * Defines the switch, off by default, that makes Init log the fallback mappings it takes.
 */
#pragma once

#include "rezaz/api/properties/property.h"

namespace rezaz {

inline constexpr Property<bool> kEnableTuningUsecaseLog{"vendor.camera.debug.enable_tuning_usecase_log", false,
                                                        "the log says which tuning serves which use case"};

}  // namespace rezaz
