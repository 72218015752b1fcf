// Which traffic of the merge block goes through the system-level cache: its own pyramids, and the images that it reads.
// Each path has the partition that its contexts bring. For the driver, under its lock.
#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "absl/functional/function_ref.h"
#include "rezaz/api/memory/hw_buffer.h"
#include "rezaz/api/status/status.h"
#include "rezaz/controllers/ztnr_merge/ztnr_merge_requirement.h"
#include "rezaz/silo/hardware/socs/common/drivers/slc/slc_ssmt.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/ztnr_merge_frame_builder.h"

namespace rezaz {

class ZtnrMergeCachePaths {
 public:
  explicit ZtnrMergeCachePaths(QmisClient* client);

  // InvalidArgument when a path has another partition already.
  Status Use(const ZtnrMergeRequirement& requirement);

  // Takes the block off the partitions that nobody names any more. Not while it runs.
  using Requirements = std::vector<const ZtnrMergeRequirement*>;
  void ReleaseUnused(const Requirements& requirements);

  ZtnrMergeFrameBuilder::CacheUse GetUse() const;

 private:
  struct Path {
    std::shared_ptr<CachePartition> ZtnrMergeRequirement::* requested;
    std::string_view name;
    SlcSsmt streams;
    std::shared_ptr<CachePartition> partition = nullptr;  // null: past the cache
  };

  QmisClient* const client_;
  Path pyramids_;
  Path current_;
  Path previous_;
};

}  // namespace rezaz
