#pragma once

#include <string>

#include "platform/algorithms/z3a/communication_manager.h"

namespace z3a_coordinator {

// A folder in the place of the debug GUI, named by "vendor.camera.sim.debug_gui_dir". It asks for everything, and what
// is published becomes the file LABEL-FRAME there. The file KEY.override, with the key in lower-case hexadecimal, is
// the override of that key for every frame. Thread-safe.
class FolderGui final : public CommunicationManager {
 public:
  static std::string Folder();  // empty: there is no GUI

  FolderGui() { SetEnabled(true); }

  bool IsActive() override { return !Folder().empty(); }
  bool IsKeyRequested(uint64_t) override { return IsActive(); }
  std::vector<uint8_t> FetchOverride(uint64_t key, int64_t frame_number) override;
  void Publish(rezaz::SourceLocation location, Property property, std::string_view name, uint64_t key_hash,
               DataType type, std::span<const uint8_t> data, int64_t frame_number, int64_t offset) override;
  // An image without memory, such as one on a link between two blocks, leaves no file.
  void PublishImage(rezaz::SourceLocation location, Property property, std::string_view label, uint64_t key_hash,
                    const rezaz::Image& image, int64_t frame_number, uint32_t camera_id) override;
  void CheckAndNotifyIdChange(uint32_t) override {}
};

}  // namespace z3a_coordinator
