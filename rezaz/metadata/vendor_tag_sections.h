// This program's vendor tags in the records of the framework, for VendorTagManager::AddTags. Only registered tags can
// go into a platform buffer, so a test that writes them to a NativeCameraMetadata registers them too.

#pragma once

#include <vector>

#include "platform/camera_framework/vendor_tag_manager.h"

namespace rezaz_vendor_tags {

// User builds go without the debug tags.
std::vector<android::vorivu_camera_hal::VendorTagSection> GetVendorTagSections(bool with_debug_tags);

}  // namespace rezaz_vendor_tags
