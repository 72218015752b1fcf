// Whatever bytes a remote camera sends as metadata are refused, or read and written again without loss.

#include <cstdint>
#include <cstdlib>
#include <vector>

#include "rezaz/drivers/proxy_camera/proxy_camera_metadata_utils.h"
#include "rezaz/metadata/vendor_tag_sections.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
  [[maybe_unused]] static const auto registered = android::vorivu_camera_hal::VendorTagManager::GetInstance().AddTags(
      rezaz_vendor_tags::GetVendorTagSections(true));
  const auto metadata = rezaz::DeserializeMetadata({bytes, bytes + size});
  if (!metadata.ok()) return 0;
  const auto again = rezaz::DeserializeMetadata(rezaz::SerializeMetadata(**metadata).value());
  if (!again.ok() || (*again)->GetEntryCount() != (*metadata)->GetEntryCount()) std::abort();
  return 0;
}
