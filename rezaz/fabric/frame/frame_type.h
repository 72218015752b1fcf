// What kind of data a frame holds, and the identities by which payload types are told apart.
#pragma once

#include <memory>
#include <string>
#include <utility>
#include <variant>

#include "rezaz/api/memory/buffer.h"
#include "rezaz/api/memory/exposure_set.h"
#include "rezaz/api/sensor/exposure_mode.h"
#include "rezaz/api/strings/printable.h"

namespace rezaz {

class ImageFormat;

// Identities of payload and control types: the address of an object that belongs to the type. Null: none.
using PayloadTypeId = const void*;
using ControlTypeId = const void*;

// The identity of T, which need only be declared.
template <typename T>
const void* TypeIdOf() {
  static char id;  // not const, so that no linker folds two of them
  return &id;
}

// The names of the few types that every graph has; the address for all others.
std::string PayloadTypeIdToString(PayloadTypeId id);
std::string ControlTypeIdToString(ControlTypeId id);

// Describes one frame. What ports accept is a FrameTypePattern, which has the same six kinds.
class FrameType : public Printable {
 public:
  struct PayloadData {
    PayloadTypeId payload_type_id;
  };
  struct ControlData {
    ControlTypeId control_type_id;
  };
  struct BufferData {
    PayloadTypeId payload_type_id;
    BufferProperties properties;
  };
  struct ImageData {
    BufferProperties properties;      // of the first buffer
    const ImageFormat* image_format;  // the image's own; may be null
  };
  struct ImageSetData {
    BufferProperties properties;      // of the first image's first buffer
    const ImageFormat* image_format;  // the first image's own; may be null
    rezaz_api::ExposureMode exposure_mode;
  };
  struct MulticamData {
    std::shared_ptr<const FrameType> per_camera_frame_type;  // never null
  };
  using Data = std::variant<PayloadData, ControlData, BufferData, ImageData, ImageSetData, MulticamData>;

  explicit FrameType(Data data) : data_(std::move(data)) {}
  static FrameType ForControlType(ControlTypeId control_type_id);
  static FrameType ForImage(const Image* image);  // may be null
  static FrameType ForImageSet(const ImageSet& image_set);

  const Data& data() const { return data_; }

  // Null unless this describes a control frame.
  ControlTypeId GetControlTypeId() const;

  std::string DebugStr() const override;

 private:
  Data data_;
};

}  // namespace rezaz
