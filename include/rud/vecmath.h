/* Vector mathematics: one function applied to every element of an array.
 *
 *   double x[1000], y[1000];
 *   _qordExp(1000, x, y);                     y[i] = e^x[i]
 *
 * Each function exists for float (_qors...) and double (_qord...) and in three accuracy modes:
 *
 *   high accuracy          _qordExp, _qordExp_HA    _qorsExp, _qorsExp_HA
 *   low accuracy           _qordExp_50              _qorsExp_21
 *   enhanced performance   _qordExp_26              _qorsExp_11
 *
 * Functions can work in place: the result array may be an argument array, but must not overlap one
 * in any other way. A count of 0 or less does nothing. Every element gets a result, if need be an
 * infinity or a NaN. The thread's mode (below) says how errors are reported. Overflow in real
 * arithmetic, real powers and Hypot is not reported.
 *
 * Results and errors are the same on every processor, except for the results of _qorsLinearFrac.
 * You may unmask (trap) floating-point exceptions: real functions other than LinearFrac don't raise
 * invalid, divide-by-zero or overflow for quiet NaNs, or where arguments and result are finite.
 *
 * A thread's mode, status and callback are kept in a small record, which is allocated when the
 * thread first needs it. If that allocation fails, the process ends with exit(3). */
#ifndef RUD_VECMATH_H
#define RUD_VECMATH_H

#include <rud/api.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* ---- Errors ---------------------------------------------------------------------------------- */

/* The status of an element. */
enum {
  VecStatusOk = 0,
  VecStatusDomain = 1,      /* the argument lies outside the function's domain: errno 33 */
  VecStatusSingularity = 2, /* the exact result is infinite, as in 1/0: errno 34 */
  VecStatusOverflow = 3,    /* errno 34 */
  VecStatusUnderflow = 4,   /* errno 34 */
  VecStatusBadArgument = -1,
  VecStatusAccessError = -2
};

/* What a callback is told about an error. The imaginary parts are 0 for real functions. */
typedef struct ErrorContext {
  int32_t code;  /* VecStatus... */
  int32_t index; /* of the element; see also _qorSetInterfInputVectorPointer */
  double arg1 __attribute__((aligned(8)));
  double arg2; /* arg1 again for functions of one argument */
  double res1; /* the result; a callback may replace it */
  double res2; /* the second result, or res1 again */
  char functionName[64];
  int32_t functionNameLength;
  double arg1Im __attribute__((aligned(8)));
  double arg2Im;
  double res1Im;
  double res2Im;
} ErrorContext;

/* Called for each element that has an error. If it returns 0, res1 and res2 are stored as the
 * results, and errno is set and a message printed if the mode asks for them. If it returns anything
 * else, none of this happens and the function's own result stays. In an in-place call the argument
 * is already overwritten, so the context shows the result in its place. */
typedef int32_t (*VecErrorCallback)(ErrorContext* context);

/* The status of the thread's latest error. A successful call doesn't reset it. */
RUD_API int32_t rud_qor_kernel_GetErrStatus(void);
RUD_API int32_t _qorGetErrStatus(void);
/* Setting and clearing return the previous status. */
RUD_API int32_t rud_qor_kernel_SetErrStatus(int32_t status);
RUD_API int32_t _qorSetErrStatus(int32_t status);
RUD_API int32_t rud_qor_kernel_ClearErrStatus(void);
RUD_API int32_t _qorClearErrStatus(void);

/* Setting a callback also turns ERRMODE_CALLBACK on, clearing it turns it off. Both return the
 * previous callback. */
RUD_API VecErrorCallback rud_qor_kernel_SetErrorCallBack(VecErrorCallback callback);
RUD_API VecErrorCallback _qorSetErrorCallBack(VecErrorCallback callback);
RUD_API VecErrorCallback rud_qor_kernel_GetErrorCallBack(void);
RUD_API VecErrorCallback _qorGetErrorCallBack(void);
RUD_API VecErrorCallback rud_qor_kernel_ClearErrorCallBack(void);
RUD_API VecErrorCallback _qorClearErrorCallBack(void);

/* If you process an array in chunks, pass the start of the whole (first) argument array: the index
 * of an error then counts from there. The thread keeps this pointer until you set another, or NULL
 * to turn it off. Returns its argument. */
RUD_API const void* rud_qor_kernel_SetInterfInputVectorPointer(const void* start);
RUD_API const void* _qorSetInterfInputVectorPointer(const void* start);

/* ---- Mode ------------------------------------------------------------------------------------ */

/* Each thread has its own mode. The initial value comes from the environment variable RUD_QOR_MODE,
 * for example QOR_EP,QOR_ERRMODE_ERRNO, or else is VecModeDefault. The variable replaces the whole
 * default, so name the error mode too if you want errno to be set. */
enum {
  VecModeAccuracyMask = 0xF,
  LA = 0x1, /* low accuracy */
  HA = 0x2, /* high accuracy */
  EP = 0x3, /* enhanced performance */
  DEFAULT_PRECISION = 0x0,

  VecModeConsistencyMask = 0xF0, /* this field has no effect */
  FLOAT_CONSISTENT = 0x10,
  DOUBLE_CONSISTEN = 0x20,
  RESTORE = 0x30,

  VecModeErrorMask = 0xFF00,
  ERRMODE_IGNORE = 0x100,
  ERRMODE_ERRNO = 0x200,  /* set errno */
  ERRMODE_STDERR = 0x400, /* print the error */
  ERRMODE_EXCEPT = 0x800, /* accepted, but has no effect */
  ERRMODE_CALLBACK = 0x1000,
  ERRMODE_DEFAULT = ERRMODE_ERRNO | ERRMODE_EXCEPT | ERRMODE_CALLBACK,

  VecModeDenormalMask = 0x3C0000,
  VecModeDenormalsFlushed = 0x280000, /* subnormal arguments and results may be flushed to 0 */
  VecModeDenormalsKept = 0x140000,

  VecModeDefault = HA | ERRMODE_DEFAULT
};

RUD_API uint32_t rud_qor_kernel_GetMode(void);
RUD_API uint32_t _qorGetMode(void);
/* Sets the accuracy, error and denormal fields; one that is 0 in the argument stays unchanged.
 * Returns the previous mode. */
RUD_API uint32_t rud_qor_kernel_SetMode(uint32_t mode);
RUD_API uint32_t _qorSetMode(uint32_t mode);

/* The index into the kernel tables (below) for the accuracy of the thread's mode, or of the given
 * mode: 0 for LA, 1 for HA, 2 for EP, and -1 if the mode has no accuracy set. */
RUD_API int32_t rud_qor_kernel_GetTTableIndex(void);
RUD_API int32_t rud_qor_kernel_GetTTableIndexM(uint32_t ignored, uint32_t mode);

RUD_API int32_t dll_cpu_version(void); /* always returns 0 */

/* ---- Functions ------------------------------------------------------------------------------- */

/* Each function also has a table of function pointers, its kernels (..._ttab), and a table of their
 * nominal costs per element (..._ctab). Both are in the order LA, HA, EP, so
 * rud_qor_kernel_dExp_ttab[1](n, x, y) is _qordExp(n, x, y). */
#define RUD_VEC_FUNCTION(t, name, low, fast, ...)  \
  RUD_VEC_ENTRIES(t, name, low, fast, __VA_ARGS__) \
  RUD_VEC_TABLES(t, name, __VA_ARGS__)
#define RUD_VEC_ENTRIES(t, name, low, fast, ...) \
  RUD_API void _qor##t##name(__VA_ARGS__);       \
  RUD_API void _qor##t##name##_HA(__VA_ARGS__);  \
  RUD_API void _qor##t##name##low(__VA_ARGS__);  \
  RUD_API void _qor##t##name##fast(__VA_ARGS__);
#define RUD_VEC_TABLES(t, name, ...)                                            \
  RUD_API extern void (*const rud_qor_kernel_##t##name##_ttab[3])(__VA_ARGS__); \
  RUD_API extern const float rud_qor_kernel_##t##name##_ctab[3];

#define RUD_VEC_UNARY(name)                                                \
  RUD_VEC_FUNCTION(s, name, _21, _11, int32_t n, const float* a, float* r) \
  RUD_VEC_FUNCTION(d, name, _50, _26, int32_t n, const double* a, double* r)
#define RUD_VEC_BINARY(name)                                                               \
  RUD_VEC_FUNCTION(s, name, _21, _11, int32_t n, const float* a, const float* b, float* r) \
  RUD_VEC_FUNCTION(d, name, _50, _26, int32_t n, const double* a, const double* b, double* r)
#define RUD_VEC_TWO_RESULTS(name)                                                      \
  RUD_VEC_FUNCTION(s, name, _21, _11, int32_t n, const float* a, float* r1, float* r2) \
  RUD_VEC_FUNCTION(d, name, _50, _26, int32_t n, const double* a, double* r1, double* r2)

/* Arithmetic */
RUD_VEC_UNARY(Abs)  /* |a| */
RUD_VEC_BINARY(Add) /* a + b */
RUD_VEC_BINARY(Sub) /* a - b */
RUD_VEC_BINARY(Mul) /* a * b */
RUD_VEC_BINARY(Div) /* a / b */
RUD_VEC_UNARY(Sqr)  /* a * a */
RUD_VEC_UNARY(Inv)  /* 1 / a */
/* (a * scalea + shifta) / (b * scaleb + shiftb). No errors are reported.
 * If scaleb is 0, b is not read. If scalea is 0 and scaleb is not, a is not read.
 * In float, unless scaleb is 0, the division uses an approximate reciprocal: a denominator that is
 * 0, subnormal or infinite gives NaN, and one of about 2^126 or more gives 0. */
RUD_VEC_FUNCTION(s, LinearFrac, _21, _11, int32_t n, const float* a, const float* b, float scalea,
                 float shifta, float scaleb, float shiftb, float* r)
RUD_VEC_FUNCTION(d, LinearFrac, _50, _26, int32_t n, const double* a, const double* b,
                 double scalea, double shifta, double scaleb, double shiftb, double* r)

/* Rounding to an integer. Every result, even a zero, has the sign of the argument. */
RUD_VEC_UNARY(Floor)      /* down */
RUD_VEC_UNARY(Ceil)       /* up */
RUD_VEC_UNARY(Trunc)      /* toward zero */
RUD_VEC_UNARY(Round)      /* to nearest, halves away from zero */
RUD_VEC_UNARY(NearbyInt)  /* in the caller's rounding mode (fesetround) */
RUD_VEC_UNARY(Rint)       /* the same */
RUD_VEC_TWO_RESULTS(Modf) /* r1 = trunc(a), r2 = a - r1 */
RUD_VEC_UNARY(Frac)       /* a - trunc(a) */

/* Exponentials and logarithms */
RUD_VEC_UNARY(Exp)   /* e^a */
RUD_VEC_UNARY(Expm1) /* e^a - 1, accurate even for small a */
RUD_VEC_UNARY(Ln)    /* natural logarithm */
RUD_VEC_UNARY(Log10) /* base-10 logarithm */
RUD_VEC_UNARY(Log1p) /* ln(1 + a), accurate even for small a */

/* Powers and roots */
RUD_VEC_UNARY(Sqrt)    /* a^(1/2) */
RUD_VEC_UNARY(InvSqrt) /* a^(-1/2) */
RUD_VEC_UNARY(Cbrt)    /* a^(1/3), negative for a negative a */
RUD_VEC_UNARY(InvCbrt) /* a^(-1/3), likewise */
RUD_VEC_UNARY(Pow2o3)  /* a^(2/3), the square of the cube root */
RUD_VEC_UNARY(Pow3o2)  /* a^(3/2) */
RUD_VEC_BINARY(Hypot)  /* sqrt(a^2 + b^2), without intermediate overflow or underflow */
RUD_VEC_BINARY(Pow)    /* a^b */
/* a^b with one b for all elements. For b = -1, 0.5, -0.5 and 1.5 this is Inv, Sqrt, InvSqrt and
 * Pow3o2, and reports their errors. */
RUD_VEC_FUNCTION(s, Powx, _21, _11, int32_t n, const float* a, float b, float* r)
RUD_VEC_FUNCTION(d, Powx, _50, _26, int32_t n, const double* a, double b, double* r)

/* Trigonometric functions and their inverses */
RUD_VEC_UNARY(Sin)          /* sin a */
RUD_VEC_UNARY(Cos)          /* cos a */
RUD_VEC_TWO_RESULTS(SinCos) /* r1 = sin a, r2 = cos a */
RUD_VEC_UNARY(Tan)          /* tan a */
RUD_VEC_UNARY(Asin)         /* in [-pi/2, pi/2] */
RUD_VEC_UNARY(Acos)         /* in [0, pi] */
RUD_VEC_UNARY(Atan)         /* in [-pi/2, pi/2] */
RUD_VEC_BINARY(Atan2)       /* the angle of the point (b, a), in [-pi, pi] */

/* Hyperbolic functions and their inverses */
RUD_VEC_UNARY(Sinh)  /* sinh a */
RUD_VEC_UNARY(Cosh)  /* cosh a */
RUD_VEC_UNARY(Tanh)  /* tanh a */
RUD_VEC_UNARY(Asinh) /* the x with sinh(x) = a */
RUD_VEC_UNARY(Acosh) /* the x >= 0 with cosh(x) = a, for a >= 1 */
RUD_VEC_UNARY(Atanh) /* the x with tanh(x) = a, for a from -1 to 1 */

/* Special functions */
RUD_VEC_UNARY(Erf)        /* the error function */
RUD_VEC_UNARY(Erfc)       /* 1 - erf(a) */
RUD_VEC_UNARY(ErfInv)     /* the x with erf(x) = a */
RUD_VEC_UNARY(ErfcInv)    /* the x with erfc(x) = a */
RUD_VEC_UNARY(CdfNorm)    /* the standard normal cumulative distribution function (CDF) */
RUD_VEC_UNARY(CdfNormInv) /* its inverse: the normal quantile function, or probit */
RUD_VEC_UNARY(LGamma)     /* ln|Gamma(a)| */
RUD_VEC_UNARY(TGamma)     /* Gamma(a) */

/* Gather (Pack) and scatter (Unpack): these copy elements bit for bit, in ascending order, from or
 * to positions given by a stride, a mask or a list of indices. a and y must not overlap. Only the
 * low 32 bits of n and of a stride are used. The kernels in the tables take an extra widthFlag:
 * with 1 they do the same, with 0 they read n, strides, masks and indices as 64-bit integers. */
#define RUD_VEC_PACK_OF(t, low, fast, T, name, entryPlaces, tablePlaces)        \
  RUD_VEC_ENTRIES(t, name, low, fast, int64_t n, const T* a, entryPlaces, T* y) \
  RUD_VEC_TABLES(t, name, int64_t n, const T* a, tablePlaces, T* y, int32_t widthFlag)
#define RUD_VEC_UNPACK_OF(t, low, fast, T, name, entryPlaces, tablePlaces)      \
  RUD_VEC_ENTRIES(t, name, low, fast, int64_t n, const T* a, T* y, entryPlaces) \
  RUD_VEC_TABLES(t, name, int64_t n, const T* a, T* y, tablePlaces, int32_t widthFlag)
#define RUD_VEC_PACK(...)                          \
  RUD_VEC_PACK_OF(s, _21, _11, float, __VA_ARGS__) \
  RUD_VEC_PACK_OF(d, _50, _26, double, __VA_ARGS__)
#define RUD_VEC_UNPACK(...)                          \
  RUD_VEC_UNPACK_OF(s, _21, _11, float, __VA_ARGS__) \
  RUD_VEC_UNPACK_OF(d, _50, _26, double, __VA_ARGS__)
RUD_VEC_PACK(PackI, int64_t inca, int64_t inca)            /* y[i] = a[i * inca] */
RUD_VEC_PACK(PackM, const int32_t* m, const void* m)       /* y = those a[i] whose m[i] is not 0 */
RUD_VEC_PACK(PackV, const int32_t* ia, const void* ia)     /* y[i] = a[ia[i]] */
RUD_VEC_UNPACK(UnpackI, int64_t incy, int64_t incy)        /* y[i * incy] = a[i] */
RUD_VEC_UNPACK(UnpackM, const int32_t* m, const void* m)   /* fills the y[i] whose m[i] is not 0 */
RUD_VEC_UNPACK(UnpackV, const int32_t* iy, const void* iy) /* y[iy[i]] = a[i] */

/* ---- Complex functions ----------------------------------------------------------------------- */

/* For float (_qorc...) and double (_qorz...), with the same accuracy modes, tables and error
 * handling as the real functions. A "part" is the real or the imaginary part.
 *
 *   VecComplexDouble a[100], b[100], r[100];
 *   _qorzMul(100, a, b, r);                   also _qorzMul_HA, _qorzMul_50, _qorzMul_26
 *
 * Arrays of std::complex or of C's _Complex have the same layout and can be passed with a cast.
 *
 * The only error is VecStatusOverflow, and only the functions marked (O) report it. Unless stated
 * otherwise, they do so when the result has an infinite part although all parts of the arguments
 * are finite and not 0.
 *
 * You may unmask floating-point exceptions here too. Invalid, divide-by-zero and overflow are not
 * raised for a finite result, nor for a quiet NaN unless an argument or the result has an infinite
 * part.
 *
 * Ln, Log10, Pow, Powx and the inverse functions take 6 to 20 times as long for an element a[i]
 * with a part that is 0. For real data, use the real functions. */
typedef struct VecComplexSingle {
  float re, im;
} VecComplexSingle;
typedef struct VecComplexDouble {
  double re, im;
} VecComplexDouble;

#define RUD_VEC_COMPLEX_UNARY(name)                                                              \
  RUD_VEC_FUNCTION(c, name, _21, _11, int32_t n, const VecComplexSingle* a, VecComplexSingle* r) \
  RUD_VEC_FUNCTION(z, name, _50, _26, int32_t n, const VecComplexDouble* a, VecComplexDouble* r)
#define RUD_VEC_COMPLEX_BINARY(name)                                        \
  RUD_VEC_FUNCTION(c, name, _21, _11, int32_t n, const VecComplexSingle* a, \
                   const VecComplexSingle* b, VecComplexSingle* r)          \
  RUD_VEC_FUNCTION(z, name, _50, _26, int32_t n, const VecComplexDouble* a, \
                   const VecComplexDouble* b, VecComplexDouble* r)
#define RUD_VEC_COMPLEX_SCALAR_EXPONENT(name)                                                   \
  RUD_VEC_FUNCTION(c, name, _21, _11, int32_t n, const VecComplexSingle* a, VecComplexSingle b, \
                   VecComplexSingle* r)                                                         \
  RUD_VEC_FUNCTION(z, name, _50, _26, int32_t n, const VecComplexDouble* a, VecComplexDouble b, \
                   VecComplexDouble* r)
#define RUD_VEC_COMPLEX_TO_REAL(name)                                                 \
  RUD_VEC_FUNCTION(c, name, _21, _11, int32_t n, const VecComplexSingle* a, float* r) \
  RUD_VEC_FUNCTION(z, name, _50, _26, int32_t n, const VecComplexDouble* a, double* r)
#define RUD_VEC_REAL_TO_COMPLEX(name)                                                 \
  RUD_VEC_FUNCTION(c, name, _21, _11, int32_t n, const float* a, VecComplexSingle* r) \
  RUD_VEC_FUNCTION(z, name, _50, _26, int32_t n, const double* a, VecComplexDouble* r)

/* Arithmetic. Add, Sub and zMul report an overflow even if an argument has a part that is 0, and
 * Add and Sub even if one is a NaN. In enhanced performance, Add and Sub report nothing. Division
 * by 0 is not reported.
 *
 * Products and quotients stay accurate when their intermediate terms cancel, overflow or underflow.
 * A number with one infinite part counts as infinite, even if the other part is a NaN.
 *
 * Add, Sub, zMul and Abs round to nearest and flush subnormal numbers if the thread's mode says so.
 * cMul, MulByConj and Div use the caller's rounding mode and flush-to-zero flags (FTZ, DAZ). The
 * last bit of zDiv and zMulByConj can depend on whether a neighbouring element has a part that is
 * 0, tiny, huge or not finite. */
RUD_VEC_COMPLEX_BINARY(Add)       /* a + b (O) */
RUD_VEC_COMPLEX_BINARY(Sub)       /* a - b (O) */
RUD_VEC_COMPLEX_BINARY(Mul)       /* a * b (O) */
RUD_VEC_COMPLEX_BINARY(MulByConj) /* a * conj(b) (O) */
RUD_VEC_COMPLEX_BINARY(Div)       /* a / b (O) */
RUD_VEC_COMPLEX_UNARY(Conj)       /* a with the sign of its imaginary part changed */
RUD_VEC_COMPLEX_TO_REAL(Abs)      /* |a| */

/* Exponentials, logarithms, powers and roots. All but Exp and CIS have a branch cut along the
 * negative real axis. On the cut, the sign of the zero imaginary part chooses the side:
 * Sqrt(-4 + 0i) = 2i and Sqrt(-4 - 0i) = -2i.
 *
 * Each part of a result is within 0.61 ulp, and the same in all accuracy modes, except:
 *   cArg in low accuracy and enhanced performance is within 2.5 ulp;
 *   Ln in enhanced performance has 11 correct bits in single and 28 in double precision;
 *   Pow and Powx are Exp(b * Ln(a)), computed in double precision for float too. That adds an
 *   error of about (1 + |b Ln(a)|) * 2^-52 times the modulus, so a part that is much smaller than
 *   the other may have few or no correct digits: (1 + i)^2 has the real part 1.2e-16.
 *
 * Ln(0) has the real part -infinity; 0^0 and CIS of an infinity are NaNs. None of these is
 * reported. cExp reports an overflow only if a part of its argument is 512 or more in magnitude.
 *
 * Arg, CIS and cLn flush subnormal numbers if the thread's mode says so. cSqrt and cExp follow the
 * caller's flush-to-zero flags instead, and so does zExp for real parts below 512 in magnitude. The
 * other functions of this group never flush.
 *
 * In this group only Sqrt uses the caller's rounding mode. In a directed mode each part is within
 * 2 ulp, but may lie on either side of the exact value. For example, zSqrt rounds a negative
 * imaginary part down when the mode is upward, and up when it is downward. */
RUD_VEC_COMPLEX_UNARY(Exp)            /* e^a (O) */
RUD_VEC_REAL_TO_COMPLEX(CIS)          /* cos a + i sin a; r must not overlap a */
RUD_VEC_COMPLEX_UNARY(Ln)             /* ln |a| + i Arg(a) */
RUD_VEC_COMPLEX_UNARY(Log10)          /* Ln(a) / ln 10 */
RUD_VEC_COMPLEX_TO_REAL(Arg)          /* the angle of a, in [-pi, pi] */
RUD_VEC_COMPLEX_BINARY(Pow)           /* a^b (O) */
RUD_VEC_COMPLEX_SCALAR_EXPONENT(Powx) /* a^b, one b for all (O); a callback gets a as arg2 too */
RUD_VEC_COMPLEX_UNARY(Sqrt)           /* the root whose real part is not negative */

/* Trigonometric and hyperbolic functions and their inverses. All accuracy modes give the same
 * results. Each part is almost correctly rounded, and subnormal numbers are never flushed.
 *
 * The branch cuts lie
 *   on the real axis outside [-1, 1]        for Asin, Acos and Atanh,
 *   on the real axis below 1                for Acosh,
 *   on the imaginary axis outside [-i, i]   for Asinh and Atan.
 * On a cut, the sign of the zero part chooses the side: +0 gives the limit from positive values of
 * that part, -0 from negative ones. So Asin(2 + 0i) = pi/2 + 1.317i and Asin(2 - 0i) =
 * pi/2 - 1.317i. Atanh(+-1) and Atan(+-i) have an infinite part, which is not reported. */
RUD_VEC_COMPLEX_UNARY(Cos) /* (O) */
RUD_VEC_COMPLEX_UNARY(Sin) /* (O) */
RUD_VEC_COMPLEX_UNARY(Tan)
RUD_VEC_COMPLEX_UNARY(Cosh) /* (O) */
RUD_VEC_COMPLEX_UNARY(Sinh) /* (O) */
RUD_VEC_COMPLEX_UNARY(Tanh)
RUD_VEC_COMPLEX_UNARY(Acos)  /* real part in [0, pi] */
RUD_VEC_COMPLEX_UNARY(Asin)  /* real part in [-pi/2, pi/2] */
RUD_VEC_COMPLEX_UNARY(Atan)  /* real part in [-pi/2, pi/2] */
RUD_VEC_COMPLEX_UNARY(Acosh) /* real part not negative, imaginary part in [-pi, pi] */
RUD_VEC_COMPLEX_UNARY(Asinh) /* imaginary part in [-pi/2, pi/2] */
RUD_VEC_COMPLEX_UNARY(Atanh) /* imaginary part in [-pi/2, pi/2] */

/* Gather and scatter, like the real functions of these names. The named functions take a last
 * argument where the kernels take widthFlag, but ignore it and behave as if it were 1. */
#define RUD_VEC_COMPLEX_PACK_OF(t, low, fast, T, name, entryPlaces, tablePlaces)                 \
  RUD_VEC_ENTRIES(t, name, low, fast, int64_t n, const T* a, entryPlaces, T* y, int32_t ignored) \
  RUD_VEC_TABLES(t, name, int64_t n, const T* a, tablePlaces, T* y, int32_t widthFlag)
#define RUD_VEC_COMPLEX_UNPACK_OF(t, low, fast, T, name, entryPlaces, tablePlaces)               \
  RUD_VEC_ENTRIES(t, name, low, fast, int64_t n, const T* a, T* y, entryPlaces, int32_t ignored) \
  RUD_VEC_TABLES(t, name, int64_t n, const T* a, T* y, tablePlaces, int32_t widthFlag)
#define RUD_VEC_COMPLEX_MOVE(way, ...)                                   \
  RUD_VEC_COMPLEX_##way##_OF(c, _21, _11, VecComplexSingle, __VA_ARGS__) \
      RUD_VEC_COMPLEX_##way##_OF(z, _50, _26, VecComplexDouble, __VA_ARGS__)
RUD_VEC_COMPLEX_MOVE(PACK, PackI, int64_t inca, int64_t inca)
RUD_VEC_COMPLEX_MOVE(PACK, PackM, const int32_t* m, const void* m)
RUD_VEC_COMPLEX_MOVE(PACK, PackV, const int32_t* ia, const void* ia)
RUD_VEC_COMPLEX_MOVE(UNPACK, UnpackI, int64_t incy, int64_t incy)
RUD_VEC_COMPLEX_MOVE(UNPACK, UnpackM, const int32_t* m, const void* m)
RUD_VEC_COMPLEX_MOVE(UNPACK, UnpackV, const int32_t* iy, const void* iy)

#ifdef __cplusplus
}
#endif

#endif
