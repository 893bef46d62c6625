/* A host as others write it: plain C that knows ko_qv.h alone. */
#include "ko_qv.h"

#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

static char folder[] = "/tmp/ko_qv_host_XXXXXX";
static char received[4096];

static void receive(const char* line, void* unused) {
    (void)unused;
    strncat(received, line, sizeof received - strlen(received) - 1);
}

static const char* path(const char* name) {
    static char text[128];
    snprintf(text, sizeof text, "%s/%s", folder, name);
    return text;
}

static void read_file(const char* name) {
    FILE* file = fopen(path(name), "r");
    received[file ? fread(received, 1, sizeof received - 1, file) : 0] = '\0';
    if (file) fclose(file);
}

/* Starts and stops the library under a configuration, null for none. In between, a call is refused. */
static int starts(const char* configuration, const char* log) {
    ko_qv_env env = {receive, receive, receive};
    ko_qv_context* context = NULL;
    const ko_qv_library* library = GetQvLibrary();
    FILE* file;

    remove(path("qv.cfg"));
    if (configuration) {
        file = fopen(path("qv.cfg"), "w");
        fputs(configuration, file);
        fclose(file);
    }
    received[0] = '\0';
    library->init(&context, NULL, &env, NULL);
    if (!context) return 0;
    library->hdr_uninit(NULL);
    library->uninit(context);
    if (log) read_file(log);
    return 1;
}

static int failures;
static void expect(int condition, const char* what) {
    if (!condition) fprintf(stderr, "failed: %s\nlog: %s\n", what, received), ++failures;
}

/* Scales noise, which shows the smallest difference. */
enum { whole = 64, part = 40 };
static void scale(uint8_t (*planes)[part * part]) {
    static uint8_t noise[whole * whole];
    const ko_qv_frame from = {whole, whole, whole, ko_qv_frame_format_yuv444, 0, {noise, noise, noise}};
    ko_qv_frame to = {part, part, part, ko_qv_frame_format_yuv444, 0, {planes[0], planes[1], planes[2]}};
    uint32_t random = 1;
    for (int i = 0; i < whole * whole; ++i) noise[i] = (random = random * 1664525 + 1013904223) >> 24;
    GetQvLibrary()->scale_frame(&from, &to, ko_qv_interpolation_linear, 0);
}

int main(void) {
    static uint8_t before[3][part * part], after[3][part * part];
    const char* line = "[E][KO_QV_HDR::] HDR instance not set.";
    if (!mkdtemp(folder)) return 1;
    setenv("KO_QV_SYSTEM_DIR", folder, 1);
    setenv("KO_QV_DUMP_DIR", folder, 1);

    scale(before);
    expect(starts(NULL, NULL) && strstr(received, line), "without a configuration the host receives the log");
    expect(starts("log_dest=0\n", "qv.log") && strstr(received, line), "the log goes to a file");
    if (!freopen(path("console"), "w", stdout)) return 1;
    expect(starts("log_dest=1\n", "console") && strstr(received, line), "the log goes to the console");
    expect(starts("log_dest=0\nfilename=/nowhere/at/all\n", NULL),
           "a log that can't be opened stops nothing");
    expect(starts("\x01\xFF=\n====\nlog_dest=99\ndump=zz\n", NULL), "nonsense stops nothing");

    scale(after);
    expect(!memcmp(before, after, sizeof before), "frames are scaled alike before and after a context");

    ko_qv_init(NULL, NULL, NULL, NULL);
    ko_qv_uninit(NULL);
    expect(GetQvLibrary() == GetQvLibrary() && GetQvLibrary()->hdr_init == ko_qv_hdr_init,
           "the table holds the functions");
    expect(ko_qv_hdr_abort(NULL) == 0 && ko_qv_ull_abort(NULL) == 0, "abort does nothing");

    remove(path("qv.cfg")), remove(path("qv.log")), remove(path("console")), rmdir(folder);
    return failures != 0;
}
