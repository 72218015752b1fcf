// Splits shading gains in two, so that tone mapping can apply the part that all colours share, where it clips nothing.
#pragma once

#include <vector>

#include "rezaz/api/status/status.h"
#include "rezaz_iq/z3_shared/protos/lsc_tables.pb.h"

namespace rezaz {

// `residual` gets that part, on the nodes of odd rows and columns, and `factored` the gains that remain.
// InvalidArgument unless `full` is filled and has an odd number, at least 3, of rows and columns; nothing is written
// then.
Status FactorLscTables(const zeruzeve::LscTables& full, zeruzeve::LscTables* factored, std::vector<float>* residual);

}  // namespace rezaz
