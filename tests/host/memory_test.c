/* A host whose memory runs out, at any moment and for good: every call gives a status, the output shows what
 * the status promises, and the next picture is right. */
#include <dlfcn.h>
#include <stdatomic.h>
#include <stdio.h>
#include <string.h>

#include "ko_qv.h"

enum { unlimited = 1 << 30, side = 96 };

/* The library gets all its memory through these two. */
static atomic_int allocations_left = unlimited;
static int may_allocate(void) { return atomic_fetch_sub(&allocations_left, 1) > 0; }
extern void* __libc_malloc(size_t size);
KO_QV_API void* malloc(size_t size) { return may_allocate() ? __libc_malloc(size) : NULL; }
static void* (*allocate_plane)(size_t size, size_t alignment);
KO_QV_API void* scalable_aligned_malloc(size_t size, size_t alignment) {
    return may_allocate() ? allocate_plane(size, alignment) : NULL;
}

typedef uint8_t Pixels[side * side * 3 / 2];
static Pixels pixels[5], untouched; /* three exposures, what is composed of them, and its postview */
static ko_frame frames[5];

/* Each returns the status of the composition, or of what prevented it. */
static ko_qv_err compose_hdr(ko_qv_context* context) {
    const ko_qv_hdr_runtime_config config = {0};
    ko_qv_hdr* hdr;
    ko_qv_err status = ko_qv_hdr_init(&hdr, context, side, side, NULL, KO_QV_TARGET_CPU);
    if (status) return status;
    status = ko_qv_hdr_compose(hdr, &frames[3], &frames[4], frames, frames, 3, &config);
    ko_qv_hdr_uninit(hdr);
    return status;
}
static ko_qv_err compose_ull(ko_qv_context* context, int32_t target) {
    /* Version 1 takes the frames as aligned, and uses all of them. */
    const uint32_t ignored[3] = {0};
    const ko_qv_ull_runtime_config config = {
        .gain_factor_1 = 32, .gain_factor_2 = 1, .ignore_frames = ignored};
    ko_qv_ull* ull;
    ko_qv_err status = ko_qv_ull_init(&ull, context, side, side, NULL, target);
    if (status) return status;
    status = ko_qv_ull_compose(ull, &frames[3], &frames[4], frames, frames, 3, &config);
    ko_qv_ull_uninit(ull);
    return status;
}
static ko_qv_err compose_ull_v1(ko_qv_context* context) { return compose_ull(context, KO_QV_TARGET_CPU); }
static ko_qv_err compose_ull_v2(ko_qv_context* context) {
    return compose_ull(context, KO_QV_TARGET_REFERENCE_V2);
}

static void receive(const char* line, void* unused) { (void)line, (void)unused; }

static ko_qv_err compose(ko_qv_err (*compose_with)(ko_qv_context*)) {
    static ko_qv_env env;
    ko_qv_context* context;
    ko_qv_err status = KO_QV_ERR_NOMEMORY;
    memset(pixels[3], 0, sizeof(Pixels));
    env = (ko_qv_env){receive, receive, receive};
    ko_qv_init(&context, NULL, &env, NULL);
    if (context) {
        status = compose_with(context);
        ko_qv_uninit(context);
    }
    memset(&env, 0xFF, sizeof env); /* nothing may log any more */
    return status;
}

static int shows(const Pixels expected) { return !memcmp(pixels[3], expected, sizeof(Pixels)); }

int main(void) {
    const struct {
        const char* name;
        ko_qv_err (*compose)(ko_qv_context*);
        ko_qv_err fallback; /* the status when frame `reference` stands in for the picture */
        int reference;
    } pipelines[] = {{"HDR", compose_hdr, KO_QV_ERR_GENERAL, 1},
                     {"Low light 1", compose_ull_v1, KO_QV_ERR_NOMEMORY, 0},
                     {"Low light 2", compose_ull_v2, KO_QV_ERR_NOMEMORY, 0}};

    *(void**)&allocate_plane = dlsym(RTLD_NEXT, "scalable_aligned_malloc");
    for (int i = 0; i < 5; ++i) {
        frames[i] = (ko_frame){pixels[i], 0, side, side, ko_frame_format_nv12, side, 0};
        for (int at = 0; at < (int)sizeof(Pixels); ++at) {
            const int x = at % side, y = at / side;
            pixels[i][at] = y < side ? (x * y / side + (x / 4 ^ y / 4) % 8 * 4) * (i + 1) / 2 : 128;
        }
    }
    for (int i = 0; i < 3; ++i) {
        Pixels right;
        int count = 0, left = 0;
        /* The first picture starts the threads of oneTBB, which can't do without memory. */
        const ko_qv_err first = compose(pipelines[i].compose);
        memcpy(right, pixels[3], sizeof right);
        for (; !first && left <= 0; ++count) {
            atomic_store(&allocations_left, count);
            const ko_qv_err status = compose(pipelines[i].compose);
            left = atomic_exchange(&allocations_left, unlimited);
            const int is_fallback = status == pipelines[i].fallback && shows(pixels[pipelines[i].reference]),
                      is_refusal = status == KO_QV_ERR_NOMEMORY && shows(untouched);
            if (status ? !is_fallback && !is_refusal : !shows(right)) break;
            if (count % 8 == 0 && (compose(pipelines[i].compose) || !shows(right))) break;
        }
        if (left > 0) continue;
        fprintf(stderr, "%s goes wrong after %d allocations.\n", pipelines[i].name, count);
        return 1;
    }
    return 0;
}
