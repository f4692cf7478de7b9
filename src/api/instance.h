// The record behind a host's EncoderHandle, and the parts of a session that the exported functions share.
#pragma once

#include <string>

#include "api/output.h"
#include "runtime/module.h"

namespace h264 {

// The way that a frame takes, by its side information. Those of compressed input have their modes' numbers.
enum class InputRoad { None, PassThrough, ExtractSei, Transrate, Ordinary, Precoded };

}  // namespace h264

// Named by the public header, so it lives outside the namespace.
struct EncoderHandle {
  EncoderHandle(const h264::PrinterTable& table);

  const h264::PrinterTable printers;
  h264::CVideoEncoderAVC encoder;
  h264::StdVideoCallback callback;

  h264::EncSettings settings{};  // as the session began; the callback has a copy
  h264::PictureFormat format{};
  h264::SettingsLinks links{};
  h264::AlignedBuffer<h264::u8> stat_in, stat_out;  // two-pass statistics

  h264::OutputSession session;

  // Given with a frame and kept until they are replaced.
  PreviewFrame* source_preview = nullptr;
  PreviewFrame* recon_preview = nullptr;
  const FrameUserInfo* user_info = nullptr;
  h264::i32 frame_tag = 0;

  const ChapterEntry* chapters = nullptr;
  h264::i64 field_offset = 0;  // fields that the host asked to skip
  h264::InputRoad last_road = h264::InputRoad::None;
  h264::i32 fullness_units = 0;
  bool flushed = false;  // everything was delivered since the last accepted frame

  h264::ModuleLoader config_module;
};

namespace h264 {

inline constexpr char kProductName[] = "Tarnwell (Keystone)";
// What hosts and streams are told. It stays as it is: releases are counted in CMakeLists.txt.
inline constexpr char kVersion[] = "10.5.18.6517";
inline constexpr char kPlatform[] = "TWPLATFORM_X64";

// Starts the encoder with the settings of the handle. Returns what h264OutVideoInit does.
int start_encoder(EncoderHandle& handle);

void print_session_summary(EncoderHandle& handle, bool aborted);

}  // namespace h264
