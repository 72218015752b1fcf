/*
 * Passes the sample on to FindVsyncAlignedTimestamp, whose header the users of ActuatorSample thus
 * need not include.
 */
#include "rezaz/api/algo/data_types/actuator_types.h"

#include "rezaz/api/algo/data_types/vsync_aligned_timestamp.h"

namespace rezaz {

int64_t GetVsyncAlignedTimestamp(const ActuatorSample& sample, bool prefer_vsync_aligned) {
  return FindVsyncAlignedTimestamp(sample, prefer_vsync_aligned);
}

}  // namespace rezaz
