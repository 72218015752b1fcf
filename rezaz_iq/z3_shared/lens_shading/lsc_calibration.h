// Lens-shading gains are tuned on one module, in one state of its lens. These functions carry them over to another
// module, focus or aperture. Whatever is wrong with the tables is InvalidArgument.
#pragma once

#include <span>
#include <utility>

#include "rezaz/api/status/status.h"
#include "rezaz_iq/z3_shared/protos/davad_params.pb.h"
#include "rezaz_iq/z3_shared/protos/lsc_tables.pb.h"

namespace rezaz {

// `device` and `golden` are the brightness of a flat field. Afterwards no gain is below 1. A failure may leave `tuning`
// partly changed.
Status CalibrateLscTables(const zeruzeve::LscTables& device, const zeruzeve::LscTables& golden,
                          zeruzeve::LscTables* tuning);

// These two do not look at `enable`. A failure changes nothing.
Status ApplyLscAfCompensation(const zeruzeve::LscAfCompensation& compensation, zeruzeve::LscTables* tables,
                              float lens_position);
Status ApplyLscAmberlynCompensation(const zeruzeve::LscAmberlynCompensation& compensation, zeruzeve::LscTables* tables,
                                    float amberlyn_value);

// Scales the four gains of each node so that none is below 1.
Status NormalizeLscTablesPerCell(zeruzeve::LscTables* tables);

// The indices of the two ascending values around `target`; twice the same for one that is equal.
StatusOr<std::pair<int, int>> FindValueBracket(std::span<const float> values, float target);

}  // namespace rezaz
