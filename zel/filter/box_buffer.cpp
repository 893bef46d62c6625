#include "zel/filter/operations.h"

ZelStatus zelImgFilterBoxBorderGetBufferSize(ZelSize roi, ZelSize mask, int data_type, int channels,
                                             int* size) {
    if (!size) return zelStsNullPtrErr;
    if (roi.width < 1 || roi.height < 1) return zelStsSizeErr;
    if (mask.width < 1 || mask.height < 1) return zelStsMaskSizeErr;
    constexpr int type_8u = 1, type_16u = 5, type_16s = 7, type_32f = 13;
    if (data_type != type_8u && data_type != type_16u && data_type != type_16s && data_type != type_32f)
        return zelStsDataTypeErr;
    if (channels != 1 && channels != 3 && channels != 4) return zelStsNumChannelsErr;

    // The size is part of the interface, though the filters need less. Double precision holds it exactly
    // where it fits.
    const double width = double(roi.width) + mask.width - 1, height = double(roi.height) + mask.height - 1;
    const int left = (mask.width - 1) / 2, above = (mask.height - 1) / 2;
    const double strips = (2.0 * mask.height - 2 - above) * width + (2.0 * mask.width - 2 - left) * height;
    const double bytes = 8 * channels * strips + (channels == 1 ? 4 : 16) * (width + 2) +
                         4 * channels * width * height + 4 * (above + 1.0);
    if (bytes > INT32_MAX) return zelStsSizeErr;
    *size = static_cast<int>(bytes);
    return zelStsNoErr;
}
