// Planes and pictures that own their samples. Rows start at multiples of 64 bytes. A const one keeps its
// memory, as a const std::unique_ptr does: its samples may still be written.
#pragma once
#include <memory>
#include <new>

#include "core/numbers.h"
#include "core/view.h"
#include "zel/core/memory.h"

template <class Sample> class Image {
  public:
    Image() = default;
    explicit Image(ZelSize size) {
        const int64_t stride = round_up(int64_t{size.width} * int64_t{sizeof(Sample)}, 64);
        if (size.width < 1 || size.height < 1 || stride > INT32_MAX / size.height) throw std::bad_alloc();
        samples_.reset(static_cast<Sample*>(zelMalloc(static_cast<int>(stride * size.height))));
        if (!samples_) throw std::bad_alloc();
        plane_ = {samples_.get(), size.width, size.height, static_cast<int>(stride)};
    }

    operator Plane<Sample>() const { return plane_; }
    operator Plane<const Sample>() const { return plane_; }
    const Plane<Sample>* operator->() const { return &plane_; }

  private:
    struct Release {
        void operator()(Sample* samples) const { zelFree(samples); }
    };
    std::unique_ptr<Sample, Release> samples_;
    Plane<Sample> plane_{};
};

struct Nv12Image {
    Nv12Image() = default;
    explicit Nv12Image(ZelSize size) : luma(size), chroma({size.width / 2 * 2, size.height / 2}) {}
    operator Nv12<uint8_t>() const { return {luma, chroma}; }
    operator Nv12<const uint8_t>() const { return {luma, chroma}; }
    template <class Byte> operator View<Byte>() const { return Nv12<uint8_t>(*this); }

    Image<uint8_t> luma, chroma;
};

// A picture of any layout that owns its planes.
class Picture {
  public:
    Picture(Layout layout, ZelSize size, int sample_size = 1) : view_{layout, sample_size, size, {}} {
        for (int i = 0; i < 3; ++i) {
            const auto [row_bytes, rows] = plane_shape(layout, sample_size, size, i);
            if (row_bytes > INT32_MAX) throw std::bad_alloc();
            if (row_bytes && rows) planes_[i] = Image<uint8_t>({static_cast<int>(row_bytes), rows});
            view_.planes[i] = planes_[i];
        }
    }

    operator View<uint8_t>() const { return view_; }
    operator View<const uint8_t>() const { return view_; }
    const View<uint8_t>* operator->() const { return &view_; }

  private:
    Image<uint8_t> planes_[3];
    View<uint8_t> view_;
};
