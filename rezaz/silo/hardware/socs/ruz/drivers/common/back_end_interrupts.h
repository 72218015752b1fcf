// The interrupts that the back-end blocks of the newer chip name alike, for their event tables. A block that has only
// some takes a part of the list.
#pragma once

#include "rezaz/silo/hardware/socs/ruz/drivers/common/driver_event_table.h"

namespace rezaz {

// Each at the index of its bit.
inline constexpr EventBit kInt0Bits[] = {
    {0, "FrameStart"},
    {1, "FrameEnd"},
    {2, "CmdqHold"},
    {3, "SettingDone"},
    {4, "CLoaderEnd"},
    {5, "CorexEnd0"},
    {6, "CorexEnd1"},
    {7, "RowCol"},
    {8, "FreezeOnRowCol"},
    {9, "TransStopDone"},
    {10, "CmdqError"},
    {11, "CLoaderError"},
    {12, "CorexError"},
    {13, "Cinfifo0OverflowError"},
    {14, "Cinfifo0OverlapError"},
    {15, "Cinfifo0PixelCntError"},
    {16, "Cinfifo0InputProtocolError"},
    {17, "Cinfifo1OverflowError"},
    {18, "Cinfifo1OverlapError"},
    {19, "Cinfifo1PixelCntError"},
    {20, "Cinfifo1InputProtocolError"},
    {21, "Coutfifo0PixelCntError"},
    {22, "Coutfifo0InputProtocolError"},
    {23, "Coutfifo0OverflowError"},
    {24, "Coutfifo1PixelCntError"},
    {25, "Coutfifo1InputProtocolError"},
    {26, "Coutfifo1OverflowError"},
    {27, "VotfGlobalError"},
    {28, "VotfLostConnection"},
    {29, "OtfSeqIdError"},
};

inline constexpr EventBit kCmdqIntBits[] = {{0, "StopCrptOffCmdqEn"}, {1, "PreloadFlush"}, {2, "Que0Overflow"}};

}  // namespace rezaz
