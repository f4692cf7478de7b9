// One dimension of each transform, on any number type: a value, a vector of them, or one that keeps watch.
//
// The sources of every processor tier include this and must keep copies of their own: hence the unnamed
// namespace. The long steps must be inlined, or vectors travel through memory.
#pragma once

namespace h264 {
namespace {

template <class T>
inline void forward4(T& a, T& b, T& c, T& d) {
  const T s0 = a + d, s1 = b + c, d0 = a - d, d1 = b - c;
  a = s0 + s1;
  b = d0 + d0 + d1;
  c = s0 - s1;
  d = d0 - d1 - d1;
}

template <class T>
inline void inverse4(T& a, T& b, T& c, T& d) {
  const T e0 = a + c, e1 = a - c, e2 = (b >> 1) - d, e3 = b + (d >> 1);
  a = e0 + e3;
  b = e1 + e2;
  c = e1 - e2;
  d = e0 - e3;
}

template <class T>
[[gnu::always_inline]] inline void forward8(T* x) {
  const T a0 = x[0] + x[7], a1 = x[1] + x[6], a2 = x[2] + x[5], a3 = x[3] + x[4];
  const T d0 = x[0] - x[7], d1 = x[1] - x[6], d2 = x[2] - x[5], d3 = x[3] - x[4];
  const T b0 = a0 + a3, b1 = a1 + a2, b2 = a0 - a3, b3 = a1 - a2;
  const T e4 = d1 + d2 + d0 + (d0 >> 1), e5 = d0 - d3 - d2 - (d2 >> 1);
  const T e6 = d0 + d3 - d1 - (d1 >> 1), e7 = d1 - d2 + d3 + (d3 >> 1);
  x[0] = b0 + b1;
  x[1] = e4 + (e7 >> 2);
  x[2] = b2 + (b3 >> 1);
  x[3] = e5 + (e6 >> 2);
  x[4] = b0 - b1;
  x[5] = e6 - (e5 >> 2);
  x[6] = (b2 >> 1) - b3;
  x[7] = (e4 >> 2) - e7;
}

template <class T>
[[gnu::always_inline]] inline void inverse8(T* y) {
  const T a0 = y[0] + y[4], a2 = y[0] - y[4], a4 = (y[2] >> 1) - y[6], a6 = y[2] + (y[6] >> 1);
  const T b0 = a0 + a6, b2 = a2 + a4, b4 = a2 - a4, b6 = a0 - a6;
  const T a1 = y[5] - y[3] - y[7] - (y[7] >> 1), a3 = y[1] + y[7] - y[3] - (y[3] >> 1);
  const T a5 = y[7] - y[1] + y[5] + (y[5] >> 1), a7 = y[3] + y[5] + y[1] + (y[1] >> 1);
  const T b1 = a1 + (a7 >> 2), b3 = a3 + (a5 >> 2), b5 = (a3 >> 2) - a5, b7 = a7 - (a1 >> 2);
  y[0] = b0 + b7;
  y[1] = b2 + b5;
  y[2] = b4 + b3;
  y[3] = b6 + b1;
  y[4] = b6 - b1;
  y[5] = b4 - b3;
  y[6] = b2 - b5;
  y[7] = b0 - b7;
}

template <class T>
inline void hadamard4(T& a, T& b, T& c, T& d) {
  const T s0 = a + b, s1 = c + d, d0 = a - b, d1 = c - d;
  a = s0 + s1;
  b = s0 - s1;
  c = d0 - d1;
  d = d0 + d1;
}

}  // namespace
}  // namespace h264
