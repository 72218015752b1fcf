/*
 * Programs the statistics of a batch inside the shared context's ProgramWindow. The
 * pre-processor's alignment statistics and pyramids come first, then the Z3AA engine, then the
 * PDP. Z3AA being late costs the frame its engine statistics but does not stop the PDP, while
 * other failures end the window. Frame records and buffers come from the helpers in
 * statistics_frame, and tuning blocks are matched to the engine's fields through one table.
 */
#include "rezaz/silo/hardware/socs/ruz/controllers/front_end/statistics_role.h"

#include <array>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/front_end/statistics_frame.h"

namespace rezaz {
namespace {

// Pairs the name of a tuning block with the member of Z3aaTuning that receives it.
struct TunedBlock {
  std::string_view name;
  Z3aaTuning::Block Z3aaTuning::* block;
  // Where false, a missing block is passed over without a log message.
  bool expected = true;
};

constexpr std::string_view kLscStatsTuning = "LscStatsTuning";

// The one place to add a block: the names to interpolate and the assignments in AddTuning both
// come from this table.
constexpr TunedBlock kTunedBlocks[] = {
    {"BlcTuning", &Z3aaTuning::blc},
    {"DisparityTuning", &Z3aaTuning::disparity},
    {"LtmTuning", &Z3aaTuning::ltm},
    {"RgbYuvConversionTuning", &Z3aaTuning::csc},
    {"DpcTuning", &Z3aaTuning::dpc},
    {"GammaTuning", &Z3aaTuning::gamma},
    {"LscTuning", &Z3aaTuning::lsc},
    {kLscStatsTuning, &Z3aaTuning::lsc_stats, false},
    {"SensorGammaTuning", &Z3aaTuning::sensor_gamma, false},
};

// Built at compile time from the table, so the two lists cannot drift apart.
constexpr auto kTunedBlockNames = [] {
  std::array<std::string_view, std::size(kTunedBlocks)> names;
  for (size_t i = 0; i < names.size(); ++i) names[i] = kTunedBlocks[i].name;
  return names;
}();

}  // namespace

// These blocks take one exposure.
Status StatisticsRole::Process(Allocator& allocator, std::span<const FrontEndControllerInputs> all_inputs,
                               int64_t frame_number, std::span<FrontEndStatsResult> results,
                               CpaHandle performance_analyzer) {
  CHECK(!all_inputs.empty());
  CHECK(!results.empty());
  const FrontEndControllerInputs& inputs = all_inputs[0];
  return context_->ProgramWindow("Stats", inputs.target, frame_number, [&](const CameraHardware::Use& use) -> Status {
    // Checked inside the window, before any buffer is allocated or a block programmed.
    if (!context_->hardware().IsPowered()) return InStandbyError();
    // The sensor waits for the first pyramid, wanted or not.
    const bool awaited = inputs.target.frame_count == 1 || context_->recovery().IsWaitingForWarmUp();
    // With a frame count of 1, a frame that asks for bypass still gets its pyramids, and so does
    // one during warm-up after a recovery. The bypass in the requirements is stronger and applies
    // even then.
    if (!requirements_.bypass_tnr_align_stats && (awaited || !inputs.bypass_tnr_align_stats)) {
      RETURN_IF_ERROR(ProcessAlignStats(use, allocator, inputs, results[0]));
    }
    // No Z3AA stream counts as success, so the PDP still runs.
    const Status status = use->z3aa != nullptr ? ProcessZ3aa(use, allocator, inputs, results[0]) : OkStatus();
    // NotFound means here that the configuration came too late. It is recorded and logged, and
    // control goes on to the PDP. The pyramids already placed in the result stay there, but no
    // Z3AA statistics are added.
    if (status.code() == StatusCode::kNotFound) {
      performance_analyzer.RecordLateConfiguration(requirements_.binding_id(), frame_number,
                                                   LateConfigurationStage::kFrontEndController, 0);
      LOG(WARNING) << "Z3AA to drop frame " << frame_number << " target frame: " << inputs.target.frame_count
                   << " due to late configuration: " << status;
    } else {
      RETURN_IF_ERROR(status) << "Z3AA Processing failed";
    }
    return context_->RunPdp(use->stats_pdp, frame_number);
  });
}

// Unlike Z3AA, this step cannot do without tuning: with tuning off, no tuning point or no
// ZtnrTuning block it fails, and with it the window. The checks come before the allocation, so a
// refused frame costs no buffers.
Status StatisticsRole::ProcessAlignStats(const CameraHardware::Use& use, Allocator& allocator,
                                         const FrontEndControllerInputs& inputs, FrontEndStatsResult& result) const {
  constexpr std::string_view kZtnrTuning[] = {"ZtnrTuning"};
  if (!inputs.tuning_enabled) return InvalidArgumentError("TNR enabled but tuning disabled");
  if (inputs.tuning_point == nullptr) return InvalidArgumentError("TNR enabled but tuning point is null");
  if (use->ipp == nullptr) return FailedPreconditionError("TNR enabled without the raw pre-processor");
  IppGpInput input{.color_filter_arrangement = requirements_.color_filter_arrangement,
                   .pre_scaler_crop = inputs.gp_input_region,
                   .local_tone_mapping = inputs.tone_mapping.get(),
                   .input_tet = inputs.total_exposure_ms,
                   .viewfinder_short_tet = inputs.viewfinder_short_tet,
                   .viewfinder_long_tet = inputs.viewfinder_long_tet};
  ASSIGN_OR_RETURN(input.tuning_bundle, context_->Interpolate(inputs.tuning_point, kZtnrTuning), "for GP");
  if (input.tuning_bundle->GetBlock(kZtnrTuning[0]) == nullptr) {
    return InternalError("RuzFrontEndController failed to get valid ztnr tuning for GP");
  }
  // Pyramids and alias maps are sized for the input of the GP if one is given, and otherwise for
  // the full Bayer frame. A secure session gets secure memory.
  ASSIGN_OR_RETURN(
      TnrAlignData data,
      AllocateTnrAlignData(allocator, inputs.gp_input_size.value_or(requirements_.bayer_size), requirements_.batch_size,
                           requirements_.security == BufferSecurity::kSecure ? kAllocSecure : kAllocDefault));
  RETURN_IF_ERROR(drivers()
                      .ipp
                      ->ProcessStatistics(use->ipp, context_->GetTargetFrame(inputs.target), requirements_.batch_size,
                                          /*no_wait=*/true, input, data, result.dump.get())
                      .status());
  // Handed over only once the driver has accepted the frame, so after an error the result has no
  // buffers that nobody will fill.
  result.align_stats = std::move(data.align_stats);
  result.alias_maps = std::move(data.alias_maps);
  result.gaussian_pyramids = std::move(data.gaussian_pyramids);
  return OkStatus();
}

// Builds the frame, adds the tuning, starts the engine and moves its outputs to the result.
Status StatisticsRole::ProcessZ3aa(const CameraHardware::Use& use, Allocator& allocator,
                                   const FrontEndControllerInputs& inputs, FrontEndStatsResult& result) const {
  // The power state is settled first, for this frame count. If the engine stays asleep, the step
  // succeeds and the result keeps its fields as they were.
  ASSIGN_OR_RETURN(const bool awake, context_->hardware().SetStatisticsPowerSave(use, inputs.front_end_power_save,
                                                                                 inputs.target.frame_count));
  if (!awake) return OkStatus();
  Z3aaFrame frame = MakeZ3aaFrame(requirements_, inputs);
  // Without tuning the frame still goes to the engine, which is where this differs from
  // ProcessAlignStats.
  if (inputs.tuning_enabled && inputs.tuning_point != nullptr)
    RETURN_IF_ERROR(AddTuning(inputs.tuning_point, frame.tuning));
  // The records are written straight into the caller's dump, so it has to outlive the call.
  if (result.dump != nullptr && result.dump_options.proto) frame.tuning_records = &result.dump->tuning_records;

  Z3aaStatisticsOutputs outputs;
  RETURN_IF_ERROR(drivers()
                      .z3aa
                      ->Process(use->z3aa, /*async=*/true, &allocator, frame, &outputs,
                                context_->GetTargetFrame(inputs.target), requirements_.batch_size)
                      .status());
  TakeZ3aaOutputs(std::move(outputs), result);
  return OkStatus();
}

// A block that the frame has already stays.
Status StatisticsRole::AddTuning(const std::shared_ptr<const TuningPoint>& point, Z3aaTuning& tuning) const {
  ASSIGN_OR_RETURN(tuning.bundle, context_->Interpolate(point, kTunedBlockNames));
  for (const TunedBlock& row : kTunedBlocks) {
    Z3aaTuning::Block& block = tuning.*row.block;
    // A shading block that MakeZ3aaFrame took from the inputs thus wins over the interpolated one.
    if (block == nullptr) block = tuning.bundle->GetBlock(row.name);
    // A missing block is logged, at most once a second, and the frame goes on without it.
    if (block == nullptr && row.expected)
      LOG_EVERY_N_SEC(ERROR, 1) << "Failed to obtain all the proto from tuning. " << row.name;
  }
  // Must follow the loop, which fills in `lsc_stats` whenever the bundle has that block. Clearing
  // it here makes the tuning's own switch decide.
  ASSIGN_OR_RETURN(const bool measures_shading, drivers().tuning->IsBlockEnabled(*point, kLscStatsTuning));
  if (!measures_shading) tuning.lsc_stats = nullptr;
  return OkStatus();
}

// With no Z3AA stream in use there is nobody to tell, and that counts as success.
Status StatisticsRole::NotifyGraphStop() {
  const CameraHardware::Use use(context_->hardware());
  if (use->z3aa != nullptr)
    RETURN_IF_ERROR(drivers().z3aa->NotifyGraphStop(use->z3aa)) << "Z3AA failed to notify graph stop";
  return OkStatus();
}

}  // namespace rezaz
