#pragma once

#include "cdrip/methods/ripper.h"

// One fast pass.
class clRipperBurst : public clRipperBASE
{
public:
    using clRipperBASE::clRipperBASE;
    ReadStatistics Rip() override;
};
