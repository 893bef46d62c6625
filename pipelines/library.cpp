#include "core/convert.h"
#include "core/frame.h"
#include "core/scale.h"
#include "pipelines/still/ipu/extensions.h"

const ko_qv_library* GetQvLibrary() {
    static const ko_qv_library library = {
        ko_qv_init,          ko_qv_uninit,         ko_qv_load_extensions,  ko_qv_unload_extensions,
        ko_qv_hdr_init,      ko_qv_hdr_uninit,     ko_qv_hdr_compose,      ko_qv_ull_init,
        ko_qv_ull_uninit,    ko_qv_ull_compose,    ko_qv_alloc_qv_frame,   ko_alloc_frame,
        ko_qv_free_qv_frame, ko_free_frame,        ko_qv_convert_qv_frame, ko_qv_scale_frame,
        ko_qv_vhdr_v2_init,  ko_qv_vhdr_v2_uninit, ko_qv_vhdr_v2_compose,
    };
    return &library;
}
