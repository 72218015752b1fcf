/*
 * Writes a StreamInfo as labelled text for debugging.
 */
#include "rezaz/fabric/graph/stream_info.h"

#include "rezaz/api/image/data_space_to_string.h"
#include "rezaz/api/image/usage.h"
#include "rezaz/api/strings/printable.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {

// The list is kept by hand, so a new member of StreamInfo shows up only once it is added here.
// is_implementation_defined_format and concurrent_multi_resolution are not in it: two streams that
// differ only in those compare unequal but give the same text. The enum and bit fields go through
// their own text functions, so that they read as names and not as raw numbers.
std::string StreamInfo::DebugStr() const {
  return BuildRezazDebugStr("StreamInfo",
                            {{"stream_id", StrCat(stream_id)},
                             {"camera_id", CameraIdToString(camera_id)},
                             {"format", FormatToString(format)},
                             {"width", StrCat(width)},
                             {"height", StrCat(height)},
                             {"usage", GrallocUsageToString(usage)},
                             {"stream_type", rezaz_api::ToString(stream_type)},
                             {"use_case", rezaz_api::ToString(use_case)},
                             {"data_space", DataSpaceToString(data_space)},
                             {"is_framework_physical_stream", StrCat(is_framework_physical_stream)},
                             {"dynamic_range_profile", rezaz_api::ToString(dynamic_range_profile)},
                             {"intended_for_max_resolution_mode", StrCat(intended_for_max_resolution_mode)},
                             {"group_id", StrCat(group_id)},
                             {"is_tunable", StrCat(is_tunable)}});
}

}  // namespace rezaz
