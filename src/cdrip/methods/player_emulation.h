#pragma once

#include "cdrip/methods/ripper.h"

// One pass that bridges what can't be read, as a CD player does.
class clRipperCopyProtected : public clRipperBASE
{
public:
    using clRipperBASE::clRipperBASE;
    ReadStatistics Rip() override;
};
