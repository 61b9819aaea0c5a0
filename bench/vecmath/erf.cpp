/*
 * Times the error function, the normal distribution and their inverses, the latter across their
 * whole domains. Some further variants are added by hand under /LA and /EP.
 */
#include "bench/vecmath/compare.h"

COMPARE_UNARY(Erf, -3, 3);
COMPARE_UNARY(Erfc, -3, 3);
COMPARE_UNARY(CdfNorm, -4, 4);
// The limits match those of CdfNorm above, so the times can be compared.
static const bool cdfNormLevelsAdded =
    bench::addUnary<double>("dCdfNorm/LA", _qordCdfNorm_50, -4, 4) &&
    bench::addUnary<double>("dCdfNorm/EP", _qordCdfNorm_26, -4, 4) &&
    bench::addUnary<float>("sCdfNorm/LA", _qorsCdfNorm_21, -4, 4) &&
    bench::addUnary<float>("sCdfNorm/EP", _qorsCdfNorm_11, -4, 4);

COMPARE_UNARY(ErfInv, -1, 1);
COMPARE_UNARY(ErfcInv, 0, 2);
COMPARE_UNARY(CdfNormInv, 0, 1);
static const bool erfInvLevelAdded = bench::addUnary<float>("sErfInv/LA", _qorsErfInv_21, -1, 1);
