// Converts formats, data spaces and enumerations between the framework's values and the program's.
// A conversion answers 0, or -EINVAL and leaves its output as it was.
#pragma once

#include <cstdint>

#include "rezaz/api/algo/data_types/stream_types.h"
#include "rezaz/api/camera/default_request_settings.h"
#include "rezaz/api/image/data_space.h"
#include "rezaz/api/image/hal_pixel_format.h"
#include "rezaz/core/data_types/hwl_types.h"
#include "rezaz_hwl/zch.h"

namespace rezaz {

status_t ConvertRequestTemplateFromZch(zch::RequestTemplate zch_request_template,
                                       RequestTemplate* rezaz_request_template);
status_t ConvertTorchModeStatusToZch(RezazTorchModeStatus status, zch::TorchModeStatus* hal_torch_mode_status);

// Only the formats that an application may ask for.
status_t ConvertPixelFormatFromZch(android::ui::PixelFormat zch_format, HalPixelFormat* format);
// `*compression` is the option for the graphics allocator: 0 for none, also on failure.
status_t ConvertPixelFormatToZch(HalPixelFormat format, android::ui::PixelFormat* zch_format, uint32_t* compression);

// The framework's legacy colour spaces are understood, but come back in their present form.
status_t ConvertDataSpaceFromZch(android::ui::Dataspace zch_data_space, DataSpace* rezaz_data_space);
status_t ConvertDataSpaceToZch(const DataSpace& rezaz_data_space, android::ui::Dataspace* zch_data_space);

// An unknown use case is the default one.
rezaz_api::StreamUseCase ConvertStreamUseCaseFromZch(int64_t use_case);
status_t ConvertDynamicRangeProfileFromZch(int32_t zch_profile, rezaz_api::DynamicRangeProfile* profile);

}  // namespace rezaz
