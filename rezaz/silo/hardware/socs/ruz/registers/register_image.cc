#include "rezaz/silo/hardware/socs/ruz/registers/register_image.h"

#include <cstdlib>

#include "rezaz/api/log/log.h"

namespace rezaz {

void FailRegisterIndex(const char* field_name, const char* class_name) {
  LOG(FATAL) << field_name << " index out of range in " << class_name;
  std::abort();
}

}  // namespace rezaz
