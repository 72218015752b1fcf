// Plans the geometry of every request: which outputs each scaler produces, how large, into which buffers, and from
// which crop. It also brings the crop that was applied back into the coordinates of the request.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "absl/container/flat_hash_set.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/core/data_types/scaler_crop.h"
#include "rezaz/core/data_types/scaler_request.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/request_input_port.h"
#include "rezaz/utils/deferrable.h"

namespace rezaz {

class ScalerRequestNode : public Node {
 public:
  // One scaler.
  struct ConstructionSpec {
    std::vector<ScalerOutputSpec> output_specs;  // in the order of its output ports
    std::string name = {};                       // of the port; empty: "scaler_request_" and its index
    bool apply_zoom = true;
  };

  struct Config {
    std::vector<ConstructionSpec> construction_specs;
    bool handle_maximum_resolution = false;  // also switches the two ports of the result crop on
    bool use_processing_signal = false;
    Size active_array_size;
    std::optional<Size> active_array_size_maximum_resolution = {};
    uint32_t maximum_resolution_pixel_ratio = 0;  // 4: the stages work in half the coordinates of such a request
    int32_t batch_size = 1;
    float zoom_boost_parameter = 30;
  };

  static StatusOr<std::shared_ptr<ScalerRequestNode>> Make(std::string_view name, const Config& config);
  ScalerRequestNode(std::string_view name, const Config& config);

  // For a size that is chosen later; once assigned, it replaces that of the spec.
  Deferrable<Size>& output_size(size_t scaler, size_t output) { return scalers_.at(scaler).sizes.at(output); }

  InputProxy request() { return ProxyOf(this, request_); }
  // Never read: a request waits for it, and so gets the zoom of later ones.
  InputProxy processing_signal_input() { return ProxyOf(this, processing_signal_input_); }
  InputProxy scaler_result_crop() { return ProxyOf(this, scaler_result_crop_); }

  OutputProxy scaler_request(size_t scaler) { return ProxyOf(this, scalers_.at(scaler).port); }
  OutputProxy scaler_crop() { return ProxyOf(this, scaler_crop_); }
  OutputProxy fwk_scaler_result_crop() { return ProxyOf(this, fwk_scaler_result_crop_); }

  std::string GetClassName() const override { return "ScalerRequestNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;
  void Flush(const FlushMarks& marks) override;

 protected:
  Status StopImpl() override;

 private:
  struct Scaler {
    Scaler(const ConstructionSpec& scaler_spec, std::string port_name, InputPort& request)
        : spec(scaler_spec), sizes(spec.output_specs.size()), port(std::move(port_name), request) {}

    const ConstructionSpec& spec;
    std::vector<Deferrable<Size>> sizes;
    TypedOutputPort<ScalerRequest> port;
  };

  Status PlanRequests(NodeRun& run);
  bool NoteMaximumResolution(const CameraMetadata& settings, int64_t frame_number);
  void BoostWhileZooming(const NormalizedCrop& crop, int64_t frame_number);
  void ConvertResultCrops(NodeRun& run);

  const Config config_;
  const bool enable_zoom_dynamic_boost_;

  const WindowParams batch_ = {.size = config_.batch_size, .skip = config_.batch_size};
  RequestInputPort request_;
  InputPort processing_signal_input_{"processing_signal_input", FrameTypePattern(), batch_};
  TypedInputPort<ScalerCrop> scaler_result_crop_{"scaler_result_crop", batch_};
  TypedOutputPort<PixelCropRect> scaler_crop_{"scaler_crop", request_};
  TypedOutputPort<ScalerCrop> fwk_scaler_result_crop_{"fwk_scaler_result_crop", scaler_result_crop_};
  std::deque<Scaler> scalers_;

  std::optional<NormalizedCrop> last_zoom_crop_;  // of the active array

  // The first frames of batches at maximum resolution whose result crop has not come back.
  Mutex mutex_;
  absl::flat_hash_set<int64_t> maximum_resolution_frame_numbers_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
