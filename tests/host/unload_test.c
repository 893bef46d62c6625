/* A host that loads the library for each picture, and unloads it at once. It scales one more and ends its
 * last context in atexit, after the library's own destructors have run. */
#include <dlfcn.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "ko_qv.h"

static const ko_qv_library* library;
static ko_qv_context* context;
static uint8_t scaled[2][3][24 * 24]; /* before the process ends, and then */
static void scale(int i) {
    static uint8_t dot[3][8 * 8] = {{[27] = 255}};
    const ko_qv_frame from = {8, 8, 8, ko_qv_frame_format_yuv444, 0, {dot[0], dot[1], dot[2]}};
    ko_qv_frame to = {24, 24, 24, ko_qv_frame_format_yuv444, 0, {scaled[i][0], scaled[i][1], scaled[i][2]}};
    library->scale_frame(&from, &to, ko_qv_interpolation_lanczos, 0);
}
static void end_late(void) {
    if (!context) return;
    scale(1);
    library->uninit(context);
    if (!memcmp(scaled[0], scaled[1], sizeof scaled[0])) return;
    fprintf(stderr, "The late picture is another one.\n");
    _Exit(1);
}

int main(int argc, char** argv) {
    enum { side = 64 };
    static uint8_t pixels[3][side * side * 3 / 2];
    const ko_frame frame = {pixels[0], 0, side, side, ko_frame_format_nv12, side, 0};
    ko_frame out = frame, out_postview = frame;
    static ko_qv_env no_log;
    const ko_qv_ull_runtime_config config = {.gain_factor_1 = 32, .gain_factor_2 = 1};
    out.data = pixels[1], out_postview.data = pixels[2];
    atexit(end_late);
    for (int i = 0; i < 100; ++i) {
        void* const file = argc > 1 ? dlopen(argv[1], RTLD_NOW) : NULL;
        const ko_qv_library* (*const get_library)(void) =
            file ? (const ko_qv_library* (*)(void))dlsym(file, "GetQvLibrary") : NULL;
        if (!get_library) return fprintf(stderr, "The library isn't there: %s\n", dlerror()), 1;
        library = get_library();
        ko_qv_ull* ull;
        library->init(&context, NULL, &no_log, NULL);
        if (library->ull_init(&ull, context, side, side, NULL, KO_QV_TARGET_REFERENCE_V2) ||
            library->ull_compose(ull, &out, &out_postview, &frame, &frame, 1, &config))
            return fprintf(stderr, "Picture %d isn't composed.\n", i), 1;
        library->ull_uninit(ull);
        scale(0);
        if (i == 99) break;
        library->uninit(context);
        context = NULL;
        dlclose(file);
    }
    return 0;
}
