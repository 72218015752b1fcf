/*
 * Copies the program's table of vendor tags, section by section, into the framework's records,
 * leaving out debug tags unless they are asked for.
 */
#include "rezaz/metadata/vendor_tag_sections.h"

#include <string>

#include "rezaz/api/metadata/vendor_tags.h"

namespace rezaz_vendor_tags {

namespace hal = android::vorivu_camera_hal;

std::vector<hal::VendorTagSection> GetVendorTagSections(bool with_debug_tags) {
  std::vector<hal::VendorTagSection> sections;
  for (const TagSection& own : kTagSections) {
    // Added before its tags are filtered, so a section with nothing but debug tags stays in the
    // list, empty.
    hal::VendorTagSection& section = sections.emplace_back();
    section.section_name = own.name;
    for (const VendorTagInfo& info : own.tags) {
      if (info.is_debug && !with_debug_tags) continue;
      section.tags.push_back({info.tag, std::string(info.name), static_cast<hal::CameraMetadataType>(info.type)});
    }
  }
  return sections;
}

}  // namespace rezaz_vendor_tags
