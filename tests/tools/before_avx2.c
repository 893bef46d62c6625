/* What functions with several builds ask for the processor's features. In the place of libgcc's, these tell
 * of none, so that the build for every processor runs. */
struct {
    unsigned vendor, type, subtype, features[1];
} __cpu_model = {.vendor = 1}; /* 0 would stand for "not known yet" */
unsigned __cpu_features2[8];
int __cpu_indicator_init(void) { return 0; }
