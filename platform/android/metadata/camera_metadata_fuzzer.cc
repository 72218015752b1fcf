// Whatever bytes the checked copy accepts can be cloned and taken apart, and stay valid meanwhile.

#include <cstdint>
#include <cstdlib>

#include "platform/android/metadata/camera_metadata.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
  camera_metadata_t* buffer =
      allocate_copy_camera_metadata_checked(reinterpret_cast<const camera_metadata_t*>(bytes), size);
  free_camera_metadata(clone_camera_metadata(buffer));
  while (delete_camera_metadata_entry(buffer, 0) == 0) {
    if (validate_camera_metadata_structure(buffer, &size) != 0) std::abort();
  }
  free_camera_metadata(buffer);
  return 0;
}
