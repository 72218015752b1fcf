#include "rezaz/memory/image_io_write.h"

#include <fstream>

#include "rezaz/api/log/log.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/util/file.h"

namespace rezaz {

Status WriteImageToFile(const std::shared_ptr<const Image>& image, const std::string& path) {
  CHECK(image != nullptr) << "image must not be null";
  std::ofstream file(DevicePath(path), std::ios::binary | std::ios::trunc);
  if (!file) return NotFoundError(StrCat("open \"", path, "\" failed"));
  for (const auto& buffer : image->buffers()) {
    const auto mapping = buffer->Map(0, buffer->GetSize(), BufferAccessMode::kReadWrite);
    if (!mapping.ok()) return InternalError("Map buffer failed");
    file.write(reinterpret_cast<const char*>((*mapping)->GetData()), (*mapping)->GetSize());
    if (!file.flush()) return InternalError(StrCat("write to \"", path, "\" failed"));
  }
  return OkStatus();
}

}  // namespace rezaz
