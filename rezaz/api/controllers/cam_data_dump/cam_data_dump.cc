#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"

#include "rezaz/api/log/log.h"

namespace rezaz {

void CheckProtoName(std::string_view actual, std::string_view expected) {
  if (actual == expected) return;
  LOG(FATAL) << "Check failed: block.GetProtoName() == Proto::default_instance().GetTypeName() (block.GetProtoName()="
             << actual << ", Proto::default_instance().GetTypeName()=" << expected << ") ";
}

bool CamDataDump::HasFiles() const {
  return !string_dumps.empty() || !image_dumps.empty() || !buffer_dumps.empty() || !buffer_holder_dumps.empty() ||
         !pyramid_dumps.empty();
}

bool CamDataDump::IsEmpty() const {
  return !HasFiles() && tuning_records.empty() && metadata.empty() && register_dumps.empty();
}

}  // namespace rezaz
