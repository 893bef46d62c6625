/* A host whose memory runs out, at any moment and for good: every call gives a status, the output shows what
 * the status promises, and the next picture is right. */
#include <dlfcn.h>
#include <stdatomic.h>
#include <stdio.h>
#include <string.h>

#include "ko_qv.h"

enum { unlimited = 1 << 30, side = 96, samples = side * side * 3 / 2 };

/* Through these two the library gets all its memory, but for planes of 128 KB and more. */
static atomic_int allocations_left = unlimited;
/* A thread that oneTBB is still starting can't do without memory, and isn't refused any: only those that have
 * already worked on a picture are. */
static _Thread_local int has_worked;
static int may_allocate(void) { return !has_worked || atomic_fetch_sub(&allocations_left, 1) > 0; }
extern void* __libc_malloc(size_t size);
KO_QV_API void* malloc(size_t size) { return may_allocate() ? __libc_malloc(size) : NULL; }
static void* (*allocate_plane)(size_t size, size_t alignment);
KO_QV_API void* scalable_aligned_malloc(size_t size, size_t alignment) {
    if (atomic_load(&allocations_left) > unlimited / 2) has_worked = 1;
    return may_allocate() ? allocate_plane(size, alignment) : NULL;
}

typedef uint8_t Pixels[2 * samples]; /* Video has 16 bits. */
static Pixels pixels[5], untouched;  /* three exposures, what is composed of them, and its postview */
static ko_frame frames[5];
static uint16_t video[2][samples];

/* Each returns the status of the composition, or of what prevented it. */
typedef ko_qv_err Compose(ko_qv_context* context, int32_t target, const uint32_t* ignored);
static ko_qv_err compose_hdr(ko_qv_context* context, int32_t target, const uint32_t* unused) {
    const ko_qv_hdr_runtime_config config = {0};
    ko_qv_hdr* hdr;
    ko_qv_err status = ko_qv_hdr_init(&hdr, context, side, side, NULL, target);
    (void)unused;
    if (status) return status;
    status = ko_qv_hdr_compose(hdr, &frames[3], &frames[4], frames, frames, 3, &config);
    ko_qv_hdr_uninit(hdr);
    return status;
}
static ko_qv_err compose_ull(ko_qv_context* context, int32_t target, const uint32_t* ignored) {
    const ko_qv_ull_runtime_config config = {
        .gain_factor_1 = 32, .gain_factor_2 = 1, .ignore_frames = ignored};
    ko_qv_ull* ull;
    ko_qv_err status = ko_qv_ull_init(&ull, context, side, side, NULL, target);
    if (status) return status;
    status = ko_qv_ull_compose(ull, &frames[3], &frames[4], frames, frames, 3, &config);
    ko_qv_ull_uninit(ull);
    return status;
}
static ko_qv_err compose_video(ko_qv_context* context, int32_t target, const uint32_t* unused) {
    const ko_frame pair[] = {{video[0], 0, side, side, ko_frame_format_nv12_16, 2 * side, 0},
                             {video[1], 0, side, side, ko_frame_format_nv12_16, 2 * side, 0}};
    ko_frame out = {pixels[3], 0, side, side, ko_frame_format_yuv420_16, 2 * side, 0};
    ko_qv_vhdr* vhdr;
    ko_qv_err status = ko_qv_vhdr_v2_init(&vhdr, context, side, side, NULL, target);
    (void)unused;
    if (status) return status;
    status = ko_qv_vhdr_v2_compose(vhdr, &out, pair, NULL);
    ko_qv_vhdr_v2_uninit(vhdr);
    return status;
}

static const uint32_t none[3]; /* All frames are used, and lie on top of each other. */
static const struct Pipeline {
    const char* name;
    Compose* compose;
    int32_t target;
    const uint32_t* ignored;
    ko_qv_err fallback; /* the status when frame `reference` stands in for the picture, */
    int reference;      /* or when the output is of no use: -1 */
} pipelines[] = {
    {"HDR", compose_hdr, KO_QV_TARGET_CPU, NULL, KO_QV_ERR_GENERAL, 1},
    {"HDR in whole numbers", compose_hdr, KO_QV_TARGET_REFERENCE, NULL, KO_QV_ERR_GENERAL, 1},
    {"Low light 1", compose_ull, KO_QV_TARGET_CPU, NULL, KO_QV_ERR_NOMEMORY, 0},
    {"Low light 1, aligned", compose_ull, KO_QV_TARGET_CPU, none, KO_QV_ERR_NOMEMORY, 0},
    {"Low light 2", compose_ull, KO_QV_TARGET_REFERENCE_V2, NULL, KO_QV_ERR_NOMEMORY, 0},
    {"Video HDR", compose_video, KO_QV_TARGET_REFERENCE, NULL, KO_QV_ERR_NOMEMORY, -1},
};

static void receive(const char* line, void* unused) { (void)line, (void)unused; }

static ko_qv_err compose(const struct Pipeline* pipeline) {
    static ko_qv_env envs[2];
    static int turn;
    ko_qv_env* const env = &envs[turn ^= 1];
    ko_qv_context* context;
    ko_qv_err status = KO_QV_ERR_NOMEMORY;
    memset(pixels[3], 0, sizeof(Pixels));
    *env = (ko_qv_env){receive, receive, receive};
    ko_qv_init(&context, NULL, env, NULL);
    if (context) {
        status = pipeline->compose(context, pipeline->target, pipeline->ignored);
        ko_qv_uninit(context);
    }
    memset(env, 0xFF, sizeof *env); /* nothing may log any more */
    return status;
}

static int shows(const Pixels expected) { return !memcmp(pixels[3], expected, sizeof(Pixels)); }
static int keeps_promise(const struct Pipeline* pipeline, ko_qv_err status, const Pixels right) {
    if (!status) return shows(right);
    if (status == pipeline->fallback && (pipeline->reference < 0 || shows(pixels[pipeline->reference])))
        return 1;
    return status == KO_QV_ERR_NOMEMORY && shows(untouched);
}

int main(void) {
    *(void**)&allocate_plane = dlsym(RTLD_NEXT, "scalable_aligned_malloc");
    for (int i = 0; i < 5; ++i) {
        frames[i] = (ko_frame){pixels[i], 0, side, side, ko_frame_format_nv12, side, 0};
        for (int at = 0; at < samples; ++at) {
            const int x = at % side, y = at / side, light = x * y / side + (x / 4 ^ y / 4) % 8 * 4;
            pixels[i][at] = y < side ? light * (i + 1) / 2 : 128;
            if (i < 2) video[i][at] = y < side ? light << (6 + 2 * i) : 32768;
        }
    }
    for (size_t i = 0; i < sizeof pipelines / sizeof *pipelines; ++i) {
        const struct Pipeline* const pipeline = &pipelines[i];
        Pixels right;
        int count = 0, left = 0;
        /* The first picture starts the threads of oneTBB, which can't do without memory. */
        const ko_qv_err first = compose(pipeline);
        memcpy(right, pixels[3], sizeof right);
        for (; !first && left <= 0; ++count) {
            atomic_store(&allocations_left, count);
            const ko_qv_err status = compose(pipeline);
            left = atomic_exchange(&allocations_left, unlimited);
            if (!keeps_promise(pipeline, status, right)) break;
            if (count % 8 == 0 && (compose(pipeline) || !shows(right))) break;
        }
        if (left > 0) continue;
        fprintf(stderr, "%s goes wrong after %d allocations.\n", pipeline->name, count);
        return 1;
    }
    if (!has_worked) fprintf(stderr, "The library has its memory from elsewhere: nothing was refused.\n");
    return !has_worked;
}
