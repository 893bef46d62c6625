// Shifts, turns and bends planes. Coefficients and quadrangles take a pixel (x, y) of the destination to the
// point of the source that it shows; what lies outside the source region isn't written. Columns and rows are
// those of the whole images, whose first pixels src and dst point to.
//
// Statuses: zelStsCoeffErr for coefficients that no transform has, zelStsQuadErr for quadrangles that aren't
// convex, and the warnings zelStsWrongIntersectROI and zelStsWrongIntersectQuad where there was nothing to
// write.
#pragma once
#include "zel/core/operation.h"

// (X, Y) = (c[0][0] x + c[0][1] y + c[0][2], c[1][0] x + c[1][1] y + c[1][2]) / (c[2][0] x + c[2][1] y +
// c[2][2]). At levels above the portable one, linear interpolation rounds down, so that about half of the
// pixels come out one lower than those of an affine warp: mind it where warped pixels are mixed with others.
ZelStatus zelImgWarpPerspective_8u_c1(const uint8_t* src, ZelSize src_size, int src_step, ZelRect src_roi,
                                      uint8_t* dst, int dst_step, ZelRect dst_roi, const double coeffs[3][3],
                                      int interpolation);
ZelStatus zelImgWarpAffine_8u_c1(const uint8_t* src, ZelSize src_size, int src_step, ZelRect src_roi,
                                 uint8_t* dst, int dst_step, ZelRect dst_roi, const double coeffs[2][3],
                                 int interpolation);

// Where the corners of a rectangle go: (x, y), then clockwise. The quadrangle is written whatever the status,
// unless the rectangle is empty.
ZelStatus zelImgGetPerspectiveQuad(ZelRect rect, double quad[4][2], const double coeffs[3][3]);
ZelStatus zelImgGetAffineQuad(ZelRect rect, double quad[4][2], const double coeffs[2][3]);

// Takes each vertex of one quadrangle to that of the other. An affine warp goes by the first three; the
// fourth is moved to where it must lie (zelStsAffineQuadChanged). With zelInterSmoothEdge, slanted sides are
// blended with what lies around them, unless the source region cuts the source quadrangle.
ZelStatus zelImgWarpPerspectiveQuad_8u_c1(const uint8_t* src, ZelSize src_size, int src_step, ZelRect src_roi,
                                          const double src_quad[4][2], uint8_t* dst, int dst_step,
                                          ZelRect dst_roi, const double dst_quad[4][2], int interpolation);
ZelStatus zelImgWarpAffineQuad_8u_c1(const uint8_t* src, ZelSize src_size, int src_step, ZelRect src_roi,
                                     const double src_quad[4][2], uint8_t* dst, int dst_step, ZelRect dst_roi,
                                     const double dst_quad[4][2], int interpolation);
