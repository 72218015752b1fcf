/*
 * Turns the tuning and statistics of a frame into the lens-shading tables for it, and splits those
 * into tables and a residual where ALSC is on. Process picks the tuning first, then takes cached
 * tables or computes new ones: base tables compensated and cropped, then corrected by the
 * algorithm. The base tables, the algorithm with its history and the time of the last computation
 * stay in the context between frames, while finished blocks go to a cache shared by camera name.
 * FillOutput ends each successful path, and a null block handed to it means tables without a
 * correction.
 */
#include "rezaz_iq/ruz/controllers/davad_context_impl.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include <fmt/format.h>

#include "platform/processor/widest_vectors.h"
#include "rezaz/api/controllers/debug_intercept_controller.h"
#include "rezaz/api/controllers/tuning_controller.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz_iq/ruz/controllers/lsc_factoring.h"
#include "rezaz_iq/z3_shared/lens_shading/lsc_calibration.h"
#include "rezaz_iq/z3_shared/translator_utils/lsc_channels.h"
#include "rezaz_iq/z3_shared/translator_utils/lsc_table_geometry.h"
#include "rezaz_iq/z3agui/intercept_proto.h"

namespace rezaz {
namespace {

using davad::Table;
using zeruzeve::LscTables;

constexpr Property<bool> kEnableDavad{"vendor.camera.debug.davad.enable", true,
                                      "when set: whether shading follows the scene, whatever the tuning says"};

constexpr int kTraceLevel = 5;
constexpr std::string_view kLscBlockNames[] = {"LscTuning"};
// Two cells lie between neighbouring nodes, so n nodes have 2 * (n - 1) cells.
constexpr int kStatsRows = 2 * kLscGridHeight - 2;
constexpr int kStatsCols = 2 * kLscGridWidth - 2;
constexpr Size kResidualSize = {kLscGridWidth / 2, kLscGridHeight / 2};

// In this vendor mode the shading is that of bright light, and follows the focus.
constexpr uint8_t kCloseUpSceneMode = 101;
constexpr float kCloseUpBv = 10;

bool HasSetting(const DavadControllerInput& input, Tag<uint8_t> tag, uint8_t value) {
  return input.request_settings != nullptr && input.request_settings->GetFirst<uint8_t>(tag) == value;
}

// With a line in the verbose log.
bool Requests(const DavadControllerInput& input, Tag<uint8_t> tag, uint8_t value, std::string_view text) {
  // A frame with a negative number requests nothing here, whatever its settings hold. The close-up
  // mode is read through HasSetting and so is free of this condition.
  if (input.frame_number < 0 || !HasSetting(input, tag, value)) return false;
  LOG(VERBOSE) << text;
  return true;
}

bool IsWhiteBalanceStill(const DavadControllerInput& input) {
  return Requests(input, ANDROID_CONTROL_AWB_MODE, ANDROID_CONTROL_AWB_MODE_OFF, "AWB is off.") ||
         Requests(input, ANDROID_CONTROL_AWB_LOCK, ANDROID_CONTROL_AWB_LOCK_ON, "AWB is locked.");
}

// The correction and the factoring map the tables at the fixed grid size, so this has to come
// before either of them. Tables that go through neither may have another size.
Status CheckHardwareGrid(const LscTables& tables) {
  if (HasGrid(tables, kLscGridWidth, kLscGridHeight)) return OkStatus();
  return FailedPreconditionError(fmt::format("Base lens-shading tables of {}x{} are not {}x{}.", tables.width(),
                                             tables.height(), kLscGridWidth, kLscGridHeight));
}

// All callers share this one place in the log, so of several failures within a second only the
// first is written.
void LogFailure(const Status& status) {
  if (!status.ok()) LOG_EVERY_N_SEC(ERROR, 1) << status;
}

// What cannot be compensated is logged and stays as it is.
LscTables GetCompensatedBaseTables(const LscTuningBlock& block, const TuningCoordinates& coordinates, bool force_af) {
  const zeruzeve::LscAfCompensation& focus = block.GetLscAfCompensation();
  const zeruzeve::LscAmberlynCompensation& aperture = block.GetLscAmberlynCompensation();
  // `force_af` replaces only the tuned switch; without both a macro and a tele table there is
  // nothing to work with, and focus is left out.
  const bool use_focus =
      focus.macro_lsc().width() >= 1 && focus.tele_lsc().width() >= 1 && (force_af || focus.enable());
  LscTables tables = block.GetLscTables();
  if (aperture.enable()) LogFailure(ApplyLscAmberlynCompensation(aperture, &tables, coordinates.amberlyn_value));
  if (use_focus) LogFailure(ApplyLscAfCompensation(focus, &tables, coordinates.lens_position));
  // Comes last, so that it sees the effect of both compensations, and runs even if one of them
  // failed.
  if (use_focus || aperture.enable()) LogFailure(NormalizeLscTablesPerCell(&tables));
  return tables;
}

// The part of the image that the tables span which the frame shows.
StatusOr<RegionOfInterest> GetFrameCrop(const DavadControllerInput& input) {
  const RegionOfInterest& sensor = *input.sensor_crop;
  // Both sizes are divisors below.
  if (sensor.image_size().width < 1 || sensor.image_size().height < 1)
    return InvalidArgumentError("Crop margins are wrong.");
  if (!input.pixel_array_crop.has_value()) return sensor;
  const Size array = input.pixel_array_crop->image_size();
  const Rect& read = input.pixel_array_crop->crop_rect();
  const Rect& kept = sensor.crop_rect();
  // Scales the sensor's margins to the pixel array and adds those of the read-out. With an array
  // 4200 wide, read from 100 to 4100, and a sensor image 2000 wide, kept from 50 to 1950, the
  // scale is 2, both margins are 2 * 50 + 100 = 200, and the crop runs from 200 to 4000. Fractions
  // of a pixel are cut off the margins, which leaves the crop larger rather than smaller.
  const float x_scale = static_cast<float>(read.width()) / sensor.image_size().width;
  const float y_scale = static_cast<float>(read.height()) / sensor.image_size().height;
  const int32_t left = x_scale * kept.left() + read.left();
  const int32_t top = y_scale * kept.top() + read.top();
  const int32_t right = x_scale * (sensor.image_size().width - kept.right()) + (array.width - read.right());
  const int32_t bottom = y_scale * (sensor.image_size().height - kept.bottom()) + (array.height - read.bottom());
  return MakeRegionOfInterest(array, Rect(left, top, array.width - right, array.height - bottom));
}

// Copies the values, row by row. The map does not look at how many there are, so callers check the
// size first.
Table ToTable(const LscChannel& values, int rows, int cols) {
  return Eigen::Map<const Table>(values.data(), rows, cols);
}

// Writes `count` values to each output. With gr 90, gb 110, r 50 and b 80, green is 100, u 0.5 and
// v 0.8. Confidence is 1 or 0: 60 counted, 30 saturated and 10 dark pixels give a share of 0.6,
// which passes a threshold of 0.5. The lower bounds of 1 keep cells without light or pixels from
// dividing by zero.
WIDEST_VECTORS void TakeRatios(const rezaz_api::RggbRegionStatsV2* cells, float sat_ratio_threshold, int count,
                               float* u, float* v, float* confidence) {
  for (int i = 0; i < count; ++i) {
    const rezaz_api::RggbRegionStatsV2& cell = cells[i];
    const float green = std::max((static_cast<float>(cell.gr) + cell.gb) / 2, 1.0f);
    const float pixels = cell.pixel_count + cell.saturated_pixel_count + cell.dark_pixel_count;
    u[i] = cell.r / green;
    v[i] = cell.b / green;
    confidence[i] = cell.pixel_count / std::max(pixels, 1.0f) > sat_ratio_threshold;
  }
}

// Reads the regions as rows of kStatsCols, one row at a time into a buffer. The pointers to column
// 0 can stand for a whole row because Table is stored row by row. Correct makes sure beforehand
// that there are enough regions.
davad::LscRatioStats ToRatios(const rezaz_api::CommonPixelGridStatistics& stats, float sat_ratio_threshold) {
  const auto make_table = [] { return Table(kStatsRows, kStatsCols); };
  davad::LscRatioStats out = {{make_table(), make_table()}, make_table()};
  std::array<rezaz_api::RggbRegionStatsV2, kStatsCols> cells;
  for (int row = 0; row < kStatsRows; ++row) {
    stats.ReadRggbRegionStatsV2(row * kStatsCols, cells);
    TakeRatios(cells.data(), sat_ratio_threshold, kStatsCols, &out.ratios[0](row, 0), &out.ratios[1](row, 0),
               &out.confidence(row, 0));
  }
  return out;
}

davad::DavadParams ToParams(const zeruzeve::brackenfold::LscTuning& tuning, const DavadDebug& debug) {
  const zeruzeve::DavadStaticParam& statics = tuning.static_param().davad_static_param();
  const zeruzeve::DavadDynamicParam& dynamic = tuning.dynamic_param().davad_dynamic_param();
  const bool visualizes = debug.parameters() != nullptr && debug.parameters()->has_tint_visualization_gain();
  return {.gradient_threshold = dynamic.gradient_threshold(),
          .limiter_threshold = dynamic.limiter_threshold(),
          .filter_residuals = statics.filter_residuals(),
          .prj_delta_threshold = dynamic.prj_delta_threshold(),
          .tint_update_gain = dynamic.tint_update_gain(),
          .enable_temporal_filter = statics.enable_temporal_filter(),
          .debug_enable = debug.enabled(),
          .tint_visualization_gain = visualizes ? debug.parameters()->tint_visualization_gain() : 1};
}

// Any value but the two named here, unknown ones included, becomes kRuz.
davad::DavadVersion ToVersion(zeruzeve::DavadVersion tuned) {
  if (tuned == zeruzeve::DAVAD_V3) return davad::DavadVersion::kV3;
  return tuned == zeruzeve::DAVAD_RUZ_PRO ? davad::DavadVersion::kRuzPro : davad::DavadVersion::kRuz;
}

}  // namespace

// `debug_intercept_controller` may be null, which turns interception off. The tuning controller
// and the cache are needed.
DavadContextImpl::DavadContextImpl(std::string camera_name, std::shared_ptr<TuningController> tuning_controller,
                                   std::shared_ptr<DebugInterceptController> debug_intercept_controller,
                                   std::shared_ptr<DavadControllerCache> controller_cache)
    : camera_name_(std::move(camera_name)),
      tuning_controller_(std::move(tuning_controller)),
      debug_intercept_controller_(std::move(debug_intercept_controller)),
      controller_cache_(std::move(controller_cache)) {}

Status DavadContextImpl::Process(const DavadControllerInput& input, DavadControllerOutput* output) {
  const PerfTrace trace(kTraceLevel, "DavadContextImpl::Process");
  // Has to come first, as the choice of tuning, the overrides and the parameters of the algorithm
  // all read `debug_`.
  debug_.BeginFrame(input.frame_number);
  if (Requests(input, ANDROID_SHADING_MODE, ANDROID_SHADING_MODE_OFF, "LSC mode is off.")) {
    return FillOutput(nullptr, input.frame_number, output);
  }
  if (input.tuning_point == nullptr || !input.sensor_crop.has_value()) {
    LOG_EVERY_N_SEC(INFO, 2) << "One of InputData fields is nullptr.";  // as for every frame that is flushed
    // Without a crop to match, the cache is asked by camera and time alone. If it has nothing
    // either, the null block becomes tables without a correction.
    return FillOutput(GetCachedState(input.timestamp, /*crop=*/nullptr), input.frame_number, output);
  }
  ASSIGN_OR_RETURN(const FrameTuning tuning, GetFrameTuning(input));
  // Shows the tuning with the overrides already in it, and is set before the computation, so it is
  // there even if that fails.
  output->input_lsc_tuning = input.keep_input_tuning ? tuning.block : nullptr;
  ASSIGN_OR_RETURN(const Block block, ComputeTables(input, tuning));
  return FillOutput(block, input.frame_number, output);
}

StatusOr<DavadContextImpl::FrameTuning> DavadContextImpl::GetFrameTuning(const DavadControllerInput& input) const {
  const bool close_up = HasSetting(input, ANDROID_CONTROL_SCENE_MODE, kCloseUpSceneMode);
  const bool overrides_bv = debug_.parameters() != nullptr && debug_.parameters()->has_bv_override();
  std::shared_ptr<const TuningPoint> point = input.tuning_point;
  if (close_up || overrides_bv) {
    // The point is shared with the caller, so the brightness is changed in a clone. A debug
    // override wins over the close-up mode.
    std::unique_ptr<TuningPoint> moved = point->Clone();
    moved->GetCoordinates().bv = overrides_bv ? debug_.parameters()->bv_override() : kCloseUpBv;
    point = std::move(moved);
  }
  ASSIGN_OR_RETURN(const auto bundle, tuning_controller_->CreateTuningBundleAndInterpolate(point, kLscBlockNames),
                   "Error interpolating tuning point");
  // The cast is unchecked: the name has to be that of an IspLscTuningBlock, and one of those in
  // kLscBlockNames.
  const auto block =
      std::static_pointer_cast<const IspLscTuningBlock>(bundle ? bundle->GetBlock("LscTuning") : nullptr);
  if (block == nullptr || !block->message().dynamic_param().has_lsc_tables()) {
    return FailedPreconditionError("Cannot get base_lsc_tables.");
  }
  return FrameTuning{ApplyOverrides(block), point->GetCoordinates(), close_up};
}

// The block is shared and const, so changes go into a copy. With nothing to change the same block
// is returned, which lets UpdateBaseTables recognise it; debug parameters make a new block, and so
// new base tables, each time.
DavadContextImpl::Block DavadContextImpl::ApplyOverrides(Block block) const {
  // The property has no say while debugging is on.
  const bool flips_davad = !debug_.enabled() && kEnableDavad.Find() == !block->GetEnableDavad();
  if (debug_.parameters() == nullptr && !flips_davad) return block;
  const auto changed = MakeTuningBlock(block->message());
  if (flips_davad) changed->SetEnableDavad(!block->GetEnableDavad());
  if (debug_.parameters() != nullptr) ApplyDebugOverrides(*debug_.parameters(), *changed);
  return changed;
}

// Measured from the last frame whose tables were computed, not from the last one seen. At 30
// frames a second the limit is 33.3 - 3 = 30.3 ms, so a frame 30 ms later is limited and one 32 ms
// later is not. Rates below 1 count as 1.
bool DavadContextImpl::IsRateLimited(const DavadControllerInput& input) const {
  constexpr double kSlackMs = 3;
  if (!last_timestamp_.has_value() || input.timestamp < *last_timestamp_) return false;  // the clock may be set back
  return ToDoubleMilliseconds(input.timestamp - *last_timestamp_) < 1000 / std::max(input.frame_rate, 1.0f) - kSlackMs;
}

// May return null, which callers have to expect.
DavadContextImpl::Block DavadContextImpl::GetCachedState(Time now, const RegionOfInterest* crop) const {
  Block block = controller_cache_->GetFresh(camera_name_, now, crop);
  if (block == nullptr) {
    LOG_EVERY_N_SEC(INFO, 2) << "No fresh Davad controller state found in cache for camera " << camera_name_;
  }
  return block;
}

// A steady scene keeps its tuning block, and so the tables.
Status DavadContextImpl::UpdateBaseTables(const FrameTuning& tuning, const RegionOfInterest& crop) {
  const auto& [block, coordinates, force_af] = tuning;
  // All that the base tables depend on. The block is compared by address, and the coordinates
  // exactly, so any movement of the lens computes the tables anew.
  const std::tuple source(block, crop, coordinates.lens_position, coordinates.amberlyn_value, force_af);
  if (source == base_source_) return OkStatus();
  RETURN_IF_ERROR(LscCrop(crop, GetCompensatedBaseTables(*block, coordinates, force_af), &base_tables_));
  // Set only after LscCrop has succeeded, so that a failed source is tried again.
  base_source_ = source;
  return OkStatus();
}

StatusOr<DavadContextImpl::Block> DavadContextImpl::ComputeTables(const DavadControllerInput& input,
                                                                  const FrameTuning& tuning) {
  ASSIGN_OR_RETURN(const RegionOfInterest crop, GetFrameCrop(input));
  // In these cases the tables should not move: too soon, nothing measured, or white balance held
  // by the request.
  const bool keeps_tables = IsRateLimited(input) || input.lsc_stats == nullptr || IsWhiteBalanceStill(input);
  if (keeps_tables) {
    if (Block cached = GetCachedState(input.timestamp, &crop)) return cached;
  }

  const auto block = std::make_shared<IspLscTuningBlock>();
  block->SetEnable(tuning.block->GetEnable());
  block->SetEnableAlsc(tuning.block->GetEnableAlsc() && !input.disable_alsc);
  RETURN_IF_ERROR(UpdateBaseTables(tuning, crop));
  *block->MutableLscTables() = base_tables_;
  // Reached when the cache had nothing for this crop. The uncorrected tables serve this frame
  // only: they are not cached, and the time of the last computation stays, so they do not hold
  // back the next correction.
  if (keeps_tables) return block;

  const bool corrects = tuning.block->GetEnableDavad() && !input.skip_davad;
  // ALSC needs the grid too, even where the correction is skipped, because FillOutput will factor
  // these tables.
  if (corrects || block->GetEnableAlsc()) RETURN_IF_ERROR(CheckHardwareGrid(block->GetLscTables()));
  if (corrects) {
    RETURN_IF_ERROR(UpdateDavadAlgorithm(tuning.block->message().static_param().davad_static_param(), crop));
    RETURN_IF_ERROR(Correct(input, tuning, *block->MutableLscTables()));
  }
  // An error above returns before this, so a failed frame neither starts the rate limit nor
  // reaches the cache.
  last_timestamp_ = input.timestamp;
  controller_cache_->Put(camera_name_, input.timestamp, crop, block);
  return block;
}

Status DavadContextImpl::UpdateDavadAlgorithm(const zeruzeve::DavadStaticParam& statics, const RegionOfInterest& crop) {
  if (const davad::DavadVersion version = ToVersion(statics.davad_version());
      algorithm_ == nullptr || version != version_) {
    algorithm_ = davad::MakeDavadImpl(version);
    version_ = version;
    // A new algorithm has no tint profiles yet; forgetting the crop makes the code below set them.
    davad_crop_.reset();
  }
  if (davad_crop_ == crop) return OkStatus();

  using davad::kTintProfileCols, davad::kTintProfileRows;
  const zeruzeve::DavadTables& tables = statics.davad_tables();
  if (tables.width() != kTintProfileCols || tables.height() != kTintProfileRows) {
    return FailedPreconditionError(
        fmt::format("Davad tables size {}x{} is unexpected.", tables.height(), tables.width()));
  }
  // The number of values is independent of the stated width and height, and ToTable would read
  // past the end of a short profile.
  if (std::min(tables.tint_profile_u_size(), tables.tint_profile_v_size()) < kTintProfileRows * kTintProfileCols) {
    return InvalidArgumentError("A tint profile has fewer values than its width times its height.");
  }
  const auto prepare = [&](const LscChannel& profile) {
    return davad::PrepareTintProfile(ToTable(profile, kTintProfileRows, kTintProfileCols), crop, kLscGridHeight,
                                     kLscGridWidth);
  };
  algorithm_->SetTintProfiles({prepare(tables.tint_profile_u()), prepare(tables.tint_profile_v())});
  // Comes after the checks, so that profiles that were refused are not taken for prepared ones on
  // the next frame.
  davad_crop_ = crop;
  return OkStatus();
}

// Statistics that failed leave the tables as they are.
Status DavadContextImpl::Correct(const DavadControllerInput& input, const FrameTuning& tuning, LscTables& tables) {
  const rezaz_api::CommonPixelGridStatistics& stats = *input.lsc_stats;
  // The wait has to come before the first look at the cells. The trace lives as long as this `if`,
  // so it does not take in the computation.
  if (const PerfTrace trace(kTraceLevel, "DavadContextImpl::Process FenceLikeWaitForOk");
      !Fence::WaitWithTimeout(stats.GetFence(), InfiniteDuration()).ok()) {
    LOG(WARNING) << "Waiting for stats has timed out.";
    return OkStatus();
  }
  if (stats.GetNumRegions() < kStatsRows * kStatsCols)
    return InvalidArgumentError("The statistics have too few cells.");
  debug_.DumpLscStats(stats, input.frame_number, camera_name_);

  const zeruzeve::brackenfold::LscTuning& message = tuning.block->message();
  const auto channels = MutableChannelsOf(tables);
  davad::LscGainTables base;
  // The algorithm works on copies; `channels` still points into `tables`, for writing the result
  // back.
  for (int i = 0; i < kLscChannels; ++i) base[i] = ToTable(*channels[i], kLscGridHeight, kLscGridWidth);
  const PerfTrace trace(kTraceLevel, "davad_algo_impl_ComputeCorrectedTables");
  const davad::LscGainTables corrected = algorithm_->ComputeCorrectedTables(
      base, ToRatios(stats, message.static_param().davad_static_param().sat_ratio_threshold()),
      Milliseconds(tuning.coordinates.exposure_time_msecs), ToParams(message, debug_));
  // A single one makes a NaN of the sum too.
  if (std::ranges::any_of(corrected, [](const Table& gains) { return std::isnan(gains.sum()); })) {
    // The next frame that is corrected finds no algorithm, makes a new one and gives it the tint
    // profiles again.
    algorithm_.reset();  // they are in its history too
    return InternalError(
        fmt::format("Davad produces invalid LscTable for frame {}. Some values are NaN.", input.frame_number));
  }
  // Only now are the tables overwritten, after the check for NaN.
  for (int i = 0; i < kLscChannels; ++i) {
    Eigen::Map<Table>(channels[i]->mutable_data(), kLscGridHeight, kLscGridWidth) = corrected[i];
  }
  if (debug_.enabled()) {
    LOG(INFO) << input.frame_number << ", " << camera_name_ << ", IN_LSC_R[0]=" << base[0](0, 0)
              << ", OUT_LSC_R[0]=" << corrected[0](0, 0) << ", BV=" << tuning.coordinates.bv
              << ", exposure_ms=" << tuning.coordinates.exposure_time_msecs;
  }
  return OkStatus();
}

Status DavadContextImpl::FillOutput(Block block, int64_t frame_number, DavadControllerOutput* output) const {
  if (block == nullptr) {
    const auto unity = std::make_shared<IspLscTuningBlock>();
    RETURN_IF_ERROR(unity->ResizeLscTables({kLscGridWidth, kLscGridHeight}));
    block = unity;
  }
  // Comes before the factoring, so that both outputs follow from the tables as intercepted.
  block = InterceptLscTables(std::move(block), frame_number);
  output->has_factored_outputs = true;
  output->lsc_tuning = block;
  output->factored_lsc_tuning = block;

  // A residual of ones changes nothing, and stays so unless the tables are factored.
  std::vector<float> residual(kResidualSize.area(), 1);
  if (block->GetEnableAlsc()) {
    // Checked again, since a cached or intercepted block has not necessarily passed the check in
    // ComputeTables.
    RETURN_IF_ERROR(CheckHardwareGrid(block->GetLscTables()));
    const auto factored = std::make_shared<IspLscTuningBlock>();
    RETURN_IF_ERROR(FactorLscTables(block->GetLscTables(), factored->MutableLscTables(), &residual));
    factored->SetEnable(block->GetEnable());
    factored->SetEnableAlsc(false);  // nothing is left to factor
    output->factored_lsc_tuning = factored;
  }
  // `block` is still the one before factoring, whose ALSC switch tells whether the residual is to
  // be used.
  output->factored_lsc_residual =
      std::make_shared<DavadData>(kResidualSize, block->GetEnable() && block->GetEnableAlsc(), std::move(residual));
  return OkStatus();
}

// Works on a copy, because the block may also be in the cache, and a change made there would come
// back in later frames. The copy is made only once it is known that interception can take place.
DavadContextImpl::Block DavadContextImpl::InterceptLscTables(Block block, int64_t frame_number) const {
  if (debug_intercept_controller_ == nullptr) return block;
  z3a_coordinator::CommunicationManager* const communication_manager =
      debug_intercept_controller_->GetCommunicationManager();
  CHECK(communication_manager != nullptr);
  if (!CanIntercept(*communication_manager)) return block;
  const auto copy = MakeTuningBlock(block->message());
  InterceptProto(*communication_manager, InterceptKeyOf(copy->GetLscTables()), *copy->MutableLscTables(), frame_number);
  return copy;
}

}  // namespace rezaz
