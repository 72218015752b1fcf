// Include it before other headers of dlib. Its own decomposition is fast enough for small filters, and LAPACK would
// bring four libraries into the process. These headers ask for LAPACK, so that is undone after them.
#pragma once

#include <dlib/algs.h>
#include <dlib/assert.h>
#include <dlib/test_for_odr_violations.h>

#undef DLIB_USE_BLAS
#undef DLIB_USE_LAPACK
