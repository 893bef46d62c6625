#include "zel/core/memory.h"

#include "platform/memory.h"

namespace {
constexpr int alignment = 64;

void* allocate(int64_t bytes) {
    return bytes < 1 || bytes > INT32_MAX ? nullptr : allocate_aligned(static_cast<size_t>(bytes), alignment);
}

template <class Element> Element* vector(int len) {
    return static_cast<Element*>(allocate(int64_t{len} * int64_t{sizeof(Element)}));
}

template <class Sample> Sample* image(int width, int height, int* step, int channels = 1) {
    if (!step) return nullptr;
    *step = 0;
    if (width < 1 || height < 1) return nullptr;
    const int64_t row = (int64_t{width} * channels * int64_t{sizeof(Sample)} + alignment - 1) & -alignment;
    if (row > INT32_MAX) return nullptr;
    *step = static_cast<int>(row);
    return static_cast<Sample*>(allocate(row * height));
}
}

void* zelMalloc(int len) { return allocate(len); }
void zelFree(void* block) { free_aligned(block); }

uint8_t* zelVecMalloc_8u(int len) { return vector<uint8_t>(len); }
uint16_t* zelVecMalloc_16u(int len) { return vector<uint16_t>(len); }
int32_t* zelVecMalloc_32s(int len) { return vector<int32_t>(len); }
float* zelVecMalloc_32f(int len) { return vector<float>(len); }
double* zelVecMalloc_64f(int len) { return vector<double>(len); }
void zelVecFree(void* vector) { zelFree(vector); }

uint8_t* zelImgMalloc_8u_c1(int width, int height, int* step) { return image<uint8_t>(width, height, step); }
uint8_t* zelImgMalloc_8u_c3(int width, int height, int* step) {
    return image<uint8_t>(width, height, step, 3);
}
uint16_t* zelImgMalloc_16u_c1(int width, int height, int* step) {
    return image<uint16_t>(width, height, step);
}
uint16_t* zelImgMalloc_16u_c3(int width, int height, int* step) {
    return image<uint16_t>(width, height, step, 3);
}
int16_t* zelImgMalloc_16s_c1(int width, int height, int* step) { return image<int16_t>(width, height, step); }
int32_t* zelImgMalloc_32s_c1(int width, int height, int* step) { return image<int32_t>(width, height, step); }
float* zelImgMalloc_32f_c1(int width, int height, int* step) { return image<float>(width, height, step); }
void zelImgFree(void* image) { zelFree(image); }
