// The last node of a still capture: compresses the picture, with its thumbnail and what the request and its result say
// about it, into the framework's buffer of a JPEG stream.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/api/controllers/jpeg_compressor_controller.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/ultrahdr/ultrahdr_encoder_controller.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/request_input_port.h"
#include "rezaz/metadata/shared_metadata_source.h"

namespace rezaz {

struct JpegCompressorNodeOptions {
  bool exif_flash_info = false;
  bool use_early_metadata = false;
  bool enable_gainmap = false;  // the file is UltraHDR
  bool enable_cam_data_dump = false;

  // No graph of this program sets these.
  bool has_thumbnail = true;  // a frame whose thumbnail is dropped still gets its JPEG
  bool exif_maker_note = false;
};

class JpegCompressorNode : public Node {
 public:
  static StatusOr<std::shared_ptr<JpegCompressorNode>> Make(std::string_view name, const DeviceContext& device_context,
                                                            std::shared_ptr<Allocator> allocator, uint32_t stream_id,
                                                            const JpegCompressorNodeOptions& options);
  // `ultrahdr` is needed with gain maps only.
  JpegCompressorNode(std::string_view name, std::shared_ptr<JpegCompressorController> compressor,
                     std::shared_ptr<UltraHdrEncoderController> ultrahdr, std::shared_ptr<Allocator> allocator,
                     uint32_t stream_id, const JpegCompressorNodeOptions& options);

  InputProxy request() { return ProxyOf(this, request_); }
  InputProxy dump_request() { return ProxyOf(this, dump_request_); }
  InputProxy early_metadata() { return ProxyOf(this, early_metadata_); }
  InputProxy metadata() { return ProxyOf(this, metadata_); }
  InputProxy image() { return ProxyOf(this, image_); }
  InputProxy thumbnail() { return ProxyOf(this, thumbnail_); }
  InputProxy gainmap() { return ProxyOf(this, gainmap_); }
  InputProxy gainmap_metadata() { return ProxyOf(this, gainmap_metadata_); }

  OutputProxy jpeg() { return ProxyOf(this, jpeg_); }
  OutputProxy cam_data_dump() { return ProxyOf(this, cam_data_dump_); }

  std::string GetClassName() const override { return "JpegCompressorNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  Status ProcessDumpRequest(const InputFrameMap& inputs);
  bool HasRequiredInputs(const NodeRun& run) const;
  StatusOr<std::shared_ptr<Image>> AllocateJpeg(const NodeRun& run);
  Status WriteJpeg(const NodeRun& run, const Image& jpeg);
  StatusOr<std::shared_ptr<Image>> MakeThumbnail(const NodeRun& run);
  StatusOr<size_t> Compress(const NodeRun& run, Buffer& output);

  const std::shared_ptr<JpegCompressorController> jpeg_compressor_controller_;
  const std::shared_ptr<UltraHdrEncoderController> ultrahdr_controller_;
  const uint32_t stream_id_;
  const JpegCompressorNodeOptions options_;

  RequestInputPort request_;
  TypedInputPort<Metadata> early_metadata_{"early_metadata"};
  TypedInputPort<Metadata> metadata_{"metadata"};
  TypedInputPort<Image> image_;
  TypedInputPort<Image> thumbnail_;
  TypedInputPort<Image> gainmap_;
  TypedInputPort<GainmapMetadata> gainmap_metadata_{"gainmap_metadata"};
  TypedOutputPort<Image> jpeg_;

  // A group of its own: the dump may end up in the result that the JPEG waits for.
  RequestInputPort dump_request_{"dump_request", MetadataAccessList({ANDROID_JPEG_ORIENTATION})};
  TypedOutputPort<CamDataDump> cam_data_dump_{"cam_data_dump", dump_request_};
};

}  // namespace rezaz
