#pragma once

#include "aac_output.h"
#include "options.h"

#include "core/process/helper_program.h"

// Encodes with the program fdkaac, which has all profiles. Debian has it outside of its main archive, so
// users install it themselves.
class FDKOutput : public AACOutput
{
public:
    static bool IsInstalled();
    static bool Supports(uint32_t channels, uint32_t sampleRate);

    FDKOutput(const AACOptions &options, uint32_t channels, uint32_t sampleRate);
    void Add(const double *samples, size_t frames) override;
    GaplessInfo Finish() override;

private:
    void Write(const std::vector<float> &samples);
    void Require(bool worked) const;

    const XStr path_;
    const bool isStream_;
    const uint32_t channels_;
    const AACProfile profile_;
    HelperProgram program_;
    std::vector<float> block_;
    uint64_t frames_ = 0;
};
