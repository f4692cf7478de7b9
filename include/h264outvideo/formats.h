/* The 138 formats of input pictures and previews, by their fourcc.
 *
 * Samples are listed in the order of their addresses, bit fields from the lowest bit up. Words have their
 * lower byte first unless said otherwise. Rows may begin at any address. A is alpha, x is unused: the encoder
 * ignores both. nn is a depth of 09 to 16 bits, held in the low bits of a 16-bit word; \n is one byte with
 * the depth.
 *
 * Planar YUV       Y, U, V                Y, V, U
 *   4:2:0          I420 IYUV X0nn         YV12 W0nn
 *                  IMC3 IMC4              IMC1 IMC2
 *   4:2:2          I422 X2nn              YV16 W2nn
 *   4:4:4          I444 X4nn              YV24 W4nn
 *   4:1:1                                 411P
 *   one U and V for 4 x 2 pixels          410P
 *   for 4 x 4      YUV9                   YVU9
 *   4:1:1 with a Y for 2 pixels           211P
 * In one buffer the planes follow each other, and the chroma stride shrinks with the chroma's width. The IMC
 * formats keep the luma stride: the chroma planes of IMC1 and IMC3 begin at multiples of 16 rows, those of
 * IMC2 and IMC4 lie side by side. A negative stride negates the planes' offsets too, which puts the chroma
 * before the luma: hand over the planes of an upside-down picture one by one.
 *
 * A plane of Y, and one of pairs U V
 *   NV12 NV24      4:2:0 and 4:4:4, 8 bits; NV21 is NV12 with pairs V U
 *   010P 210P      4:2:0 and 4:2:2, 10 bits at the bottom of a word
 *   P016 P216      the same with 16 bits; so are P010 and P210, whose 10 bits are at the top
 *
 * Packed YUV
 *   YUY2 YUYV YuYv   bytes Y U Y V          YVYU   Y V Y U
 *   UYVY UyVy        bytes U Y V Y          VYUY   V Y U Y
 *   Y211             bytes Y U Y V for 4 pixels
 *   Y216 Y210        words Y U Y V; Y210 has 10 bits at the top
 *   v216             words U Y V Y
 *   v210             U Y V Y in fields of 10 bits, three in 32 bits: 16 bytes for each started 6 pixels
 *   Y411 Y41P        bytes U0 Y0 V0 Y1 U4 Y2 V4 Y3 Y4 Y5 Y6 Y7
 *   CLJR             32 bits: V 6, U 6, four Y of 5
 *   AYUV VUYA        bytes as named
 *   Y410             32 bits: U 10, Y 10, V 10, A 2
 *   Y416             words U Y V A
 *   Y32F             floats V U Y A; Y from 0 to 1, U and V from -0.5 to 0.5
 *   GRAY, " Ynn"     Y alone; previews too need an even width
 *
 * RGB
 *   BGRA R32C        bytes B G R A          BGR4   B G R x
 *   ARGB argb        bytes A R G B          RGBA   R G B x
 *   BGR3 R24C        bytes B G R            RGB3   R G B
 *   R555 R565        16 bits: B 5, G 5 or 6, R 5
 *   AR10 AB10        32 bits: A 2, then R G B (AR10) or B G R (AB10) of 10
 *   DPX\x0a          the fields of AR10 with the highest byte first
 *   b64a             words B G R A
 *   B32F             floats B G R A, from 0 to 1
 *   R24P R27P R30P R33P R36P R39P R42P R45P R48P   planes R, G, B of 8 to 16 bits
 *
 * CIE X'Y'Z'
 *   XYZ\x08 XYZ\x0c  bytes, or words of 12 bits, X Y Z
 *   PXY\n            planes X, Y, Z of 8 to 16 bits
 * Set convert_pixel_range to 1 for these. They become sRGB with the primaries of BT.709, whatever
 * colour_primaries says.
 *
 * Sizes. Width and height are even. The width is a multiple of 4 for 411P, 410P, 211P, Y211, CLJR, YUV9 and
 * YVU9, the height too for the last two; Y411 and Y41P need a width that is a multiple of 8. A size that the
 * format can't have is refused with "color space isn't supported".
 * An odd size is rounded down first, and only then are the planes and the default stride of one buffer found.
 * So hand over such a picture plane by plane, or with its stride where the format has a single plane.
 *
 * The default stride, in one buffer, is that of tight rows; for v210 it is rounded up to 128 bytes.
 *
 * Range of input. With convert_pixel_range 0, input in BGRA, ARGB, BGR3, BGR4, R555, R565, B32F, YuYv and
 * UyVy has full range, and all other input has video range (16 to 235 at 8 bits). That includes RGBA, RGB3
 * and the other RGB formats: where their samples go from 0 to 255, set convert_pixel_range to 1.
 *
 * Range of previews. R24C, R32C, argb, YuYv and UyVy get video range, and the other RGB formats but B32F full
 * range. The rest take the stream's samples as full range, so YUV keeps the range that it has. The source
 * preview counts as a stream of video range, and all previews use BT.709. */
#ifndef H264OUTVIDEO_FORMATS_H
#define H264OUTVIDEO_FORMATS_H

#include <stdint.h>

/* H264_FOURCC('I', '4', '2', '0') */
#define H264_FOURCC(a, b, c, d)                                                          \
  ((uint32_t)(uint8_t)(a) | (uint32_t)(uint8_t)(b) << 8 | (uint32_t)(uint8_t)(c) << 16 | \
   (uint32_t)(uint8_t)(d) << 24)

#endif
