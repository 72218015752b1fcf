// Whatever bytes a remote camera sends as metadata are refused, or read and written again without loss.

#include <cstdint>
#include <cstdlib>
#include <vector>

#include "rezaz/drivers/proxy_camera/proxy_camera_metadata_utils.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
  const auto metadata = rezaz::DeserializeMetadata({bytes, bytes + size});
  if (!metadata.ok()) return 0;
  const auto again = rezaz::DeserializeMetadata(rezaz::SerializeMetadata(**metadata).value());
  if (!again.ok() || (*again)->GetEntryCount() != (*metadata)->GetEntryCount()) std::abort();
  return 0;
}
