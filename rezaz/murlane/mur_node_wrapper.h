// Owns one node of the capture-pipeline library, and gives its failures a Status.
//
//   std::vector<MurMetadataItem> items = {MurItem(mur_tags::kTotalGain, total_gain)};
//   RETURN_IF_ERROR(node.SendData(items, frame));
//   RETURN_IF_ERROR(node.BindFrame("frame_in", frame, &image));  // see utils/mur_frame_conversion.h
//   MurNodeHALCallProcessFrame(node.node(), frame);              // images and values must live until here
//   RETURN_IF_ERROR(node.ReceiveData(mur_tags::kVideoGridTransform, frame, std::span(mesh)));
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <type_traits>
#include <variant>

#include "absl/container/flat_hash_map.h"
#include "platform/algorithms/murlane/murlane.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/status/status.h"
#include "rezaz/murlane/mur_metadata_info.h"

namespace rezaz {

using MurPropertyValue =
    std::variant<uint8_t, int16_t, int32_t, int64_t, float, double, uint16_t, uint32_t, uint64_t, bool>;

struct MurPropertyInfo {
  MetadataType type = MetadataType::String;
  uint32_t count = 0;
};

inline MurPortDimension ToPortDimension(const char* port, Size size) {
  return {port, static_cast<uint32_t>(size.width), static_cast<uint32_t>(size.height)};
}

// Not thread-safe.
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

  Status GetProperty(const std::string& name, MetadataType value_type, uint32_t count, void* value);
  Status SetProperty(const std::string& name, MetadataType value_type, uint32_t count, const void* value);
  template <typename T>
    requires std::is_arithmetic_v<T>
  Status SetProperty(const std::string& name, T value) {
    return SetProperty(name, MurTypeOf<T>(), 1, &value);
  }

  // Gives the node's system properties the values that the phone has for them.
  Status UpdateSystemProperties();
  // The phone's value for one of them, else the default. Internal for a name that the node does not have, and for a
  // default of another type than the property's.
  Status UpdateSystemProperty(const std::string& name, const MurPropertyValue& default_value);

  // InvalidArgument for an item with more values than its tag takes; the items before it stay sent.
  Status SendData(std::span<const MurMetadataItem> items, int64_t frame);

  // Once the node has been called.
  template <typename T>
  Status ReceiveData(MurTag<T> tag, int64_t frame, std::type_identity_t<std::span<T>> values) {
    return ReceiveData(tag.id(), static_cast<uint32_t>(values.size()), frame, values.data());
  }
  template <typename T>
  Status ReceiveData(MurTag<T> tag, int64_t frame, T* value) {
    return ReceiveData(tag.id(), 1, frame, value);
  }

  void SetupFrameDimension(std::span<const MurPortDimension> ports);

  // The memory must last until the frame is processed.
  Status BindFrame(const char* port, int64_t frame, const MurFrame* description);
  // `description` names only a descriptor, whose buffer goes.
  Status DetachFrame(const MurFrame* description);

  void* node() const { return mur_node_; }

 private:
  Status ReceiveData(CameraMetadataTagId tag, uint32_t count, int64_t frame, void* values);
  Status ApplyProperty(const std::string& name, MetadataType type, const MurPropertyValue* default_value);

  const MurNodeType type_;
  void* const mur_node_;
  absl::flat_hash_map<std::string, MurPropertyInfo> system_properties_;  // set at construction
};

}  // namespace rezaz
