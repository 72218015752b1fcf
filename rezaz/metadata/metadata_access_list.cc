/*
 * Stores a reader's declared tags, then works out once whether any is overridable, so that later
 * checks need no search.
 */
#include "rezaz/metadata/metadata_access_list.h"

#include <algorithm>
#include <utility>

namespace rezaz {

MetadataAccessList::MetadataAccessList(absl::flat_hash_set<uint32_t> tags, bool allows_override)
    : tags(std::move(tags)), allows_override(allows_override) {
  has_overridable_tags = std::ranges::any_of(kOverridableTags, [this](uint32_t tag) { return IsAccessible(tag); });
}

}  // namespace rezaz
