/*
 * Checks the rate control by its numbers: the plan for a single picture, the mean over many, the
 * stuffing, and odd settings. The usual round is to announce or count the input, ask for a
 * picture's steering, then report the bits spent, and later plans depend on that history. Tests of
 * a single plan therefore build a new control for each case.
 */
#include "reencode/rate.h"

#include <gtest/gtest.h>

namespace h264 {
namespace {

// 102400 bits for a picture at 25 a second.
constexpr i32 kRate = 2'560'000, kBudget = kRate / 25, kMbs = 100;

SpsValues sps_with_rate(i64 bit_rate, int scale = 0) {
  SpsValues sps{};
  sps.vui_parameters_present_flag = sps.vui.vcl_hrd_parameters_present_flag = 1;
  sps.vui.vcl_hrd.bit_rate_scale = scale;
  // The header holds the rate in units of 1 << (6 + scale) bits, so lower bits are lost.
  sps.vui.vcl_hrd.bit_rate_value[0] = static_cast<i32>(bit_rate >> (6 + scale));
  return sps;
}

// The second case: 6400 bytes are 51200 bits, half of that is 25600, and a 64th more makes 26000.
TEST(ReencodeRate, PlansByTheRatioOfInputToOutput) {
  const struct {
    i64 input_rate;
    i32 type, bytes;
    i32 keeps, target, base, most, threshold;
  } kCases[] = {
      // The ratio stands at its limit of 256; saved bits add a 64th to the target.
      {4 * kRate, kPictureI, 64000, 0, 260000, 10, 28, 47},
      {4 * kRate, kPictureP, 6400, 0, 26000, 12, 30, 47},
      {4 * kRate, kPictureP, 64000, 0, 282032, 10, 28, 51},  // a large one gives less: 256 - 20
      {4 * kRate, kPictureB, 4500, 0, 13000, 22, 40, 128},   // 256 + 104
      {4 * kRate, kPictureB, 100, 1, kBudget >> 5, 0, 0, 128},
      {kRate / 2, kPictureP, 7900, 1, 104000, 0, 0, 128},  // 63 + 16
  };
  for (const auto& c : kCases) {
    ReencodeRateControl rate(25, kRate);
    SpsValues sps = sps_with_rate(c.input_rate);
    rate.announce_bit_rate(sps);
    const QpSteering s = rate.reencode_rc_picture_qp(c.type, false, kMbs, c.bytes);
    EXPECT_EQ(std::tuple(s.qp_mode, s.bit_budget, s.qp_delta_base, s.qp_delta_max, s.error_threshold),
              std::tuple(c.keeps, c.target, c.base, c.most, c.threshold))
        << c.bytes << " bytes";
  }
}

TEST(ReencodeRate, MeetsTheRateWhenPicturesMeetTheirTargets) {
  // The input is 10/7 of the budget, 18285 bytes a picture against 12800.
  constexpr int kFrames = 2700, kBytes = kBudget / 8 * 10 / 7;
  ReencodeRateControl rate(25, kRate);
  i64 bits = 0;
  for (int i = 0; i < kFrames; ++i) {
    rate.count_input(kBytes);
    const QpSteering s = rate.reencode_rc_picture_qp(kPictureP, false, kMbs, kBytes);
    // A kept picture costs its input size, any other exactly its target. The mean must then come
    // within 0.5% of the budget, with no stuffing.
    const i64 spent = s.qp_mode ? 8 * kBytes : s.bit_budget;
    EXPECT_EQ(rate.reencode_rc_update(kPictureP, false, 0, spent, 0), 0);
    bits += spent;
  }
  EXPECT_NEAR(double(bits) / kFrames / kBudget, 1, 0.005);
}

TEST(ReencodeRate, GivesPicturesWithoutASizeAShareOfTheBudget) {
  ReencodeRateControl rate(1001, kRate + 31);  // taken as 25 frames a second, and rounded
  const i64 first_field = rate.reencode_rc_picture_qp(kPictureP, true, kMbs, 0).bit_budget;
  // Half of 76800 + 12800, as a field is half a picture: 44800. A B field without a size gets the
  // same.
  EXPECT_EQ(first_field, (3 * kBudget / 4 + 2 * kBudget / 16) / 2);
  EXPECT_EQ(rate.reencode_rc_picture_qp(kPictureB, true, kMbs, -3).bit_budget, first_field);
}

TEST(ReencodeRate, BelievesSettingsOfSlowMotion) {
  // 1000 is still believed, while the 1001 above isn't.
  for (int frame_rate : {120, 400, 1000})
    EXPECT_EQ(ReencodeRateControl(frame_rate, kRate).frame_seconds(), 1.0 / frame_rate);
}

TEST(ReencodeRate, StuffsSlowPicturesButNotEndlessOnes) {
  const auto stuffed_bits = [](double frame_rate) {
    ReencodeRateControl rate(25, kRate);
    rate.reset(frame_rate);
    i64 sum = 0;
    for (int i = 0; i < 1000; ++i) {
      rate.reencode_rc_picture_qp(kPictureP, false, kMbs, 10);
      // The update returns bytes of stuffing, which must be reported through spend as well.
      const i64 bits = 8 * rate.reencode_rc_update(kPictureP, false, 0, 80, 0);
      rate.spend(bits);
      sum += bits;
    }
    return double(sum) / 1000;
  };
  // At half a picture a second each one lasts two seconds, so nearly two seconds' worth of bits is
  // stuffed.
  EXPECT_NEAR(stuffed_bits(0.5) / kRate, 2, 0.05);
  EXPECT_EQ(stuffed_bits(1e-9), 0);
}

TEST(ReencodeRate, TakesRatesOfZero) {
  ReencodeRateControl rate(25, 0);
  rate.reset(0);
  SpsValues sps = sps_with_rate(i64{1} << 40, 15);
  rate.announce_bit_rate(sps);
  // The input's value was 1 << 19. Zero can't be written, since the syntax codes this value less
  // 1.
  EXPECT_EQ(sps.vui.vcl_hrd.bit_rate_value[0], 1);
  rate.count_input(14'000'000);
  EXPECT_EQ(rate.reencode_rc_picture_qp(kPictureI, false, kMbs, 14'000'000).qp_delta_max, 28);
}

}  // namespace
}  // namespace h264
