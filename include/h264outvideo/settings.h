/* The settings record of the encoder. h264OutVideoDefaultSettings fills it for a preset and a picture format,
 * the host changes what it likes, and h264OutVideoChkSettings checks and corrects it.
 *
 * The record is a binary interface of 8316 bytes, little-endian and aligned to 4 bytes. A field is off at 0,
 * and a flag comes back from a check as 0 or 1. Reserved bytes stay 0. A comment gives a field's range last.
 * settings_fields.h lists the fields as a table. */
#ifndef H264OUTVIDEO_SETTINGS_H
#define H264OUTVIDEO_SETTINGS_H

#include <stddef.h>
#include <stdint.h>

/* Eight-byte fields are aligned to 4 bytes: read and write them by value, never through a pointer. */
typedef double H264F64 __attribute__((aligned(4)));
typedef int64_t H264I64 __attribute__((aligned(4)));

typedef struct OutVideoSettings {
  /* Coding core. */

  /* Profile index: 0 Baseline, 1 Main, 2 Extended, named "Baseline" in messages, 3 High, 4 High 10, 5 High
   * 4:2:2; 0..5. */
  int32_t profile_id;
  /* Level times ten: 10, 16 (level 1b), 11, 12, 13, 20, 21, 22, 30, 31, 32, 40, 41, 42, 50, 51, 52; 100 =
     choose the level automatically. 60, 61 and 62 are refused. */
  int32_t level_id;
  /* Maximum distance between I pictures, in frames; 1 makes an intra-only stream; 0..300. */
  int32_t idr_interval;
  /* Number of consecutive B pictures plus one (1 = no B pictures); 0 is read as 1; 1..11 (Baseline: 1). */
  int32_t reordering_delay;
  uint8_t reserved_010[4];
  /* Picture structure: 0 progressive, 1 field pictures, 2 MBAFF. */
  int32_t interlace_mode;
  /* Picture width in pixels. */
  int32_t def_horizontal_size;
  /* Picture height in lines. */
  int32_t def_vertical_size;
  /* Frames per second. */
  H264F64 frame_rate;
  /* Reference frames kept; 0..16. */
  int32_t num_reference_frames;
  /* Motion search range in pixels; 0 switches motion refinement off; 0..8191. */
  int32_t search_range;
  /* Flag: rate-distortion optimised decisions, in the mode chosen by fast_rd_optimization. */
  int32_t use_rd_optimization;
  /* Upper limit of active list-0 references; 0 = no limit; 0..31. */
  int32_t max_l0_active;
  /* Upper limit of active list-1 references; 0 = no limit; 0..31. */
  int32_t max_l1_active;
  /* Quantiser of I pictures in constant-quantiser mode; 0..51. */
  int32_t quant_pI;
  /* Quantiser of P pictures in constant-quantiser mode; 0..51. */
  int32_t quant_pP;
  /* Quantiser of B pictures in constant-quantiser mode; 0..51. */
  int32_t quant_pB;

  /* Rate control and hypothetical reference decoder. */

  /* 0 constant bit rate, 1 constant quantiser, 2 variable bit rate, 3 target quality, 4 fixed-size intra-
     only coding; 0..4. */
  int32_t bit_rate_mode;
  /* CPB size: bytes when vbv_buffer_units is 0, bits otherwise; 0..268435454 when vbv_buffer_units is 0,
     else 0..2147483647. */
  int32_t bit_rate_buffer_size;
  /* Average bit rate, bits per second; 1..2147483647. */
  int32_t bit_rate;
  /* Peak bit rate, bits per second; made equal to bit_rate in constant-bit-rate mode; 1..2147483647. */
  int32_t max_bit_rate;
  /* 0: 16x16 partitions only; 1: sub-block partitions as well; 0..1. */
  int32_t inter_search_shape;
  /* 0 CAVLC, 1 CABAC; 0..1 (Baseline: 0). */
  int32_t entropy_coding_mode;
  /* Hadamard transform mode; 0..2. */
  int32_t use_hadamard_transform;
  /* Sample aspect ratio, horizontal; -1 = not set; -1..65535, 0 excluded. */
  int32_t sar_width;
  /* Sample aspect ratio, vertical; -1 = not set; -1..65535, 0 excluded. */
  int32_t sar_height;
  /* VUI video_format; -1 = derived from the frame rate and height when the frame rate is set; -1..5. */
  int32_t video_format;
  /* VUI video_full_range_flag 0 or 1; 2 = 1 when convert_pixel_range is 2 or 4, else 0; 0..2. */
  int32_t video_full_range;
  /* VUI timing: time units per tick, set from frame_rate; 1..270000000. */
  int32_t num_units_in_tick;
  /* VUI timing: time units per second, set from frame_rate; 1..27000000. */
  int32_t time_scale;
  /* Free part of the CPB at the start, in percent or bits; with vbv_buffer_units 2 the filled part. */
  int32_t vbv_buffer_fullness;
  /* Free part of the CPB that rate control aims at, in the same unit. */
  int32_t vbv_buffer_fullness_trg;
  /* 0: fullness in percent and bit_rate_buffer_size in bytes; 1: fullness in bits; 2: fullness in 90 kHz
     clock ticks (sizes in bits for 1 and 2); 0..2. */
  int32_t vbv_buffer_units;
  /* Initial CPB removal delay of the buffer model. */
  int32_t cpb_removal_delay;
  uint8_t reserved_08c[12];
  /* HRD bit_rate_scale; 0 = chosen by the library. */
  int32_t bit_rate_scale;
  /* HRD cpb_size_scale; 0 = chosen by the library. */
  int32_t cpb_size_scale;
  /* Maximum coded picture size for picture types I, P, B and B used as reference; 0 = no limit. */
  int32_t max_frame_size[4];
  /* Flag: keep the HRD buffer model and write HRD parameters. */
  int32_t hrd_maintain;
  /* Minimum coded picture size per picture type, as for max_frame_size; 0 = none; 0..max_frame_size of the
     same type. */
  int32_t min_frame_size[4];
  /* Flag: apply the minimum sizes. */
  int32_t use_min_frame_size;
  /* Checked, but without effect. */
  int32_t smooth_factor;
  /* Flag: preview of the buffer fullness. Brings at least 3 seconds of buffering and 2 of
     encoding_buffering: switch it off for a short delay. */
  int32_t hrd_preview;

  /* Cropping and loop filter. */

  /* Crop on the left, in pixels; -1 = not set. When all four are -1 the library crops automatically; when any
     is set the picture size and all four offsets are checked. */
  int32_t frame_crop_left_offset;
  /* Crop on the right. */
  int32_t frame_crop_right_offset;
  /* Crop at the top. */
  int32_t frame_crop_top_offset;
  /* Crop at the bottom. */
  int32_t frame_crop_bottom_offset;
  /* When non-zero, explicit weighted-prediction tables are built for num_reference_frames entries of list 0
     (and of list 1 in B pictures) instead of the active entries only. */
  int32_t wp_all_references;
  uint8_t reserved_0e4[28];
  /* 0 switches the loop filter off; 0..1. */
  int32_t use_deblocking_filter;
  /* Loop-filter alpha and C0 offset; -6..6. */
  int32_t deblocking_alphaC0_offset;
  /* Loop-filter beta offset; -6..6. */
  int32_t deblocking_beta_offset;
  uint8_t reserved_10c[12];
  /* Adaptive filter strength; 0 = off. */
  int32_t adaptive_deblocking;
  uint8_t reserved_11c[1520];

  /* Preset, pulldown and video signal. */

  /* Preset id (older video-type codes are mapped to preset ids by the library); 0..135. */
  int32_t video_type;
  /* Pulldown mode; 0 = none, 6 = as H264_FRAME_PIC_STRUCT says for each frame. Modes 1, 2, 4 and 5 need a
     frame rate of 29.97, 30, 59.94 or 60; 0..8; only 0 when interlace_mode is 1. */
  int32_t video_pulldown_flag;
  uint8_t reserved_714[120];
  /* Flag: VUI overscan_appropriate_flag. */
  int32_t overscan_appropriate;
  /* VUI colour_primaries; 0..22. */
  int32_t colour_primaries;
  /* VUI transfer_characteristics; 16 (PQ) and 18 (HLG) need 10-bit samples; 0..18. */
  int32_t transfer_characteristics;
  /* VUI matrix_coefficients; 0..11. */
  int32_t matrix_coefficients;
  /* Flag: always signal the sample aspect ratio as Extended_SAR instead of a predefined aspect_ratio_idc. */
  int32_t extended_sar;
  uint8_t reserved_7a0[260];
  /* What is written beside the pictures: 0 nothing, 1 SEI, 2 parameter sets and SEI, 3 parameter sets; raised
     to 2 when write_seq_end_code is set; 0..3. */
  int32_t stream_type;
  uint8_t reserved_8a8[28];
  /* Luma sample depth in bits; 1..10; at most 8 below High 10. */
  int32_t bit_depth_luma;
  /* Chroma sample depth in bits; 1..10; at most 8 below High 10. */
  int32_t bit_depth_chroma;
  /* 1 4:0:0 (turned into 2 before any stage), 2 4:2:0, 3 4:2:2, 4 4:4:4.
     Every profile takes 2, High 4:2:2 also 3. */
  int32_t chroma_format;
  uint8_t reserved_8d0[48];

  /* Stream syntax and SEI. */

  /* PPS initial quantiser (the stream carries the value minus 26); 0..51. */
  int32_t pic_init_qp;
  /* PPS initial SP/SI quantiser; 0..51. */
  int32_t pic_init_qs;
  /* VUI bit mask: bit 0 writes VUI, bit 7 NAL HRD parameters, bit 8 VCL HRD parameters; bits 1 to 6, 9 and
     10 select further VUI parts. With the whole mask 0, NAL HRD parameters are still written. Bits
     7 and 8 are cleared when hrd_maintain is 0; 0..2047. */
  uint32_t vui_presentation;
  /* Flag: write access-unit delimiters. */
  int32_t write_au_delimiters;
  /* Write end-of-sequence and end-of-stream NAL units; 0..2. */
  int32_t write_seq_end_code;
  /* Time codes in the picture timing SEI: 0 none, 1 yes, 2 always in full; 0..2. */
  int32_t write_timestamps;
  /* Frame number of the first picture: time codes and time stamps begin there. 10:00:00:00 at 25 frames per
     second is 900000. */
  int32_t timestamp_offset;
  /* Flag: the frame rate is not a whole number; set with the frame rate. */
  int32_t non_integer_rate;
  /* Flag: write the SEI payloads of an access unit in one SEI NAL unit. */
  int32_t write_single_sei;
  /* Flag: repeat the sequence parameter set. */
  int32_t write_seq_par_set;
  /* Picture parameter set repetition mode; 0..2. */
  int32_t write_pic_par_set;
  /* Log2 of the picture-order-count wrap; 4..16 and at least the minimum for reordering_delay. */
  int32_t log2_max_poc;
  /* Log2 of the frame_num wrap; 0 = derived; 0 or 4..16. */
  int32_t log2_max_frame_num;
  /* Picture-order-count type; 0 or 2; 0 with B pictures. */
  int32_t pic_order_cnt_type;
  /* Flag: PPS bottom_field_pic_order_in_frame_present_flag. */
  int32_t bottom_field_pic_order;
  /* Flag: VUI fixed_frame_rate_flag. */
  int32_t fixed_frame_rate;
  /* Flag: the VUI num_units_in_tick is written doubled. */
  int32_t double_units_in_tick;
  /* Frame-packing arrangement SEI mode; 0 = none; 0..5. */
  int32_t frame_packing_arrangement_mode;
  /* Product-information user data mode; 0..2. */
  int32_t stream_creation_product_info;
  /* Flag: picture timing SEI; forced to 1 when NAL HRD parameters are written. */
  int32_t write_pic_timing_sei;
  /* Settings-information SEI mode; 0..2. */
  int32_t write_settings_info;
  /* Flag: SPS gaps_in_frame_num_value_allowed_flag. */
  int32_t frame_num_gaps_allowed_flag;
  /* Bit flags handed unchanged to the encoder. */
  uint32_t custom_bit_flags;
  /* Flag: normalise decoding timestamps. */
  int32_t normalize_dts;
  struct {
    /* SMPTE 2086 display primaries, x of entries 0 to 2; -1 = not set; -1..50000. */
    int32_t display_primaries_x[3];
    /* Display primaries, y of entries 0 to 2; -1 = not set; -1..50000. */
    int32_t display_primaries_y[3];
    /* White point x; -1 = not set; -1..50000. */
    int32_t white_point_x;
    /* White point y; -1 = not set; -1..50000. */
    int32_t white_point_y;
    /* Maximum luminance; -1 = not set; -1..4294967295. */
    H264I64 max_display_mastering_luminance;
    /* Minimum luminance; -1 = not set; -1..the maximum luminance. */
    H264I64 min_display_mastering_luminance;
  } mastering_display_metadata;
  struct {
    /* Content light level SEI, maximum; -1 = not set; -1..65535. */
    int32_t max_content_light_level;
    /* Content light level SEI, maximum picture average; -1 = not set; -1..65535. */
    int32_t max_pic_average_light_level;
  } content_light_level;
  uint8_t reserved_998[380];

  /* Coding tools, quantiser limits and threading. */

  /* Scene-change detection on/off; 0..1. */
  int32_t vcsd_mode;
  uint8_t reserved_b18[4];
  /* Flag that the presets set together with slice_arg; without effect by itself. */
  int32_t slice_mode;
  /* Number of slices per picture; 0..number of macroblock rows. */
  int32_t slice_arg;
  /* Flag: B pictures may serve as references. */
  int32_t b_slice_reference;
  /* Flag: pyramid coding of B pictures. */
  int32_t b_slice_pyramid;
  /* Chroma quantiser offset for Cb; -51..51 (Baseline: -12..12). */
  int32_t cb_offset;
  /* Chroma quantiser offset for Cr; -51..51 (Baseline: -12..12). */
  int32_t cr_offset;
  /* Sub-pel motion estimation mode; 0..3. */
  int32_t me_subpel_mode;
  /* Flag: weighted prediction in P pictures. */
  int32_t me_weighted_p_mode;
  /* Flag: weighted bi-prediction in B pictures. */
  int32_t me_weighted_b_mode;
  /* Fast intra decision mode; 0..2. */
  int32_t enable_fast_intra_decisions;
  /* Fast inter decision mode; 0..2. */
  int32_t enable_fast_inter_decisions;
  /* Picture aspect ratio, horizontal; -1 = not set; -1..1024, 0 excluded. */
  int32_t pic_ar_x;
  /* Picture aspect ratio, vertical; -1 = not set; -1..1024, 0 excluded. */
  int32_t pic_ar_y;
  /* Quality measurement: 0 none, 1 PSNR, 2 SSIM, 3 both; 0..3. */
  int32_t calc_quality;
  /* Cap on the processor features used, 0 = all that the processor offers; 0..9. */
  int32_t cpu_opt;
  /* Number of worker threads; 0 = one for each processor; 0..256. */
  int32_t num_threads;
  /* Flag: live operation of rate control. The delay comes from hrd_preview, buffering, reordering_delay and
     vcsd_mode. */
  int32_t live_mode;
  /* Input buffering, in seconds; 0..30. */
  int32_t buffering;
  /* Lowest quantiser; 0..max_quant. */
  int32_t min_quant;
  /* Highest quantiser; 0..51. */
  int32_t max_quant;
  /* Maximum slice size. */
  int32_t max_slice_size;
  uint8_t reserved_b70[12];
  /* Encoding buffering, in seconds; 0..buffering. */
  int32_t encoding_buffering;
  uint8_t reserved_b80[4];
  /* Adaptive intra refresh mode; 0..4. */
  int32_t air_mode;
  /* Flag: the encoding loop runs on its own thread; required by B pictures, scene detection, buffering,
     parallel pictures and the HRD preview. */
  int32_t detach_thread;
  /* Flag: PPS constrained_intra_pred_flag. */
  int32_t constrained_intra_pred;
  /* Adaptive intra refresh split frequency; 0..64. */
  int32_t air_split_frequency;
  /* Quantiser offset of refreshed macroblocks; -10..10. */
  int32_t air_qp_offset;
  /* Ranges of the input and of the stream: 0 = the fourcc's (formats.h) to video, 1 = full to video,
     2 = video to full, 3 = both video, 4 = both full; 0..4. */
  int32_t convert_pixel_range;
  /* Deinterlacing of the input, with any interlace_mode: 1 = the top field alone, 2 = the bottom field alone,
     3 = neighbouring rows blended, 0 and 4 = none; 0..4. */
  int32_t deinterlacing_mode;
  /* Pictures coded in parallel; 0 = as the number of threads suggests; 0..8. */
  int32_t num_parallel_pics;
  uint8_t reserved_ba4[1120];

  /* Picture-group structure and motion search. */

  /* Minimum distance between I pictures; 1..idr_interval (1..2147483647 when idr_interval is 0 or less). */
  int32_t min_idr_interval;
  /* Flag: adaptive number of B pictures. */
  int32_t adaptive_b_frames;
  /* IDR period counted in I-picture intervals (idr_frequency times idr_interval frames between IDR
     pictures); 0 = no periodic IDR pictures. */
  int32_t idr_frequency;
  /* 0 top field first, 1 bottom field first; 0..1. */
  int32_t field_order;
  /* Picture-group flag, beside isolated_gops. */
  int32_t gop_flag;
  /* Flag: isolated picture groups; excludes leading_b_frames. */
  int32_t isolated_gops;
  /* Flag: leading B pictures; needs B pictures and no isolated_gops. */
  int32_t leading_b_frames;
  uint8_t reserved_1020[4];
  uint8_t reserved_1024[184];
  /* Flag: fast multi-reference motion estimation. */
  int32_t fast_multi_ref_me;
  /* Flag: fast sub-block motion estimation. */
  int32_t fast_sub_block_me;
  /* Flag: motion vectors may point outside the picture. */
  int32_t out_of_picture_mvs;
  /* Reference list constraint mode; 0..2. */
  int32_t constrained_ref_list;
  /* Motion search pattern; 0..4. */
  int32_t motion_search_pattern;
  uint8_t reserved_10f0[380];

  /* Intra prediction masks. Bit 0 allows the block size; bits 1 to 4 (16x16) or 1 to 9 (8x8 and 4x4) switch
     off the prediction modes 0 to 3 or 0 to 8. DC prediction always stays available. The first four govern
     intra pictures, the others intra macroblocks of inter pictures. */

  /* 16x16 intra mask. */
  uint32_t enable_intra_big;
  /* 8x8 intra mask. */
  uint32_t enable_intra_8x8;
  /* 4x4 intra mask. */
  uint32_t enable_intra_4x4;
  /* Flag: PCM macroblocks. */
  int32_t enable_intra_pcm;
  /* 16x16 intra mask in inter pictures. */
  uint32_t enable_inter_big;
  /* 8x8 intra mask in inter pictures. */
  uint32_t enable_inter_8x8;
  /* 4x4 intra mask in inter pictures. */
  uint32_t enable_inter_4x4;
  /* Flag: PCM macroblocks in inter pictures. */
  int32_t enable_inter_pcm;
  uint8_t reserved_128c[368];

  /* Decision, quantisation and pre-processing. */

  /* Rate-distortion decision mode, used when use_rd_optimization is set; 0..2. */
  int32_t fast_rd_optimization;
  /* Quantisation optimisation mode; 0..2. */
  int32_t quant_mode;
  /* Film-grain optimisation mode; 0..2. */
  int32_t grain_mode;
  /* Film-grain optimisation strength; 0..100. */
  int32_t grain_opt_strength;
  uint8_t reserved_140c[360];
  /* Adaptive-quantisation strengths (the first three: luma, contrast, complexity masking). */
  int32_t adaptive_quant_strength[8];
  /* Luma denoising strength; 0..100. */
  int32_t denoise_strength_y;
  /* Chroma denoising strength; 0..100. */
  int32_t denoise_strength_c;
  /* Black level normalisation; 0..2^min(bit_depth_luma,
     bit_depth_chroma) - 1. */
  int32_t black_norm_level;
  /* Pulse reduction strength; 0..10. */
  int32_t pulse_reduction;
  uint8_t reserved_15a4[508];

  /* Auxiliary pictures and scaling matrices. */

  /* SPS extension aux_format_idc; -1 = no auxiliary pictures; -1..3. */
  int32_t aux_format_idc;
  /* Sample depth of the auxiliary pictures; 0..10. */
  int32_t bit_depth_aux;
  /* Flag: SPS extension alpha_incr_flag. */
  int32_t alpha_incr_flag;
  /* SPS extension alpha_opaque_value. */
  int32_t alpha_opaque_value;
  /* SPS extension alpha_transparent_value. */
  int32_t alpha_transparent_value;
  uint8_t reserved_17b4[400];
  /* Flag: scaling matrices on. */
  int32_t use_scaling_matrix;
  /* One flag per scaling list, in the list order below. */
  int32_t scaling_list_present[8];
  /* 4x4 list, intra luma, in raster order, as all lists. */
  uint8_t intra_y_4x4_scaling_list[16];
  /* 4x4 list, intra Cb. */
  uint8_t intra_cb_4x4_scaling_list[16];
  /* 4x4 list, intra Cr. */
  uint8_t intra_cr_4x4_scaling_list[16];
  /* 4x4 list, inter luma. */
  uint8_t inter_y_4x4_scaling_list[16];
  /* 4x4 list, inter Cb. */
  uint8_t inter_cb_4x4_scaling_list[16];
  /* 4x4 list, inter Cr. */
  uint8_t inter_cr_4x4_scaling_list[16];
  /* 8x8 list, intra luma. */
  uint8_t intra_y_8x8_scaling_list[64];
  /* 8x8 list, inter luma. */
  uint8_t inter_y_8x8_scaling_list[64];
  uint8_t reserved_1a48[1588];
} OutVideoSettings;

#ifdef __cplusplus
#define H264_STATIC_ASSERT static_assert
#else
#define H264_STATIC_ASSERT _Static_assert
#endif

H264_STATIC_ASSERT(sizeof(OutVideoSettings) == 8316, "the record has a fixed size");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, level_id) == 0x004, "moved field");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, frame_rate) == 0x020, "moved field");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, bit_rate_mode) == 0x048, "moved field");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, hrd_preview) == 0x0CC, "moved field");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, frame_crop_left_offset) == 0x0D0, "moved field");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, use_deblocking_filter) == 0x100, "moved field");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, video_type) == 0x70C, "moved field");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, stream_type) == 0x8A4, "moved field");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, chroma_format) == 0x8CC, "moved field");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, vui_presentation) == 0x908, "moved field");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, mastering_display_metadata) == 0x960, "moved field");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, content_light_level) == 0x990, "moved field");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, vcsd_mode) == 0xB14, "moved field");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, num_parallel_pics) == 0xBA0, "moved field");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, min_idr_interval) == 0x1004, "moved field");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, fast_multi_ref_me) == 0x10DC, "moved field");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, enable_intra_big) == 0x126C, "moved field");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, fast_rd_optimization) == 0x13FC, "moved field");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, adaptive_quant_strength) == 0x1574, "moved field");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, aux_format_idc) == 0x17A0, "moved field");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, use_scaling_matrix) == 0x1944, "moved field");
H264_STATIC_ASSERT(offsetof(OutVideoSettings, inter_y_8x8_scaling_list) == 0x1A08, "moved field");

#undef H264_STATIC_ASSERT

#endif
