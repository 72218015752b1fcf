/*
 * Builds the descriptions of what a frame holds and turns them into text. The factories read the
 * properties from a control id, an image or an image set, and DebugStr picks the Describe overload
 * for the kind that is stored. Image descriptions keep a pointer to the image's own format, so
 * they must not be used after the image is gone.
 */
#include "rezaz/fabric/frame/frame_type.h"

#include <string_view>
#include <vector>

#include "fmt/format.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {

// A declaration is enough for TypeIdOf, which only needs a distinct type and not its members.
class DpmFrame;
class RequestPayload;
class SharedMetadataSource;

namespace {

using Fields = std::vector<std::pair<std::string, std::string>>;

void AddBufferFields(const BufferProperties& properties, Fields& fields) {
  fields.emplace_back("transport", TransportToString(properties.transport));
  fields.emplace_back("security", SecurityToString(properties.security));
  fields.emplace_back("CPU access", properties.cpu_access ? "true" : "false");
  fields.emplace_back("GPU access", properties.gpu_access ? "true" : "false");
  fields.emplace_back("compression", CompressionToString(properties.compression));
}

Fields ImageFields(const BufferProperties& properties, const ImageFormat* format) {
  Fields fields;
  AddBufferFields(properties, fields);
  fields.emplace_back("image_format", format != nullptr ? format->DebugStr() : "nullptr");
  return fields;
}

std::string Describe(const FrameType::PayloadData& data) {
  return BuildRezazDebugStr("FrameType (payload)", {{"type_id", PayloadTypeIdToString(data.payload_type_id)}});
}

std::string Describe(const FrameType::ControlData&) { return BuildRezazDebugStr("FrameType (control)", {}); }

std::string Describe(const FrameType::BufferData& data) {
  Fields fields = {{"type_id", PayloadTypeIdToString(data.payload_type_id)}};
  AddBufferFields(data.properties, fields);
  return BuildRezazDebugStrWithStrings("FrameType (buffer)", fields);
}

std::string Describe(const FrameType::ImageData& data) {
  return BuildRezazDebugStrWithStrings("FrameType (image)", ImageFields(data.properties, data.image_format));
}

std::string Describe(const FrameType::ImageSetData& data) {
  Fields fields = ImageFields(data.properties, data.image_format);
  // Derived from the mode, so the number does not depend on how many images the set really holds.
  fields.emplace_back("exposure_count", StrCat(GetExposureCount(data.exposure_mode)));
  return BuildRezazDebugStrWithStrings("FrameType (image set)", fields);
}

std::string Describe(const FrameType::MulticamData& data) {
  return BuildRezazDebugStr("FrameType (multicam)",
                            {{"per_camera_frame_type", data.per_camera_frame_type->DebugStr()}});
}

FrameType::ImageData ImageDataOf(const Image* image) {
  // Without a buffer there are no properties to read. The format is then left null as well, even
  // if the image has one.
  if (image == nullptr || image->buffers().empty()) return {BufferProperties(), nullptr};
  // The first buffer stands for the whole image; properties of further buffers are not looked at.
  return {image->buffers().front()->properties(), &image->format()};
}

}  // namespace

std::string PayloadTypeIdToString(PayloadTypeId id) {
  // The first match wins. A null id is listed too, so it prints as Control and not as an address.
  const std::pair<PayloadTypeId, std::string_view> names[] = {
      {TypeIdOf<SharedMetadataSource>(), "Metadata"},
      {TypeIdOf<RequestPayload>(), "Request"},
      {TypeIdOf<Buffer>(), "Buffer"},
      {TypeIdOf<Image>(), "Image"},
      {TypeIdOf<ImageSet>(), "ImageSet"},
      {nullptr, "Control"},
  };
  for (const auto& [named_id, name] : names) {
    if (id == named_id) return std::string(name);
  }
  // An address can differ from one run to the next, so such text is no stable key.
  return fmt::format("{}", id);
}

std::string ControlTypeIdToString(ControlTypeId id) {
  return id == TypeIdOf<DpmFrame>() ? "DPM" : fmt::format("{}", id);
}

FrameType FrameType::ForControlType(ControlTypeId control_type_id) { return FrameType(ControlData{control_type_id}); }

FrameType FrameType::ForImage(const Image* image) { return FrameType(ImageDataOf(image)); }

FrameType FrameType::ForImageSet(const ImageSet& image_set) {
  // An empty set is treated like a null image: default properties and a null format, while the
  // mode is still taken from the set.
  const ImageData first = ImageDataOf(image_set.size() > 0 ? image_set.GetFirstExposure().get() : nullptr);
  return FrameType(ImageSetData{first.properties, first.image_format, image_set.GetMode()});
}

ControlTypeId FrameType::GetControlTypeId() const {
  const auto* const control = std::get_if<ControlData>(&data_);
  return control != nullptr ? control->control_type_id : nullptr;
}

std::string FrameType::DebugStr() const {
  // Each kind in the variant needs a Describe overload above, or this does not compile.
  return std::visit([](const auto& data) { return Describe(data); }, data_);
}

}  // namespace rezaz
