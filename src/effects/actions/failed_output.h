#pragma once

#include "engine/bases/effect.h"

// What becomes of an output that failed. These effects get it under the name that it was written to: an older
// file with its final name is not theirs to touch.

// "Move Destination File on Error": keeps it, where the patterns "root" and "naming" say.
class clDSP_MoveDestOnError : public clDSP
{
public:
    bool BeginConversion(STQxEncoderFluid &fluid, const XStr &options) override;
    bool AfterConversion(STQxEncoderFluid &fluid) override;

private:
    XStr BuildErrorDestinationPath(const STQxEncoderFluid &fluid, const XStr &output) const;

    XStr root_;
    XStr naming_;
};

// "Delete Destination File on Error"
class clDSP_DeleteDestOnError : public clDSP
{
public:
    bool AfterConversion(STQxEncoderFluid &fluid) override;
};
