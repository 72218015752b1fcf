#include "platform/algorithms/z3a/folder_gui.h"

#include <algorithm>
#include <fstream>
#include <iterator>

#include <fmt/format.h>

#include "platform/android/properties.h"

namespace z3a_coordinator {
namespace {

void Write(std::string name, int64_t frame_number, const std::string& content) {
  const std::string folder = FolderGui::Folder();
  if (folder.empty()) return;
  std::ranges::replace(name, '/', '_');
  std::ofstream(fmt::format("{}/{}-{}", folder, name, frame_number), std::ios::binary) << content;
}

}  // namespace

std::string FolderGui::Folder() { return android::base::GetProperty("vendor.camera.sim.debug_gui_dir", ""); }

std::vector<uint8_t> FolderGui::FetchOverride(uint64_t key, int64_t) {
  if (!IsActive()) return {};
  std::ifstream file(fmt::format("{}/{:x}.override", Folder(), key), std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

void FolderGui::Publish(rezaz::SourceLocation, Property, std::string_view name, uint64_t, DataType,
                        std::span<const uint8_t> data, int64_t frame_number, int64_t) {
  Write(std::string(name), frame_number, std::string(data.begin(), data.end()));
}

void FolderGui::PublishImage(rezaz::SourceLocation, Property, std::string_view label, uint64_t,
                             const rezaz::Image& image, int64_t frame_number, uint32_t) {
  std::string content;
  for (size_t index = 0; index < image.buffers().size(); ++index) {
    const uint64_t size = image.format().GetBufferSizes()[index];
    const auto mapping = image.buffers()[index]->Map(0, size, rezaz::BufferAccessMode::kRead);
    if (!mapping.ok()) return;
    content.append(reinterpret_cast<const char*>((*mapping)->GetData()), size);
  }
  Write(std::string(label), frame_number, content);
}

}  // namespace z3a_coordinator
