/* libko_qv: makes one good picture out of several camera frames.
 *
 *     ko_qv_context* context;
 *     ko_qv_init(&context, NULL, &env, NULL);
 *     ko_qv_hdr* hdr;
 *     ko_qv_hdr_init(&hdr, context, width, height, &tuning, KO_QV_TARGET_CPU);
 *     ko_qv_hdr_compose(hdr, &out, &out_postview, exposures, postviews, 3, &config);   (as often as needed)
 *     ko_qv_hdr_uninit(hdr);
 *     ko_qv_uninit(context);
 *
 * Pointers are null only where it says so. What a host passes stays its own: frames, tuning and
 * configurations are used during the call alone, the three interfaces given to ko_qv_init until ko_qv_uninit.
 *
 * The library keeps memory from one picture for the next: after several pictures of 13 megapixels, made of
 * three frames each, it holds up to 13 bytes a pixel, after small ones up to 26.
 *
 * ko_qv_init and ko_qv_uninit must not overlap any other call, and pipelines end before their context. One
 * pipeline handle is used by one thread at a time, several handles by several threads. Whatever an uninit
 * function returns, the handle is gone.
 *
 * The library works on the threads of oneTBB, which ends the process if one can't be started: mind limits of
 * processes and of address space. In a child (fork) of a process that has composed, allocated or converted a
 * frame, called ko_qv_vhdr_v2_init, or begun to use an OpenCL device, it works on one thread, with handles
 * that were not in use. The child ends with _exit: in exit, oneTBB may wait forever. */
#ifndef KO_QV_H
#define KO_QV_H

#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

#define KO_QV_API __attribute__((visibility("default")))

/* Status of a call. The log tells the reason. */
typedef int32_t ko_qv_err;
enum {
    KO_QV_ERR_NONE = 0,
    KO_QV_ERR_INTERNAL = 2, /* a fault inside the library */
    KO_QV_ERR_NOMEMORY = 4, /* memory ran out. ULL compose: the output shows the reference frame, else nothing
                               was written */
    KO_QV_ERR_DATA = 8,     /* HDR that the tuning switches off: the output's size is not the reference's;
                               nothing was written */
    KO_QV_ERR_GENERAL = 16, /* compose: nothing could be composed, the output shows the reference frame.
                               init: the device is missing, for which some return 32 */
    KO_QV_ERR_ARGUMENT = 32 /* an argument is wrong, or not supported. ULL compose: the output may show the
                               reference frame, else nothing was written */
};

/* Where a pipeline composes. GPU targets take any OpenCL device. Once a process has used one, they no longer
 * work in its children (fork). With KO_QV_TARGET_REFERENCE, HDR is computed as on the image-processing unit;
 * pictures of both have at most 8064 columns. */
enum {
    KO_QV_TARGET_CPU = 0,         /* HDR, ULL */
    KO_QV_TARGET_IPU = 1,         /* HDR, ULL */
    KO_QV_TARGET_GPU = 2,         /* HDR */
    KO_QV_TARGET_REFERENCE = 4,   /* HDR, video HDR */
    KO_QV_TARGET_GPU_V2 = 5,      /* ULL, video HDR */
    KO_QV_TARGET_REFERENCE_V2 = 6 /* ULL, video HDR */
};

/* Frames. Planes follow each other in one block, each with `height` rows of `stride` bytes but as stated.
 * Chroma of NV12 and 4:2:0 has width / 2 and height / 2 samples, rounded down. Where pixels share chroma,
 * both sides are at least 2. Codes of NV12 are those of JPEG files: BT.601 with luma from 0 to 255, and 128
 * as the chroma of grey. */
typedef enum ko_frame_format {
    ko_frame_format_nv12 = 0,   /* Y, then U and V interleaved, all rows `stride` apart */
    ko_frame_format_yuv420 = 1, /* Y, U, V; chroma rows stride / 2 apart, V at 5 * stride * height / 4 */
    ko_frame_format_yuv444 = 2, /* Y, U, V */
    ko_frame_format_y8 = 3,     /* Y */
    ko_frame_format_rgba32 = 4,
    ko_frame_format_yuv422_packed = 5, /* Y0 U Y1 V */
    ko_frame_format_raw16 = 6,         /* 16-bit samples from here on */
    ko_frame_format_planar16 = 7,      /* three planes */
    ko_frame_format_nv12_16 = 8,
    ko_frame_format_yuv420_16 = 9,
    ko_frame_format_planar16_b = 10 /* three planes */
} ko_frame_format;

typedef struct ko_frame {
    void* data;
    int32_t size;  /* bytes of the whole block, 0 if not stated */
    int32_t width; /* pixels */
    int32_t height;
    int32_t format;   /* ko_frame_format */
    int32_t stride;   /* bytes from one row of the first plane to the next */
    int32_t reserved; /* the host's own */
} ko_frame;

typedef enum ko_qv_frame_format {
    ko_qv_frame_format_y8 = 0,
    ko_qv_frame_format_plane16 = 1,
    ko_qv_frame_format_raw16 = 2,
    ko_qv_frame_format_yuv444 = 3,
    ko_qv_frame_format_yuv420 = 4, /* chroma rows are `stride` apart, too */
    ko_qv_frame_format_nv12 = 5,
    ko_qv_frame_format_two_planes = 6, /* laid out as NV12 */
    ko_qv_frame_format_rgb_planar = 7,
    ko_qv_frame_format_rgb24 = 8,
    ko_qv_frame_format_bgra32 = 9
} ko_qv_frame_format;

typedef struct ko_qv_frame {
    int32_t width; /* pixels */
    int32_t height;
    int32_t stride; /* bytes, the same for all planes */
    int32_t format; /* ko_qv_frame_format */
    int32_t size;   /* bytes of all planes; set by alloc_qv_frame, never read */
    void* planes[3];
} ko_qv_frame;

/* Between the pixels of a frame that is scaled */
typedef enum ko_qv_interpolation {
    ko_qv_interpolation_nearest = 0,
    ko_qv_interpolation_table = 1, /* the nearest one, with GDC model 2 alone */
    ko_qv_interpolation_linear = 2,
    ko_qv_interpolation_cubic = 3,
    ko_qv_interpolation_super = 4, /* the mean of the covered area, to make frames smaller; without a model */
    ko_qv_interpolation_lanczos = 5 /* without a model */
} ko_qv_interpolation;

/* A tuning container (QVF) in the host's memory. A null record, null data, or a container that can't be read
 * stands for the built-in tuning: the log has an error then, and the pipeline works. */
typedef struct ko_qv_binary_data {
    const void* data;
    uint32_t size; /* bytes */
} ko_qv_binary_data;

/* What a host may supply to ko_qv_init */

/* Receives lines of the log, from any thread. The second argument is always null. A missing error_cb's lines
 * go to info_cb, and a missing info_cb's to debug_cb. Times of steps go to info_cb alone. Some lines end with
 * a line break, most don't. */
typedef void (*ko_qv_log_callback)(const char* line, void* unused);
typedef struct ko_qv_env {
    ko_qv_log_callback debug_cb;
    ko_qv_log_callback error_cb;
    ko_qv_log_callback info_cb;
} ko_qv_env;

/* Memory that the image-processing unit can reach. Both functions or none; `host` is the host_handle below.
 */
typedef struct ko_qv_memory_callbacks {
    void* (*alloc)(void* host, uint32_t size);
    void (*free)(void* host, void* block, uint32_t size);
} ko_qv_memory_callbacks;

/* The image-processing unit (IPU), for KO_QV_TARGET_IPU. Of its functions, load_firmware, start_firmware,
 * set_extension_enable and those that wait return a negative number on failure, the others anything but 0;
 * unload_firmware does as the function that loaded the program, and open_firmware returns null. A started
 * program works until the function that waits for it returns. When several pipelines compose, several threads
 * call these functions at once. */
typedef struct ko_qv_acceleration_api {
    void* host_handle; /* first argument of all functions but open_firmware */
    void* (*open_firmware)(const char* name, uint32_t* size);
    int32_t (*load_firmware)(void* host, void* program, uint32_t size, uint32_t* firmware);
    int32_t (*unload_firmware)(void* host, uint32_t firmware);
    int32_t (*map_memory)(void* host, void* block, uint32_t size, uint32_t* ipu_address);
    int32_t (*unmap_memory)(void* host, uint32_t ipu_address, uint32_t size);
    void* unused_6;
    int32_t (*set_firmware_arg)(void* host, uint32_t firmware, int32_t index, uint32_t ipu_address,
                                uint32_t size);
    int32_t (*start_firmware)(void* host, uint32_t firmware);
    int32_t (*wait_for_firmware)(void* host, uint32_t firmware);
    void* unused_10;
    uint32_t isp_platform;
    uint32_t isp_platform_revision;
    uint32_t isp_version_major;
    uint32_t isp_version_minor;
    int32_t (*set_extension_enable)(void* host, uint32_t firmware, int32_t enable);
    int32_t (*wait_for_extension)(void* host, uint32_t firmware);
    int32_t (*load_extension)(void* host, void* program, uint32_t size, uint32_t* firmware, int32_t kind);
} ko_qv_acceleration_api;

/* Programs for OpenCL devices. A host may export an array of its own, ended by a null name, whose programs go
 * before the library's of the same name; an executable is linked with -rdynamic for it. */
typedef struct ko_qv_opencl_source {
    const char* name; /* small and capital letters are the same */
    const char* text; /* OpenCL C 1.2 */
} ko_qv_opencl_source;
extern KO_QV_API const ko_qv_opencl_source ko_qv_opencl_sources[];

typedef struct ko_qv_context ko_qv_context;

/* Sets *context to null on failure. Any interface may be null; without `env` the host receives no log. They
 * are read where they are until ko_qv_uninit, and have to stay there. One context serves all pipelines. Of
 * several, the first alone has a log, until any of them ends.
 *
 * Reads the text file qv.cfg in the folder that the environment variable KO_QV_SYSTEM_DIR names, else in
 * /etc/ko_qv, if it is there:
 *     log_dest=2              0: a file, 1: standard output, 2: the host's functions
 *     filename=/tmp/qv.log    that file, else qv.log in KO_QV_DUMP_DIR or the current folder
 *     log_level=3             0: nothing but fatal errors, to 5: everything
 *     timestamp=on            logs the time of every step
 *     dump=ffff               pictures and figures to write, a hexadecimal mask; needs a log
 *     dirname=/tmp/dumps      where they go, else to KO_QV_DUMP_DIR or the current folder
 *     ocl_kernel_profile=on   logs the time of every OpenCL kernel
 *     print_vhdr_compose=on   logs the settings of every pair of video HDR
 *
 * Programs that have more rights than their user (set-user-ID, file capabilities) ignore both variables, and
 * write to /etc/ko_qv in place of the current folder. */
KO_QV_API void ko_qv_init(ko_qv_context** context, ko_qv_acceleration_api* acceleration, ko_qv_env* env,
                          ko_qv_memory_callbacks* memory);
KO_QV_API void ko_qv_uninit(ko_qv_context* context);

/* Still HDR: three NV12 exposures (dark, middle, bright) become one that looks like the middle one, the
 * reference. `width` and `height` are those of the frames. Larger frames than the output give their centre.
 *
 * Exposures should lie about 2 stops apart: further apart, tones between them are lost.
 *
 * Postviews are the same pictures at a small size, which is that of out_postview: NV12, the inputs also
 * packed 4:2:2. The library measures brightness and colours on them: a quarter of the frames' width and
 * height serves well, and from 128 columns on the size hardly matters. Output frames share no memory with
 * inputs. The pipeline reserves the right to use frames 0 and 2 and their postviews as working memory.
 *
 * The reference stands in for an exposure that moved too far, or shows too little to tell. If both do, the
 * status is 16, as it is for most pictures of less than 77 lines. */
typedef struct ko_qv_hdr ko_qv_hdr;
typedef struct ko_qv_hdr_runtime_config {
    const uint16_t* gamma; /* the 8-bit codes that the frames have for linear light of 0 to 1023; null for the
                              built-in curve, that of BT.709, which KO_QV_TARGET_GPU always uses */
    uint32_t reserved[2];
    uint32_t gamma_size; /* entries; with less than 1024 the built-in curve is used */
} ko_qv_hdr_runtime_config;

KO_QV_API ko_qv_err ko_qv_hdr_init(ko_qv_hdr** hdr, ko_qv_context* context, int32_t width, int32_t height,
                                   const ko_qv_binary_data* tuning, int32_t target);
KO_QV_API ko_qv_err ko_qv_hdr_uninit(ko_qv_hdr* hdr);
KO_QV_API ko_qv_err ko_qv_hdr_compose(ko_qv_hdr* hdr, ko_frame* out, ko_frame* out_postview,
                                      const ko_frame* frames, const ko_frame* postviews, int32_t count,
                                      const ko_qv_hdr_runtime_config* config);
KO_QV_API ko_qv_err ko_qv_hdr_abort(ko_qv_hdr* hdr); /* does nothing */

/* Ultra-low light (ULL): a burst of 1 to 10 NV12 frames becomes one clean frame that looks like the first
 * one, the reference. All have the size given to ko_qv_ull_init, and all postviews the size of out_postview,
 * which is no larger, in NV12. Output frames share no memory with inputs. Frames that moved too far are left
 * out, and so are most of less than 77 lines. Dark tones become brighter: in version 1 unless gain_factor_2
 * is 3 or more, in version 2 most of all at a gain of 16.
 *
 * The target stands for one of two versions. Version 1, KO_QV_TARGET_CPU and KO_QV_TARGET_IPU, averages
 * frames as far as they agree, smooths what noise is left, and enhances detail; smoothing and more contrast
 * need more than one frame. It uses the first 8 frames, on the IPU the first 3, and its output may be the
 * first frame. The IPU needs load_extensions below. Version 2, KO_QV_TARGET_REFERENCE_V2 on the processor and
 * KO_QV_TARGET_GPU_V2, removes noise within the picture, too, and shows more of the first frame the lower the
 * gain: up to a gain of 8, its luma is returned unchanged. The GPU takes bursts of 3 frames alone. */
typedef struct ko_qv_ull ko_qv_ull;
/* Version 2 reads the gain factors alone. */
typedef struct ko_qv_ull_runtime_config {
    uint32_t info0;      /* the info words go into dump files and have no other use */
    float gain_factor_1; /* the sensor's total gain, 1 or more, is the product of both factors */
    float gain_factor_2; /* from 3 on, version 1 leaves contrast as it is */
    uint32_t info3;
    uint32_t info4;
    uint8_t info5;
    uint32_t info6;
    const uint32_t* ignore_frames; /* one flag per frame, non-zero leaves it out: the frames lie on top of
                                    * each other already, and the first one left is the reference. Null: the
                                    * library aligns them */
    uint32_t value_percent;        /* has no use */
} ko_qv_ull_runtime_config;

KO_QV_API ko_qv_err ko_qv_ull_init(ko_qv_ull** ull, ko_qv_context* context, int32_t width, int32_t height,
                                   const ko_qv_binary_data* tuning, int32_t target);
KO_QV_API ko_qv_err ko_qv_ull_uninit(ko_qv_ull* ull);
KO_QV_API ko_qv_err ko_qv_ull_compose(ko_qv_ull* ull, ko_frame* out, ko_frame* out_postview,
                                      const ko_frame* frames, const ko_frame* postviews, int32_t count,
                                      const ko_qv_ull_runtime_config* config);
KO_QV_API ko_qv_err ko_qv_ull_abort(ko_qv_ull* ull); /* does nothing */

/* Video HDR: for each pair of a video, a short and a long exposure (ko_frame_format_nv12_16, linear, up to
 * 65535) become one frame (ko_frame_format_yuv420_16, of whose bits 11 are used) with the view of the long
 * one. The chroma of grey is 32768 in the exposures, and 1024 in the output. All have the size given to
 * ko_qv_vhdr_v2_init, with even sides. The output shares no memory with the inputs, and its stride is a
 * multiple of 4.
 *
 * With status 16, frames or configuration were refused and nothing was written, or a step failed. Then, and
 * with status 4, the output is of no use. The next pair composes in any case. */
typedef struct ko_qv_vhdr ko_qv_vhdr;

/* Global tone mapping. All that has a use is to be filled in, as zeros make a black picture: BT.709's curve,
 * gains of 1 and the matrix of JPEG files serve well. The picture is as bright as the short exposure then:
 * higher gains for dark colours lighten it. */
typedef struct ko_qv_gtm_cfg {
    float gamma_lut[1024];       /* from 0 to 1, for red, green and blue of 0, 64, 128, ... */
    float gain_lut[18];          /* factors that come first: entry k + 1 where the largest colour is 2^k */
    int16_t yuv2rgb[9];          /* has no use */
    int16_t yuv2rgb_offset[3];   /* has no use */
    int16_t rgb2yuv[9];          /* 16384 stands for 1; rows Y, U, V */
    int16_t rgb2yuv_offset[3];   /* 0: the chroma of grey is added without it */
    uint8_t downscale_coeffs[8]; /* has no use */
    uint8_t downscale_nf;        /* has no use */
    uint8_t reserved;
} ko_qv_gtm_cfg;

/* A pipeline begins with the values in square brackets. Alignment (gae) lets blocks of the picture vote for
 * the camera's motion. */
typedef struct ko_vhdr_config {
    int32_t se_exposure_time;    /* of the short exposure, in any unit; never 0 */
    int32_t le_exposure_time;    /* of the long exposure, in the same unit */
    uint8_t gae_model;           /* has no use */
    uint8_t gae_bright_thr_low;  /* [4] darker blocks of the long exposure, of 255, have no vote, */
    uint8_t gae_bright_thr_high; /* [250] nor have brighter ones */
    uint8_t reserved_11;
    int32_t gae_pyr_low;            /* [2] always */
    int32_t gae_pyr_high;           /* [5] 2 to 6; with more, larger motions are found */
    float gae_zeros_thr_w;          /* [0.0625] the share of all votes that a camera at rest needs */
    float gae_flat_thr_ratio;       /* [0.5] how much other votes, and blocks without one, count against a
                                       motion */
    float gae_motion_min_area_low;  /* [0.1] the share of all votes that a motion needs if that of the last
                                       pair was clear, */
    float gae_motion_min_area_high; /* [0.17] and if it wasn't */
    uint8_t mrg_blend_thr_low;      /* [100] where the long exposure is brighter, of 255, the short one counts
                                       more and more, */
    uint8_t mrg_blend_thr_high;     /* [255] and here alone: the long one's white as the device gives it */
    uint8_t reserved_38[2];
    ko_qv_gtm_cfg gtm_cfg;
} ko_vhdr_config;

KO_QV_API ko_qv_err ko_qv_vhdr_v2_init(ko_qv_vhdr** vhdr, ko_qv_context* context, int32_t width,
                                       int32_t height, const ko_qv_binary_data* unused, int32_t target);
KO_QV_API ko_qv_err ko_qv_vhdr_v2_uninit(ko_qv_vhdr* vhdr);
/* frames: the short exposure, then the long one. Without a config, they differ by a factor of 4 and are toned
 * as usual; the other settings stay as they were. */
KO_QV_API ko_qv_err ko_qv_vhdr_v2_compose(ko_qv_vhdr* vhdr, ko_frame* out, const ko_frame* frames,
                                          const ko_vhdr_config* config);

/* The same functions, and services for frames, as a table. It is the library's own and stays where it is. */
typedef struct ko_qv_library {
    void (*init)(ko_qv_context**, ko_qv_acceleration_api*, ko_qv_env*, ko_qv_memory_callbacks*);
    void (*uninit)(ko_qv_context*);
    ko_qv_err (*load_extensions)(ko_qv_context*);   /* loads the IPU's programs that ULL needs there, */
    ko_qv_err (*unload_extensions)(ko_qv_context*); /* to be called before uninit */
    ko_qv_err (*hdr_init)(ko_qv_hdr**, ko_qv_context*, int32_t, int32_t, const ko_qv_binary_data*, int32_t);
    ko_qv_err (*hdr_uninit)(ko_qv_hdr*);
    ko_qv_err (*hdr_compose)(ko_qv_hdr*, ko_frame*, ko_frame*, const ko_frame*, const ko_frame*, int32_t,
                             const ko_qv_hdr_runtime_config*);
    ko_qv_err (*ull_init)(ko_qv_ull**, ko_qv_context*, int32_t, int32_t, const ko_qv_binary_data*, int32_t);
    ko_qv_err (*ull_uninit)(ko_qv_ull*);
    ko_qv_err (*ull_compose)(ko_qv_ull*, ko_frame*, ko_frame*, const ko_frame*, const ko_frame*, int32_t,
                             const ko_qv_ull_runtime_config*);
    /* New frames, with a ko_qv_frame_format and a ko_frame_format. They belong to the host, which gives them
     * back through the matching function below. Their pixels aren't set. Null on failure. */
    ko_qv_frame* (*alloc_qv_frame)(int32_t width, int32_t height, int32_t format);
    ko_frame* (*alloc_frame)(int32_t width, int32_t height, int32_t format);
    void (*free_qv_frame)(ko_qv_frame*);
    void (*free_frame)(ko_frame*);
    /* Between frames of one size. 0, or -1 with nothing written. Frames made of y8 have a chroma of 0, which
     * looks green: for grey, the host sets it to 128.
     *     to          from
     *     yuv444      yuv420, rgb_planar, rgb24, bgra32
     *     yuv420      y8, yuv444, yuv420, nv12
     *     nv12        y8, yuv420, nv12
     *     rgb_planar  yuv444, rgb24, bgra32
     *     rgb24       yuv444, yuv420, rgb_planar, bgra32
     *     bgra32      yuv444, rgb_planar, rgb24 */
    int32_t (*convert_qv_frame)(const ko_qv_frame* source, ko_qv_frame* destination);
    /* Between frames of one format: yuv420, yuv444 and rgb_planar with model 0. Models 1 and 2 compute as the
     * camera's geometric distortion correction (GDC) does, for yuv420 and nv12. 0, or 1 with nothing written,
     * unless memory ran out on the way. */
    int32_t (*scale_frame)(const ko_qv_frame* source, ko_qv_frame* destination, int32_t interpolation,
                           int32_t model);
    ko_qv_err (*vhdr_v2_init)(ko_qv_vhdr**, ko_qv_context*, int32_t, int32_t, const ko_qv_binary_data*,
                              int32_t);
    ko_qv_err (*vhdr_v2_uninit)(ko_qv_vhdr*);
    ko_qv_err (*vhdr_v2_compose)(ko_qv_vhdr*, ko_frame*, const ko_frame*, const ko_vhdr_config*);
} ko_qv_library;

KO_QV_API const ko_qv_library* GetQvLibrary(void);

/* Hosts with 32-bit pointers rely on these sizes. */
#if UINTPTR_MAX == 0xFFFFFFFF
#define KO_QV_SIZE(type, bytes) typedef char type##_has_##bytes##_bytes[sizeof(type) == bytes ? 1 : -1]
KO_QV_SIZE(ko_frame, 28);
KO_QV_SIZE(ko_qv_frame, 32);
KO_QV_SIZE(ko_qv_binary_data, 8);
KO_QV_SIZE(ko_qv_env, 12);
KO_QV_SIZE(ko_qv_memory_callbacks, 8);
KO_QV_SIZE(ko_qv_acceleration_api, 72);
KO_QV_SIZE(ko_qv_hdr_runtime_config, 16);
KO_QV_SIZE(ko_qv_ull_runtime_config, 36);
KO_QV_SIZE(ko_vhdr_config, 4268);
KO_QV_SIZE(ko_qv_library, 76);
#undef KO_QV_SIZE
#endif

#ifdef __cplusplus
}
#endif
#endif
