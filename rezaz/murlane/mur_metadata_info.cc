#include "rezaz/murlane/mur_metadata_info.h"

#include "rezaz/api/log/log.h"

namespace rezaz {

const MurMetadataInfo& GetMurMetadataInfo(CameraMetadataTagId tag) {
  CHECK_LT(tag, std::size(mur_tags::kTable));
  return mur_tags::kTable[tag];
}

}  // namespace rezaz
