// A small picture in coding, for the tests of motion prediction and search.
#pragma once

#include <memory>
#include <random>
#include <vector>

#include "analysis/analysis.h"
#include "analysis/mv_cost.h"
#include "transform/quant_tables.h"

namespace h264 {

enum class Structure { Frame, TopField, BottomField, Mbaff };

struct MotionScene {
  Structure structure = Structure::Frame;
  int slice_type = kSliceP;
  int chroma_format = 1;
  int references[2] = {1, 0};       // frames; in field pictures fields
  int mb_width = 6, mb_height = 6;  // macroblocks of a frame
  int first_mb = 0;
};

// Owns everything that a macroblock context points to. References are random, but smooth enough for a
// search to find its way; the source is the first one moved by kShiftX, kShiftY, every other 8x8 block a
// little further, with some noise.
template <class Pel>
class MotionFixture {
 public:
  static constexpr int kDepth = sizeof(Pel) == 1 ? 8 : 10;
  static constexpr int kShiftX = 5, kShiftY = -6;

  explicit MotionFixture(const MotionScene& scene, u32 seed = 1);
  ~MotionFixture();

  // Gives the macroblocks of this picture and of the co-located one random kinds, references and vectors.
  void randomize_records();
  void randomize_weights();

  // Applies the settings and starts the slice. Call it again after changing them.
  void start_slice();
  // Positions the context and prepares it for the evaluators as the mode decision does.
  void begin(int mb_addr, int field_mb = -1);

  MbEncoderContext<Pel>& ctx() { return *ctx_; }
  // Sample of a reference as the current macroblock sees it: clause 8.4.2.2 clamps positions to the picture.
  int sample(const DpbPicture& picture, int plane, int x, int y) const;

  int random(int low, int high) { return std::uniform_int_distribution<int>(low, high)(rng); }
  bool is_field() const {
    return scene.structure == Structure::TopField || scene.structure == Structure::BottomField;
  }
  int mb_count() const { return scene.mb_width * scene.mb_height >> is_field(); }

  MotionScene scene;
  std::mt19937 rng;
  SpsValues sps{};
  PpsRecord pps{};
  PlaneGeometry luma, chroma, mb_map;
  CodingContext coding;
  std::unique_ptr<QuantTables> quant = std::make_unique<QuantTables>();
  EncFrameContext frame;
  SliceEncoder slice;
  std::vector<MbRecord> records;

 private:
  static constexpr int kPictures = 5;  // references, and the picture itself
  struct Planes {
    std::vector<Pel> samples[3], weighted;
    std::vector<MbMotionRecord> motion[3];  // of the frame and its fields
  };
  const PlaneGeometry& geometry(int plane) const { return plane ? chroma : luma; }
  Pel* origin(std::vector<Pel>& samples, int plane);
  void draw(Planes& planes);
  void pad(std::vector<Pel>& samples, int plane);
  void make_picture(int index);
  void fill_lists();

  Planes planes_[kPictures];
  DpbPicture pictures_[kPictures][3];  // frame, top field, bottom field
  std::unique_ptr<MbEncoderContext<Pel>> ctx_;
};

}  // namespace h264
