// 64-byte aligned memory. Nothing is initialised; null means that there is no such block. Every block here
// goes back through one of the three release functions, which are the same and ignore null.
#pragma once
#include <stdint.h>

void* zelMalloc(int len);   // bytes
void zelFree(void* block);

uint8_t* zelVecMalloc_8u(int len);
uint16_t* zelVecMalloc_16u(int len);
int32_t* zelVecMalloc_32s(int len);
float* zelVecMalloc_32f(int len);
double* zelVecMalloc_64f(int len);
void zelVecFree(void* vector);

// Rows start at multiples of 64 bytes; *step receives their distance in bytes, 0 for an empty image.
uint8_t* zelImgMalloc_8u_c1(int width, int height, int* step);
uint8_t* zelImgMalloc_8u_c3(int width, int height, int* step);
uint16_t* zelImgMalloc_16u_c1(int width, int height, int* step);
uint16_t* zelImgMalloc_16u_c3(int width, int height, int* step);
int16_t* zelImgMalloc_16s_c1(int width, int height, int* step);
int32_t* zelImgMalloc_32s_c1(int width, int height, int* step);
float* zelImgMalloc_32f_c1(int width, int height, int* step);
void zelImgFree(void* image);

// The first multiple of `alignment`, a power of two, at or after p.
[[gnu::always_inline]] inline void* zelAlignPtr(void* p, uint32_t alignment) {
    const uintptr_t mask = uintptr_t{alignment} - 1;
    return static_cast<char*>(p) + (-reinterpret_cast<uintptr_t>(p) & mask);
}
