// The process's register of vendor tags, from which packed metadata learns their names and types.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "platform/android/metadata/camera_metadata.h"
#include "platform/android/utils.h"
#include "platform/thread/mutex.h"

namespace android::vorivu_camera_hal {

enum class CameraMetadataType : uint32_t { kByte = 0, kInt32, kFloat, kInt64, kDouble, kRational };

struct VendorTag {
  uint32_t tag_id = 0;
  std::string tag_name;
  CameraMetadataType tag_type = CameraMetadataType::kByte;
};

struct VendorTagSection {
  std::string section_name;
  std::vector<VendorTag> tags;
};

// The framework's own vendor tags.
enum HalVendorTag : uint32_t {
  kDefaultPhysicalCamId = 0x84000000,   // int32, characteristics: first physical camera
  kPayloadFrames = 0x84000003,          // int32, characteristics
  kOutputIntent = 0x84000006,           // byte, requests: OutputIntent
  kSwDenoiseEnabled = 0x8400000C,       // byte, characteristics
  kVideoSwDenoiseEnabled = 0x8400000D,  // byte, characteristics
};

enum class OutputIntent : uint8_t { kPreview = 0, kSnapshot = 1, kVideo = 2, kVideoSnapshot = 4 };

// Tags are only ever added. Thread-safe, except for `sections`.
class VendorTagManager {
 public:
  // The first call registers the framework's own tags and installs the platform's vendor lookup.
  static VendorTagManager& GetInstance();

  // -EINVAL, and nothing is added, when an identifier lies below 0x80000000 or is registered with
  // another type. A tag that is registered already keeps its first name.
  status_t AddTags(const std::vector<VendorTagSection>& sections);

  // Null when unknown; otherwise valid for the rest of the process.
  const VendorTag* Find(uint32_t tag_id) const;

  std::vector<VendorTagSection> sections() const;

 private:
  struct Entry {
    VendorTag tag;
    std::string section_name;
    platform::VendorTagText text;  // points into the two above
  };

  VendorTagManager();

  const Entry* FindEntry(uint32_t tag_id) const;
  bool AreAcceptable(const std::vector<VendorTagSection>& sections) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void Register(const std::string& section_name, const VendorTag& tag) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  mutable platform::SharedMutex mutex_;
  std::map<uint32_t, Entry> entries_ ABSL_GUARDED_BY(mutex_);
  std::vector<VendorTagSection> sections_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace android::vorivu_camera_hal
