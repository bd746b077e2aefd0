/*
 * Adapts the general command line encoder to two AAC programs. PrepareCommand fits sample rate and
 * options to what the program accepts, and BitRateOf applies it to copies first, so that estimates
 * match the command really run.
 */
#pragma once

#include "formats/cli/encoder.h"

// The two AAC encoders have different command lines. Users' stored settings contain them.

class clEncoder_FDKAAC : public clEncoder_CLI
{
public:
    clEncoder_FDKAAC() : clEncoder_CLI(L"m4a FDK (AAC)") {}

protected:
    void PrepareCommand(XWaveFormat &format, XStr &command) const override;
    int64_t BitRateOf(const XStr &command, const XWaveFormat &source) const override;
    XStr ComponentVersion() const override;
};

class clEncoder_AppleAAC : public clEncoder_CLI
{
public:
    clEncoder_AppleAAC() : clEncoder_CLI(L"Apple AAC") {}

protected:
    void PrepareCommand(XWaveFormat &format, XStr &command) const override;
    int64_t BitRateOf(const XStr &command, const XWaveFormat &source) const override;
};
