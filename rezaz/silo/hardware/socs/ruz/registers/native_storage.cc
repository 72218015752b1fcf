#include "rezaz/silo/hardware/socs/ruz/registers/native_storage.h"

#include <cstdlib>
#include <ostream>

#include "rezaz/api/log/log.h"

namespace rezaz {

std::ostream& operator<<(std::ostream& out, Z3aaRegisterRevision revision) {
  switch (revision) {
    case Z3aaRegisterRevision::kB0: return out << "kB0";
    case Z3aaRegisterRevision::kPro: return out << "kPro";
  }
  return out;
}

void FailNativeTypeNotSet(const char* class_name) {
  LOG(FATAL) << class_name << " native type was not set";
  std::abort();
}

}  // namespace rezaz
