/*
 * Implements the lens-shading interface on top of the block's own protobuf message, so that code
 * can work on shading data without knowing the chip's message type. The gain tables and the davad
 * dynamic parameters lie under dynamic_param, the compensations and the other switches under
 * static_param, and `enable` on the message itself. Getters return references into the message and
 * leave it unchanged, while the mutable accessors create the submessages on their way.
 */
#include "rezaz_iq/z3_shared/isp_lsc_tuning_block.h"

namespace rezaz {

const zeruzeve::LscTables& IspLscTuningBlock::GetLscTables() const { return message().dynamic_param().lsc_tables(); }

// Calling this makes dynamic_param and its tables present even if nothing is written afterwards.
// The message keeps ownership of the result.
zeruzeve::LscTables* IspLscTuningBlock::MutableLscTables() {
  return message().mutable_dynamic_param()->mutable_lsc_tables();
}

zeruzeve::DavadStaticParam* IspLscTuningBlock::MutableDavadStaticParam() {
  return message().mutable_static_param()->mutable_davad_static_param();
}

zeruzeve::DavadDynamicParam* IspLscTuningBlock::MutableDavadDynamicParam() {
  return message().mutable_dynamic_param()->mutable_davad_dynamic_param();
}

const zeruzeve::LscAfCompensation& IspLscTuningBlock::GetLscAfCompensation() const {
  return message().static_param().lsc_af_compensation();
}

zeruzeve::LscAfCompensation* IspLscTuningBlock::MutableLscAfCompensation() {
  return message().mutable_static_param()->mutable_lsc_af_compensation();
}

const zeruzeve::LscAmberlynCompensation& IspLscTuningBlock::GetLscAmberlynCompensation() const {
  return message().static_param().lsc_amberlyn_compensation();
}

zeruzeve::LscAmberlynCompensation* IspLscTuningBlock::MutableLscAmberlynCompensation() {
  return message().mutable_static_param()->mutable_lsc_amberlyn_compensation();
}

bool IspLscTuningBlock::GetEnableDavad() const { return message().static_param().enable_davad(); }
void IspLscTuningBlock::SetEnableDavad(bool enable) { message().mutable_static_param()->set_enable_davad(enable); }
bool IspLscTuningBlock::GetEnable() const { return message().enable(); }
void IspLscTuningBlock::SetEnable(bool enable) { message().set_enable(enable); }
bool IspLscTuningBlock::GetEnableAlsc() const { return message().static_param().enable_alsc(); }
void IspLscTuningBlock::SetEnableAlsc(bool enable) { message().mutable_static_param()->set_enable_alsc(enable); }

Status IspLscTuningBlock::ResizeLscTables(Size size) {
  // Checked before anything is written, so a refused size leaves the block as it was.
  if (size.width < 0 || size.height < 0) return InvalidArgumentError("Specified height or width < 0.");
  SetEnableAlsc(false);
  SetEnable(true);
  zeruzeve::LscTables* tables = MutableLscTables();
  tables->set_width(size.width);
  tables->set_height(size.height);
  for (auto* gains : {tables->mutable_lsc_grid_gain_r(), tables->mutable_lsc_grid_gain_gr(),
                      tables->mutable_lsc_grid_gain_gb(), tables->mutable_lsc_grid_gain_b()}) {
    // Resize fills only the added places with the neutral gain 1 and cuts off surplus ones. A list
    // {2} becomes {2, 1, 1} at 3 x 1, and {2} again at 1 x 1. Gains keep their list index, not
    // their row and column.
    gains->Resize(size.area(), 1.0f);
  }
  return OkStatus();
}

}  // namespace rezaz
