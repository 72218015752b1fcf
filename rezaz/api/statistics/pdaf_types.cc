#include "rezaz/api/statistics/pdaf_types.h"

#include "rezaz/api/log/log.h"

namespace rezaz_api {

std::ostream& operator<<(std::ostream& os, const PdafRoi& roi) {
  return os << "start_x: " << roi.start_x << " start_y: " << roi.start_y << " grid_width: " << roi.grid_width
            << " grid_height: " << roi.grid_height << " cell_width: " << roi.cell_width
            << " cell_height: " << roi.cell_height << " id: " << roi.id
            << " is_back_of_head: " << static_cast<int>(roi.is_back_of_head);
}

namespace {

const std::vector<PdafRoi>& CheckNotEmpty(const std::vector<PdafRoi>& rois) {
  if (rois.empty()) LOG(FATAL) << "Check failed: rois_.size() ";
  return rois;
}

}  // namespace

const std::vector<PdafRoi>& PdafStatsConfig::GetRois() const { return CheckNotEmpty(rois); }

const std::vector<PdafRoi>& SwPdafSettings::GetRois() const { return CheckNotEmpty(rois); }

}  // namespace rezaz_api
