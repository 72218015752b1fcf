/*
 * Sets up the driver against a simulated engine and plays the part of the sensor. The driver is
 * made on demand, and Acquire() remembers each context so that the destructor can release it. A
 * test describes a context with Requirements(), a measurement with FullFrame() and the pixels with
 * FlatFrame(). Feed() then runs these pixels through the engine on the engine's own node, and
 * Step() also waits for the driver to catch up.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/driver/z3aa_rig_test_util.h"

#include <future>

#include "platform/imaging_driver/models/statistics_input.h"
#include "platform/imaging_driver/pacer.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/stats/test_support/stats_writer.h"
#include "rezaz_iq/z3_shared/isp_lsc_tuning_block.h"
#include "rezaz_iq/z3_shared/isp_tuning_block.h"
#include "rezaz_iq/z3_shared/ruz/protos/blc_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/lsc_stats_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/translators/built_in_tunings.h"

namespace rezaz {

// Contexts come only from Acquire(), which makes the driver first, so driver_ is set whenever the
// loop has work. The list also keeps contexts the test released itself, hence the ignored status.
Z3aaRig::~Z3aaRig() {
  for (Z3aaContext* context : contexts_) driver_->ReleaseProcessingContext(context).IgnoreError();
}

// Only the first call's `input_dma` counts; later calls return the existing driver whatever they
// pass.
Z3aaDriver& Z3aaRig::driver(bool input_dma) {
  if (driver_ == nullptr) {
    auto client = OpenClientWithEventThread("z3aa");
    // Taken before the move, which leaves `client` empty. The driver owns the client from then on.
    client_ = client.get();
    driver_ = *Z3aaDriver::Create(std::move(client), std::make_shared<DpmBandwidthControllerV1>(OpenClient("dpm")),
                                  input_dma);
  }
  return *driver_;
}

Z3aaRequirements Z3aaRig::Requirements(int context_index, int batch_size) const {
  Z3aaRequirements requirements;
  requirements.bayer_pipeline_enabled = true;
  requirements.bayer_input_size = size_;
  requirements.bayer_msb_padding = 4;
  requirements.pdaf_pipeline_enabled = context_index < 2;
  requirements.pdaf_input_size = size_;
  requirements.sensor_bit_depth = 10;
  requirements.max_fps = 30;
  requirements.context_index = context_index;
  requirements.batch_size = batch_size;
  requirements.bayer_type = 3;
  requirements.camera_id = CameraId(nullptr, context_index, context_index);
  requirements.sensor_start_barrier = barrier_;
  return requirements;
}

Z3aaFrame Z3aaRig::FullFrame() const {
  zeruzeve::brackenfold::LscStatsTuning lsc_stats;
  lsc_stats.set_enable(true);
  lsc_stats.mutable_static_param()->set_lsc_stats_saturation_threshold(32000);

  Z3aaFrame frame;
  frame.tuning.blc = MakeTuningBlock(MakeDefaultBlcTuning());
  frame.tuning.lsc_stats = MakeTuningBlock(lsc_stats);
  frame.awb = GridOver(size_);
  frame.awb->dark_threshold = 0;
  // The AE grids are copies of the AWB grid, taken after its dark threshold was set to zero, so
  // they share its geometry.
  frame.ae.grid = frame.ae.pre_lsc_grid = frame.ae.unclipped_grid = frame.awb;
  frame.ae.flicker.emplace();
  frame.ae.histograms.fill(rezaz_api::GridStatsRegionConfig());
  frame.ae.motion_metering = {0, 0, 32, 24, 4, {0.25f, 0.25f, 0.25f, 0.25f}, std::vector<float>(25, 1)};
  frame.cdaf.emplace().luma_coefficients.fill(0.25f);
  frame.cdaf->grid_width = frame.cdaf->grid_height = 8;
  // Eight cells of a sixteenth cover half of each dimension: at 640 x 480 a cell is 40 x 30 and
  // the grid 320 x 240.
  frame.cdaf->cell_width = size_.width / 16;
  frame.cdaf->cell_height = size_.height / 16;
  frame.cdaf->windows = {RectF(0.25f, 0.25f, 0.75f, 0.75f)};
  frame.pdaf.emplace().rois.resize(3);
  for (int cells = 0; rezaz_api::PdafRoi & roi : frame.pdaf->rois) {
    // The three regions get 1 x 1, 1 x 1 and 2 x 2 cells, as the counter runs 0, 1, 2 and is
    // raised to at least 1.
    roi.grid_width = roi.grid_height = std::max(cells++, 1);
    roi.cell_width = roi.cell_height = 96;
  }
  frame.pdaf->setting.disparity_range_base = -6;
  frame.pdaf->setting.disparity_range_extent = 12;
  frame.lightness.emplace().grid_depth = 10;
  frame.rgb_scaler = {.enabled = true, .width = 256, .stride = 256, .height = 192};
  // Half the input's width but at most 640. The height follows as 4:3 whatever the input's shape:
  // 640 gives 320 x 240.
  const uint32_t width = std::min(size_.width / 2, 640);
  frame.yuv_scalers[0] = {.enabled = true, .width = width, .stride = width, .height = width * 3 / 4};
  return frame;
}

Z3aaContext* Z3aaRig::Acquire(const Z3aaRequirements& requirements) {
  const StatusOr<Z3aaContext*> context = driver(requirements.bayer_input_dma).AcquireProcessingContext(requirements);
  CHECK(context.ok()) << context.status();
  return contexts_.emplace_back(*context);
}

imaging_driver::RawFramePtr Z3aaRig::FlatFrame(int level, int disparity) const {
  auto frame = std::make_shared<imaging_driver::RawFrame>();
  frame->width = size_.width;
  frame->height = size_.height;
  // The level is added to the black level of 64 without clamping, so 100 is stored as 164 and 959
  // is the highest level that fits in 10 bits.
  frame->pixels = imaging_driver::Pixels(size_.area(), 64 + level);
  frame->pd_disparity = disparity;
  return frame;
}

void Z3aaRig::Feed(const imaging_driver::RawFramePtr& frame, const std::vector<int>& contexts) const {
  auto& engine = machine().model<imaging_driver::StatisticsInput>("z3aa");
  // Shared with the closure, because the waiter may return and drop its own reference while
  // set_value() is still finishing. The other captures can be references since this method blocks
  // until the closure is done with them.
  const auto done = std::make_shared<std::promise<void>>();
  machine().node("z3aa").Run([&, done] {
    for (const int context : contexts) {
      // The braced list is built first, so the context's Bayer and PD frames have both started
      // before either is processed.
      for (const imaging_driver::FrameWork& work : {engine.StartBayerFrame(context), engine.StartPdFrame(context)}) {
        if (work.process) work.process(frame);
        if (work.finish) work.finish();
      }
    }
    done->set_value();
  });
  done->get_future().wait();
}

void Z3aaRig::Step(const imaging_driver::RawFramePtr& frame, const std::vector<int>& contexts) const {
  Feed(frame, contexts);
  CHECK(imaging_driver::WaitUntilIdle());
}

// Multiplying by 1.0 makes the division a floating-point one, so the mean keeps its fraction.
double AeMean(const Z3aaAeStatistics& stats, size_t region, int channel) {
  const auto cell = stats.GetRggbRegionStatsV1(region).channels[channel];
  return 1.0 * cell.sum / cell.pixel_count;
}

std::shared_ptr<const TuningBlock> MakeLensShadingTuning(Size size) {
  zeruzeve::brackenfold::LscTuning tuning;
  tuning.set_enable(true);
  auto& tables = *tuning.mutable_dynamic_param()->mutable_lsc_tables();
  tables.set_width(33);
  tables.set_height(25);
  for (int row = 0; row < 25; ++row) {
    for (int column = 0; column < 33; ++column) {
      // Distance from the centre relative to the half diagonal: 0 at row 12, column 16, and 1 in
      // the corners, where the gains reach 2.3 for red, 2 for green and 1.8 for blue. At 640 x 480
      // the middle of the left edge has 640 / 800 = 0.8, hence a green gain of 1.64.
      const float radius = std::hypot((column / 16.0f - 1) * size.width, (row / 12.0f - 1) * size.height) /
                           std::hypot(size.width, size.height);
      tables.add_lsc_grid_gain_r(1 + 1.3f * radius * radius);
      tables.add_lsc_grid_gain_gr(1 + radius * radius);
      tables.add_lsc_grid_gain_gb(1 + radius * radius);
      tables.add_lsc_grid_gain_b(1 + 0.8f * radius * radius);
    }
  }
  return MakeTuningBlock(tuning);
}

}  // namespace rezaz
