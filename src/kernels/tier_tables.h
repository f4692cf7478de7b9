// What each tier's source hands out. Only kernel_table.cpp asks.
#pragma once

#include "kernels/intra_pred.h"
#include "kernels/kernel_table.h"

namespace h264 {

struct TierTables {
  KernelTable<u8> pel8;
  KernelTable<u16> pel9, pel10;
  KernelTableIntra<u8> intra8;
  KernelTableIntra<u16> intra9, intra10;
};

const TierTables& tier_tables_portable();
const TierTables& tier_tables_sse2();
const TierTables& tier_tables_sse41();
const TierTables& tier_tables_avx2();

}  // namespace h264
