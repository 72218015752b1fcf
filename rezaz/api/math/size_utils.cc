#include "rezaz/api/math/size_utils.h"

#include "rezaz/api/log/log.h"

namespace rezaz {

int64_t AlignUp(int64_t value, int64_t alignment) { return AlignDown(value + alignment - 1, alignment); }

int64_t AlignDown(int64_t value, int64_t alignment) {
  CHECK(IsPowerOf2(alignment)) << "alignment value: " << alignment << " is not a power of 2";
  return value & -alignment;
}

}  // namespace rezaz
