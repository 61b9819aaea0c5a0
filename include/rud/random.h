/* Random numbers: generators, streams (a seeded generator with its state) and distributions.
 *
 *   StreamState* stream = NULL;
 *   uint32_t seed = 1;
 *   double x[1000];
 *   __nepNewStreamEx(&stream, RngIdMt19937, 1, &seed);
 *   _nepdRngUniform(0, stream, 1000, x, 0, 1);     x[i] is uniform on [0, 1)
 *   __nepDeleteStream(&stream);
 *
 * Only one thread at a time may use a stream. Most functions return a status: 0 for success, or
 * one of the negative codes below. */
#ifndef RUD_RANDOM_H
#define RUD_RANDOM_H

#include <rud/api.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

enum {
  RngStatusOk = 0,
  RngStatusUnknownInitMethod = -2,
  RngStatusInvalidArgument = -3,
  RngStatusNoMemory = -4,
  RngStatusNullArgument = -5,
  RngStatusBadBrngId = -1000,
  RngStatusNoLeapfrog = -1002,  /* the generator does not support leapfrog */
  RngStatusNoSkipAhead = -1003, /* the generator cannot skip ahead, or not that far */
  RngStatusStateSizeInvalid = -1008,
  RngStatusWordBytesInvalid = -1009,
  RngStatusSeedCountInvalid = -1010,
  RngStatusBitCountInvalid = -1011,
  RngStatusQrngExhausted = -1012, /* a quasi-random sequence ends after 2^32 - 1 points */
  RngStatusBadStreamCount = -1013,
  RngStatusNoWordOutput = -1014, /* the generator does not support UniformBits32 and 64 */
  RngStatusRegistryFull = -1015,
  RngStatusCloseFailed = -1100,
  RngStatusOpenFailed = -1101,
  RngStatusShortWrite = -1102,
  RngStatusShortRead = -1103,
  RngStatusBadStreamFile = -1110,
  RngStatusAbstractBadCount = -1120, /* a refill callback returned a count out of range */
  RngStatusAbstractNoData = -1121,
  RngStatusAbstractWrongType = -1122,
  RngStatusNoHardwareRandom = -1130, /* the processor lacks RDRAND */
  RngStatusHardwareRandomFailed = -1131,
  RngStatusNoAes = -1140, /* the processor lacks the AES instructions */
  RngStatusBadStreamImage = -1200,
  RngStatusRODataNotFound = -3000,
  RngStatusRODataTableFull = -3001
};

/* Generator identifiers; docs/random.md helps to choose. WH and MT2203 are families: add the number
 * of a parameter set, from 0 to RngWhSetCount - 1 or RngMt2203SetCount - 1. */
enum {
  RngIdMcg31m1 = 0x100000,
  RngIdR250 = 0x200000,
  RngIdMrg32k3a = 0x300000,
  RngIdMcg59 = 0x400000,
  RngIdWh = 0x500000,
  RngIdSobol = 0x600000,   /* up to 40 dimensions: see the warning at RngQrngTablesGiven */
  RngIdNiederr = 0x700000, /* up to 318 dimensions: see the same warning */
  RngIdMt19937 = 0x800000,
  RngIdMt2203 = 0x900000,
  RngIdIAbstract = 0xA00000, /* these three are not for __nepNewStreamEx: see abstract streams */
  RngIdDAbstract = 0xB00000,
  RngIdSAbstract = 0xC00000,
  RngIdSfmt19937 = 0xD00000,
  RngIdTrng = 0xE00000,
  RngIdArs5 = 0xF00000,
  RngIdPhilox4x32x10 = 0x1000000,

  RngWhSetCount = 273,
  RngMt2203SetCount = 6024,

  /* Legacy identifiers of the same generators. */
  RngLegacyIdMcg31m1 = 0,
  RngLegacyIdR250 = 1,
  RngLegacyIdMrg32k3a = 2,
  RngLegacyIdMcg59 = 3,
  RngLegacyIdWh = 4, /* 4 to 276, one for each parameter set */
  RngLegacyIdSobol = 277,
  RngLegacyIdNiederr = 278
};

/* The header of every stream. The state of its generator follows it in memory. */
typedef struct StreamState {
  uint32_t brngId;
  uint8_t headerMark; /* 1 */
  uint8_t reserved[3];
  uint64_t chunkList __attribute__((aligned(8))); /* address of the first ChunkNode */
} StreamState;

/* ---- Streams --------------------------------------------------------------------------------- */

/* Creates a stream and seeds it with the n words at params. Set *stream to null beforehand, and
 * delete it even if the call fails: a failed seeding leaves a stream allocated, and a bad brngId
 * leaves *stream unchanged. */
RUD_API int32_t __nepNewStreamEx(StreamState** stream, int32_t brngId, int32_t n,
                                 const uint32_t* params);
/* Frees the stream and sets *stream to null. It may be null already. */
RUD_API int32_t __nepDeleteStream(StreamState** stream);
/* Creates a copy of src. As with __nepNewStreamEx, a failure may leave a stream to delete. */
RUD_API int32_t __nepCopyStream(StreamState** newStream, const StreamState* src);
/* Gives dst the state of src, so that both continue alike. They must have the same generator. */
RUD_API int32_t __nepCopyStreamState(StreamState* dst, const StreamState* src);

/* Leapfrog: the stream will deliver only its numbers k, k + nstreams, k + 2 nstreams, ... */
RUD_API int32_t __nepLeapfrogStream(StreamState* stream, int32_t k, int32_t nstreams);
/* Skip-ahead: discards the next nskip numbers of the stream (not variates). A pseudo-random
 * generator wraps around at the end of its period without an error: MCG31M1 after 2^31 - 2. */
RUD_API int32_t __nepSkipAheadStream(StreamState* stream, uint64_t nskip);

/* Returns the identifier of the stream's generator. */
RUD_API int32_t __nepGetStreamStateBrng(const StreamState* stream);

/* Save a stream to a file (F) or to memory (M), and load that image as a new stream, also in
 * another process. The file name has nameLength characters, or is null-terminated if nameLength is
 * negative. The buffer must hold as many bytes as __nepGetStreamSize returns. */
RUD_API int32_t __nepSaveStreamF(const StreamState* stream, const char* name, int32_t nameLength);
RUD_API int32_t __nepLoadStreamF(StreamState** stream, const char* name, int32_t nameLength);
RUD_API int32_t __nepSaveStreamM(const StreamState* stream, uint8_t* buffer);
RUD_API int32_t __nepLoadStreamM(StreamState** stream, const uint8_t* buffer);
RUD_API int32_t __nepGetStreamSize(const StreamState* stream);

/* ---- Abstract streams, which deliver numbers that the caller supplies ------------------------ */

/* Called to refill the ring buffer, which has *length elements. Write up to *maxCount values,
 * starting at *firstIndex and wrapping around to index 0, and return how many you wrote (at least
 * 1). The stream needs *minCount values; if it gets fewer, it calls again. */
typedef int32_t (*RngAbstractCallback)(StreamState* stream, int32_t* length, void* buffer,
                                       int32_t* minCount, int32_t* maxCount, int32_t* firstIndex);

/* The ring buffer has n elements. a and b are the ends of the interval of the caller's values. */
RUD_API int32_t __nepiNewAbstractStream(StreamState** stream, int32_t n, uint32_t* buffer,
                                        RngAbstractCallback callback);
RUD_API int32_t __nepdNewAbstractStream(StreamState** stream, int32_t n, double* buffer, double a,
                                        double b, RngAbstractCallback callback);
RUD_API int32_t __nepsNewAbstractStream(StreamState** stream, int32_t n, float* buffer, float a,
                                        float b, RngAbstractCallback callback);

/* ---- Generators ------------------------------------------------------------------------------ */

/* The operations of a generator's InitStream function, passed as its method argument. */
enum {
  RngInitOpSeed = 0,      /* params holds n seed words */
  RngInitOpLeapfrog = 1,  /* n is the number of streams, params[0] the index of this one */
  RngInitOpSkipAhead = 2, /* params holds the count to skip as two words, low word first */
  RngInitOpCount = 3
};

typedef int32_t (*BrngInitStreamFn)(int32_t method, StreamState* stream, int32_t n,
                                    const uint32_t* params);
/* Write n uniform numbers on [a, b), or n raw outputs of wordBytes bytes each, to r. */
typedef int32_t (*BrngSBRngFn)(StreamState* stream, int32_t n, float* r, float a, float b);
typedef int32_t (*BrngDBRngFn)(StreamState* stream, int32_t n, double* r, double a, double b);
typedef int32_t (*BrngIBRngFn)(StreamState* stream, int32_t n, uint32_t* r);

typedef struct BrngProperties {
  int32_t stateSize; /* bytes of a stream, its header included */
  int32_t seedCount;
  int32_t zeroPossible;
  int32_t wordBytes; /* 4, 8 or 16 */
  int32_t bitCount;  /* significant bits of a raw output */
  BrngInitStreamFn initStream;
  BrngSBRngFn sBRng;
  BrngDBRngFn dBRng;
  BrngIBRngFn iBRng;
} BrngProperties;

/* Registers a user-defined generator until the process ends. Returns its identifier, or a negative
 * status. */
RUD_API int32_t __nepRegisterBrng(const BrngProperties* properties);
RUD_API int32_t __nepGetBrngProperties(int32_t brngId, BrngProperties* out);
RUD_API int32_t __nepGetNumRegBrngs(void);

enum { RngBrngTableRows = 512 };
RUD_API extern BrngProperties __RegBrngsNew[RngBrngTableRows];
RUD_API extern BrngProperties __RegBrngs[RngBrngTableRows]; /* indexed by legacy identifier */

/* Returns the table that brngId refers to, and stores its row and parameter set. */
RUD_API const BrngProperties* __nepGetBrngBaseOffset(int32_t brngId, int32_t* row, int32_t* set);
/* Returns 0 if table, row and set name a generator, else RngStatusBadBrngId. */
RUD_API int32_t __nepIsBrngValid(const BrngProperties* table, int32_t row, int32_t set);
/* Allocates a stream without seeding it, for code that loads a saved state. */
RUD_API int32_t __nepAllocateStream(StreamState** stream, const BrngProperties* table,
                                    int32_t brngId, int32_t row, int32_t set);

#define RUD_BRNG(NAME)                                                                             \
  RUD_API int32_t __nepBRng##NAME##InitStream(int32_t method, StreamState* stream, int32_t n,      \
                                              const uint32_t* params);                             \
  RUD_API int32_t __nepsBRng##NAME(StreamState* stream, int32_t n, float* r, float a, float b);    \
  RUD_API int32_t __nepdBRng##NAME(StreamState* stream, int32_t n, double* r, double a, double b); \
  RUD_API int32_t __nepiBRng##NAME(StreamState* stream, int32_t n, uint32_t* r);

RUD_BRNG(MCG31M1)
RUD_BRNG(R250)
RUD_BRNG(MRG32K3A)
RUD_BRNG(MCG59)
RUD_BRNG(WH)
RUD_BRNG(Sobol)
RUD_BRNG(Niederr)
RUD_BRNG(MT19937)
RUD_BRNG(MT2203)
RUD_BRNG(iAbstract)
RUD_BRNG(dAbstract)
RUD_BRNG(sAbstract)
RUD_BRNG(SFMT19937)
RUD_BRNG(TRNG)
RUD_BRNG(ARS5)
RUD_BRNG(PHILOX4X32X10)

/* Whether the processor has the instructions for TRNG and for ARS5: 1 or 0. */
RUD_API int32_t __nepCPUisRDRAND(void);
RUD_API int32_t __nepCPUisAES(void);

/* The quasi-random (low-discrepancy) generators, Sobol and Niederreiter. A stream of dimension d
 * delivers all d coordinates of one point, then those of the next, and omits the origin. Its seed
 * is {d}, or {d, RngQrngTablesGiven, option, tables...} with one of the options below.
 *
 * Warning: the built-in tables cover 40 dimensions for Sobol and 318 for Niederreiter. A larger d
 * silently becomes 1, with status 0, and so does a d below 1. For more dimensions use a
 * pseudo-random generator, or give your own tables with an option that allows any d. Tables that
 * are too short are silently ignored, and the built-in ones and their limit apply. Niederreiter's
 * sequence can be poor from about 100 dimensions on.
 *
 * Bit j of a polynomial is its coefficient of x^j. A polynomial of degree 0, or for Sobol above 31
 * (above 8 with RngQrngOptPolys), gives RngStatusInvalidArgument. */
enum {
  RngQrngTablesGiven = 1,
  /* Niederreiter, any d: d polynomials. Sobol, d <= 40: d - 1 polynomials (the first coordinate
   * needs none). */
  RngQrngOptPolys = 1,
  /* Sobol, d <= 40: a row length, then d - 1 rows of initial direction numbers. */
  RngQrngOptStartNumbers = 2,
  /* Sobol, any d: d - 1 polynomials, a row length, then d - 1 rows of initial direction numbers. */
  RngQrngOptPolysAndStart = 3,
  /* Both generators, any d: 32 direction numbers for each coordinate in turn. */
  RngQrngOptFullTable = 4,
  /* Add this to RngQrngOptPolysAndStart to give the first coordinate too: d polynomials, d rows. */
  RngQrngOptWithDimOne = 8,

  /* Pass this as nstreams to __nepLeapfrogStream to get only coordinate k of each point. */
  RngQrngComponentSelect = 0x7FFFFFFF
};

/* ---- Data attached to streams ---------------------------------------------------------------- */

/* A chunk is a block of data attached to a stream. It is copied and saved with the stream. */
typedef struct ChunkNode {
  uint32_t id;
  uint32_t size;
  void* data;
  struct ChunkNode* next;
  uint8_t roId[16]; /* identifies data shared with other streams; all zero if not shared */
} ChunkNode;

enum {
  RngChunkGaussianSpareS = 1,
  RngChunkGaussianSpareD = 2,
  RngChunkPoisson = 3,
  RngChunkNegbinomial = 4,
  RngChunkBinomial = 5,
  RngChunkHypergeometric = 6,
  RngChunkGammaD = 7,
  RngChunkGammaS = 8,
  RngChunkSobolDirections = 9,
  RngChunkNiederrDirections = 10,
  RngChunkSobolPoint = 13
};

/* Attaches data to the stream, which takes ownership and will release it with free(). The caller
 * keeps ownership if the call fails, or if roId names data that is already shared: the chunk then
 * refers to that data. roId may be null. */
RUD_API int32_t __nepAddChunk(StreamState* stream, uint32_t id, const uint8_t* roId, void* data,
                              uint32_t size);
/* Returns the data of the most recently added chunk with this id, or null. Copying or loading a
 * stream reverses the order of its chunks. */
RUD_API void* __nepSearchChunk(const StreamState* stream, uint32_t id);
RUD_API int32_t __nepGetNumChunks(const StreamState* stream);
RUD_API void __nepDeleteChunksById(StreamState* stream, uint32_t id);
RUD_API void __nepDeleteChunks(StreamState* stream);
RUD_API int32_t __nepCopyChunks(StreamState* dst, const StreamState* src);

/* Read-only data shared between streams. It is freed when its last reference is dropped. */
typedef struct GlobRODataTableEntry {
  uint8_t id[16];
  uint32_t refCount;
  void* data;
  uint32_t size;
} GlobRODataTableEntry;

RUD_API int32_t __nepFindGlobRODataTableEntry(GlobRODataTableEntry** entry, const uint8_t* id);
RUD_API int32_t __nepCreateGlobRODataTableEntry(GlobRODataTableEntry** entry, const uint8_t* id,
                                                void* data);
RUD_API void __nepRegisterGlobRODataReference(ChunkNode* node, const uint8_t* id);
RUD_API void __nepUnregisterGlobRODataReference(const uint8_t* id);
RUD_API int32_t __nepGenerateNewGlobalRODataTableEntryId(uint8_t* id, int32_t value);

/* ---- Distributions --------------------------------------------------------------------------- */

/* Each function writes n variates to r. Its first argument selects the method; pass 0 where no
 * methods are listed. Splitting a request into several calls gives the same variates, except that
 * the last bit of a quasi-random float may differ. A successful call may still raise a
 * floating-point exception and set the thread's error status of vector mathematics, for example
 * when it takes the logarithm of a uniform number that is exactly 0. */

/* Uniform on [a, b). Rounding may make a real result equal to b, especially in float. With the
 * method RngClampToRange no result lies outside [a, b]. */
enum { RngClampToRange = 0x40000000 };
RUD_API int32_t _nepdRngUniform(int32_t method, StreamState* stream, int32_t n, double* r, double a,
                                double b);
RUD_API int32_t _nepsRngUniform(int32_t method, StreamState* stream, int32_t n, float* r, float a,
                                float b);
RUD_API int32_t _nepiRngUniform(int32_t method, StreamState* stream, int32_t n, int32_t* r,
                                int32_t a, int32_t b);
/* UniformBits gives the generator's raw outputs. Each fills wordBytes bytes of r: 8 for MCG59, 16
 * for WH, 4 for the other built-in generators. The other two give uniform 32- or 64-bit words. */
RUD_API int32_t _nepiRngUniformBits(int32_t method, StreamState* stream, int32_t n, uint32_t* r);
RUD_API int32_t _nepiRngUniformBits32(int32_t method, StreamState* stream, int32_t n, uint32_t* r);
RUD_API int32_t _nepiRngUniformBits64(int32_t method, StreamState* stream, int32_t n, uint64_t* r);

/* Warning: use the ErfInv methods for lognormal variates, and wherever normal variates are
 * exponentiated. When a uniform number is exactly 0, Box-Muller gives an outlier of up to 38.6
 * standard deviations (14.4 in float). That is rare, but it biases the mean of the exponentials,
 * and more samples don't help: see docs/random.md. Quasi-random streams need ErfInv too. */
enum {
  RngGaussianBoxMullerSine = 0, /* one normal variate from two uniform numbers */
  RngGaussianBoxMullerBoth = 1, /* two from two; an unused one is kept for the next call */
  RngGaussianErfInv = 2,        /* one from one, by the inverse CDF */

  RngLognormalBoxMullerBoth = 0, /* biased: see the warning above */
  RngLognormalErfInv = 1,

  RngPoissonRejection = 0,        /* exact */
  RngPoissonGaussianTransform = 1 /* a fast approximation */
};
/* Normal with mean a and standard deviation sigma. */
RUD_API int32_t _nepdRngGaussian(int32_t method, StreamState* stream, int32_t n, double* r,
                                 double a, double sigma);
RUD_API int32_t _nepsRngGaussian(int32_t method, StreamState* stream, int32_t n, float* r, float a,
                                 float sigma);
/* beta * e^z + b, where z is normal with mean a and standard deviation sigma. Pass
 * RngLognormalErfInv as the method, not 0: see the warning above. */
RUD_API int32_t _nepdRngLognormal(int32_t method, StreamState* stream, int32_t n, double* r,
                                  double a, double sigma, double b, double beta);
RUD_API int32_t _nepsRngLognormal(int32_t method, StreamState* stream, int32_t n, float* r, float a,
                                  float sigma, float b, float beta);
enum {
  RngMatrixStorageFull = 0,    /* row by row; elements above the diagonal are not read */
  RngMatrixStoragePacked = 1,  /* the lower triangle column by column */
  RngMatrixStorageDiagonal = 2 /* only the diagonal: the standard deviations */
};
/* Multivariate normal: n vectors of dimen elements with mean vector a and covariance t * t^T. So t
 * is the lower triangular Cholesky factor, not the covariance itself. The methods are those of
 * Gaussian. An unknown storage code is not an error: for dimen > 1 it gives standard normal
 * variates, ignoring a and t. */
RUD_API int32_t _nepdRngGaussianMV(int32_t method, StreamState* stream, int32_t n, double* r,
                                   int32_t dimen, int32_t storage, const double* a,
                                   const double* t);
RUD_API int32_t _nepsRngGaussianMV(int32_t method, StreamState* stream, int32_t n, float* r,
                                   int32_t dimen, int32_t storage, const float* a, const float* t);
/* From Exponential to Beta, a is the location (displacement), beta is the scale, and alpha, p and q
 * are shape parameters. docs/random.md gives the formulas. */
RUD_API int32_t _nepdRngExponential(int32_t method, StreamState* stream, int32_t n, double* r,
                                    double a, double beta);
RUD_API int32_t _nepsRngExponential(int32_t method, StreamState* stream, int32_t n, float* r,
                                    float a, float beta);
RUD_API int32_t _nepdRngLaplace(int32_t method, StreamState* stream, int32_t n, double* r, double a,
                                double beta);
RUD_API int32_t _nepsRngLaplace(int32_t method, StreamState* stream, int32_t n, float* r, float a,
                                float beta);
RUD_API int32_t _nepdRngWeibull(int32_t method, StreamState* stream, int32_t n, double* r,
                                double alpha, double a, double beta);
RUD_API int32_t _nepsRngWeibull(int32_t method, StreamState* stream, int32_t n, float* r,
                                float alpha, float a, float beta);
RUD_API int32_t _nepdRngCauchy(int32_t method, StreamState* stream, int32_t n, double* r, double a,
                               double beta);
RUD_API int32_t _nepsRngCauchy(int32_t method, StreamState* stream, int32_t n, float* r, float a,
                               float beta);
RUD_API int32_t _nepdRngRayleigh(int32_t method, StreamState* stream, int32_t n, double* r,
                                 double a, double beta);
RUD_API int32_t _nepsRngRayleigh(int32_t method, StreamState* stream, int32_t n, float* r, float a,
                                 float beta);
RUD_API int32_t _nepdRngGumbel(int32_t method, StreamState* stream, int32_t n, double* r, double a,
                               double beta);
RUD_API int32_t _nepsRngGumbel(int32_t method, StreamState* stream, int32_t n, float* r, float a,
                               float beta);
RUD_API int32_t _nepdRngGamma(int32_t method, StreamState* stream, int32_t n, double* r,
                              double alpha, double a, double beta);
RUD_API int32_t _nepsRngGamma(int32_t method, StreamState* stream, int32_t n, float* r, float alpha,
                              float a, float beta);
/* If p and q are both below about 0.01, Beta is slow and gives too many exact zeros. In float the
 * cumulative distribution function is off by about 0.001 when p + q is just below 2^13. */
RUD_API int32_t _nepdRngBeta(int32_t method, StreamState* stream, int32_t n, double* r, double p,
                             double q, double a, double beta);
RUD_API int32_t _nepsRngBeta(int32_t method, StreamState* stream, int32_t n, float* r, float p,
                             float q, float a, float beta);

/* 1 with probability p, else 0. */
RUD_API int32_t _nepiRngBernoulli(int32_t method, StreamState* stream, int32_t n, int32_t* r,
                                  double p);
/* The number of failures before the first success, where a trial succeeds with probability p. */
RUD_API int32_t _nepiRngGeometric(int32_t method, StreamState* stream, int32_t n, int32_t* r,
                                  double p);
RUD_API int32_t _nepiRngBinomial(int32_t method, StreamState* stream, int32_t n, int32_t* r,
                                 int32_t ntrial, double p);
/* The number of marked items among s drawn without replacement from l, of which m are marked. */
RUD_API int32_t _nepiRngHypergeometric(int32_t method, StreamState* stream, int32_t n, int32_t* r,
                                       int32_t l, int32_t s, int32_t m);
/* The number of failures before the a-th success; a need not be an integer. With a <= 1 and p near
 * 10^-7 a single number takes tens of milliseconds, and 100,000 take 10 seconds. */
RUD_API int32_t _nepiRngNegbinomial(int32_t method, StreamState* stream, int32_t n, int32_t* r,
                                    double a, double p);
RUD_API int32_t _nepiRngPoisson(int32_t method, StreamState* stream, int32_t n, int32_t* r,
                                double lambda);
/* r[i] is a Poisson variate with mean lambda[i], always by the fast approximation. */
RUD_API int32_t _nepiRngPoissonV(int32_t method, StreamState* stream, int32_t n, int32_t* r,
                                 const double* lambda);

/* Scalar functions that the distributions use. They report no errors. The logarithm of 0, of a
 * negative number, of an infinity or of a NaN is returned as that of the smallest positive number:
 * -744.4, or -103.3 in float. */
RUD_API double __nepdLn(double x);
RUD_API float __nepsLn(float x);
RUD_API double __nepdSqrt(double x);
RUD_API double __nepdFloor(double x);

#ifdef __cplusplus
}
#endif

#endif
