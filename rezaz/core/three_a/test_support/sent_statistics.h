// The statistics of a picture in the payload that the front end sends.
#pragma once

#include <memory>

#include "rezaz/core/data_types/statistics_payloads.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/stats/test_support/stats_writer.h"

namespace rezaz {

std::shared_ptr<ExposureStats> MeasureAsFrontEnd(const BayerImage& image, const AeStatsConfig& ae,
                                                 const AwbStatsConfig& awb);

}  // namespace rezaz
