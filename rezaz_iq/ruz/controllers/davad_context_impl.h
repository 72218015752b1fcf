// One camera's lens shading, frame by frame: the tuned tables, fitted to focus, aperture and crop, and corrected by
// what the statistics show. Frames without statistics, or with white balance standing still, keep the tables that there
// are.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <tuple>

#include "rezaz/api/controllers/davad/davad_controller.h"
#include "rezaz_iq/davad/davad_impl.h"
#include "rezaz_iq/ruz/controllers/davad_controller_cache.h"
#include "rezaz_iq/ruz/controllers/davad_debug.h"

namespace rezaz {

class DebugInterceptController;
class TuningController;

class DavadContextImpl : public DavadContext {
 public:
  DavadContextImpl(std::string camera_name, std::shared_ptr<TuningController> tuning_controller,
                   std::shared_ptr<DebugInterceptController> debug_intercept_controller,
                   std::shared_ptr<DavadControllerCache> controller_cache);

  Status Process(const DavadControllerInput& input, DavadControllerOutput* output) override;

 private:
  using Block = std::shared_ptr<const IspLscTuningBlock>;

  // What the frame is tuned with, after all overrides.
  struct FrameTuning {
    Block block;
    TuningCoordinates coordinates;
    bool force_af_compensation = false;
  };

  StatusOr<FrameTuning> GetFrameTuning(const DavadControllerInput& input) const;
  Block ApplyOverrides(Block block) const;
  bool IsRateLimited(const DavadControllerInput& input) const;
  Block GetCachedState(Time now, const RegionOfInterest* crop) const;

  Status UpdateBaseTables(const FrameTuning& tuning, const RegionOfInterest& crop);
  StatusOr<Block> ComputeTables(const DavadControllerInput& input, const FrameTuning& tuning);
  Status UpdateDavadAlgorithm(const zeruzeve::DavadStaticParam& statics, const RegionOfInterest& crop);
  Status Correct(const DavadControllerInput& input, const FrameTuning& tuning, zeruzeve::LscTables& tables);

  // Null stands for gains of 1.
  Status FillOutput(Block block, int64_t frame_number, DavadControllerOutput* output) const;
  Block InterceptLscTables(Block block, int64_t frame_number) const;

  const std::string camera_name_;
  const std::shared_ptr<TuningController> tuning_controller_;
  const std::shared_ptr<DebugInterceptController> debug_intercept_controller_;  // may be null
  const std::shared_ptr<DavadControllerCache> controller_cache_;

  DavadDebug debug_;
  // Fitted to focus, aperture and crop, but not yet corrected; and all that they depend on.
  zeruzeve::LscTables base_tables_;
  std::tuple<Block, RegionOfInterest, float, float, bool> base_source_;

  std::optional<Time> last_timestamp_;  // of the last frame that got tables of its own
  std::unique_ptr<davad::DavadImpl> algorithm_;
  davad::DavadVersion version_ = davad::DavadVersion::kRuz;
  std::optional<RegionOfInterest> davad_crop_;  // for which the algorithm has its tint profiles
};

}  // namespace rezaz
