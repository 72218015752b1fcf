// The registers of the scalers that more than one file writes. All three scalers have them at the same places.
#pragma once

#include "rezaz/api/math/geometry.h"
#include "rezaz/qmis/register_descriptor.h"

namespace rezaz::scaler {

inline constexpr RegisterDescriptor kYuvCinfifoEnable{"mcsc", "yuv_cinfifo_enable", 0x1000};
inline constexpr RegisterDescriptor kYuvCinfifoConfig{"mcsc", "yuv_cinfifo_config", 0x1004};

// Of the older chip.
inline constexpr RegisterDescriptor kApbClkGateCtrl{"mcsc", "apb_clk_gate_ctrl"};
inline constexpr RegisterDescriptor kInputImgSize{"mcsc", "input_img_size_0"};
inline constexpr RegisterDescriptor kScGctrl{"mcsc", "sc_gctrl_0"};
inline constexpr RegisterDescriptor kScResetCtrl{"mcsc", "sc_reset_ctrl_0"};
inline constexpr RegisterDescriptor kScResetCtrlGlobal{"mcsc", "sc_reset_ctrl_global"};
inline constexpr RegisterDescriptor kScalerResetStatus{"mcsc", "scaler_reset_status"};
inline constexpr RegisterDescriptor kScalerVersion{"mcsc", "scaler_version"};

inline constexpr uint32_t kClockGateOpen = 0x2;
inline constexpr uint32_t kGlobalResetBusy = 0x1;  // of kScalerResetStatus
inline constexpr uint32_t kChannelResetBusy = 0x2;
inline constexpr uint32_t kFifoResetWorkaround = 0x20;  // of an input FIFO's configuration; set before a reset

// A size or a position.
constexpr uint32_t PackPair(int32_t across, int32_t down) {
  return RegisterField{16, 14}(across) | RegisterField{0, 14}(down);
}
constexpr uint32_t PackSize(Size size) { return PackPair(size.width, size.height); }

}  // namespace rezaz::scaler
