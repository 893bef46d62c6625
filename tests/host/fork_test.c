/* A host that makes child processes while other threads of its compose, and log the time: the children
 * compose, too, and end. */
#include <pthread.h>
#include <stdatomic.h>
#include <stdio.h>
#include <stdlib.h>
#include <sys/wait.h>
#include <unistd.h>

#include "ko_qv.h"

/* Small pictures, so that many forks meet a thread that holds a lock */
enum { side = 32, frames = 3, threads = 4 };
typedef uint8_t Pixels[side * side * 3 / 2];
static Pixels burst;
static ko_qv_context* context;

static ko_qv_err compose_with(ko_qv_ull* ull) {
    const ko_qv_ull_runtime_config config = {.gain_factor_1 = 32, .gain_factor_2 = 1};
    const ko_frame frame = {burst, 0, side, side, ko_frame_format_nv12, side, 0},
                   in[frames] = {frame, frame, frame};
    Pixels composed, postview;
    ko_frame out = frame, out_postview = frame;
    out.data = composed, out_postview.data = postview;
    return ko_qv_ull_compose(ull, &out, &out_postview, in, in, frames, &config);
}
static ko_qv_err compose(int target) {
    ko_qv_ull* ull;
    ko_qv_err status = ko_qv_ull_init(&ull, context, side, side, NULL, target);
    if (status) return status;
    status = compose_with(ull);
    ko_qv_ull_uninit(ull);
    return status;
}

/* Threads that compose on a target while the process forks */
static pthread_t busy[threads];
static int busy_on;
static atomic_int is_over;
static void* compose_on_and_on(void* unused) {
    while (!is_over) compose(busy_on);
    return unused;
}
static void start(int target) {
    busy_on = target, is_over = 0;
    for (int i = 0; i < threads; ++i)
        if (pthread_create(&busy[i], NULL, compose_on_and_on, NULL)) exit(1);
}
static void stop(void) {
    is_over = 1;
    for (int i = 0; i < threads; ++i) pthread_join(busy[i], NULL);
}

static void log_the_time(void) {
    static ko_qv_env no_log;
    char folder[] = "/tmp/ko_qv_fork_XXXXXX", path[64];
    FILE* file;
    if (!mkdtemp(folder)) exit(1);
    setenv("KO_QV_SYSTEM_DIR", folder, 1);
    snprintf(path, sizeof path, "%s/qv.cfg", folder);
    file = fopen(path, "w");
    fputs("timestamp=on\n", file), fclose(file);
    ko_qv_init(&context, NULL, &no_log, NULL);
    remove(path), rmdir(folder);
}

/* What a child ends with, which may take it 20 seconds */
static int status_of(pid_t child) {
    int status;
    if (waitpid(child, &status, 0) != child) exit(1);
    if (WIFSIGNALED(status)) fprintf(stderr, "A child hangs.\n"), exit(1);
    return WEXITSTATUS(status);
}

/* A host that forks so long after another thread has begun its first picture, which loads libraries */
static void* compose_first(void* unused) {
    compose(KO_QV_TARGET_GPU_V2);
    return unused;
}
static int fork_early(int microseconds) {
    pid_t child;
    int status;
    log_the_time();
    if (pthread_create(&busy[0], NULL, compose_first, NULL)) exit(1);
    usleep(microseconds);
    child = fork();
    if (!child) alarm(20), _exit(compose(KO_QV_TARGET_CPU));
    status = status_of(child);
    pthread_join(busy[0], NULL);
    return status;
}

int main(void) {
    enum { hosts = 16 };
    pid_t host[hosts];
    ko_qv_ull* on_gpu;
    int failed = 0;
    for (size_t at = 0; at < sizeof burst; ++at) burst[at] = 100 + at * at % 31;
    for (int i = 0; i < hosts; ++i) {
        host[i] = fork();
        if (!host[i]) _exit(fork_early(400 * i));
    }
    for (int i = 0; i < hosts; ++i) failed += status_of(host[i]) != 0;
    if (failed) return fprintf(stderr, "%d children can't compose while their parent starts.\n", failed), 1;

    log_the_time();
    start(KO_QV_TARGET_CPU);
    for (int i = 0; i < 500; ++i) {
        const pid_t child = fork();
        if (!child) alarm(20), _exit(compose(KO_QV_TARGET_CPU));
        failed += status_of(child) != 0;
    }
    stop();
    if (failed) fprintf(stderr, "%d children can't compose.\n", failed);

    /* OpenCL devices are lost to children, which are told so, and can still give back their handles. */
    if (ko_qv_ull_init(&on_gpu, context, side, side, NULL, KO_QV_TARGET_GPU_V2) || compose_with(on_gpu))
        fprintf(stderr, "There is no OpenCL device.\n"), ++failed;
    start(KO_QV_TARGET_GPU_V2);
    for (int i = 0; i < 60; ++i) {
        const pid_t child = fork();
        if (!child) {
            alarm(20);
            if (!compose(KO_QV_TARGET_GPU_V2) || !compose_with(on_gpu)) _exit(1);
            _exit(ko_qv_ull_uninit(on_gpu));
        }
        if (status_of(child)) fprintf(stderr, "A child seems to use the parent's device.\n"), ++failed;
    }
    stop();
    ko_qv_ull_uninit(on_gpu);
    ko_qv_uninit(context);
    return failed != 0;
}
