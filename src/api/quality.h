// Quality measures of a coded picture, and the text report of a session.
#pragma once

#include <cstdio>

#include "kernels/kernel_table.h"
#include "records/coded_unit.h"

namespace h264 {

// Sum of squared differences of two planes, every row or (row_shift 1) every second one.
template <class Pel>
u64 plane_sse(const KernelTable<Pel>& kernels, const Pel* a, const Pel* b, int width, int height, int stride,
              int row_shift);

double psnr_from_sse(double samples, double sse, int bit_depth);

// Mode 0 and 1: a paragraph; 2: one line, appended.
void print_encoding_summary(std::FILE* file, const EncoderStatistics& statistics, int mode, int number);

}  // namespace h264
