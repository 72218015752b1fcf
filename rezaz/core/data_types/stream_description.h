// To a kept graph, streams that differ only in their framework id and their buffering are the same stream.
#pragma once

#include <cstddef>

#include "absl/container/flat_hash_set.h"
#include "rezaz/core/data_types/hwl_types.h"

namespace rezaz {

struct StreamDescriptionHash {
  size_t operator()(const HwlStreamInfo& stream) const;
};

struct StreamDescriptionEqual {
  bool operator()(const HwlStreamInfo& a, const HwlStreamInfo& b) const;
};

using StreamDescriptionSet = absl::flat_hash_set<HwlStreamInfo, StreamDescriptionHash, StreamDescriptionEqual>;

}  // namespace rezaz
