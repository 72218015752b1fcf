#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "platform/algorithms/murlane/murlane.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

// Values of the tag's type, valid for the call.
struct MurMetadataItem {
  CameraMetadataTagId tag;
  uint64_t count;
  const void* data;
};

// Owns one node of the capture-pipeline library, and gives its failures a Status. For a frame, send the data, bind the
// images and call MurNodeHALCallProcessFrame(node(), frame), all with the same index. Not thread-safe.
class MurNodeWrapper {
 public:
  // Once for a type, before its nodes are used: first the system properties, then the initialisation.
  static Status UpdateStaticSystemProperties(MurNodeType type);
  static Status InitStatic(MurNodeType type);

  static Status GetStaticProperty(MurNodeType type, const std::string& name, MetadataType value_type, uint32_t count,
                                  void* value);
  static Status SetStaticProperty(MurNodeType type, const std::string& name, MetadataType value_type, uint32_t count,
                                  const void* value);

  // Fatal for a type that the library does not have.
  explicit MurNodeWrapper(MurNodeType type);
  ~MurNodeWrapper();
  MurNodeWrapper(const MurNodeWrapper&) = delete;
  MurNodeWrapper& operator=(const MurNodeWrapper&) = delete;

  // InvalidArgument for an item with more values than its tag takes; the items before it stay sent.
  Status SendData(std::span<const MurMetadataItem> items, int64_t frame);

  // The memory must last until the frame is processed.
  Status BindFrame(const std::string& port, int64_t frame, const MurFrame* description);

  void* node() const { return mur_node_; }

 private:
  const MurNodeType type_;
  void* const mur_node_;
};

}  // namespace rezaz
