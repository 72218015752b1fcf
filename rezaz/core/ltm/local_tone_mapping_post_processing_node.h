// Passes the local tone mapping of each batch through the controller that works the remaining lens shading into it.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/controllers/local_tone_mapping/local_tone_mapping_post_processing_controller.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/request_input_port.h"
#include "rezaz/utils/deferrable.h"

namespace rezaz {

class DeviceContext;

// Sits behind the node that makes the grid. It holds no picture state of its own between batches,
// only the context and the crop for the dump.
class LocalToneMappingPostProcessingNode : public Node {
 public:
  struct Config {
    int32_t batch_size = 1;
    // When false, the port is left out of the input group, so the node doesn't wait for a residual
    // that nobody sends.
    bool use_factored_lsc_residual = true;  // without dynamic lens shading there is none
    bool enable_dump = false;
  };

  static StatusOr<std::shared_ptr<LocalToneMappingPostProcessingNode>> Make(std::string_view name,
                                                                            const DeviceContext& device_context,
                                                                            std::shared_ptr<Allocator> allocator,
                                                                            const Config& config);

  // Takes the controller directly, where Make looks it up in the DeviceContext. It must not be
  // null, as StartImpl calls through it.
  LocalToneMappingPostProcessingNode(std::string_view name,
                                     std::shared_ptr<LocalToneMappingPostProcessingV1Controller> controller,
                                     std::shared_ptr<Allocator> allocator, const Config& config);

  // What the frames show of the sensor's output. For the dump only.
  Deferrable<LtmCropInfo>& crop() { return crop_; }

  // As the residual can be switched off, its proxy may belong to a port that the node doesn't
  // listen to.
  InputProxy request() { return ProxyOf(this, request_); }
  InputProxy lsc_stats() { return ProxyOf(this, lsc_stats_); }
  InputProxy grid_input() { return ProxyOf(this, grid_input_); }
  InputProxy factored_lsc_residual() { return ProxyOf(this, factored_lsc_residual_); }
  InputProxy white_balance_config() { return ProxyOf(this, white_balance_config_); }
  InputProxy ae_data() { return ProxyOf(this, ae_data_); }

  OutputProxy grid_output() { return ProxyOf(this, grid_output_); }
  OutputProxy dump_data() { return ProxyOf(this, dump_data_); }

  std::string GetClassName() const override { return "LocalToneMappingPostProcessingNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  Status StartImpl() override;
  Status StopImpl() override;
  // Returns null unless enable_dump is set.
  std::shared_ptr<CamDataDump> MakeDump(int64_t frame_number) const;

  const std::shared_ptr<LocalToneMappingPostProcessingV1Controller> ltm_pp_controller_;
  // Declared before batch_, which reads the batch size from it during construction.
  const Config config_;
  // Filled from outside through crop(). MakeDump looks at it anew for each batch, so a value that
  // arrives late shows up from the next dump on.
  Deferrable<LtmCropInfo> crop_;

  const WindowParams batch_ = {.skip = config_.batch_size};
  // The tag list is empty because the node only checks that a request is present and reads nothing
  // from its settings. Code that starts to read a tag here must declare it in this list. The
  // outputs below are built from this port, so it has to come before them.
  RequestInputPort request_{"request", MetadataAccessList(absl::flat_hash_set<uint32_t>()), batch_};
  TypedInputPort<LscStats> lsc_stats_{"lsc_stats", batch_};
  TypedInputPort<LocalToneMappingDataV1> grid_input_{"grid_input", batch_};
  TypedInputPort<FactoredLscResidual> factored_lsc_residual_{"factored_lsc_residual", batch_};
  TypedInputPort<WhiteBalanceConfig> white_balance_config_{"white_balance_config", batch_};
  TypedInputPort<AeFrameData> ae_data_{"ae_data", batch_};
  TypedOutputPort<LocalToneMappingDataV1> grid_output_{"grid_output", request_};
  TypedOutputPort<CamDataDump> dump_data_{"ltm_pp_node_dump_data", request_};

  // Created anew at each start, so nothing the controller keeps in it survives a stop.
  std::shared_ptr<LtmPostProcessingContext> context_;  // from start to stop
};

}  // namespace rezaz
