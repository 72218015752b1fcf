/*
 * Builds the list of sources from which a tuning controller gets its empty blocks, one for each
 * protobuf message type named at the bottom. A source pairs the type's descriptor with a function
 * that takes a block from that type's own pool. The block comes out const, with a separate pointer
 * to its message for whoever fills it.
 */
#include "rezaz_iq/controller/ruz_tuning_blocks.h"

#include "rezaz_iq/z3_shared/isp_lsc_tuning_block.h"
#include "rezaz_iq/z3_shared/ruz/protos/blc_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/ccm_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/clut_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/disparity_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/dmsc_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/dpc_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/edgedet_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/gamma_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/hqdns_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/lsc_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/lsc_stats_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/ltm_delta_y_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/ltm_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/nfltr_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/nsmix_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/prc_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/rgb_yuv_conversion_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/sensor_gamma_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/sharp_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/skind_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/snadd_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/stk_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/wb_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/ztnr_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/ztnr_sharpener_param.pb.h"
#include "rezaz_iq/z3_shared/tuning_block_pool.h"

namespace rezaz {
namespace {

template <typename Message>
TuningBlockSource MakeSource() {
  // std::function needs a callable that can be copied, so the pool is held by a shared_ptr. Copies
  // of a source then draw from one pool, which lives as long as the last of them.
  return {Message::descriptor(), [pool = std::make_shared<TuningBlockPool<Message>>()] {
            const auto block = pool->Acquire();
            // The pointer leads into the block, so it may be used only while the block is held.
            return TuningBlockSource::EmptyBlock{block, &block->message()};
          }};
}

template <typename... Messages>
std::vector<TuningBlockSource> MakeSources() {
  // A braced list is evaluated from left to right, so the sources stand in the order of the types.
  return {MakeSource<Messages>()...};
}

}  // namespace

std::vector<TuningBlockSource> MakeRuzTuningBlocks() {
  using namespace zeruzeve::brackenfold;
  // A type left out here has no source, so a controller made from this list cannot get blocks of
  // it.
  return MakeSources<BlcTuning, CcmTuning, ClutTuning, DisparityTuning, DmscTuning, DpcTuning, EdgedetTuning,
                     GammaTuning, ZtnrSharpenerTuning, ZtnrTuning, HqdnsTuning, LscStatsTuning, LscTuning, LtmTuning,
                     LtmDeltaYTuning, NfltrTuning, NsmixTuning, PrcTuning, RgbYuvConversionTuning, SensorGammaTuning,
                     SharpTuning, SkindTuning, SnaddTuning, StkTuning, WbTuning>();
}

}  // namespace rezaz
