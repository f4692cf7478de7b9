// Every kind of stream that the encoder writes, as rows of settings.
#pragma once

#include <ostream>

#include "api/host_support.h"
#include "referee/stream_reader.h"

namespace test_matrix {

enum Structure { kFrames = 0, kFieldPictures = 1, kMbaff = 2 };

struct Row {
  const char* name;
  int preset;
  Structure structure;
  test_host::Clip clip;
  int frames;
  test_host::Fields fields;
  // What the stream must show beyond its profile, size and structure; null: nothing more.
  bool (*expect)(const std::vector<referee::AccessUnit>&) = nullptr;

  OutVideoSettings settings() const;
};

const std::vector<Row>& rows();
inline void PrintTo(const Row& row, std::ostream* out) { *out << row.name; }

}  // namespace test_matrix
