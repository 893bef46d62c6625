/* A host that makes child processes while other threads of its compose: the children compose, too, and end.
 */
#include <pthread.h>
#include <stdatomic.h>
#include <stdio.h>
#include <sys/wait.h>
#include <unistd.h>

#include "ko_qv.h"

/* Small pictures, so that many forks meet a thread that holds a lock */
enum { side = 32, frames = 3, threads = 4 };
typedef uint8_t Pixels[side * side * 3 / 2];
static Pixels burst;
static ko_qv_context* context;

static ko_qv_err compose(void) {
    const ko_qv_ull_runtime_config config = {.gain_factor_1 = 32, .gain_factor_2 = 1};
    const ko_frame frame = {burst, 0, side, side, ko_frame_format_nv12, side, 0},
                   in[frames] = {frame, frame, frame};
    Pixels composed, postview;
    ko_frame out = frame, out_postview = frame;
    ko_qv_ull* ull;
    ko_qv_err status = ko_qv_ull_init(&ull, context, side, side, NULL, KO_QV_TARGET_CPU);
    if (status) return status;
    out.data = composed, out_postview.data = postview;
    status = ko_qv_ull_compose(ull, &out, &out_postview, in, in, frames, &config);
    ko_qv_ull_uninit(ull);
    return status;
}

static atomic_int is_over;
static void* compose_on_and_on(void* unused) {
    while (!atomic_load(&is_over)) compose();
    return unused;
}

int main(void) {
    ko_qv_env no_log = {0};
    pthread_t busy[threads];
    int children = 0, ended = 0;
    for (size_t at = 0; at < sizeof burst; ++at) burst[at] = 100 + at * at % 31;
    ko_qv_init(&context, NULL, &no_log, NULL);
    for (int i = 0; i < threads; ++i)
        if (pthread_create(&busy[i], NULL, compose_on_and_on, NULL)) return 1;
    for (; children < 200 && !ended; ++children) {
        const pid_t child = fork();
        if (!child) alarm(20), _exit(compose());
        if (waitpid(child, &ended, 0) != child) return 1;
    }
    atomic_store(&is_over, 1);
    for (int i = 0; i < threads; ++i) pthread_join(busy[i], NULL);
    ko_qv_uninit(context);
    if (ended) fprintf(stderr, "Child %d %s.\n", children, WIFSIGNALED(ended) ? "hangs" : "can't compose");
    return ended != 0;
}
