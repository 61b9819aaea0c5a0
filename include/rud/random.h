/* Random numbers: streams, the generators behind them, and what is drawn from them.
 *
 *   StreamState* stream;
 *   uint32_t seed = 1;
 *   double x[1000];
 *   __nepNewStreamEx(&stream, RngIdMt19937, 1, &seed);
 *   __nepdBRngMT19937(stream, 1000, x, 0, 1);     x[i] on [0, 1)
 *   __nepDeleteStream(&stream);
 *
 * A stream belongs to one thread at a time. Functions return a status, 0 for success. */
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
  RngStatusNoLeapfrog = -1002,  /* this generator cannot be split by leapfrog */
  RngStatusNoSkipAhead = -1003, /* ... or not skipped ahead, or not that far */
  RngStatusStateSizeInvalid = -1008,
  RngStatusWordBytesInvalid = -1009,
  RngStatusSeedCountInvalid = -1010,
  RngStatusBitCountInvalid = -1011,
  RngStatusQrngExhausted = -1012, /* a quasi-random sequence has 2^32 - 1 points */
  RngStatusBadStreamCount = -1013,
  RngStatusNoWordOutput = -1014, /* this generator has no uniform 32- or 64-bit words */
  RngStatusRegistryFull = -1015,
  RngStatusCloseFailed = -1100,
  RngStatusOpenFailed = -1101,
  RngStatusShortWrite = -1102,
  RngStatusShortRead = -1103,
  RngStatusBadStreamFile = -1110,
  RngStatusAbstractBadCount = -1120, /* a refill callback's answer is out of range */
  RngStatusAbstractNoData = -1121,
  RngStatusAbstractWrongType = -1122,
  RngStatusNoHardwareRandom = -1130, /* the processor lacks RDRAND */
  RngStatusHardwareRandomFailed = -1131,
  RngStatusNoAes = -1140, /* the processor lacks the AES instructions */
  RngStatusBadStreamImage = -1200,
  RngStatusRODataNotFound = -3000,
  RngStatusRODataTableFull = -3001
};

/* Generators. WH and MT2203 are families: add the number of the parameter set, below RngWhSetCount
 * or RngMt2203SetCount. */
enum {
  RngIdMcg31m1 = 0x100000,
  RngIdR250 = 0x200000,
  RngIdMrg32k3a = 0x300000,
  RngIdMcg59 = 0x400000,
  RngIdWh = 0x500000,
  RngIdSobol = 0x600000,
  RngIdNiederr = 0x700000,
  RngIdMt19937 = 0x800000,
  RngIdMt2203 = 0x900000,
  RngIdIAbstract = 0xA00000, /* made by the functions for abstract streams alone */
  RngIdDAbstract = 0xB00000,
  RngIdSAbstract = 0xC00000,
  RngIdSfmt19937 = 0xD00000,
  RngIdTrng = 0xE00000,
  RngIdArs5 = 0xF00000,
  RngIdPhilox4x32x10 = 0x1000000,

  RngWhSetCount = 273,
  RngMt2203SetCount = 6024,

  /* Older numbers of the same generators. */
  RngLegacyIdMcg31m1 = 0,
  RngLegacyIdR250 = 1,
  RngLegacyIdMrg32k3a = 2,
  RngLegacyIdMcg59 = 3,
  RngLegacyIdWh = 4, /* to 276 */
  RngLegacyIdSobol = 277,
  RngLegacyIdNiederr = 278
};

/* The start of every stream; the state of its generator follows. */
typedef struct StreamState {
  uint32_t brngId;
  uint8_t headerMark; /* 1 */
  uint8_t reserved[3];
  uint64_t chunkList __attribute__((aligned(8))); /* address of the first ChunkNode */
} StreamState;

/* ---- Streams --------------------------------------------------------------------------------- */

/* Seeds a new stream with the n words at params. A failed seeding leaves a stream to delete, as a
 * failed copy may; a bad identifier leaves the pointer as it was. So start with a null one. */
RUD_API int32_t __nepNewStreamEx(StreamState** stream, int32_t brngId, int32_t n,
                                 const uint32_t* params);
/* Sets the pointer to null, which it may be already. */
RUD_API int32_t __nepDeleteStream(StreamState** stream);
RUD_API int32_t __nepCopyStream(StreamState** newStream, const StreamState* src);
/* dst goes on as src would; both have the same generator. */
RUD_API int32_t __nepCopyStreamState(StreamState* dst, const StreamState* src);

/* The stream keeps every nstreams-th number, from number k on. */
RUD_API int32_t __nepLeapfrogStream(StreamState* stream, int32_t k, int32_t nstreams);
RUD_API int32_t __nepSkipAheadStream(StreamState* stream, uint64_t nskip);

RUD_API int32_t __nepGetStreamStateBrng(const StreamState* stream);

/* Images of streams, which continue in another process. A name has nameLength characters, or ends
 * with a zero when nameLength is negative; a buffer holds __nepGetStreamSize bytes. */
RUD_API int32_t __nepSaveStreamF(const StreamState* stream, const char* name, int32_t nameLength);
RUD_API int32_t __nepLoadStreamF(StreamState** stream, const char* name, int32_t nameLength);
RUD_API int32_t __nepSaveStreamM(const StreamState* stream, uint8_t* buffer);
RUD_API int32_t __nepLoadStreamM(StreamState** stream, const uint8_t* buffer);
RUD_API int32_t __nepGetStreamSize(const StreamState* stream);

/* ---- Streams over the caller's own numbers --------------------------------------------------- */

/* Refills the ring buffer of length slots: up to maxCount values from slot firstIndex on, going on
 * at slot 0 after the last. The stream still wants minCount. Returns how many values it wrote, at
 * least 1. */
typedef int32_t (*RngAbstractCallback)(StreamState* stream, int32_t* length, void* buffer,
                                       int32_t* minCount, int32_t* maxCount, int32_t* firstIndex);

/* a and b are the ends of the interval that the caller's values come from. */
RUD_API int32_t __nepiNewAbstractStream(StreamState** stream, int32_t n, uint32_t* buffer,
                                        RngAbstractCallback callback);
RUD_API int32_t __nepdNewAbstractStream(StreamState** stream, int32_t n, double* buffer, double a,
                                        double b, RngAbstractCallback callback);
RUD_API int32_t __nepsNewAbstractStream(StreamState** stream, int32_t n, float* buffer, float a,
                                        float b, RngAbstractCallback callback);

/* ---- Generators ------------------------------------------------------------------------------ */

/* What the first argument of an initialisation function asks for. */
enum {
  RngInitOpSeed = 0,      /* n seed words */
  RngInitOpLeapfrog = 1,  /* n streams, params[0] the number of this one */
  RngInitOpSkipAhead = 2, /* params: the two words of a count, low word first */
  RngInitOpCount = 3
};

typedef int32_t (*BrngInitStreamFn)(int32_t method, StreamState* stream, int32_t n,
                                    const uint32_t* params);
/* n numbers on [a, b), or n raw outputs of wordBytes bytes each. */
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

/* Adds a generator of the caller's own for the rest of the process. Returns its identifier, or a
 * negative status. */
RUD_API int32_t __nepRegisterBrng(const BrngProperties* properties);
RUD_API int32_t __nepGetBrngProperties(int32_t brngId, BrngProperties* out);
RUD_API int32_t __nepGetNumRegBrngs(void);

enum { RngBrngTableRows = 512 };
RUD_API extern BrngProperties __RegBrngsNew[RngBrngTableRows];
RUD_API extern BrngProperties __RegBrngs[RngBrngTableRows]; /* by the older numbers */

/* The table, row and parameter set of an identifier; whether they name a generator (0). */
RUD_API const BrngProperties* __nepGetBrngBaseOffset(int32_t brngId, int32_t* row, int32_t* set);
RUD_API int32_t __nepIsBrngValid(const BrngProperties* table, int32_t row, int32_t set);
/* A stream without a seed, for loaders. */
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

/* Seeds of the quasi-random generators: the dimension alone, or the dimension, RngQrngTablesGiven,
 * an option and the tables that it names. Sobol has tables of its own for 40 dimensions,
 * Niederreiter for 318. They also stand in for tables that are too short; a dimension beyond them
 * or below 1 then becomes 1. A polynomial of an impossible degree is RngStatusInvalidArgument. */
enum {
  RngQrngTablesGiven = 1,
  RngQrngOptPolys = 1,         /* a polynomial for each coordinate (Sobol: but the first) */
  RngQrngOptStartNumbers = 2,  /* Sobol: initial numbers, after the length of their rows */
  RngQrngOptPolysAndStart = 3, /* Sobol: both */
  RngQrngOptFullTable = 4,     /* 32 direction numbers for each coordinate */
  RngQrngOptWithDimOne = 8,    /* with RngQrngOptPolysAndStart: for the first coordinate too */

  /* As the number of streams of a leapfrog: the stream goes on with coordinate k alone. */
  RngQrngComponentSelect = 0x7FFFFFFF
};

/* ---- Data attached to streams ---------------------------------------------------------------- */

/* A block of data that a routine keeps with a stream. It travels with copies and images. */
typedef struct ChunkNode {
  uint32_t id;
  uint32_t size;
  void* data;
  struct ChunkNode* next;
  uint8_t roId[16]; /* of data shared with other streams; all zero for data of its own */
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

/* Takes the data over, unless it fails or roId names data that is shared already. In the end they
 * go to free(). roId may be null. */
RUD_API int32_t __nepAddChunk(StreamState* stream, uint32_t id, const uint8_t* roId, void* data,
                              uint32_t size);
/* The data of the latest chunk with this id, or null. */
RUD_API void* __nepSearchChunk(const StreamState* stream, uint32_t id);
RUD_API int32_t __nepGetNumChunks(const StreamState* stream);
RUD_API void __nepDeleteChunksById(StreamState* stream, uint32_t id);
RUD_API void __nepDeleteChunks(StreamState* stream);
RUD_API int32_t __nepCopyChunks(StreamState* dst, const StreamState* src);

/* Shared read-only data, freed with its last reference. */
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

/* ---- Variates -------------------------------------------------------------------------------- */

/* n numbers into r, drawn from the stream's generator. Each takes the method first: 0 where none is
 * named. Any split of a request into calls gives the same numbers, but for the last bit of a
 * quasi-random float. A law that succeeds may still raise a floating-point exception and leave the
 * thread's status of vector mathematics set, as when it takes the logarithm of a uniform 0. */

/* On [a, b). Rounding may give b itself, above all for float; with RngClampToRange no result lies
 * outside [a, b]. */
enum { RngClampToRange = 0x40000000 };
RUD_API int32_t _nepdRngUniform(int32_t method, StreamState* stream, int32_t n, double* r, double a,
                                double b);
RUD_API int32_t _nepsRngUniform(int32_t method, StreamState* stream, int32_t n, float* r, float a,
                                float b);
RUD_API int32_t _nepiRngUniform(int32_t method, StreamState* stream, int32_t n, int32_t* r,
                                int32_t a, int32_t b);
/* Raw outputs of the generator, and uniform words of 32 and 64 bits. */
RUD_API int32_t _nepiRngUniformBits(int32_t method, StreamState* stream, int32_t n, uint32_t* r);
RUD_API int32_t _nepiRngUniformBits32(int32_t method, StreamState* stream, int32_t n, uint32_t* r);
RUD_API int32_t _nepiRngUniformBits64(int32_t method, StreamState* stream, int32_t n, uint64_t* r);

enum {
  RngGaussianBoxMullerSine = 0, /* one normal number from two uniform ones */
  RngGaussianBoxMullerBoth = 1, /* two from two; the second one waits in the stream */
  RngGaussianErfInv = 2,        /* one from one */

  RngLognormalBoxMullerBoth = 0,
  RngLognormalErfInv = 1,

  RngPoissonRejection = 0,        /* exact */
  RngPoissonGaussianTransform = 1 /* a fast approximation */
};
/* Mean a, standard deviation sigma. */
RUD_API int32_t _nepdRngGaussian(int32_t method, StreamState* stream, int32_t n, double* r,
                                 double a, double sigma);
RUD_API int32_t _nepsRngGaussian(int32_t method, StreamState* stream, int32_t n, float* r, float a,
                                 float sigma);
/* beta * e^z + b, z normal with mean a and deviation sigma. */
RUD_API int32_t _nepdRngLognormal(int32_t method, StreamState* stream, int32_t n, double* r,
                                  double a, double sigma, double b, double beta);
RUD_API int32_t _nepsRngLognormal(int32_t method, StreamState* stream, int32_t n, float* r, float a,
                                  float sigma, float b, float beta);
enum {
  RngMatrixStorageFull = 0,    /* row by row; what stands above the diagonal is not read */
  RngMatrixStoragePacked = 1,  /* the lower triangle column by column */
  RngMatrixStorageDiagonal = 2 /* the diagonal alone */
};
/* n vectors of dimen normal numbers: mean a, covariance t * t^T with t lower triangular. Any
 * other storage code than these is not refused: it gives standard normal numbers. */
RUD_API int32_t _nepdRngGaussianMV(int32_t method, StreamState* stream, int32_t n, double* r,
                                   int32_t dimen, int32_t storage, const double* a,
                                   const double* t);
RUD_API int32_t _nepsRngGaussianMV(int32_t method, StreamState* stream, int32_t n, float* r,
                                   int32_t dimen, int32_t storage, const float* a, const float* t);
/* In the laws that follow a is the displacement and beta the scale. */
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
/* With both shapes below about 0.01 it is slow and gives too many exact zeros. In single precision
 * the distribution function is off by about 0.001 where p + q is just below 2^13. */
RUD_API int32_t _nepdRngBeta(int32_t method, StreamState* stream, int32_t n, double* r, double p,
                             double q, double a, double beta);
RUD_API int32_t _nepsRngBeta(int32_t method, StreamState* stream, int32_t n, float* r, float p,
                             float q, float a, float beta);

/* 1 with probability p, else 0. */
RUD_API int32_t _nepiRngBernoulli(int32_t method, StreamState* stream, int32_t n, int32_t* r,
                                  double p);
/* Failures before the first success. */
RUD_API int32_t _nepiRngGeometric(int32_t method, StreamState* stream, int32_t n, int32_t* r,
                                  double p);
RUD_API int32_t _nepiRngBinomial(int32_t method, StreamState* stream, int32_t n, int32_t* r,
                                 int32_t ntrial, double p);
/* Marked elements in a sample of s out of l elements of which m are marked. */
RUD_API int32_t _nepiRngHypergeometric(int32_t method, StreamState* stream, int32_t n, int32_t* r,
                                       int32_t l, int32_t s, int32_t m);
/* Failures before success number a, which need not be whole. With a <= 1 and p near 10^-7 a call
 * takes tens of milliseconds, however few variates it asks for. */
RUD_API int32_t _nepiRngNegbinomial(int32_t method, StreamState* stream, int32_t n, int32_t* r,
                                    double a, double p);
RUD_API int32_t _nepiRngPoisson(int32_t method, StreamState* stream, int32_t n, int32_t* r,
                                double lambda);
/* Each number with a mean of its own. */
RUD_API int32_t _nepiRngPoissonV(int32_t method, StreamState* stream, int32_t n, int32_t* r,
                                 const double* lambda);

/* What the laws use for single numbers. No status and no report: the logarithm of what has no
 * finite one is that of the smallest positive number. */
RUD_API double __nepdLn(double x);
RUD_API float __nepsLn(float x);
RUD_API double __nepdSqrt(double x);
RUD_API double __nepdFloor(double x);

#ifdef __cplusplus
}
#endif

#endif
