// Has a still picture enhanced straight into what its request needs: the buffers of YUV streams, and the image and the
// thumbnail of a JPEG. An image of the JPEG's size is changed in place, so the input must have no other consumer.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/esp/snapshot_esp_controller.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/request_input_port.h"
#include "rezaz/metadata/shared_metadata_source.h"

namespace rezaz {

class OutputImages;

// What the node can put out, fixed when it is made. A request then picks from these streams by
// their ids.
struct SnapshotEspNodeConfig {
  // The id is both the key of the output port and part of its name, as in yuv_3, so each id may
  // occur only once.
  struct Stream {
    int32_t stream_id;
    Size size;
  };

  std::vector<Stream> yuv_streams = {};
  bool has_jpeg_outputs = false;
  // Read only if has_jpeg_outputs is set, as is jpeg_size.
  int32_t jpeg_stream_id = -1;
  Size jpeg_size = {};
};

class SnapshotEspNode : public Node {
 public:
  static StatusOr<std::shared_ptr<SnapshotEspNode>> Make(std::string_view name, std::shared_ptr<Allocator> allocator,
                                                         const DeviceContext& device_context,
                                                         const SnapshotEspNodeConfig& config, const CameraId& camera);
  SnapshotEspNode(std::string_view name, std::shared_ptr<Allocator> allocator,
                  std::shared_ptr<SnapshotEspController> controller, const SnapshotEspNodeConfig& config,
                  const CameraId& camera);

  InputProxy request() { return ProxyOf(this, request_); }
  InputProxy image() { return ProxyOf(this, image_); }
  InputProxy metadata() { return ProxyOf(this, metadata_); }

  OutputProxy jpeg_image() { return ProxyOf(this, jpeg_image_); }
  OutputProxy thumbnail() { return ProxyOf(this, thumbnail_); }
  // The id must be one of the configured streams, as at() does not create a port.
  OutputProxy yuv(int32_t stream_id) { return ProxyOf(this, yuv_output_ports_.at(stream_id)); }

  std::string GetClassName() const override { return "SnapshotEspNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 protected:
  Status StartImpl() override;
  Status StopImpl() override;

 private:
  struct Outputs;

  Status Enhance(NodeRun& run);
  // Fills the buffers of requested streams first, then the JPEG, then the thumbnail. The result
  // may hold input itself.
  StatusOr<Outputs> AllocateOutputs(const RequestPayload& request, const std::shared_ptr<Image>& input,
                                    OutputImages& pending);

  const std::shared_ptr<SnapshotEspController> controller_;
  const SnapshotEspNodeConfig config_;
  const CameraId camera_;
  // Set by StartImpl and cleared by StopImpl; Enhance uses it without a check, so frames may come
  // only in between.
  std::shared_ptr<SnapshotEspContext> context_;

  // Declared before the outputs, which are built with a reference to it. The access list names the
  // setting that decides on a thumbnail.
  RequestInputPort request_{"request", MetadataAccessList({ANDROID_JPEG_THUMBNAIL_SIZE})};
  TypedInputPort<Image> image_{"image"};
  TypedInputPort<Metadata> metadata_{"metadata"};
  TypedOutputPort<Image> jpeg_image_{"jpeg_image", request_};
  TypedOutputPort<Image> thumbnail_{"thumbnail", request_};
  // One port for each configured stream, filled in the constructor and not changed afterwards.
  std::map<int32_t, TypedOutputPort<Image>> yuv_output_ports_;
};

}  // namespace rezaz
