// The payloads in which the front end sends statistics that it has for each exposure of a frame, and those that travel
// with them.
#pragma once

#include <cstdint>
#include <memory>
#include <utility>

#include "absl/container/flat_hash_set.h"
#include "rezaz/api/algo/data_types/pdaf_statistics_types.h"
#include "rezaz/api/image/image_pyramid.h"
#include "rezaz/api/memory/exposure_set.h"
#include "rezaz/api/metadata/metadata_source.h"
#include "rezaz/api/statistics/cdaf_statistics.h"
#include "rezaz/api/statistics/exposure_statistics.h"
#include "rezaz/api/statistics/stats_config.h"
#include "rezaz/api/thread/fence.h"
#include "rezaz/api/tuning/tuning_block.h"

namespace rezaz {

// No port of this program has a MultiPlanarImagePyramidSet or a PdafStatsSet.
using GaussianPyramidSet = ExposureSet<std::shared_ptr<ImagePyramid>>;
using MultiPlanarImagePyramidSet = ExposureSet<std::shared_ptr<MultiPlanarImagePyramid>>;  // done when it is sent
using PdafStatsSet = ExposureSet<std::shared_ptr<PdafStats>>;
using CdafWindowStatsSet = ExposureSet<std::shared_ptr<rezaz_api::CdafCommonStatistics>>;

// The dynamic-range statistics of one exposure, for an HDR merge. The graph only waits for them and hands them on: what
// they hold is between the controllers that make and use them. On their own they travel as drops only.
class DrcStats : public FencedObject {};
using DrcStatsSet = ExposureSet<std::shared_ptr<DrcStats>>;

// The lens-shading tuning that is computed from the statistics of a frame, whole or factored: a block "LscTuning".
using DavadLscTuning = TuningBlock;

// The contrast in the region of interest, with the configuration that it was measured under.
struct CdafRoiStatsSet {
  std::shared_ptr<const CdafStatsConfigV1> config;
  std::shared_ptr<CdafWindowStatsSet> stats;  // may be null

  Fence* GetFence() const { return stats != nullptr ? stats->GetFence() : nullptr; }
};

// What was measured for one exposure; some of it also goes into the result metadata.
class ExposureStatisticsSource : public rezaz_api::ExposureStatistics, public MetadataSource {
 public:
  // Done when all the statistics are. May be null.
  virtual Fence* GetFence() const = 0;
};

// As metadata it shows the entries of the primary exposure, but lists the tags of all.
class ExposureStats : public MetadataSource, public ExposureSet<std::shared_ptr<ExposureStatisticsSource>> {
 public:
  using ExposureSet::ExposureSet;

  std::shared_ptr<const CameraMetadata> GetMetadata() const override {
    return GetPrimaryExposure() != nullptr ? GetPrimaryExposure()->GetMetadata() : nullptr;
  }

  absl::flat_hash_set<uint32_t> GetMetadataTags() const override {
    absl::flat_hash_set<uint32_t> tags;
    for (const auto& exposure : set()) {
      if (exposure != nullptr) tags.merge(exposure->GetMetadataTags());
    }
    return tags;
  }
};

// Names for stored focus configurations that are replayed for reprocessing. Nothing uses them: the ports have the types
// of their payloads, CdafStatsConfigV1 and PdafStatsConfig.
struct StoredCdafConfig {};
struct StoredPdafConfig {};

}  // namespace rezaz
