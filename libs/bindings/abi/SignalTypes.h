#pragma once

#include <cstdint>

namespace meshlo {

// Values and records of the host's signal-processing library. Every primitive returns 0 on success, and a negative
// status if an argument is invalid.

struct Ipp32fc {
  float re, im;
};

struct IppiSize {
  int width, height;
};

struct IppiPoint {
  int x, y;
};

struct IppiRect {
  int x, y, width, height;
};

/// Created by ippsFFTInit_R_32f and ippsFFTInit_R_64f, in memory that the caller provides.
struct IppsFFTSpec_R_32f;
struct IppsFFTSpec_R_64f;
/// Created by ippsDFTInit_C_32fc in the same way, aligned to 16 bytes.
struct IppsDFTSpec_C_32fc;

enum IppStatus : int {
  ippStsNoErr = 0,
  ippStsErr = -2,
  ippStsBadArgErr = -5,
  ippStsSizeErr = -6,
  ippStsNullPtrErr = -8
};

enum IppRoundMode : int { ippRndZero = 0, ippRndNear = 1, ippRndFinancial = 2 };

enum IppHintAlgorithm : int { ippAlgHintNone = 0, ippAlgHintFast = 1, ippAlgHintAccurate = 2 };

enum IppFftFlag : int {
  IPP_FFT_DIV_FWD_BY_N = 1,
  IPP_FFT_DIV_INV_BY_N = 2,
  IPP_FFT_DIV_BY_SQRTN = 4,
  IPP_FFT_NODIV_BY_ANY = 8,
};

enum IppiAlphaType : int {
  ippAlphaOver,
  ippAlphaIn,
  ippAlphaOut,
  ippAlphaATop,
  ippAlphaXor,
  ippAlphaPlus,
  ippAlphaOverPremul,
  ippAlphaInPremul,
  ippAlphaOutPremul,
  ippAlphaATopPremul,
  ippAlphaXorPremul,
  ippAlphaPlusPremul,
};

enum IppiInterpolation : int {
  IPPI_INTER_NN = 1,
  IPPI_INTER_LINEAR = 2,
  IPPI_INTER_CUBIC = 4,
  IPPI_INTER_SUPER = 8,
  IPPI_INTER_LANCZOS = 16,
};

enum IppiBorderType : int { ippBorderRepl = 1, ippBorderConst = 6, ippBorderInMem = 0xF0 };

enum IppDataType : int { ipp8u = 1 };

}  // namespace meshlo
