#pragma once

#include "effects/bases/file_action.h"

// Effects for the outputs of failed conversions. They get the path to which the output was written, and don't
// change an older file with its final name.

// "Move Destination File on Error": moves the output to the path that the patterns "root" and "naming" give.
class clDSP_MoveDestOnError : public FileAction
{
public:
    bool BeginConversion(STQxEncoderFluid &conversion, const XStr &options) override;
    bool AfterConversion(STQxEncoderFluid &conversion) override;

private:
    XStr BuildErrorDestinationPath(const STQxEncoderFluid &conversion, const XStr &output) const;

    XStr root_;
    XStr naming_;
};

// "Delete Destination File on Error"
class clDSP_DeleteDestOnError : public FileAction
{
public:
    bool AfterConversion(STQxEncoderFluid &conversion) override;
};
