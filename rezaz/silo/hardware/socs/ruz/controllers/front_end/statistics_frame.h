// Translates between what the statistics node asks for and the records of the statistics engine and the pre-processor.
#pragma once

#include "rezaz/api/memory/allocator.h"
#include "rezaz/api/tuning/tuning_bundle.h"
#include "rezaz/controllers/front_end/front_end_stats_controller.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ipp/ipp_requirements.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/z3aa_frame.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/z3aa_statistics_outputs.h"

namespace rezaz {

// 640 x 480 or 640 x 360, whichever is nearer to the shape of `input`.
Size GetGeneralScalerOutputSize(Size input);
int GetYuvOutputPortIndex(YuvOutputUse use, const YuvOutputRouting& routing);

// All but the tuning.
Z3aaFrame MakeZ3aaFrame(const FrontEndStatsRequirements& requirements, const FrontEndControllerInputs& inputs);

void TakeZ3aaOutputs(Z3aaStatisticsOutputs outputs, FrontEndStatsResult& result);

// For one batch, with pending fences.
StatusOr<TnrAlignData> AllocateTnrAlignData(Allocator& allocator, Size pyramid_size, int32_t batch_size,
                                            AllocationFlags flags);

}  // namespace rezaz
