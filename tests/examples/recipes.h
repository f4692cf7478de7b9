/* The functions of docs/recipes.md. The build puts this in front of them, so both must agree. */
#pragma once

#include "h264outvideo/h264outvideo.h"

#ifdef __cplusplus
extern "C" {
#endif

void use_constant_rate(OutVideoSettings* s, int32_t bits_per_second);
void use_short_delay(OutVideoSettings* s);
/* Runs put_clip once for each pass, so it must feed the same pictures each time. It returns 0 on
   success. */
int code_twice(EncoderHandle* encoder, OutputStream* draft, OutputStream* out,
               int (*put_clip)(EncoderHandle*));
void use_muxer(OutVideoSettings* s);
int is_key_frame(const uint8_t* sample, uint32_t size);
/* The program that uses the recipes defines this one; recipes_test.cpp collects the values in a
   list. */
void close_sample(OutputStream* stream, uint32_t bytes, int64_t dts, int64_t pts);
int32_t muxer_aux_info(OutputStream* stream, uint32_t offset, uint32_t id, void* data, uint32_t size);
int put_with_captions(EncoderHandle* encoder, InputVideoFrame* frame, const uint8_t* triples, uint8_t count);
void use_rgb(OutVideoSettings* s);
int put_rgba(EncoderHandle* encoder, uint8_t* pixels, uint32_t width, uint32_t height);
/* frame is the picture's place in display order, though the compressed pictures are passed in
   coded order. */
int put_compressed(EncoderHandle* encoder, ReencodeMode mode, const uint8_t* bytes, int32_t size,
                   uint32_t frame);

#ifdef __cplusplus
}
#endif
