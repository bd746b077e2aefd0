/*
 * Declares a command line encoder that replaces only the bit rate estimate.
 */
#pragma once

#include "formats/cli/encoder.h"

class clEncoder_DSD : public clEncoder_CLI
{
public:
    clEncoder_DSD() : clEncoder_CLI(L"DSD") {}

protected:
    int64_t BitRateOf(const XStr &command, const XWaveFormat &source) const override;
};
