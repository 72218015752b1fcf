/*
 * Keeps the tags in two forms that grow together: a map by identifier for lookups, and a list of
 * sections for enumeration. `AddTags` has the whole batch checked before the first tag is written,
 * all under one exclusive lock. Entries are never erased or moved, so pointers to them stay valid
 * after the lock is released.
 */
#include "platform/camera_framework/vendor_tag_manager.h"

#include <algorithm>
#include <cerrno>

namespace android::vorivu_camera_hal {
namespace {

constexpr uint32_t kFirstVendorTag = 0x80000000;

std::vector<VendorTagSection> FrameworkSections() {
  using enum CameraMetadataType;
  return {
      {"com.vorivu.hal.logicalcamera", {{kDefaultPhysicalCamId, "DefaultPhysicalCamId", kInt32}}},
      {"com.vorivu.internal",
       {
           {kPayloadFrames, "lumstak.PayloadFrames", kInt32},
           {kOutputIntent, "OutputIntent", kByte},
           {kSwDenoiseEnabled, "SwDenoiseEnabled", kByte},
           {kVideoSwDenoiseEnabled, "VideoSwDenoiseEnabled", kByte},
       }},
  };
}

}  // namespace

VendorTagManager& VendorTagManager::GetInstance() {
  static auto* instance = new VendorTagManager;  // metadata may be used while the process exits
  return *instance;
}

VendorTagManager::VendorTagManager() {
  AddTags(FrameworkSections());
  // The lookup must not run on this thread before the constructor returns: `GetInstance` would
  // re-enter the initialization of its own static.
  platform::SetVendorTagLookup([](uint32_t tag) {
    const Entry* entry = GetInstance().FindEntry(tag);
    return entry != nullptr ? &entry->text : nullptr;
  });
}

status_t VendorTagManager::AddTags(const std::vector<VendorTagSection>& sections) {
  platform::MutexLock lock(mutex_);
  if (!AreAcceptable(sections)) return -EINVAL;
  for (const VendorTagSection& section : sections) {
    for (const VendorTag& tag : section.tags) {
      // Also skips a repetition within the batch, so that `sections_` lists no tag twice.
      if (!entries_.contains(tag.tag_id)) Register(section.section_name, tag);
    }
  }
  return OK;
}

const VendorTag* VendorTagManager::Find(uint32_t tag_id) const {
  const Entry* entry = FindEntry(tag_id);
  return entry != nullptr ? &entry->tag : nullptr;
}

std::vector<VendorTagSection> VendorTagManager::sections() const {
  platform::ReaderLock lock(mutex_);
  return sections_;
}

const VendorTagManager::Entry* VendorTagManager::FindEntry(uint32_t tag_id) const {
  platform::ReaderLock lock(mutex_);
  const auto found = entries_.find(tag_id);
  return found != entries_.end() ? &found->second : nullptr;
}

bool VendorTagManager::AreAcceptable(const std::vector<VendorTagSection>& sections) const {
  // Starts with the registered types and gathers those of the batch, so that two tags of the same
  // batch can clash as well.
  std::map<uint32_t, CameraMetadataType> types;
  for (const auto& [id, entry] : entries_) types.emplace(id, entry.tag.tag_type);
  for (const VendorTagSection& section : sections) {
    for (const VendorTag& tag : section.tags) {
      // The enum can hold any uint32_t, so a type cast from a number may lie beyond the last
      // enumerator.
      if (tag.tag_id < kFirstVendorTag || tag.tag_type > CameraMetadataType::kRational) return false;
      // `emplace` keeps a type that is already there and returns it. A new identifier is thus
      // compared with itself and passes, while 0x84000000 as a byte fails against the registered
      // int32.
      if (types.emplace(tag.tag_id, tag.tag_type).first->second != tag.tag_type) return false;
    }
  }
  return true;
}

void VendorTagManager::Register(const std::string& section_name, const VendorTag& tag) {
  Entry& entry = entries_[tag.tag_id];
  entry.tag = tag;
  entry.section_name = section_name;
  // The pointers go to the entry's own strings, not to the arguments, which may not outlive the
  // call. The strings must therefore be assigned first and not changed afterwards.
  entry.text = {.section = entry.section_name.c_str(),
                .name = entry.tag.tag_name.c_str(),
                .type = static_cast<int>(tag.tag_type)};

  auto section = std::ranges::find(sections_, section_name, &VendorTagSection::section_name);
  // Sections of the same name are merged, even across calls; a new name goes to the end.
  if (section == sections_.end()) section = sections_.insert(section, {section_name, {}});
  section->tags.push_back(tag);
}

}  // namespace android::vorivu_camera_hal
