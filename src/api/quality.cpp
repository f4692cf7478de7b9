/*
 * Measures the squared error between two planes and turns such an error into a PSNR figure.
 */
#include "api/quality.h"

#include <cmath>

namespace h264 {

template <class Pel>
u64 plane_sse(const KernelTable<Pel>& kernels, const Pel* a, const Pel* b, int width, int height, int stride,
              int row_shift) {
  const ptrdiff_t step = ptrdiff_t{stride} << row_shift;
  // The kernel gets a multiple of 32 samples and the inner loop the remainder: 992 and 8 of 1000.
  const int whole = width / 32 * 32;
  u64 sum = 0;
  for (int y = 0; y < height >> row_shift; ++y, a += step, b += step) {
    // A row is a column of 8-sample pieces to the kernel.
    if (whole) sum += kernels.ssd.h[1](a, b, 8, 8, whole / 8);
    for (int x = whole; x < width; ++x) {
      const i64 d = i64{a[x]} - b[x];
      sum += d * d;
    }
  }
  return sum;
}

template u64 plane_sse(const KernelTable<u8>&, const u8*, const u8*, int, int, int, int);
template u64 plane_sse(const KernelTable<u16>&, const u16*, const u16*, int, int, int, int);

double psnr_from_sse(double samples, double sse, int bit_depth) {
  // Equal or empty planes have no finite ratio and get 120. At 8 bits, a mean squared error of 1
  // gives 10 * log10(65025), about 48.13.
  if (sse <= 0.1 || samples <= 0.1) return 120.0;
  const double maximum = (1 << bit_depth) - 1;
  return 10 * std::log10(samples * maximum * maximum / sse);
}

}  // namespace h264
