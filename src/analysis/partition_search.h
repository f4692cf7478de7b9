// Integer-sample search of one partition over the references of both lists.
#pragma once

#include "analysis/mb_context.h"

namespace h264 {

// Fills ctx.search from the search starts. A list in which nothing was found keeps reference -1.
template <class Pel>
void search_partition(MbEncoderContext<Pel>& ctx, int x, int y, int w, int h);

}  // namespace h264
