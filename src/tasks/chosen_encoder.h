#pragma once

#include "engine/bases/encoder.h"
#include "tags/tag.h"

// The encoder to which a task hands its audio, as the options "encoder" and "enc_settings" name it.
struct ChosenEncoder {
    ChosenEncoder() = default;
    explicit ChosenEncoder(const XListElementValue &options);

    XStr Name;
    XStr Settings;

    int64_t EstimateFileSize(const STQxAudioInfo &info, int64_t lengthMs) const;   // 0: nobody knows
    // The tags of the conversion, telling the settings of this encoder where they tell any.
    NTag MakeTags(const STQxEncoderFluid &fluid) const;
    // "Song-001.flac" for the destination "Song.IGNORE" and the suffix "-001".
    XStr MakePath(const XStr &destination, const XStr &suffix) const;
    // Names the file, and what the encoder writes besides it.
    void PlanFile(const XStr &path, STPlannedOutputs &planned) const;
};

// The base of the tasks that have such an encoder.
class ChosenEncoderTask : public clEncoder
{
protected:
    int64_t EstimateFileSize(const XListElementValue &options, const STQxAudioInfo &info,
                             int64_t lengthMs) override
    {
        return ChosenEncoder(options).EstimateFileSize(info, lengthMs);
    }
};
