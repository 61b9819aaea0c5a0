// For the complex kernels: the elementary functions of one complex number, for every argument.
//
// They compute on the x87 unit, where the squares of doubles need no scaling, and round each part
// once. On a branch cut the sign of the zero part chooses the side. They report nothing, change no
// control word, and raise the underflow flag when a part of the result is subnormal.
//
// The control they expect:
// - x87: 64 bits and rounding to nearest, that is X87Scope(Precision::extended). ComplexSqrt alone
//   also serves under another direction, and then rounds its result that way.
// - MXCSR: rounding to nearest, except for ComplexSqrt, which doesn't depend on it. Flushing
//   touches only the four products of ComplexPow: everywhere else subnormal arguments count, and
//   subnormal results are delivered.
//
// The worst error measured in a part is 0.5011 ulp.
#pragma once

#include "vecmath/frame/report.h"

namespace rud {

Complex<double> ComplexExp(Complex<double> z);
Complex<double> ComplexCosh(Complex<double> z);
Complex<double> ComplexSinh(Complex<double> z);
Complex<double> ComplexTanh(Complex<double> z);
Complex<double> ComplexCos(Complex<double> z);
Complex<double> ComplexSin(Complex<double> z);
Complex<double> ComplexTan(Complex<double> z);

Complex<double> ComplexLog(Complex<double> z);
Complex<double> ComplexLog10(Complex<double> z);
Complex<double> ComplexSqrt(Complex<double> z);
// exp(b ln a), with the logarithm and the product in double: the relative error is about
// |b ln a| * 2^-53, and 0^0 is a NaN.
Complex<double> ComplexPow(Complex<double> a, Complex<double> b);

Complex<double> ComplexAcos(Complex<double> z);
Complex<double> ComplexAcosh(Complex<double> z);
Complex<double> ComplexAsin(Complex<double> z);
Complex<double> ComplexAsinh(Complex<double> z);
Complex<double> ComplexAtan(Complex<double> z);
Complex<double> ComplexAtanh(Complex<double> z);

}  // namespace rud
